// Joins the log: written in the composer, listed under the profile, each entry opened beside the chart.
import { t } from "../../../src/i18n/index.ts";
import { type LogEntry, logEntryTitle } from "../../../src/social/logbookEntry.ts";
import { postThread } from "../../../src/watch/chat/chatThreads.ts";
import { featureOn } from "../../backend/buildSettings.ts";
import { bringIntoSight } from "../../chart/follow/bringIntoSight.ts";
import { FormPin } from "../../chart/spot/formPin.ts";
import type { TaskOptions } from "../../layout/tasks.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { ownBoats } from "../../model/boats/ownBoatShare.ts";
import { logReads } from "../../model/social/logReads.ts";
import { logWrites } from "../../model/social/logWrites.ts";
import { photoTags } from "../../model/social/photoTags.ts";
import { LogComposer } from "../../screens/log/logComposer.ts";
import { LogEntryCard } from "../../screens/log/logEntryCard.ts";
import { openTaggedPhotos } from "../../screens/photoTags/taggedPhotos.ts";
import type { ChartScreen } from "../pageParts.ts";
import { gatherTagChoices } from "./gatherTagChoices.ts";
import { PIN_ROOM_PX } from "./joinCompose.ts";

/**
 * Read afresh at every call, so the closures below follow a change of account. Null while nobody
 * is signed in.
 */
const account = (): string | null => accountStore.snapshot.user?.id ?? null;

/**
 * Runs once for the screen and leaves closures behind. The other parts are reached through
 * openers, looked up at the moment of a tap, so the order in which parts are joined does not
 * matter to them.
 */
export function joinLog(screen: ChartScreen): void {
  const { boat, boats, chart, composer, form, openers, openPerson, settings, tasks, threads, watch } = screen;
  if (!featureOn("logEntries")) return;
  const pin = chart.add(new FormPin("log"));
  const card = new LogEntryCard({
    ...{ tasks, openPerson },
    openBoat: (id, name, way) => openers.boat?.(id, way, { name }),
    // The outer edit is a const declared further down. The arrow reads it only when it runs, so
    // the card must not call this before joinLog has got past that declaration.
    edit: (entry) => void edit(entry),
    openComments: (id, way) => threads.open(postThread(id), way),
    // Counts as 0 until the watch core has a state, and for a thread that has no count in it.
    unread: (id) => watch.core.watchState?.chat?.unread[postThread(id)] ?? 0,
    follows: [(changed) => screen.chat.onChange(changed)],
    tagChoices: featureOn("photoTags") ? ({ vessel }) => gatherTagChoices(screen, vessel) : null,
    // The pin is told of an empty spot too, but the chart moves only when there is a spot to move
    // to.
    showSpot: (at) => {
      pin.show(at);
      if (at) void bringIntoSight(screen, at, { roomPx: PIN_ROOM_PX });
    },
  });
  openers.entry = (id, way) => card.open(id, way);
  // Notifications of comments bear the entry's title.
  let told = "";
  // The list is compared as JSON with the one last seen, so a change that touches neither an id
  // nor a title sends nothing. An empty list is not sent but is remembered as "[]": after signing
  // out and in again the same titles differ from it and are sent once more.
  logReads.onChange(() => {
    const own = account();
    const log = own === null ? null : logReads.log({ person: own });
    const named = (log ?? []).map((entry) => ({ id: entry.id, name: logEntryTitle(entry) }));
    const now = JSON.stringify(named);
    if (named.length > 0 && now !== told) watch.core.command({ type: "chat.posts", posts: named });
    told = now;
  });
  const listed: TaskOptions = {
    back: () => void tasks.openPage("profile"),
    backFrom: () => t("account.profile.title"),
  };
  // Missing words become empty ones for the form, and the key at is left out altogether when the
  // entry has no spot.
  const edit = async (entry: LogEntry) => {
    const { id, title, body, at } = entry;
    const words = { title: title ?? "", words: body ?? "", ...(at && { at }) };
    const isSent = await composer.open({
      ...{ what: "log", only: true, door: "profile", edit: { subject: entry, id } },
      ...words,
    });
    // An edit that was given up leads back to the entry. Its way back is then the profile,
    // wherever the entry had been opened from.
    if (!isSent) card.open(id, listed);
  };
  composer.kinds.push(
    new LogComposer({
      ...{ form, writes: logWrites },
      isSignedIn: () => account() !== null,
      // The boat in use comes first: compared with another boat it gives 0 - 1 = -1. Two other
      // boats give 0, and as the sort is stable they keep their order. A boat without a name gets
      // the general word.
      boats: () =>
        ownBoats({ boats, vessels: settings.vessels })
          .map(({ id, name }) => ({ id, name: name || t("boatPage.boat") }))
          .sort((a, b) => Number(b.id === boats.vesselId) - Number(a.id === boats.vesselId)),
      followBoats: (changed) => boats.subscribe(changed),
      // The boat's place goes before the chart's centre. wrap() brings the longitude back into
      // -180 to 180 after the chart was turned round the world, so 190 becomes -170.
      here: () => {
        const { lat, lng: lon } = chart.map.getCenter().wrap();
        return boat.place ?? { lat, lon };
      },
      showEntry: (id) => card.open(id, listed),
    }),
  );
  openers.writeLog = () => void composer.open({ what: "log", only: true, door: "profile" });
  if (featureOn("photoTags")) joinPhotoTags(screen);
}

/** Who was tagged answers in News, or under the photo itself. */
function joinPhotoTags({ notices, openers }: ChartScreen): void {
  // Without a ref there is nothing to answer, so this fails at once and photoTags is not asked.
  notices.answers.set("photo_tag", async ({ ref }, yes) => (ref === null ? { ok: false } : photoTags.answer(ref, yes)));
  // The question in News is answered too.
  photoTags.answered.add(() => void notices.reader.refresh());
  notices.targets.photo = ({ photo, entry }) => {
    const openEntry = (id: string) => openers.entry?.(id);
    openTaggedPhotos([{ photo, entry: entry ?? "" }], 0, { title: t("posts.photos.photo"), openEntry });
  };
}

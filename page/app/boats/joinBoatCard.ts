// Joins the card of a boat with all that tells of her: the registry, her profile, her log, friends and tags.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { isRecord } from "../../../src/json.ts";
import type { BoatPerson } from "../../../src/social/boatProfile.ts";
import { parseBoatSampleRow } from "../../../src/social/boatSample.ts";
import { boatLiveness, type LiveBoat, type PublicBoat, type TrackPoint } from "../../../src/social/liveBoat.ts";
import { boatShareLine } from "../../../src/social/sharingWords.ts";
import { directThread } from "../../../src/watch/chat/chatThreads.ts";
import { featureOn } from "../../backend/buildSettings.ts";
import { bringIntoSight } from "../../chart/follow/bringIntoSight.ts";
import { openDialog } from "../../elements/dialogs.ts";
import { personRow } from "../../elements/photos/personRow.ts";
import type { Follow } from "../../elements/view.ts";
import type { TaskOptions } from "../../layout/tasks.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { blocksChanged } from "../../model/account/blockedPeople.ts";
import { onOtherAccount } from "../../model/account/otherAccount.ts";
import { boatProfiles } from "../../model/boats/boatProfiles.ts";
import { logReads } from "../../model/social/logReads.ts";
import { photoTags } from "../../model/social/photoTags.ts";
import type { WayBack } from "../../model/social/socialOpeners.ts";
import { dateHere } from "../../model/timeHere.ts";
import { ROW_PHOTOS } from "../../screens/log/logRows.ts";
import { logSection } from "../../screens/log/logSection.ts";
import { openTaggedPhotos } from "../../screens/photoTags/taggedPhotos.ts";
import { BoatCard } from "../../screens/social/boatCard/boatCard.ts";
import {
  type AwayBoat,
  awayBoatFacts,
  type BoatCardFacts,
  boatCardSocial,
  type NamedBoat,
  publicBoatFacts,
  sharedBoatFacts,
} from "../../screens/social/boatCard/boatCardFacts.ts";
import type { ChartScreen } from "../pageParts.ts";
import { joinJourney, joinPastTrips, wayOnChart } from "../tracks/pastWays.ts";
import { joinMoveBoat } from "./moveBoat.ts";

/**
 * Puts together what the chart, the registry, the profiles, the log and the photo tags know of one
 * boat, and opens her card with it. Opening a card sets `shown`, selects the boat on the chart and
 * starts the reads; the card is given the stores' change signals as `follows`, and factsOf builds
 * the facts from whatever has arrived by then. The chart, the other pages and the card's own links
 * all come in through the same `open`.
 */
const account = (): string | null => accountStore.snapshot.user?.id ?? null;

export interface ChartBoats {
  readonly shared: () => readonly LiveBoat[];
  readonly others: () => readonly PublicBoat[];
  /** What shows of the way of one of the others. */
  readonly wayOf: (boat: string) => readonly TrackPoint[];
  readonly followWay: Follow;
  readonly select: (boat: string | null) => void;
}

/** Answers how a boat of the chart opens. */
export function joinBoatCard(screen: ChartScreen, chartBoats: ChartBoats): (boat: string) => void {
  const { boats, boatSharing, follows, friends, openers, publicBoats, settings, tasks, toaster } = screen;
  const draw = wayOnChart(screen);
  const journey = joinJourney(screen, draw);
  const moveBoat = joinMoveBoat(screen);
  let shown: AwayBoat | null = null;

  // Shared boats are searched first, so one that is in both lists is shown with what is shared of
  // her, not with her public facts.
  const onChart = (id: string): LiveBoat | PublicBoat | undefined =>
    [...chartBoats.shared(), ...chartBoats.others()].find((boat) => boat.id === id);
  // The id is written over whatever the sample itself carries. No row, or a sample that is not a
  // record, gives null.
  const sampleOf = (id: string) => {
    const row = screen.social.select("shared").find(({ vessel_id }) => vessel_id === id);
    return isRecord(row?.sample) ? parseBoatSampleRow({ ...row.sample, vessel_id: id }) : null;
  };
  const factsOf = (boat: AwayBoat): BoatCardFacts | null => {
    const { id, preview, isAway } = boat;
    const [now, own] = [Date.now(), account()];
    const [profile, read] = [boatProfiles.profile(id), boatProfiles.state(id)];
    // A preview skips the chart's lists on purpose: otherwise one's own boat would be found there
    // and shown with more than others see.
    const found = preview ? undefined : onChart(id);
    // A boat that is not on the chart has facts only if she was opened as away; for the rest the
    // answer is null.
    if (!found) {
      const known = { profile, read, boat: publicBoats.find(id), status: boatSharing.of(id).status };
      return isAway ? awayBoatFacts(boat, known, own, now) : null;
    }
    const names = new Map(friends.list.map(({ userId, name }) => [userId, name]));
    const social = boatCardSocial(found, { profile, read, own, friends: names });
    // The presence of the field tells the two types apart, not its value: a friend's boat with
    // `mine` false belongs here too.
    if ("mine" in found) return sharedBoatFacts(found, social, sampleOf(id), now);
    // The third value of the way's first point is its time, so this is the day from which her way
    // shows. An empty way gives null instead of a date.
    const since = chartBoats.wayOf(id)[0]?.[2];
    return publicBoatFacts(found, social, since === undefined ? null : dateHere(since), now);
  };

  // Friendship goes first: whoever is both a friend and followed is marked "friend".
  const markOf = (person: string) => {
    if (friends.list.some(({ userId }) => userId === person)) return "friend";
    return follows.following(person) ? "following" : null;
  };
  joinPastTrips(screen, draw, markOf);
  const card = new BoatCard({
    ...{ tasks, factsOf, markOf, message: (people, way) => message(screen, people, way) },
    follows: [
      (changed) => boats.subscribe(changed),
      (changed) => publicBoats.subscribe(changed),
      chartBoats.followWay,
      (changed) => boatProfiles.onChange(changed),
      (changed) => logReads.onChange(changed),
      (changed) => photoTags.onChange(changed),
      (changed) => friends.subscribe(changed),
      (changed) => follows.subscribe(changed),
      boatSharing.follow(() =>
        shown && boats.list.some(({ id, mine }) => mine && id === shown?.id) ? shown.id : null,
      ),
    ],
    shown: (boat) => {
      // Must be set before the sync below, because the sharing's follow callback reads it to
      // answer which boat is meant, and answers null for one that is not the user's own.
      shown = boat;
      chartBoats.select(boat?.id ?? null);
      boatSharing.sync();
      // A closed card comes here with null: the selection and the sharing have been cleared by
      // now, and there is nothing to read.
      if (!boat) return;
      void boatProfiles.read(boat.id);
      if (featureOn("logEntries")) void logReads.readLog({ vessel: boat.id });
      if (featureOn("photoTags") && !boat.preview) void photoTags.readPhotosOf({ boat: boat.id });
      // A boat that is not on the chart has no place to go to, so the chart stays where it is.
      const at = onChart(boat.id);
      if (at) void bringIntoSight(screen, at);
    },
    openPerson: ({ id, name }) => screen.openPerson(id, name ?? ""),
    openBoat: (boat, options) => open(boat, options),
    readProfile: (id) => void boatProfiles.read(id),
    openJourney: (boat, back) => journey.open(boat, back),
    openHistory: ({ id, name }, back) => screen.openPlots({ kind: "boat", id, title: name }, { back, backFrom: name }),
    ownActions: (boat) => {
      const { vessels } = settings;
      const registered = boats.list.find(({ id }) => id === boat.id);
      // A boat missing from the registry counts as live, so moving her is not offered; only one
      // that is registered and has gone quiet can be moved by hand.
      const isLive = !registered || boatLiveness(registered, Date.now()).live;
      const archive = () => {
        // The card closes only if the archiving was accepted. Otherwise it stays open and a
        // warning says why.
        if (vessels.setArchived(boat.id, true)) tasks.close();
        else toaster.show(t("account.vessel.crews"), { tone: "warn" });
      };
      return {
        sharing: boatShareLine(boatSharing.lineOf(boat.id), boat.name, Date.now()),
        openSharing: () => openers.sharing?.("boat", boat.id),
        move: isLive ? null : () => moveBoat(boat, (words) => card.say(boat.id, words)),
        archive: vessels.get(boat.id) ? archive : null,
      };
    },
    tagged: (boat) => {
      // Collects the photos that the log's rows already show, so that none appears twice on the
      // card. Only the first ROW_PHOTOS of each entry count: if that were 3, a tagged fourth photo
      // would still be listed. While the log is unread, nothing is left out.
      const inLog = new Set(
        (logReads.log({ vessel: boat }) ?? []).flatMap(({ photos }) => photos.slice(0, ROW_PHOTOS)),
      );
      return (photoTags.photosOf({ boat }) ?? []).filter(({ photo }) => !inLog.has(photo));
    },
    openTagged: ({ name }, photos, start, way) =>
      openTaggedPhotos(photos, start, { title: name, openEntry: (entry) => openers.entry?.(entry, way) }),
    log: ({ id }, way) =>
      featureOn("logEntries")
        ? logSection({
            ...{ entries: logReads.log({ vessel: id }) ?? [], of: "boat" },
            open: (entry) => openers.entry?.(entry.id, way),
          })
        : null,
  });
  // What was known of her holds for nobody else.
  onOtherAccount(() => card.close());
  // The profile is read again only while a card is open; a closed one reads it when it next opens.
  blocksChanged.add(() => shown && void boatProfiles.read(shown.id));
  /** The one that this device is aboard stands on the chart as the boat herself: here she is seen as others see her. */
  const open = (boat: NamedBoat & { readonly preview?: boolean }, options: TaskOptions = {}) =>
    void card.open({ preview: boat.id === boats.vesselId, ...boat }, options);
  // What the caller knows of her replaces the empty name. The parameter `shown` hides the outer
  // variable of that name, which changes only through the card.
  openers.boat = (id, way, shown) => open({ id, name: "", ...shown }, way);
  return (id) => open({ id, name: "" });
}

/** To the one who is there, or to one of several. */
function message({ threads }: ChartScreen, people: readonly BoatPerson[], way: WayBack): void {
  const own = account();
  // Without an account there is no thread to open, so nothing happens.
  if (own === null) return;
  const write = (person: BoatPerson) => threads.open(directThread(own, person.id), way);
  const [only] = people;
  // A single person needs no choice, and the thread opens straight away.
  if (only && people.length === 1) {
    write(only);
    return;
  }
  // Returns the handler for one row. It may use `dialog`, which is declared further down, because
  // it runs only when a row is tapped. The dialog closes first, so that it does not stay over the
  // thread.
  const choose = (person: BoatPerson) => () => {
    dialog.close();
    write(person);
  };
  // The `||` also catches a name of blanks: "  " is trimmed to an empty string and gets the
  // general word, which `??` would not do.
  const row = (person: BoatPerson) =>
    html`<li>
      ${personRow({ name: person.name?.trim() || t("social.news.aSailor"), photo: person.photo, open: choose(person) })}
    </li>`;
  const content = () => html`<ul class="qm-rows">${people.map(row)}</ul>`;
  const dialog = openDialog({ title: () => t("posts.person.message"), content });
}

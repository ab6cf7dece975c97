// Joins the pages of people: others', and the user's own profile.
import { t } from "../../../src/i18n/index.ts";
import { crewThread, directThread } from "../../../src/watch/chat/chatThreads.ts";
import { callBackend } from "../../backend/backendCall.ts";
import { problemWords } from "../../backend/backendProblem.ts";
import { featureOn } from "../../backend/buildSettings.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { blocksChanged } from "../../model/account/blockedPeople.ts";
import { onOtherAccount } from "../../model/account/otherAccount.ts";
import { ownBoats } from "../../model/boats/ownBoatShare.ts";
import { sharedBoat } from "../../model/crew/sharedBoat.ts";
import type { Outcome } from "../../model/outcome.ts";
import type { WayBack } from "../../model/social/socialOpeners.ts";
import { OwnProfilePage } from "../../screens/people/ownProfilePage.ts";
import { PersonPage } from "../../screens/people/personPage.ts";
import type { SectionsHost } from "../../screens/people/personSections.ts";
import type { PageParts } from "../pageParts.ts";

const account = (): string | null => accountStore.snapshot.user?.id ?? null;

/**
 * Both pages are built on the same sections host, so a trip, boat or entry opens alike from
 * either. What can change, such as the crew, the account and the way back, is asked for inside
 * closures and not kept here.
 */
export function joinPeople(parts: PageParts): void {
  const { boats, calls, follows, friends, menu, notices, openers, publicBoats, settings, tasks, threads, watch } =
    parts;
  const own = { boats, vessels: settings.vessels };
  const crew = () => watch.core.watchState?.crew;
  // One account can be aboard with several devices, each a member of its own. Hence a list:
  // contacts reads the first member, while a call rings them all.
  const aboard = (id: string) => (crew()?.members ?? []).filter((member) => member.account === id);
  const openBoat = (id: string, name: string) => openers.boat?.(id, tasks.wayHere, { name });
  const sections: SectionsHost = {
    openTrip: (id) => openers.trip?.(id, tasks.wayHere),
    openBoat,
    // Opens the boat only if it is among the user's boats list or the public ones, and answers
    // whether it did, so that the caller can tell when nothing was opened.
    showBoat: (id, name) => {
      const isOnChart = boats.list.some((boat) => boat.id === id) || publicBoats.find(id) !== null;
      if (isOnChart) openBoat(id, name);
      return isOnChart;
    },
    openEntry: (id) => openers.entry?.(id, tasks.wayHere),
    hideBoat,
    write: () => openers.writeLog?.(),
  };
  // The way back is set after the page has been opened, as it belongs to the page now in front.
  // Without a way, whatever openPage set up stays.
  const openFrom = (way: WayBack | undefined, name: string) => {
    tasks.openPage(name);
    if (way) tasks.setBack(way.back, way.backFrom);
  };
  const page = new PersonPage({
    ...{ ...sections, tasks },
    // Null as a whole when signed out. When signed in, friends and follows are each null if their
    // feature is switched off, so the page has to cope with either one missing.
    relation: () =>
      account() === null
        ? null
        : {
            friends: featureOn("friends") ? friends : null,
            follows: featureOn("follows") ? follows : null,
            askToNotify: (name) => notices.question.line("friend", name),
          },
    isFriend: (id) => friends.list.some(({ userId }) => userId === id),
    isAboard: (id) => aboard(id).length > 0,
    contacts: (id) => aboard(id)[0]?.contacts.methods ?? [],
    sharedBoat: (id) => sharedBoat(crew(), id),
    // A direct thread is named by both accounts, so without one's own there is no thread to open
    // and nothing happens.
    message: (id) => {
      const from = account();
      if (from !== null) threads.open(directThread(from, id), tasks.wayHere);
    },
    messageCrew: () => {
      const vessel = crew()?.crew?.vessel;
      if (vessel) threads.open(crewThread(vessel.id), tasks.wayHere);
    },
    // With two devices of that account aboard, both member ids go to startCall. With none aboard
    // the list is empty and the call is placed by account id instead.
    call: (id) => {
      const devices = aboard(id).map((member) => member.id);
      // Within the crew no server is needed.
      void (devices.length > 0 ? calls.controller.startCall(devices) : calls.accounts.place(id));
    },
  });
  // Friendship, blocks and the way to follow all depend on who is looking. Another account
  // therefore closes the page, while a change within the same account only refreshes it.
  onOtherAccount(() => page.close());
  friends.onRelationshipChange(() => page.refresh());
  blocksChanged.add(() => page.refresh());
  addEventListener("online", () => page.refresh());
  const profile = new OwnProfilePage({
    ...{ ...sections, account: accountStore },
    // Null when the boat in use is not one of the user's own.
    aboard: () => ownBoats(own).find(({ id }) => id === boats.vesselId) ?? null,
    followBoats: (changed) => boats.subscribe(changed),
    edit: () => openFrom(tasks.wayHere, "edit-profile"),
  });
  menu.add(profile.menuPage);
  // The page bears the user's name, and so does the way back from those that it leads to.
  let named: string | null = null;
  accountStore.subscribe(({ profile: now }) => {
    const name = now?.display_name ?? null;
    // The store also speaks up for changes that leave the name alone. Those stop here, and the
    // panel is drawn only for another name.
    if (name === named) return;
    named = name;
    tasks.panel.draw();
  });
  // The user's own id leads to the profile and not to the page for others. The way back is taken
  // before anything opens, since wayHere would otherwise mean the page just opened.
  openers.person = (id, way, name = "") => {
    const from = way ?? tasks.wayHere;
    if (id !== account()) return page.open(id, name, from);
    openFrom(from, "profile");
  };
  joinPersonLinks(parts);
}

/**
 * Takes just the four parts it needs, so it can be joined without the pages themselves.
 */
export function joinPersonLinks({ follows, linkOpeners, openPerson, toaster }: PageParts): void {
  linkOpeners.person = (id, { follow }) => {
    // The person is shown first, whether or not the link asks to follow, and a failed follow
    // leaves the page open.
    openPerson(id, "");
    // Nobody is asked or told.
    if (!follow || !featureOn("follows") || id === account() || follows.following(id)) return;
    // Success is silent. A failure shows the message of the outcome, or general words when it
    // carries none.
    void follows.set(id, true).then((outcome) => {
      if (!outcome.ok) toaster.show(outcome.message ?? t("social.follow.failed"), { tone: "warn" });
    });
  };
}

/**
 * Turns a backend problem into an Outcome with words that can be shown, so the sections need not
 * know of backend errors. The trip is null because this concerns the boat.
 */
async function hideBoat(id: string, isHidden: boolean): Promise<Outcome> {
  const { problem } = await callBackend("profile_hide", { p_vessel: id, p_trip: null, p_hidden: isHidden });
  return problem ? { ok: false, message: problemWords(problem) } : { ok: true };
}

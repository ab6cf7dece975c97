// What a page tells of the crew, and what it tells the core of the account.
import { expect, test } from "vitest";
import { NO_CONTACTS } from "../../../../src/contacts.ts";
import { NAMESPACES } from "../../../../src/i18n/en/index.ts";
import { useEnglish } from "../../../../src/i18n/index.ts";
import type { CrewNotice, CrewView } from "../../../../src/watch/crew/crewView.ts";
import type { WatchState } from "../../../../src/watch/watchState.ts";
import { madeCrewView, madeMember, madeOwnCrew } from "../../../../test/made/madeCrewView.ts";
import { CrewViewSource } from "../crewViewSource.ts";
import { pushAccount } from "./accountPush.ts";
import { CrewNotices } from "./crewNotices.ts";

useEnglish(Object.values(NAMESPACES));

test("what the core held before the page came is not told, and a captain of choice neither", () => {
  const told: (string | null)[] = [];
  // Toasts and standing notices go into one list in the order they come, so an automatic change of
  // captain adds two entries.
  const notices = new CrewNotices({ toast: (words) => told.push(words), setNotice: (words) => told.push(words) });
  const refused: CrewNotice = { id: "1", kind: "refused", command: "crew.join", why: "No." };
  const crew = madeOwnCrew({ captainId: "b" });
  // The refusal is in each view, as a core that still holds it would send it. Its id is in the
  // first view, so it never counts as new.
  const take = (...more: CrewNotice[]) =>
    notices.take(madeCrewView({ crew, members: [madeMember("b", { name: "Ben" })], notices: [refused, ...more] }));
  take();
  take({ id: "2", kind: "captain", captainId: "b", automatic: false });
  expect(told).toEqual([]);
  // Both are new in the same view and are told in its order: toast and notice for the captain,
  // then toast and notice for the disbanding. The latter's toast is therefore entry 2.
  take(
    { id: "3", kind: "captain", captainId: "b", automatic: true },
    { id: "4", kind: "disbanded", by: "Ben", boat: "" },
  );
  expect(told.slice(0, 2)).toEqual([
    "Ben’s device is now captain",
    "The captain left the crew. Ben’s device is captain now.",
  ]);
  expect(told[2]).toMatch(/^Ben disbanded the crew.* Its tracks stay on it\.$/);
  take({ id: "5", kind: "removed", anchor: true });
  expect(told.at(-1)).toMatch(/^This device is no longer in the crew\. .*its alarm stopped here\.$/);
});

test("who is captain now is said as long as it is true, and never to a captain who left the crew", () => {
  const told: (string | null)[] = [];
  const notices = new CrewNotices({ toast: (words) => told.push(words), setNotice: (words) => told.push(words) });
  const news: CrewNotice = { id: "1", kind: "captain", captainId: "b", automatic: true };
  const take = (crew: CrewView["crew"], ...more: CrewNotice[]) =>
    notices.take(madeCrewView({ crew, members: [madeMember("b", { name: "Ben" })], notices: more }));
  take(madeOwnCrew({ captainId: "a" }));
  // The notice is new, but the view has no crew whose captain could be "b", so it is dropped
  // before any words are made.
  take(null, news);
  expect(told).toEqual([]);
  // It needs a fresh id: "1" was in the view before, and would be passed over as seen.
  take(madeOwnCrew({ captainId: "b" }), { ...news, id: "2" });
  expect(told).toHaveLength(2);
  // Another captain makes the standing notice untrue. Null takes it away, and no toast goes with
  // it.
  take(madeOwnCrew({ captainId: "a" }));
  expect(told.slice(2)).toEqual([null]);
});

test("that this device has left is said until it is aboard again", () => {
  const told: (string | null)[] = [];
  // Toasts are left out here, so the list shows only the standing notice being set and taken away.
  const notices = new CrewNotices({ toast: () => {}, setNotice: (words) => told.push(words) });
  const take = (crew: CrewView["crew"], ...more: CrewNotice[]) => notices.take(madeCrewView({ crew, notices: more }));
  take(madeOwnCrew());
  take(null, { id: "1", kind: "disbanded", by: null, boat: "" });
  // Still without a crew: the notice stays and is not repeated. Only the step from no crew to a
  // crew clears it.
  take(null);
  expect(told).toEqual([expect.stringMatching(/^You disbanded/)]);
  take(madeOwnCrew());
  expect(told.slice(1)).toEqual([null]);
});

test("the account's name and contacts go to the core once, and again when it has others", () => {
  const sent: unknown[] = [];
  // Replaced when the source below subscribes in its constructor; from then on calling it plays
  // the core's part.
  let hear = (_: WatchState) => {};
  const source = new CrewViewSource({
    command: (command) => sent.push(command),
    onWatchState: (next) => {
      hear = next;
      return () => {};
    },
  });
  const snapshot = { user: { id: "ann" }, profile: { display_name: "Ann" }, contacts: NO_CONTACTS };
  // The account never reports a change here, so each push comes from the crew view. The first, on
  // subscribing, sends nothing because the empty view has no self id.
  pushAccount({ snapshot, subscribe: () => () => {} } as never, source);
  const coreHas = (name: string) => {
    const view = madeCrewView();
    hear({ crew: { ...view, self: { ...view.self, name } } satisfies CrewView } as WatchState);
  };
  coreHas("");
  // A new view object, so the source passes it on, but wanted "Ann" against held "" is the pair
  // already sent for.
  coreHas("");
  expect(sent).toEqual([{ type: "crew.person-name", name: "Ann" }]);
  coreHas("Ann");
  // The core's "Ann" matched and cleared the remembered pair. "Anna" differs again, so the name
  // goes out a second time.
  coreHas("Anna");
  expect(sent).toHaveLength(2);
});

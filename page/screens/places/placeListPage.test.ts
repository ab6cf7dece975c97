/*
 * Runs PlaceListPage with its calls mocked, and looks at the words it draws and the presses it
 * offers. The shared `made` object stands between them: `list` is what the next read gives, with
 * null for a list that is gone, and `changes` gathers what was sent. It isn't reset between tests,
 * so a test that needs a list sets it before opening the page.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { pressesIn, said } from "../../../test/made/said.ts";
import { PlaceListPage } from "./placeListPage.ts";

/**
 * Hoisted so that the mock factories, which are moved above the imports, can use it.
 */
const made = vi.hoisted(() => ({
  ...{ page: (): unknown => null, dialog: (): unknown => null },
  ...{ list: null as unknown, changes: [] as unknown[] },
}));
vi.mock("../../elements/dialogs.ts", () => ({
  openDialog: ({ content }: { content: () => unknown }) => {
    made.dialog = content;
  },
}));
vi.mock("../../elements/view.ts", async () => (await import("../../../test/made/shownView.ts")).viewInto(made));
vi.mock("../../model/places/placeLists.ts", () => ({ readPlaceList: async () => made.list }));
vi.mock("../../model/places/placeCalls.ts", () => ({
  // Notes the change before it may throw, so `changes` also holds those that were refused.
  changeList: async (_: string, change: unknown) => {
    made.changes.push(change);
    if (made.list === null) throw new Error("No such list");
  },
}));

test("a list that was deleted on another device is gone here too", async () => {
  const lists = {
    current: [{ id: "summer", name: "Summer", role: "owner", owner: null, places: [] }],
    // Empties the very array that the page looks in. Otherwise the page would go on showing the
    // device's own copy of the list.
    refresh: async () => void lists.current.splice(0),
    onChange() {},
  };
  const page = new PlaceListPage({ tasks: { open() {}, onClose() {} }, lists } as never);
  page.open("summer");
  await vi.waitFor(() => expect(said(made.page())).toContain("This list is gone."));
});

test("a list that is open is gone soon after its owner shares it no more", async () => {
  // Has to come before `open`, which starts the interval that this test moves forward.
  vi.useFakeTimers();
  made.list = { id: "summer", name: "Summer", role: "view", owner: "Ann", members: null, items: [] };
  const lists = { current: [], refresh: async () => {}, onChange() {} };
  const page = new PlaceListPage({ tasks: { open() {}, onClose() {} }, lists } as never);
  page.open("summer");
  // No time passes; this only lets the first read finish.
  await vi.advanceTimersByTimeAsync(0);
  expect(said(made.page())).toContain("Ann’s list");
  made.list = null;
  // A minute covers two turns of 30 seconds. The first finds null, and after that the page no
  // longer asks.
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  expect(said(made.page())).toContain("This list is gone.");
});

test("a change made while the last one is on its way goes after it", async () => {
  const item = { name: "Cove", kind: "anchorage", area: null, note: null, lon: 0, lat: 0 };
  const items = ["a", "b"].map((placeId) => ({ ...item, placeId }));
  made.list = { id: "summer", name: "Summer", role: "edit", owner: "Ann", members: null, items };
  const lists = { current: [], refresh: async () => {}, onChange() {} };
  const page = new PlaceListPage({ tasks: { open() {}, onClose() {} }, lists } as never);
  page.open("summer");
  await vi.waitFor(() => expect(said(made.page())).toContain("Cove"));
  // Each row gives two presses, opening the place and then removing it, so the removals are at 1
  // and 3.
  const [, removeFirst, , removeSecond] = pressesIn(made.page());
  // Both are pressed without waiting, so the second is asked for while the first is still under
  // way.
  removeFirst?.();
  removeSecond?.();
  await vi.waitFor(() => expect(made.changes).toEqual([{ p_remove: ["a"] }, { p_remove: ["b"] }]));

  // Deleted on another device meanwhile.
  made.list = null;
  // The mock now throws, and the page reads again after the failed change and gets null.
  removeFirst?.();
  await vi.waitFor(() => expect(said(made.page())).toContain("This list is gone."));
});

test("whoever shares a list reads, before and after, that the end of a friendship does not end it", async () => {
  const until =
    "A list stays shared until one of you ends it, even if you are no longer friends. Blocking someone ends it too.";
  // The same array stays in the list that was read, so a member pushed later shows at the next
  // drawing without another read.
  const members: object[] = [];
  made.list = { id: "summer", name: "Summer", role: "owner", owner: null, members, items: [] };
  const lists = { current: [], refresh: async () => {}, onChange() {} };
  const friends = () => [{ userId: "ben", name: "Ben", username: "" }];
  const page = new PlaceListPage({ tasks: { open() {}, onClose() {} }, lists, friends } as never);
  page.open("summer");
  await vi.waitFor(() => expect(said(made.page())).toContain("Share with a friend"));
  expect(said(made.page())).not.toContain(until);
  // There are no rows in this list, so the first press is the one that opens the sharing dialog.
  pressesIn(made.page())[0]?.();
  expect(said(made.dialog())).toContain(until);
  members.push({ userId: "ben", name: "Ben", role: "view" });
  expect(said(made.page())).toContain(until);
});

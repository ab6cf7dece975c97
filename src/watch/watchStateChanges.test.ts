import { expect, test } from "vitest";
import type { WatchState } from "./watchState.ts";
import { coalesceWatchState, DELTA_SECTIONS, mergeWatchState, WatchStateChanges } from "./watchStateChanges.ts";

const base: WatchState = { version: "v", stepCount: 1, lastInputKind: "fix", lastMonotonicMs: 5 };
/** Sections with as much in them as their merging looks at. */
const sections = (some: object): WatchState => ({ ...base, ...some });
const drag = (fields: object, time: number | null = 7): WatchState =>
  sections({ drag: { boot: 1, anchor: time === null ? null : { lat: 1, lon: 2, time }, ...fields } });

test("a section is sent when it changed, also when it became empty, and never again while it stands", () => {
  const changes = new WatchStateChanges();
  const all = Object.fromEntries(DELTA_SECTIONS.map((section) => [section, { of: section }]));
  const full = sections({ ...all, hazard: 1 });
  expect(changes.take(full)).toEqual(full);
  expect(changes.take(sections({ ...full, crew: { ...full.crew } }))).toEqual({ ...base, hazard: 1 });
  expect(changes.take(base)).toEqual(base);
  expect(changes.take(full)).toEqual({ ...base, hazard: 1 });
  expect(changes.take({ ...full, calls: null })).toEqual({ ...base, hazard: 1, calls: null });
});

const track = [[1, 2]] as const;
test.each([
  ["keeps the track of the same watch", drag({ track }), drag({ trackTail: track }), { track, trackTail: track }],
  ["keeps the tail too", drag({ track, trackTail: track }), drag({}), { track, trackTail: track }],
  ["not when the newer has a whole one", drag({ trackTail: track }), drag({ track: [] }), { track: [] }],
  ["not for another anchor", drag({ track }), drag({}, 8), {}],
  ["not without an anchor", drag({ track }, null), drag({}, null), {}],
  ["not after a restart", drag({ track }), drag({ boot: 2 }), { boot: 2 }],
  ["joins the events", drag({ events: ["a"] }), drag({ events: ["b"] }), { events: ["a", "b"] }],
])("two deltas that wait together: %s", (_, older, newer, expected) => {
  const { anchor, boot } = newer.drag ?? {};
  expect(coalesceWatchState(older, newer).drag).toEqual({ boot, anchor, ...expected });
});

test("a core without an anchor watch has no drag section, and a delta leaves the others in place", () => {
  const held = sections({ holds: 1, swing: 2 });
  expect(coalesceWatchState(held, { ...base, stepCount: 2 })).toEqual({ ...held, stepCount: 2 });
  expect(mergeWatchState(held, { ...base, swing: null })).toEqual({ ...held, swing: null });
});

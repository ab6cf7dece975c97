/*
 * Pins down how watch states are cut to deltas, how two waiting deltas join, and how a delta is
 * laid over a whole state. The cutter remembers what it sent, so its expectations depend on the
 * order of calls, while joining and merging work from their two arguments alone. Sections are
 * small dummies where nothing looks inside them; the account test drives a real AccountInbox, so
 * its generations and cursors come from there.
 */
import { expect, test } from "vitest";
import { recordOf } from "../json.ts";
import { AccountInbox } from "./crew/account/accountInbox.ts";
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
  // The copied crew has equal content, so a new object alone sends nothing; hazard is no delta
  // section and goes out each time.
  expect(changes.take(sections({ ...full, crew: { ...full.crew } }))).toEqual({ ...base, hazard: 1 });
  expect(changes.take(base)).toEqual(base);
  // A state without the sections does not clear what was remembered, so their return counts as
  // unchanged.
  expect(changes.take(full)).toEqual({ ...base, hazard: 1 });
  expect(changes.take({ ...full, calls: null })).toEqual({ ...base, hazard: 1, calls: null });
});

const track = [[1, 2]] as const;
// Without an anchor both times are undefined and thus equal, so only the check for a null anchor
// keeps the old track out.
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

test("of two deltas that wait together the page hears what changed in the account in both", () => {
  const inbox = new AccountInbox();
  const told = (joined: boolean, account: string, ...streams: string[]): WatchState => {
    inbox.view(account, joined);
    for (const stream of streams) {
      cursor += 1;
      inbox.receive({ v: 1, family: "records", stream, epoch: "e", cursor }, 100);
    }
    return sections({ inbox: inbox.take() });
  };
  let cursor = 0;
  // Drops v and family by position, so a frame reads as stream, epoch and cursor; the key order
  // written in told() matters.
  const heard = ({ inbox: changes }: WatchState) => [
    changes?.generation,
    ...(changes?.frames ?? []).map((frame) => Object.values(recordOf(frame)).slice(2).join()),
  ];
  // A track is recorded, and shared a moment later.
  let both = coalesceWatchState(told(true, "ann", "trips"), told(true, "ann", "track_links"));
  expect(heard(both)).toEqual([1, "trips,e,1", "track_links,e,2"]);
  // The connection is lost meanwhile, and there is more than a page reads.
  both = coalesceWatchState(both, told(false, "ann", "trips"));
  // The later trips frame replaces the earlier one and moves to the end, so the stream is named
  // once, with its newest cursor.
  expect(heard(both)).toEqual([2, "track_links,e,2", "trips,e,3"]);
  for (let n = 0; n < 70; n += 1) both = coalesceWatchState(both, told(false, "ann", `many${n}`));
  // The generation and 64 frames: 72 different streams were named, so the joined list is capped.
  expect(heard(both)).toHaveLength(65);
  expect(heard(coalesceWatchState(both, base))).toEqual(heard(both));
  // Cursor 74 follows the 3 + 70 frames before it; ann's frames are dropped on the change of
  // account, not joined.
  expect(heard(coalesceWatchState(both, told(true, "ben", "marks")))).toEqual([3, "marks,e,74"]);
  // Hosts that hand on the whole state each time tell it once too.
  const whole = mergeWatchState(both, told(true, "ben", "marks"));
  const next = mergeWatchState(whole, base);
  expect([heard(whole), heard(next)]).toEqual([[3, "marks,e,75"], [3]]);
  // An empty frame list of the same generation takes away nothing that still waits.
  expect(heard(coalesceWatchState(whole, next))).toEqual(heard(whole));
});

test("a core without an anchor watch has no drag section, and a delta leaves the others in place", () => {
  const held = sections({ holds: 1, swing: 2 });
  expect(coalesceWatchState(held, { ...base, stepCount: 2 })).toEqual({ ...held, stepCount: 2 });
  expect(mergeWatchState(held, { ...base, swing: null })).toEqual({ ...held, swing: null });
});

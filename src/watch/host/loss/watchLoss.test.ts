/*
 * Drives the guard through the one function that createWatchLoss() returns and checks its answers
 * on arming, presenting and restarting a tone. The guard keeps state between requests: an output
 * says whether the siren runs, a cut silences it, and a render then decides what plays at that
 * moment, so the order of calls within a test matters. Time is handed in as m and silentMs, which
 * lets a test jump over minutes without a clock.
 */
import { beforeEach, expect, it } from "vitest";
import { createWatchLoss } from "./watchLoss.ts";

let guard: ReturnType<typeof createWatchLoss>;
/**
 * By default a drag siren of a core that has just spoken. The fields are spread last, so a test
 * can override any of these.
 */
const render = (m: number, fields: object = {}) =>
  guard({ present: { op: "render", m, silentMs: 0, kind: "drag", anchorActive: true, ...fields } });

// Cuts, chimes and facts outlive a request, so a new guard keeps one test from silencing the next.
// The facts go in first because the loss summary behind a render is computed from them.
beforeEach(() => {
  guard = createWatchLoss();
  guard({ facts: { anchor: true } });
});

const ARM = { anchor: true, ownGps: true, gpsPresent: true, providerEnabled: true, fineGranted: true };
// A row changes only what it names in ARM, which by itself is not refused. A refused
// connectedDevice service does no harm while the phone's own GPS is used, since the plan then
// takes location; without that GPS nothing is left to run under.
it.each([
  [{}, { refuse: null, anchor: true, fgs: "location" }],
  [{ coreAnswered: true }, { refuse: "stale-anchor" }],
  [
    { coreAnswered: true, tracking: true },
    { refuse: null, staleAnchor: true, anchor: false },
  ],
  [{ anchor: false }, { refuse: "nothing-asked" }],
  [{ gpsPresent: false, providerEnabled: false }, { refuse: "NO_GPS" }],
  [{ providerEnabled: false }, { refuse: "GPS_OFF" }],
  [{ fineGranted: false }, { refuse: "gps-unusable" }],
  [{ refused: ["location"] }, { refuse: "foreground-refused" }],
  [{ refused: ["gps"] }, { refuse: "gps-refused" }],
  [{ refused: ["connectedDevice"] }, { refuse: null, fgs: "location" }],
  [
    { ownGps: false, fineGranted: false },
    { refuse: null, gps: false, fgs: "connectedDevice" },
  ],
  [{ ownGps: false, fineGranted: false, refused: ["connectedDevice"] }, { refuse: "foreground-refused" }],
])("asked to watch with %o plans %o", (facts, plan) => {
  expect(guard({ arm: { ...ARM, ...facts } })).toMatchObject(plan);
});

it("cuts a siren that has sounded for too long, until it turns on anew", () => {
  // Without soundingSinceM the siren never counts as begun anew, so its time restarts only when
  // dragging changes.
  const output = (m: number, dragging: boolean) =>
    guard({ present: { op: "output", m, dragging, anchorActive: true, anchor: {} } });
  expect(output(0, true)).toEqual({ edge: true, end: null });
  expect(render(134_000)).toMatchObject({ play: "presented", backstop: false });
  // 135_000 - 0 reaches the limit, so this render makes the cut and reports it once. The next one
  // finds the cut already made: still quiet, but no backstop.
  expect(render(135_000)).toMatchObject({ play: null, backstop: true, soundedMs: 135_000 });
  expect(render(136_000)).toMatchObject({ play: null, backstop: false });
  // Off and on are two edges, and an edge clears the cut. The time now runs from 138_000, so the
  // render sees 1000 ms.
  output(137_000, false);
  output(138_000, true);
  expect(render(139_000)).toMatchObject({ play: "presented" });
});

it("keeps a silenced alarm quiet while it lasts, and sounds the next one of its kind", () => {
  const alarm = (m: number, kind: string | null) => {
    guard({ present: { op: "output", m, dragging: false, kind, anchorActive: true, anchor: {} } });
    return Object(render(m, { kind })).play;
  };
  expect(alarm(0, "sounder")).toBe("presented");
  guard({ present: { op: "cut", kind: "sounder" } });
  // At 1000 the kind still equals the one that was cut. The output without a kind at 2000 clears
  // the cut, so the same kind may play at 600_000.
  expect([alarm(1000, "sounder"), alarm(2000, null), alarm(600_000, "sounder")]).toEqual([null, null, "presented"]);
});

it("gives a siren its whole time again once a silent core speaks", () => {
  guard({ present: { op: "output", m: 0, dragging: true, anchorActive: true, anchor: {} } });
  // A silence of 115_000 ms makes the core stale, which moves the siren's start to 135_000. The
  // limit is therefore reached at 270_000, not here.
  expect(render(135_000, { silentMs: 115_000 })).toMatchObject({ play: null, backstop: false });
  expect(render(140_000)).toMatchObject({ play: "presented" });
  expect(render(270_000)).toMatchObject({ play: null, backstop: true });
});

it.each([
  ["before it was cut", 124_000, null, "presented"],
  ["while it was cut", 140_000, null, "presented"],
  ["without a pause", 113_000, null, "presented"],
  ["after somebody silenced it", 124_000, "drag", null],
])("gives a siren that its core counts anew its whole time: %s", (_, againM, pressed, play) => {
  const speak = (fromM: number, untilM: number) => {
    // soundingSinceM stays the same through one run, so only the run's first output counts as
    // anew.
    const alarm = { dragging: true, soundingSinceM: fromM, kind: "drag", anchorActive: true, anchor: {} };
    for (let m = fromM; m <= untilM; m += 1000) guard({ present: { op: "output", m, ...alarm } });
  };
  speak(0, 112_000);
  if (pressed) guard({ present: { op: "cut", kind: pressed } });
  // The core last spoke at 112_000. With againM at 140_000 the silence is 27_000 ms, not yet
  // stale, so the siren's time runs on and it is cut at 139_000. A new count lifts that cut, but
  // not one that somebody pressed.
  render(againM - 1000, { silentMs: againM - 113_000 });
  speak(againM, againM + 134_000);
  expect(render(againM + 134_000)).toMatchObject({ play });
  expect(render(againM + 135_000)).toMatchObject({ play: null, backstop: play !== null });
});

it("presents no word of a silent core, and rings when it is dead", () => {
  // The core last spoke at 0, so the time and the silence are the same number.
  const silent = (silentMs: number) => render(silentMs, { silentMs });
  expect(silent(30_000)).toMatchObject({ play: "presented", stale: false });
  expect(silent(30_001)).toMatchObject({ play: null, stale: true });
  expect(silent(120_000)).toMatchObject({ play: "deadman", chime: 1 });
  expect(silent(125_000)).toMatchObject({ play: null, chime: 0 });
  expect(silent(1_020_000)).toMatchObject({ play: "deadman", chime: 1 });
  expect(render(1_030_000)).toMatchObject({ play: "presented", chime: -1 });
  // With the switch off the dead core no longer rings, yet its word stays stale.
  guard({ anchorAlarmOn: false });
  expect(silent(2_000_000)).toMatchObject({ play: null, stale: true });
});

it("sounds the siren of an anchor that the phone does not hold, until the phone ends the watch", () => {
  const output = (anchor: object | null) =>
    guard({ present: { op: "output", m: 0, dragging: true, kind: "drag", anchorActive: false, anchor } });
  // Any anchor in the output permits the siren, even an empty object and though the phone's own
  // watch is off. Forgetting drops that permission until an output brings an anchor again.
  output({});
  expect(render(1000, { anchorActive: false })).toMatchObject({ play: "presented" });
  guard({ present: { op: "forget" } });
  expect(render(2000, { anchorActive: false })).toMatchObject({ play: null });
  output(null);
  expect(render(3000, { anchorActive: false })).toMatchObject({ play: null });
});

it("says why an anchor watch has ended", () => {
  const output = (fields: object) => guard({ present: { op: "output", m: 0, anchorActive: true, ...fields } });
  expect(output({ anchor: null })).toMatchObject({ end: "core-lost" });
  expect(output({ anchor: null, raised: true })).toMatchObject({ end: "core-raised" });
});

it("lets a dying tone player wait longer each time", () => {
  const waits = [];
  for (let deaths = 0; deaths < 6; deaths += 1) waits.push(guard({ restart: { deaths, ranMs: 1000 } }));
  // The count is deaths + 1 and picks the wait: 0 gives 500. Five deaths make a count of 6, past
  // the table's end, and get the longest wait.
  expect(waits.map((wait) => Object(wait).waitMs)).toEqual([500, 1000, 2000, 4000, 8000, 8000]);
  // A run of 9000 ms is at least 8000, so the row of deaths starts over at 1.
  expect(guard({ restart: { deaths: 6, ranMs: 9000 } })).toEqual({ deaths: 1, waitMs: 500 });
});

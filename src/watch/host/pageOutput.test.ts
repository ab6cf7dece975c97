/*
 * Pushes made-up outputs through WatchPageOutput on a clock that the tests move, and records what
 * is sent and when. An output is merged into the one that waits, and a flush sends the result only
 * if it differs from the last one sent or carries something that counts as news by itself. The
 * last test puts similar states to ServiceNews, which shares the rule for a boat at the same spot.
 */
import { expect, test } from "vitest";
import { MadeClock } from "../../../test/made/madeClock.ts";
import { QUIET_OUTPUT } from "../../../test/made/quietCore.ts";
import type { DragView } from "../anchor/anchorView.ts";
import { made } from "../present/alarmKinds.ts";
import { DEADMAN } from "../present/deadman.ts";
import type { CoreOutput } from "../watchState.ts";
import { WatchPageOutput } from "./pageOutput.ts";
import { ServiceNews } from "./serviceNews.ts";

const fix = (time: number, more: Partial<DragView> = {}) => ({
  boot: 1,
  anchor: null,
  judged: time,
  judgedFixAt: time,
  judgedFix: { lat: 1, lon: 2, time },
  ...more,
});

const DRAG = made("drag", "", "");

let steps = 0;
/**
 * The step count differs in each output made here, so a test that expects silence also shows that
 * the count is no news.
 */
function output(fields: Partial<CoreOutput> = {}, state: object = {}): CoreOutput {
  steps += 1;
  const facts = { version: "v", stepCount: steps, lastInputKind: "fix", lastMonotonicMs: steps };
  return { ...QUIET_OUTPUT, state: { ...facts, ...state }, ...fields };
}

function page(stateOnly = false) {
  const clock = new MadeClock();
  const sent: { at: number; output: CoreOutput }[] = [];
  const send = (out: CoreOutput) => sent.push({ at: clock.m, output: out });
  return { clock, sent, out: new WatchPageOutput({ timers: clock, now: clock.mono, send, stateOnly }) };
}

test("the first output goes at once, the next ones together when 250 ms have passed", () => {
  const { clock, sent, out } = page();
  const deadman = { ...DEADMAN, watching: true, armed: false };
  out.push(output({}, { armed: 1 }));
  clock.pass(10);
  // At 10 a timer is set for the remaining 240 ms. The output at 100 joins what waits and does not
  // move that timer, so both go at 250.
  out.push(output({ log: [{ kind: "a" }], deadman }, { depth: 2 }));
  clock.pass(90);
  out.push(output({ log: [{ kind: "b" }], watchLine: "now" }, { crew: {} }));
  clock.pass(1_000);
  expect(sent.map(({ at }) => at)).toEqual([0, 250]);
  expect(sent[1]?.output).toMatchObject({
    log: [{ kind: "a" }, { kind: "b" }],
    deadman,
    watchLine: "now",
    state: { depth: 2, crew: {} },
  });
});

test("another alarm or a ring does not wait and takes along what did", () => {
  const { clock, sent, out } = page();
  out.push(output());
  clock.pass(10);
  out.push(output({}, { depth: 1 }));
  // The changed alarm flushes at once, and the depth that waited goes with it. The next output has
  // the same alarm, so there it is the ring that makes it urgent.
  out.push(output({ alarm: DRAG }));
  out.push(output({ alarm: DRAG, requests: [{ kind: "ring", call: null }] }));
  expect(sent).toHaveLength(3);
  expect(sent[1]?.output.state.depth).toBe(1);
  // A flush also clears the timer, or the page would be woken again for nothing.
  expect(clock.waiting).toBe(0);
});

// A delta section is news by being present, whatever it holds. Log rows count only where stateOnly
// is off. A quiet source's fix keeps its time in the comparison, so there a new time alone is
// news.
test.each([
  ["another step", output(), false, false],
  ["a new fix at the same spot", output({}, { drag: fix(9) }), false, false],
  ["a quiet source's fix", output({}, { drag: fix(9, { judgedFixQuiet: true }) }), true, true],
  ["a moved boat", output({}, { drag: fix(9, { judgedFix: { lat: 1, lon: 3, time: 9 } }) }), true, true],
  ["an unchanged section that is there", output({}, { drag: fix(9), instruments: {} }), true, true],
  ["a log row", output({ log: [{ kind: "a" }] }, { drag: fix(9) }), true, false],
])("%s: news for the page %s, by state alone %s", (_, next, whole, byState) => {
  for (const [stateOnly, told] of [
    [false, whole],
    [true, byState],
  ] as const) {
    const { clock, sent, out } = page(stateOnly);
    out.push(output({}, next.state.drag ? { drag: fix(1) } : {}));
    // More than 250 ms have passed, so the next push is judged at once and not left to a timer.
    clock.pass(300);
    out.push(next);
    expect(sent).toHaveLength(told ? 2 : 1);
  }
});

test("a boat that lies still wakes no page for clocks that went on, nor for a position that it has", () => {
  const { clock, sent, out } = page();
  // gpsTime - at is 5000 for any s, so the clock is 5 s ahead throughout and the growing numbers
  // are no news.
  const second = (s: number, more: object = {}) =>
    output({}, { observationClock: { gpsTime: 5000 + 1000 * s, at: 1000 * s }, foreground: { stopAtM: s }, ...more });
  out.push(second(1, { trackFix: fix(1) }));
  for (let s = 2; s < 9; s += 1) {
    clock.pass(1000);
    out.push(second(s));
  }
  expect(sent).toHaveLength(1);
  clock.pass(1000);
  // Here the difference falls from 5 s to 0, a change that the page cannot work out by itself.
  out.push(output({}, { observationClock: { gpsTime: 9000, at: 9000 } }));
  expect(sent).toHaveLength(2);
});

test("a service hears of sections and of what is presented, not of every step", () => {
  const news = new ServiceNews();
  expect(news.state(output({}, { drag: fix(1) }).state)).toBe(true);
  // The fix is at the same spot and observationClock is ignored, so the compared text stays the
  // same.
  expect(news.state(output({}, { drag: fix(2), observationClock: 5 }).state)).toBe(false);
  expect(news.state(output({}, { drag: fix(2), instruments: {} }).state)).toBe(true);
  expect(news.state(output({}, { drag: fix(2), armed: 1 }).state)).toBe(true);
  expect([output({ watchLine: "a" }), output({ watchLine: "a" })].map((out) => news.presentation(out))).toEqual([
    true,
    false,
  ]);
});

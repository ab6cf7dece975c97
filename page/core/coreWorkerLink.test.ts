/*
 * Plays the worker's side of CoreWorkerLink by hand under a made clock: a test lets a worker say
 * something, moves time on, and looks at what the link posted, presented and started. madeLink
 * gathers both ends, the workers made so far and the outputs told to onHost. The link asks for the
 * watch first and makes a worker only once that promise resolves, so time has to run, if only for
 * 10 ms, before a worker can hear or say anything.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CoreToPage, LeftWatch, PageToCore } from "../../src/coreHost/hostMessages.ts";
import { UNWATCHED } from "../../src/watch/anchor/dragSnapshot.ts";
import { DEADMAN } from "../../src/watch/present/deadman.ts";
import type { CoreOutput } from "../../src/watch/watchState.ts";
import { QUIET_OUTPUT, QUIET_SNAPSHOT } from "../../test/made/quietCore.ts";
import { type CoreWorker, CoreWorkerLink, type CoreWorkerOptions } from "./coreWorkerLink.ts";

/**
 * Answers nothing by itself: silence is the default, and each word of a core is one that a test
 * spoke.
 */
class MadeWorker implements CoreWorker {
  onmessage: CoreWorker["onmessage"] = null;
  onerror: CoreWorker["onerror"] = null;
  readonly heard: PageToCore[] = [];
  isEnded = false;

  postMessage(message: PageToCore): void {
    this.heard.push(message);
  }

  terminate(): void {
    this.isEnded = true;
  }

  /**
   * Goes nowhere before the link has set its handler, and again after restart has set it to null.
   */
  says(data: CoreToPage): void {
    this.onmessage?.({ data } as MessageEvent<CoreToPage>);
  }

  /**
   * Leaves out init and the pings that poll sends while the core runs, so the expected lists do
   * not depend on how often it polls.
   */
  get inputs(): unknown[] {
    return this.heard.flatMap((message) => (message.type === "input" ? [message.input.kind] : []));
  }
}

const state = (stepCount: number) => ({ version: "made", stepCount, lastInputKind: null, lastMonotonicMs: 0 });
const output = (more: Partial<CoreOutput> = {}): CoreOutput => ({
  ...QUIET_OUTPUT,
  state: state(1),
  watchLine: "Anchored",
  ...more,
});
const drag = { ...UNWATCHED, anchor: { lat: 43, lon: 16, time: 0 } };
const watching = output({
  state: { ...state(1), drag } as never,
  deadman: { ...DEADMAN, watching: true, armed: true },
});

type HoldWatch = CoreWorkerOptions["holdWatch"];

/**
 * By default the watch is this tab's at once and no earlier page left anything.
 */
function madeLink(
  holdWatch: HoldWatch = () => Promise.resolve(() => {}),
  leftBefore = (): LeftWatch | undefined => undefined,
) {
  const workers: MadeWorker[] = [];
  const newWorker = () => {
    const worker = new MadeWorker();
    workers.push(worker);
    return worker;
  };
  const link = new CoreWorkerLink({ newWorker, holdWatch, leftBefore });
  const presented: CoreOutput[] = [];
  link.core.onHost((out) => presented.push(out));
  // Asks anew at each call, so after a restart it is the newest worker. Before the first start it
  // is a throwaway that no link listens to.
  return { link, workers, presented, worker: () => workers.at(-1) ?? new MadeWorker() };
}

beforeEach(() => {
  // Has to come before a link is constructed: its constructor starts the poll interval, and its
  // fields read performance.now() already.
  vi.useFakeTimers();
  // The link logs each worker error and each hung worker, which these tests bring about on
  // purpose.
  vi.spyOn(console, "error").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("what was said early waits for the core; a delta is told as the whole state", async () => {
  const { link, worker } = madeLink();
  // No worker exists yet, so send keeps this behind the "started" input that the link holds from
  // its construction.
  link.core.input({ kind: "fix" });
  await vi.advanceTimersByTimeAsync(10);
  // Init alone goes out at the start. Held messages wait for the first "out", which shows that the
  // core runs.
  expect(worker().heard).toEqual([{ type: "init" }]);
  worker().says({ type: "out", out: output({ state: { ...state(1), aboard: undefined, swing: "grid" } as never }) });
  expect([worker().inputs, link.core.standing.state]).toEqual([["watch", "fix"], "running"]);
  worker().says({ type: "out", out: output({ state: state(2) }) });
  // The second output has no swing; it stays "grid" because heard merges each state into the one
  // before.
  expect(link.core.watchState).toMatchObject({ stepCount: 2, swing: "grid" });
});

test("an anchor dropped early still waits after many positions", async () => {
  const { link, worker } = madeLink();
  link.core.command({ type: "anchor.drop", lat: 43, lon: 16 });
  // With the "started" input and the command that makes 602 messages for 500 places, so 102
  // positions are shed and 498 remain.
  for (let i = 0; i < 600; i += 1) link.core.input({ kind: "fix" });
  await vi.advanceTimersByTimeAsync(10);
  worker().says({ type: "out", out: output() });
  expect(worker().inputs.slice(0, 3)).toEqual(["watch", "command", "fix"]);
  expect(worker().inputs).toHaveLength(500);
});

test("another tab's watch: nothing is kept for it, and this one starts when it ends", async () => {
  let release = () => {};
  const { link, workers, worker } = madeLink((others) => {
    // Called while the link is still being constructed, as holdWatch may do: the standing is
    // "other-tab" before madeLink returns.
    others("watches");
    return new Promise((resolve) => {
      // The executor runs at once, so release is the real one by the time the test calls it.
      release = () => resolve(() => {});
    });
  });
  link.core.command({ type: "anchor.raise" });
  expect([link.core.standing.state, workers.length]).toEqual(["other-tab", 0]);
  release();
  await vi.advanceTimersByTimeAsync(10);
  worker().says({ type: "out", out: output() });
  // Even the "started" input is gone: the other tab's watch emptied what was held, and send
  // dropped the command.
  expect([link.core.standing.state, worker().inputs]).toEqual(["running", []]);
});

test("a core that fell silent: its line after half a minute, a new worker after one, a chime after two", async () => {
  const { link, workers, presented, worker } = madeLink();
  await vi.advanceTimersByTimeAsync(10);
  worker().says({ type: "out", out: watching });
  // Counted from the core's only word, the steps of this test end at 29, 37, 77 and 137 seconds.
  await vi.advanceTimersByTimeAsync(29_000);
  expect(presented).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(8000);
  const { watchLine } = DEADMAN;
  const state = { drag: { distanceStale: true }, presentation: { liveness: { statusLine: watchLine } } };
  expect(presented.at(-1)).toMatchObject({ watchLine, alarm: null, sound: null, state });
  expect(link.core.watchState).toMatchObject(state);
  expect(workers).toHaveLength(1);
  // Past 60 s of silence the worker is ended, and the next one follows after the first wait of 1
  // s.
  await vi.advanceTimersByTimeAsync(40_000);
  expect([workers.length, workers[0]?.isEnded]).toEqual([2, true]);
  await vi.advanceTimersByTimeAsync(60_000);
  // The second worker is silent too, yet the chime is not repeated within this time.
  expect(presented.filter(({ sound }) => sound !== null)).toHaveLength(1);
});

test("a worker that never says a word is replaced, and the page says so", async () => {
  const { link, workers } = madeLink();
  await vi.advanceTimersByTimeAsync(59_000);
  expect([workers.length, link.core.standing.state]).toEqual([1, "starting"]);
  await vi.advanceTimersByTimeAsync(10_000);
  // The new worker does not turn "failed" back into "starting"; only its first output changes what
  // the page says.
  expect([workers.length, workers[0]?.isEnded, link.core.standing.state]).toEqual([2, true, "failed"]);
});

test("each worker is told what the one before it left, and the first what the page before did", async () => {
  const before = { watching: true, anchor: true };
  const { link, workers, worker } = madeLink(undefined, () => before);
  await vi.advanceTimersByTimeAsync(10);
  const left = { ...before, snapshot: QUIET_SNAPSHOT };
  // Kept in the core's handle, where start prefers it to leftBefore. Its snapshot is what makes
  // isKept false.
  worker().says({ type: "left", left });
  worker().says({ type: "out", out: watching });
  expect(link.core.isKept).toBe(false);
  worker().onerror?.({ message: "out of memory" } as ErrorEvent);
  await vi.advanceTimersByTimeAsync(2000);
  expect(workers.map(({ heard }) => heard[0])).toEqual([
    { type: "init", left: before },
    { type: "init", left },
  ]);
});

test("after the device slept, another core goes on from the store", async () => {
  const { workers, worker } = madeLink();
  await vi.advanceTimersByTimeAsync(10);
  worker().says({ type: "out", out: watching });
  // Ends the worker at once, without waiting for the 60 s that a silent one is given.
  worker().says({ type: "slept" });
  await vi.advanceTimersByTimeAsync(2000);
  expect([workers.length, workers[0]?.isEnded]).toEqual([2, true]);
});

test("a core that died is told its settings again", async () => {
  const { link, worker } = madeLink();
  // Heard before the link counts the core as running, so the command is held and then flushed with
  // the rest. The second life is told only because restart stood the core at "starting" in
  // between; an unchanged "running" tells nobody.
  link.core.onStanding(({ state }) => {
    if (state === "running") link.core.command({ type: "instruments.link", link: null });
  });
  for (let life = 0; life < 2; life += 1) {
    await vi.advanceTimersByTimeAsync(5000);
    worker().says({ type: "out", out: output() });
    // Only the first of a page's cores is a new start, after which a stop that was silenced is told again.
    expect(worker().inputs).toEqual(life === 0 ? ["watch", "command"] : ["command"]);
    worker().onerror?.({ message: "out of memory" } as ErrorEvent);
  }
});

test("a core that answers without news gets its own presentation back", async () => {
  const { presented, worker } = madeLink();
  await vi.advanceTimersByTimeAsync(10);
  worker().says({ type: "out", out: watching });
  await vi.advanceTimersByTimeAsync(40_000);
  const { alarm, sound } = DEADMAN;
  // No state comes with a guard frame, so the link shows the output it had replaced, with the
  // frame's alarm, sound and line.
  worker().says({ type: "guard", frame: { alarm, sound, watchLine: "Anchored" } });
  expect(presented.at(-1)).toMatchObject({ watchLine: "Anchored", alarm, sound });
  const told = presented.length;
  // Nothing is replaced any more, so this frame only counts as a sign of life and presents
  // nothing.
  worker().says({ type: "guard", frame: { alarm, sound, watchLine: "Anchored" } });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(presented).toHaveLength(told);
});

test("a core that cannot start says why, and is tried again ever later", async () => {
  const { link, workers, worker } = madeLink();
  // Each failure here comes soon after its start, so the count grows and the wait doubles. The
  // third also gives up the watch and asks for it again, and still waits its 4 s.
  for (const waitMs of [1000, 2000, 4000]) {
    await vi.advanceTimersByTimeAsync(10);
    const tried = workers.length;
    worker().says({ type: "failed", error: "" });
    // An empty error is told as null.
    expect(link.core.standing).toEqual({ state: "failed", error: null });
    await vi.advanceTimersByTimeAsync(waitMs - 100);
    expect(workers).toHaveLength(tried);
    await vi.advanceTimersByTimeAsync(100);
    expect(workers).toHaveLength(tried + 1);
  }
  worker().says({ type: "out", out: output() });
  expect(link.core.standing.state).toBe("running");
});

test("a core that dies again and again is heard of, though each new one speaks", async () => {
  const { presented, worker } = madeLink();
  // 160 s in all. Once a wait outlasts 4 s, worker() is still the ended one with its handlers
  // cleared, and that turn does nothing.
  for (let life = 0; life < 40; life += 1) {
    await vi.advanceTimersByTimeAsync(4000);
    worker().says({ type: "out", out: watching });
    worker().onerror?.({ message: "out of memory" } as ErrorEvent);
  }
  expect(presented.filter(({ sound }) => sound !== null)).toHaveLength(1);
});

test("the third failed start in a row gives another tab its turn; without one this tab goes on trying", async () => {
  const asked: string[] = [];
  const { workers, worker } = madeLink(() => {
    asked.push("asks");
    return Promise.resolve(() => asked.push("gives up"));
  });
  for (let start = 1; start <= 4; start += 1) {
    await vi.advanceTimersByTimeAsync(10_000);
    expect(workers).toHaveLength(start);
    worker().says({ type: "failed", error: "held" });
  }
  // The third failure gives up and asks again, which sets the count back to 0; the fourth is thus
  // the first of a new row.
  expect(asked).toEqual(["asks", "gives up", "asks"]);
});

test("a tab that gave its watch up to another one tells of no silent core, and of none when it watches again", async () => {
  let takeBack = () => {};
  let asked = 0;
  const { presented, worker } = madeLink((others) => {
    asked += 1;
    if (asked === 1) return Promise.resolve(() => {});
    others("watches");
    return new Promise((resolve) => {
      takeBack = () => resolve(() => {});
    });
  });
  await vi.advanceTimersByTimeAsync(10);
  worker().says({ type: "out", out: watching });
  // A core that had run is no failed start, so three more failures are needed before the watch is
  // given up.
  worker().onerror?.({ message: "out of memory" } as ErrorEvent);
  for (let start = 1; start <= 3; start += 1) {
    await vi.advanceTimersByTimeAsync(5000);
    worker().says({ type: "failed", error: "held" });
  }
  expect(asked).toBe(2);
  // Far longer than any silence would be let pass, but poll keeps resetting the guard while the
  // watch is another tab's.
  await vi.advanceTimersByTimeAsync(600_000);
  takeBack();
  // Having the watch again is not enough: the wait after the last failure runs from here, before a
  // worker is made.
  await vi.advanceTimersByTimeAsync(10_000);
  worker().says({ type: "out", out: watching });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(presented.filter(({ watchLine }) => watchLine !== "Anchored")).toEqual([]);
});

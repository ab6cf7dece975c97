/*
 * Steps a `PageWork` by hand: its frames, idle moments and turns land in queues that run only when
 * a test passes them, and its clock moves only by `spend`. A test therefore shows which queue a
 * piece of work waits in, by passing one queue and looking at what was done.
 */
import { expect, test } from "vitest";
import { PageWork } from "./pageWork.ts";

/** A page whose frames, idle moments and turns come when the test says so. */
function made() {
  const queues = { painted: [], idle: [], nextTurn: [] } as Record<"painted" | "idle" | "nextTurn", (() => void)[]>;
  let isHidden = false;
  let nowMs = 0;
  let hear = () => {};
  const runner = new PageWork({
    isHidden: () => isHidden,
    onSight: (told) => {
      hear = told;
    },
    painted: (run) => queues.painted.push(run),
    idle: (run) => queues.idle.push(run),
    nextTurn: (run) => queues.nextTurn.push(run),
    nowMs: () => nowMs,
  });
  return {
    runner,
    spend: (ms: number) => {
      nowMs += ms;
    },
    hide(hidden: boolean) {
      isHidden = hidden;
      hear();
    },
    async pass(queue: keyof typeof queues) {
      // Emptied before running, so what a callback queues waits for the next pass. The timer after
      // it lets promise steps go on, which may fill another queue.
      for (const run of queues[queue].splice(0)) run();
      await new Promise((resolve) => setTimeout(resolve));
    },
  };
}

test("work waits for an idle moment, and after a return until the page was seen; a hidden page does it in turns", async () => {
  const { runner, pass, hide } = made();
  const done: string[] = [];
  const add = (name: string) => void runner.work(name, 1, () => done.push(name));
  add("idle");
  await pass("painted");
  expect(done).toEqual([]);
  await pass("idle");
  expect(done).toEqual(["idle"]);

  hide(true);
  add("hidden");
  await pass("nextTurn");
  expect(done).toEqual(["idle", "hidden"]);

  hide(false);
  add("returned");
  // Nothing is queued here yet: after the return the work is held back until the painted pass, and
  // only then asks for an idle moment.
  await pass("idle");
  expect(done).toHaveLength(2);
  await pass("painted");
  await pass("idle");
  expect(done).toEqual(["idle", "hidden", "returned"]);
});

test("work goes on when the page is hidden again before it was seen", async () => {
  const { runner, pass, hide } = made();
  hide(true);
  hide(false);
  let isDone = false;
  void runner.yield().then(() => {
    isDone = true;
  });
  // Hiding lets the held work go at once. It enters the turn queue during the wait inside the
  // painted pass, so that pass has to come first.
  hide(true);
  await pass("painted");
  await pass("nextTurn");
  expect(isDone).toBe(true);
});

test("each kind's cost is counted, also of work that fails", async () => {
  const { runner, pass, spend } = made();
  const folded = runner.work("fold", 3, async () => spend(5));
  await pass("idle");
  await folded;
  const failed = runner.work("fold", 4, () => {
    spend(7);
    throw new Error("full");
  });
  // Attached before the pass that makes the work fail, so the rejection never goes unhandled.
  const refusal = expect(failed).rejects.toThrow("full");
  await pass("idle");
  await refusal;
  // Sizes 3 + 4 and times 5 + 7 add up; the longest is the greater of 5 and 7.
  expect(runner.figures.get("fold")).toEqual({ runs: 2, size: 7, totalMs: 12, longestMs: 7 });
});

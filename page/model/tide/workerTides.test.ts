/*
 * Checks that `WorkerTides` brings answers to those who asked, through restarts of the worker and
 * while it cannot start. The first test plays the port by hand and calls the restart hook itself.
 * The second joins a `PageWorker`, `WorkerTides` and two lookups, so that a failed start and a
 * later good one pass through the whole chain.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { TideAnswer, TideRequest } from "../../../src/compute/computeMessages.ts";
import { PageWorker } from "../../run/pageWorker.ts";
import { newTideLookup } from "./newTideLookup.ts";
import { WorkerTides } from "./workerTides.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("each who asks for a tide hears of his own, also from a worker that was started anew", async () => {
  const posted: TideRequest[] = [];
  let restart = () => {};
  const tides = new WorkerTides({
    ...{ post: (request) => posted.push(request), isLost: false, onLost: () => {} },
    onRestart: (hear) => {
      restart = hear;
    },
  });
  const gone = new AbortController();
  const asked = [tides.modelAt(2, 46), tides.modelAt(3, 46), tides.modelAt(4, 46, gone.signal)];
  // An abort does not withdraw the request: it is posted again with the others, and its caller is
  // rejected once the answer comes.
  gone.abort(new Error("gone"));
  restart();
  const again = posted.slice(3);
  expect(again).toEqual(posted.slice(0, 3));
  // Answered in reverse order, so a match by order instead of by `id` would give the callers the
  // wrong results.
  for (const { id, lon } of again.reverse()) {
    tides.take({ type: "tide", id, model: null, ...(lon === 3 && { failure: "HTTP 404" }) });
  }
  expect(await Promise.allSettled(asked)).toMatchObject([
    { value: null },
    { reason: { message: "HTTP 404" } },
    { reason: { message: "gone" } },
  ]);
  // The answered requests have been forgotten, so nothing is posted again.
  restart();
  expect(posted).toHaveLength(6);
});

test("while the worker cannot be started a tide has failed, and it comes with the start that succeeds", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("ErrorEvent", class {});
  let canStart = false;
  class MadeWorker {
    onmessage: ((event: { readonly data: TideAnswer }) => void) | null = null;
    onerror: ((event: object) => void) | null = null;
    /**
     * Fixed when the worker is made: one that was made while starts fail stays dead after
     * `canStart` turns true.
     */
    private readonly runs = canStart;
    constructor() {
      if (!canStart) setTimeout(() => this.onerror?.({}), 100);
    }
    postMessage({ id }: TideRequest) {
      if (this.runs) this.onmessage?.({ data: { type: "tide", id, model: null } });
    }
    terminate() {}
  }
  const worker = new PageWorker<TideRequest, TideAnswer>(() => new MadeWorker() as never);
  const tides = new WorkerTides(worker);
  worker.onMessage((answer) => tides.take(answer));
  const lookups = [newTideLookup(tides, () => {}), newTideLookup(tides, () => {})];
  const failed = { state: "unknown", why: "failed" };
  // One asks while the worker is started, the other once that has failed.
  for (const lookup of lookups) {
    lookup.at(2, 46);
    await vi.advanceTimersByTimeAsync(500);
    expect(lookup.at(2, 46)).toEqual(failed);
  }
  await vi.advanceTimersByTimeAsync(700_000);
  canStart = true;
  // The lookups' own waits may have grown up to five minutes by now. The good start reaches them
  // through `restarted`, which calls `tryNow`.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(lookups.map((lookup) => lookup.at(2, 46))).toEqual([{ state: "none" }, { state: "none" }]);
});

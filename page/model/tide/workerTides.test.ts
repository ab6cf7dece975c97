import { expect, test } from "vitest";
import type { TideRequest } from "../../../src/compute/computeMessages.ts";
import { WorkerTides } from "./workerTides.ts";

test("each who asks for a tide hears of his own, also from a worker that was started anew", async () => {
  const posted: TideRequest[] = [];
  const tides = new WorkerTides({ post: (request) => posted.push(request) });
  const gone = new AbortController();
  const asked = [tides.modelAt(2, 46), tides.modelAt(3, 46), tides.modelAt(4, 46, gone.signal)];
  gone.abort(new Error("gone"));
  tides.workerRestarted();
  const again = posted.slice(3);
  expect(again).toEqual(posted.slice(0, 3));
  for (const { id, lon } of again.reverse()) {
    tides.take({ type: "tide", id, model: null, ...(lon === 3 && { failure: "HTTP 404" }) });
  }
  expect(await Promise.allSettled(asked)).toMatchObject([
    { value: null },
    { reason: { message: "HTTP 404" } },
    { reason: { message: "gone" } },
  ]);
  tides.workerRestarted();
  expect(posted).toHaveLength(6);
});

/*
 * Drives `sharedRead` with a hand-settled read, so that each test decides when callers leave and
 * when the result arrives. `madeRead` gives its callers one map and one key, and records the stop
 * signal of each started read. The tests count those signals to tell joining from starting anew,
 * and look at `aborted` to see whether a read was called off.
 */
import { expect, test } from "vitest";
import { type SharedReads, sharedRead } from "./sharedRead.ts";

/**
 * Calling off waits for a zero-delay timer, so promise callbacks alone would check too early.
 */
const nextTask = () => new Promise((resolve) => setTimeout(resolve, 5));

/** A read that ends when it is told to. */
function madeRead() {
  const reads: SharedReads<string> = new Map();
  const started: AbortSignal[] = [];
  let end: (answer: string | Error) => void = () => undefined;
  const read = (signal?: AbortSignal) =>
    sharedRead(
      reads,
      "tile",
      (stop) => {
        started.push(stop);
        return new Promise((resolve, reject) => {
          end = (answer) => (typeof answer === "string" ? resolve(answer) : reject(answer));
        });
      },
      signal,
    );
  // The wrapper looks `end` up at each call; handing out the variable itself would freeze the
  // initial no-op.
  return { read, started, end: (answer: string | Error) => end(answer) };
}

test("callers share one read, and it goes on as long as one of them waits", async () => {
  const { read, started, end } = madeRead();
  const [one, other] = [new AbortController(), new AbortController()];
  const first = read(one.signal);
  const second = read(other.signal);
  one.abort(new Error("left"));
  await expect(first).rejects.toThrow("left");
  await nextTask();
  expect([started.length, started[0]?.aborted]).toEqual([1, false]);
  end("pixels");
  expect(await second).toBe("pixels");

  const third = read(other.signal);
  other.abort();
  // Somebody else comes in the same task: the read is kept.
  const fourth = read();
  await expect(third).rejects.toThrow();
  await nextTask();
  expect(started[1]?.aborted).toBe(false);
  end("more");
  expect(await fourth).toBe("more");
  // An aborted signal is refused before the map is looked at, so the count below stays at 2.
  await expect(read(other.signal)).rejects.toThrow();
  expect(started.length).toBe(2);
});

test("a read that nobody waits for is called off, and one that failed is tried anew", async () => {
  const { read, started, end } = madeRead();
  const stop = new AbortController();
  const left = read(stop.signal);
  stop.abort();
  await expect(left).rejects.toThrow();
  await nextTask();
  expect(started[0]?.aborted).toBe(true);
  const failing = read();
  end(new Error("no network"));
  await expect(failing).rejects.toThrow("no network");
  // The failed read left the map before its caller saw the rejection, so this starts the third:
  // one called off, one failed, one answered.
  const again = read();
  end("there");
  expect([await again, started.length]).toEqual(["there", 3]);
});

// Lets a worker answer its other messages while long work runs.
import type { Pause } from "../../src/compute/steps.ts";

export type { Pause } from "../../src/compute/steps.ts";

/** So long work may run before others have their turn. */
const SLICE_MS = 8;

let channel: MessageChannel | undefined;
const waiting: (() => void)[] = [];

/** Resolves once the messages that wait by now were handled. A timer would take four milliseconds. */
export function yieldTurn(): Promise<void> {
  if (!channel) {
    channel = new MessageChannel();
    channel.port1.onmessage = () => waiting.shift()?.();
  }
  const { port2 } = channel;
  return new Promise((resolve) => {
    waiting.push(resolve);
    port2.postMessage(null);
  });
}

/** A pause that gives others their turn whenever a slice of time is used up. */
export function timeSlice(signal?: AbortSignal): Pause {
  let startedAt = performance.now();
  return async () => {
    signal?.throwIfAborted();
    if (performance.now() - startedAt < SLICE_MS) return;
    await yieldTurn();
    startedAt = performance.now();
    signal?.throwIfAborted();
  };
}

/** Runs one piece of work after the other, with turns for others between them. */
export function oneByOne(): <Result>(work: () => Promise<Result>) => Promise<Result> {
  const pause = timeSlice();
  let last: Promise<unknown> = Promise.resolve();
  return (work) => {
    const result = last.then(pause).then(work);
    last = result.catch(() => undefined);
    return result;
  };
}

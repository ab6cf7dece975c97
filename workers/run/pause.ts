// Lets a worker answer its other messages while long work runs.
import type { Pause } from "../../src/compute/workSteps.ts";

export type { Pause } from "../../src/compute/workSteps.ts";

/** So long work may run before others have their turn. */
const SLICE_MS = 8;

let channel: MessageChannel | undefined;
const waiting: (() => void)[] = [];
/** All long work of a worker shares its turns: each with one of its own, others would wait for their sum. */
let turnStartedAt = 0;

/** Resolves once the messages that wait by now were handled. A timer would take four milliseconds. */
export function yieldTurn(): Promise<void> {
  if (!channel) {
    channel = new MessageChannel();
    channel.port1.onmessage = () => {
      turnStartedAt = performance.now();
      for (const goOn of waiting.splice(0)) goOn();
    };
  }
  const { port2 } = channel;
  return new Promise((resolve) => {
    waiting.push(resolve);
    if (waiting.length === 1) port2.postMessage(null);
  });
}

/** A pause that gives others their turn whenever a slice of time is used up. */
export function timeSlice(signal?: AbortSignal): Pause {
  return async () => {
    signal?.throwIfAborted();
    if (performance.now() - turnStartedAt < SLICE_MS) return;
    await yieldTurn();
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

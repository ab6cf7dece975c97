// Room for what cannot be fetched or made again: where the device has none left, charts are given up for it.
import { BLOCK_CHANNEL, blocksName, type ClientMessage } from "../src/data/blocks/blockChannel.ts";

/** Some days of positions. */
const ROOM_BYTES = 32 * 2 ** 20;
/** Many writes may fail at once. */
const LEAST_APART_MS = 2000;

export function isDiskFull(error: unknown): boolean {
  return error instanceof Error && error.name === "QuotaExceededError";
}

let askedMs = Number.NEGATIVE_INFINITY;

/** Whoever could not write tries again in any case. */
export function askForRoom(): void {
  const nowMs = performance.now();
  if (nowMs - askedMs < LEAST_APART_MS || typeof BroadcastChannel === "undefined") return;
  askedMs = nowMs;
  const channel = new BroadcastChannel(blocksName(BLOCK_CHANNEL, Reflect.get(globalThis, "name")));
  channel.postMessage({ t: "room", bytes: ROOM_BYTES } satisfies ClientMessage);
  channel.close();
}

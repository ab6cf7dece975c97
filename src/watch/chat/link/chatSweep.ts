// Stops waiting for devices that left, and for devices and servers that never answered.
import type { CrewStepContext } from "../../context.ts";
import type { ChatState } from "../chatState.ts";
import { isCrewThread } from "../chatThreads.ts";
import { setReadItems } from "../messages/readItems.ts";
import { KEEP_MS, maybeRelease } from "../messages/releaseRule.ts";
import type { ChatEntry } from "../store/chatEntry.ts";
import { forgetOwed } from "./owedItems.ts";
import { messageTakers, readTakers } from "./waitedDevices.ts";

export const SWEEP_MS = 60_000;
/** What the server does not take in a month it never will. */
export const GIVE_UP_MS = 30 * 86_400_000;

/**
 * The order matters: dropDevices clears `o` and giveUp clears `u` and `l`, which maybeRelease
 * checks, so a body can go in the same pass. The loop runs over a copy because a release may
 * change the live entries.
 */
export function sweep(chat: ChatState, c: CrewStepContext): void {
  const takersOf = takersByThread(chat);
  for (const entry of [...chat.store.live.values()]) {
    if (entry.o) dropDevices(chat, c, entry, takersOf(entry.h));
    giveUp(chat, c, entry);
    maybeRelease(chat, c, entry);
  }
  sweepReadItems(chat, c);
  chat.sweptM = c.m;
}

/**
 * Each thread's takers are worked out once per sweep, however many entries it has.
 */
function takersByThread({ device }: ChatState): (thread: string) => ReadonlySet<string> {
  const known = new Map<string, ReadonlySet<string>>();
  return (thread) => {
    const takers = known.get(thread) ?? new Set(messageTakers(device.facts, thread));
    known.set(thread, takers);
    return takers;
  };
}

function dropDevices(chat: ChatState, c: CrewStepContext, entry: ChatEntry, takers: ReadonlySet<string>): void {
  const { o: owed = [], i: id, s } = entry;
  // From KEEP_MS on nobody is waited for, not even devices still aboard. Before that, owed [a, b,
  // c] with takers a and c leaves [a, c], and b is forgotten.
  const still = c.t - s >= KEEP_MS ? [] : owed.filter((to) => takers.has(to));
  if (still.length === owed.length) return;
  for (const to of owed) if (!still.includes(to)) forgetOwed(chat, to, "msg", id);
  // An empty list would still count as owed in maybeRelease, so the field goes altogether.
  if (still.length > 0) entry.o = still;
  else delete entry.o;
  chat.store.touch(entry);
}

function giveUp({ store, device, putRetries }: ChatState, c: CrewStepContext, entry: ChatEntry): void {
  if (c.t - entry.s < GIVE_UP_MS) return;
  // Age alone ends the wait for `l`. For `u` the line must also be a crew's and have an entry in
  // putRetries; otherwise `u` stays and keeps the body, however old the line is.
  const isRefused = entry.u !== undefined && isCrewThread(entry.h) && putRetries.has(entry.i);
  if (!isRefused && !entry.l) return;
  if (isRefused) {
    delete entry.u;
    device.dirty = true;
  }
  delete entry.l;
  store.touch(entry);
}

function sweepReadItems(chat: ChatState, c: CrewStepContext): void {
  if (chat.readItems.length === 0) return;
  const { facts } = chat.device;
  const [crew, own] = [readTakers(facts, false), readTakers(facts, true)];
  let isChanged = false;
  const items = chat.readItems.flatMap((item) => {
    // `d` marks the reads of a direct thread, which wait for devices of this account and not for
    // the whole crew.
    const takers = item.d ? own : crew;
    const still = c.t - item.t >= KEEP_MS ? [] : item.o.filter((to) => takers.includes(to));
    if (still.length === item.o.length) return [item];
    isChanged = true;
    for (const to of item.o) if (!still.includes(to)) forgetOwed(chat, to, "read", item.i);
    return still.length > 0 ? [{ ...item, o: still }] : [];
  });
  if (isChanged) setReadItems(chat, items);
}

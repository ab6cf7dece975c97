// When the link is to be stepped next.
import type { TickLink } from "./linkTick.ts";

/**
 * Monotonic ms, a whole number, and always after the last step: what was due then is done, and a deadline in the past
 * would wake the core again and again. Null: nothing waits.
 */
export function linkDue(link: TickLink): number | null {
  const { channel, hist, transport, pairing, answerer, seats, people, ends, camera, folders, lastM } = link;
  let next = Number.POSITIVE_INFINITY;
  const take = (atM: number | null): void => {
    if (atM !== null && atM > lastM && atM < next) next = atM;
  };
  for (const piece of [channel, hist, transport, pairing, answerer, seats, people, ends, camera]) take(piece.due());
  for (const folder of folders) folder.due?.().forEach(take);
  return Number.isFinite(next) ? Math.ceil(next) : null;
}

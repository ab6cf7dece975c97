// Which device sends which of the boat's readings: every device comes to the same answer by itself.
import type { MemberWants, RelayAdvert } from "./relayAdvert.ts";
import type { RelayDecision, RelayFacts } from "./relayFacts.ts";

/** Keeps nothing across a restart: the next adverts tell all of it again. */
export interface InstrumentRelay {
  /** `frame`: which one brought the advert. An older one of the same device changes nothing. */
  observe(member: string, advert: RelayAdvert, m: number, frame: { readonly dev: string; readonly seq: number }): void;
  step(facts: RelayFacts, m: number): RelayDecision;
  /** When the decision can change without a new fact, monotonic ms. */
  due(): number | null;
  /** The member has gone, or is another device now. */
  forget(member: string): void;
  /** Another crew: it begins anew. */
  clear(): void;
  wantsOf(member: string, selfId: string): MemberWants;
  /** It takes something from this device. */
  fedBy(member: string, selfId: string): boolean;
  /** Its build says what it wants. */
  speaks(member: string): boolean;
  screenOff(member: string): boolean;
  /** Its screen is off, and it takes nothing from anybody. */
  quiet(member: string): boolean;
}

// Asks the backend whose boat the crew's vessel is.
import type { CrewStepContext } from "../../context.ts";
import type { CoreInput } from "../../input.ts";

/** "mine": this account's. */
export type Seat = "mine" | "other" | "none";

export interface CrewSeatReader {
  /** `crew`: null in none. Answers a seat in the step in which it was read. */
  step(c: CrewStepContext, crew: SeatFacts | null, fetched: CoreInput | null): Seat | null;
  /** Nobody has held the seat for longer than is tolerated. */
  unclaimed(m: number): boolean;
  due(): number | null;
}

export interface SeatFacts {
  readonly crewId: string;
  readonly vesselId: string | null;
  readonly boatProof: string;
}

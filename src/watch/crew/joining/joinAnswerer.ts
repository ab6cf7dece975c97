// Answers requests to join that came through the backend, with an invite.
import type { CrewStepContext } from "../../context.ts";
import type { CoreInput } from "../../input.ts";
import type { Replica } from "../document/replica.ts";

export interface JoinAnswerer {
  /** `requests`: the boat's pending ones, unread, in the step in which the backend sent them. */
  step(c: CrewStepContext, crew: Replica | null, fetched: CoreInput | null, requests: readonly unknown[] | null): void;
  due(): number | null;
}

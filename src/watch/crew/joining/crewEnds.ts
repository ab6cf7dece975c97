// Tells the backend of ended crews and removed members until it knows, and asks whether this crew has ended.
import type { CrewStepContext } from "../../context.ts";
import type { CoreInput } from "../../input.ts";

export interface CrewEnds {
  /** Each token says that a crew ended, or that a member was removed from one. */
  ended(c: CrewStepContext, tokens: readonly string[]): void;
  /** `crew`: this crew's two tokens, null in none. Answers what the backend said of it. */
  step(c: CrewStepContext, crew: CrewEndTokens | null, fetched: CoreInput | null): "ended" | "removed" | null;
  due(): number | null;
}

export interface CrewEndTokens {
  readonly end: string;
  /** That this device was removed. */
  readonly removed: string;
}

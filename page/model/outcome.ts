// How an action of the user ended.
import type { Worded } from "../../src/i18n/index.ts";

/** A refusal carries the words to show for it, where there are any. */
export interface Outcome {
  readonly ok: boolean;
  readonly message?: string | undefined;
}

/** One whose words stay in sight: another language may be chosen meanwhile. */
export interface StandingOutcome {
  readonly ok: boolean;
  readonly message?: Worded | undefined;
}

// Runs what the crew itself does not depend on: whatever it throws costs that piece of work alone.
import type { CrewStepContext } from "../../context.ts";
import { errorText } from "../../core/guarded.ts";

/** A throw becomes a log row of that kind. */
export function guard(c: Pick<CrewStepContext, "log">, kind: string, run: () => void): void {
  try {
    run();
  } catch (thrown) {
    c.log(kind, { message: errorText(thrown) });
  }
}

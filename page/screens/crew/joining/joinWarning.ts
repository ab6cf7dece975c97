// What a device that waits to join is told when nobody answers.
import type { MessageKey } from "../../../../src/i18n/index.ts";
import type { CrewView } from "../../../../src/watch/crew/crewView.ts";

/** So long it looks for a way before it says that there is none. */
const LINK_WAIT_MS = 10_000;
/** It asks every five seconds. With one wrong letter in the code it asks where nobody listens. */
const CODE_WAIT_MS = 30_000;

/** When there may be something new to say. */
export const JOIN_WARNINGS_MS = [LINK_WAIT_MS, CODE_WAIT_MS] as const;

export function joinWarning(
  { pairing, reachable }: { readonly pairing: Pick<CrewView["pairing"], "answered">; readonly reachable: boolean },
  waitedMs: number,
): Extract<MessageKey, "crew.noPath" | "crew.scan.codeFailed"> | null {
  if (pairing.answered) return null;
  if (!reachable) return waitedMs >= LINK_WAIT_MS ? "crew.noPath" : null;
  return waitedMs >= CODE_WAIT_MS ? "crew.scan.codeFailed" : null;
}

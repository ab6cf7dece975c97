// Runs one stage of a step so that a throw costs that stage alone.
import { errorMessage } from "../../errorMessage.ts";
import type { CoreLogRow } from "../request.ts";

const ERROR_TEXT_MAX = 600;

/** The message with its stack, for failures that are hard to find without one. */
export const errorText = (thrown: unknown): string =>
  thrown instanceof Error ? `${thrown.message} ${thrown.stack ?? ""}`.slice(0, ERROR_TEXT_MAX) : String(thrown);

/** Runs the stage; a throw becomes a log row of that kind. */
export function guarded(
  logs: CoreLogRow[],
  kind: string,
  run: () => void,
  word: (thrown: unknown) => string = errorMessage,
): void {
  try {
    run();
  } catch (thrown) {
    logs.push({ kind, message: word(thrown) });
  }
}

// Every error that nothing in the page caught, told to whoever looks into them.
import { Listeners, type Release } from "../../storage/listeners.ts";
import { diaryRow } from "./diary.ts";

export interface PageError {
  /** Wall-clock milliseconds. */
  readonly t: number;
  readonly kind: "error" | "rejection";
  readonly message: string;
  readonly stack?: string;
}

const KEPT_MAX = 20;

const recent: PageError[] = [];
const hearers = new Listeners<PageError>();

export const pageErrors = {
  /** The newest ones, the oldest first. */
  recent: (): readonly PageError[] => [...recent],
  subscribe: (hear: (error: PageError) => void): Release => hearers.add(hear),
} as const;

function note(kind: PageError["kind"], thrown: unknown, words: string): void {
  const stack = thrown instanceof Error ? thrown.stack : undefined;
  const message = thrown instanceof Error ? thrown.message : words;
  const error = { t: Date.now(), kind, message, ...(stack !== undefined && { stack }) };
  recent.push(error);
  if (recent.length > KEPT_MAX) recent.shift();
  diaryRow("page-error", "web-ui", error, "error");
  hearers.tell(error);
}

/** Once, before anything else of the page runs. */
export function watchPageErrors(): void {
  addEventListener("error", ({ error, message }) => note("error", error, message));
  addEventListener("unhandledrejection", ({ reason }) => note("rejection", reason, String(reason)));
}

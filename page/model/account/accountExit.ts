// Leaving the account: what runs before and after, and the deletion of what the account keeps elsewhere.
import { t } from "../../../src/i18n/index.ts";
import { asText, isRecord } from "../../../src/json.ts";
import { serviceUrl } from "../../backend/buildSettings.ts";
import { nativeFetch } from "../../backend/nativeFetch.ts";

export type ExitHook = () => unknown;

/** Nobody waits longer before the words that it did not work. */
const LOGS_MS = 30_000;

export class AccountExit {
  private readonly before: ExitHook[] = [];
  private readonly after: ExitHook[] = [];
  private readonly failed: ExitHook[] = [];

  /** The exit may still fail: what can't be begun again belongs after it. */
  beforeAccountExit(hook: ExitHook): void {
    this.before.push(hook);
  }

  afterAccountExit(hook: ExitHook): void {
    this.after.push(hook);
  }

  /** The account stays after all: what ended before the exit begins again. */
  whenExitFailed(hook: ExitHook): void {
    this.failed.push(hook);
  }

  runBefore = (): Promise<void> => runAll(this.before);
  runAfter = (): Promise<void> => runAll(this.after);
  runFailed = (): Promise<void> => runAll(this.failed);
}

/** One that fails keeps nobody in the account. */
async function runAll(hooks: readonly ExitHook[]): Promise<void> {
  const ends = await Promise.allSettled(hooks.map(async (hook) => hook()));
  for (const end of ends) if (end.status === "rejected") console.warn("account exit:", end.reason);
}

/** The instrument logs that devices of this account sent. Fails with the words to show. */
export async function deleteUploadedLogs(accessToken: string): Promise<void> {
  const headers = { authorization: `Bearer ${accessToken}` };
  const options = { method: "DELETE", headers, signal: AbortSignal.timeout(LOGS_MS) };
  const answer = await nativeFetch(serviceUrl("logs"), options).catch(() => null);
  if (answer?.ok) return;
  if (!answer) throw new Error(t("account.error.logsNotDeleted"));
  const body: unknown = await answer.json().catch(() => null);
  const words = isRecord(body) ? asText(body.error) : null;
  throw new Error(words ?? t("ops.logs.deleteFailed", { status: answer.status }));
}

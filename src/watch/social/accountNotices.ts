// Notices of the account: mail that came, and news that were pushed to the page.
import { t } from "../../i18n/index.ts";
import { asText, recordOf } from "../../json.ts";
import type { IoContext } from "../context.ts";
import type { CoreCommand } from "../input.ts";

/**
 * Mails share this thread, while a pushed news item gets a thread of its own from its key.
 */
const MAIL_THREAD = "notice:mail";
const NEWS_THREAD = "news:";

/** `payload`: unread. */
export function mailNotice(c: IoContext, payload: unknown): void {
  const { kind, ref, from, subject } = recordOf(payload);
  if (kind !== "mail") return;
  // With || an empty sender gets the stock words too, not just a missing one.
  const title = asText(from) || t("opsCore.mail.title");
  const body = asText(subject) || t("opsCore.mail.noSubject");
  // The ref sets the keys of several mails apart; without one the key ends in a bare colon.
  c.request({ kind: "notify", key: `${MAIL_THREAD}:${asText(ref) ?? ""}`, title, body, thread: MAIL_THREAD });
}

export function newsPushed(c: IoContext, command: CoreCommand): void {
  const key = asText(command.key) ?? "";
  const title = asText(command.title) ?? "";
  const body = asText(command.body) ?? "";
  // A bare "news:" names nothing, so text must follow the prefix, and title and body may not both
  // be empty.
  if (!key.startsWith(NEWS_THREAD) || key === NEWS_THREAD || (title === "" && body === "")) return;
  c.request({ kind: "notify", key, title, body, thread: key });
}

// Reports what somebody wrote or showed, and blocks a person.
import { html } from "lit-html";
import { type MessageKey, t, wordsOf } from "../../../src/i18n/index.ts";
import { openDialog } from "../../elements/dialogs.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import { blockPerson, reportToTeam } from "../../model/account/blockedPeople.ts";
import { choiceDialog } from "./choiceDialog.ts";

export type ReportedKind = "place" | "photo" | "review" | "message" | "boat" | "person" | "post" | "log";

export interface ReportOptions {
  /** Who is behind it: can be blocked too, and hears nothing of the report. */
  readonly person?: { readonly userId: string; readonly name: string };
  /** It carries a photo. */
  readonly photo?: boolean;
  /** What the report of a message includes. */
  readonly messageNote?: string;
}

const NOTE_MAX = 500;
/** The team's list has no such reason: the note says it. */
const UNSAFE = "[unsafe]";

type Reason = "spam" | "harassment" | "unsafe" | "photo" | "impersonation" | "other";

function reasonsOf(kind: ReportedKind, hasPhoto: boolean): readonly (readonly [Reason, string])[] {
  const fitting: readonly (readonly [Reason, MessageKey, boolean])[] = [
    ["unsafe", "account.report.unsafe", kind === "post"],
    ["photo", "account.report.photo", kind === "photo" || hasPhoto],
    ["spam", "account.report.spam", true],
    ["harassment", "account.report.harassment", true],
    ["impersonation", "account.report.impersonation", kind === "person" || kind === "boat"],
    ["other", "account.report.other", true],
  ];
  return fitting.flatMap(([reason, key, isFitting]) => (isFitting ? [[reason, wordsOf(key)] as const] : []));
}

function leadOf({ person, messageNote }: ReportOptions): string {
  const name = person?.name ?? "";
  if (messageNote !== undefined) return t("account.report.leadMessageNotTo", { note: messageNote, name });
  return person ? t("account.report.leadNotTo", { name }) : t("account.report.lead");
}

/** `label`: what is reported, as the user calls it. Answers whether the report went. */
export function reportContent(
  kind: ReportedKind,
  id: string,
  label: string,
  options: ReportOptions = {},
): Promise<boolean> {
  const { person, photo = false } = options;
  let isBlocking = false;
  const also = () => html`<label class="qm-check">
    <input
      type="checkbox"
      @change=${({ target }: Event) => {
        isBlocking = target instanceof HTMLInputElement && target.checked;
      }}
    />
    ${t("account.report.alsoBlock", { name: person?.name ?? "" })}
  </label>`;
  return choiceDialog<Reason>({
    title: t("account.report.title", { label }),
    lead: leadOf(options),
    question: t("account.report.whatIsWrong"),
    reasons: reasonsOf(kind, photo),
    note: { maxLength: NOTE_MAX, words: t("account.report.note") },
    ...(person && { also }),
    words: {
      ...{ cancel: t("account.cancel"), send: t("account.report.send") },
      ...{ sent: t("account.report.sent"), done: t("account.report.done") },
    },
    send: async (reason, note) => {
      const isUnsafe = reason === "unsafe";
      await reportToTeam(kind, id, isUnsafe ? "other" : reason, isUnsafe ? `${UNSAFE} ${note.trim()}`.trim() : note);
      if (!isBlocking || !person) return undefined;
      // The report has gone, whatever becomes of this.
      const { ok, message } = await blockPerson(person.userId);
      return ok ? undefined : message;
    },
  });
}

/** `sharedBoat`: the name of a boat in whose crew both are. Answers whether the person was blocked. */
export function blockPersonDialog(userId: string, name: string, sharedBoat: string | null = null): Promise<boolean> {
  let isBlocked = false;
  const status = new StatusLine(() => dialog.view.draw());
  const block = async () => {
    isBlocked = await runAction(status, { failed: t("account.failed") }, () => blockPerson(userId));
    if (isBlocked) dialog.close();
  };
  const shared = sharedBoat === null ? "" : ` ${t("account.block.sharedCrew", { boat: sharedBoat })}`;
  const content = () => html`
    <p>${t("account.block.lead", { name })}${shared}</p>
    ${status.line()}
    <div class="qm-actions">
      <button type="button" class="qm-button" data-focus @click=${() => dialog.close()}>${t("account.cancel")}</button>
      <button type="button" class="qm-button danger" ?disabled=${status.busy} @click=${block}>
        ${t("account.block.block")}
      </button>
    </div>
  `;
  let dialog: ReturnType<typeof openDialog>;
  return new Promise((resolve) => {
    dialog = openDialog({ title: () => t("account.block.title", { name }), content, closed: () => resolve(isBlocked) });
  });
}

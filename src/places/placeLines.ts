// What the card of a place says about its state and whom it is from.
import { localTime, monthYear } from "../i18n/dateWords.ts";
import { t } from "../i18n/index.ts";
import { outboxFailureWords } from "../social/refusalWords.ts";
import { isUnsentAdd, type ShownPlace } from "./shownPlace.ts";

const OWN_LINES = {
  check: "places.waiting.line",
  change: "places.own.change",
  suggestion: "places.own.suggestion",
  unsent: "places.own.unsent",
} as const;

/** Why the backend refused what the user wrote about a place. */
export function refusedWords(place: Pick<ShownPlace, "id" | "own">): string {
  const state = place.own?.state;
  if (!state) return t("places.refused");
  const { refusal, match } = state;
  if (refusal === "may_exist" && match) return t("places.mayExist", { name: match.name });
  return outboxFailureWords(state, isUnsentAdd(place) ? "place_add" : "place_edit");
}

export function placeNoticeLines(place: ShownPlace): string[] {
  const { own, flag_state } = place;
  const lines: string[] = [];
  if (own?.why === "failed") lines.push(t("places.notSentWhy", { why: refusedWords(place) }));
  else if (own) lines.push(t(OWN_LINES[own.why]));
  if (flag_state === "maybe_closed") lines.push(t("places.maybeClosed"));
  if (flag_state === "maybe_moved") lines.push(t("places.maybeMoved"));
  return lines;
}

/** "2026-07" or a date of that month; nothing for anything else. */
export function visitMonth(date: string | null): string | null {
  const [, year, month] = /^(\d{4})-(\d{2})/.exec(date ?? "") ?? [];
  if (year === undefined || Number(month) < 1 || Number(month) > 12) return null;
  return monthYear(localTime(Date.UTC(Number(year), Number(month) - 1, 15), 0));
}

export interface CreditNames {
  /** The author's shown name, where it may be shown. */
  readonly author: string | null;
  readonly isMine: boolean;
}

export function placeCreditLine(place: ShownPlace, { author, isMine }: CreditNames): string {
  const { source, attribution, partner, at, sailor_left, kind } = place;
  if (source === "partner")
    return attribution ?? (partner ? t("places.fromPartner", { partner }) : t("places.fromAPartner"));
  const month = at > 0 ? ` · ${monthYear(localTime(at, 0))}` : "";
  // A caution is what one sailor met with: it names its witness, not an author.
  const isCaution = kind === "caution";
  if (source === "quillomarn") return t("places.fromQuillomarn") + month;
  if (sailor_left) return t(isCaution ? "places.reportedByFormer" : "places.addedByFormer");
  if (isMine) return t("places.addedByYou") + month;
  if (author) return t(isCaution ? "places.reportedBy" : "places.addedBy", { name: author }) + month;
  return t(isCaution ? "places.reportedBySailor" : "places.addedBySailor") + month;
}

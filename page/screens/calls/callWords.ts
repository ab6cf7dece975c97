// What the call screen says: who is called or calls, how far the call has got, and why it ended.
import type { ContactMethod } from "../../../src/contacts.ts";
import { durationText } from "../../../src/i18n/dateWords.ts";
import { type MessageKey, t } from "../../../src/i18n/index.ts";
import type { CallParticipant, CallSnapshot, PeerState } from "../../model/calls/callSnapshot.ts";

export const PEER_STATE_WORDS: Readonly<Record<PeerState, MessageKey>> = {
  invited: "calls.peer.invited",
  ringing: "calls.peer.ringing",
  connecting: "calls.peer.connecting",
  connected: "calls.peer.connected",
  left: "calls.peer.left",
  busy: "calls.peer.busy",
  "no-answer": "calls.peer.noAnswer",
  failed: "calls.peer.failed",
};

export interface ShownCall {
  readonly call: CallSnapshot;
  readonly others: readonly CallParticipant[];
  readonly isGroup: boolean;
  /** The caller's, or of the only other one. */
  readonly name: string;
  readonly isIncoming: boolean;
  /** It was answered at some time. */
  readonly wasAnswered: boolean;
  /** Milliseconds; null when it was never answered. */
  readonly lengthMs: number | null;
  /** How else the only other one can be reached. */
  readonly contacts: readonly ContactMethod[];
  /** Takes the place of what is said of the end. */
  readonly endedNote: string;
}

/** The call stopped before anybody here answered. */
export const isMissed = ({ call, isIncoming, wasAnswered }: ShownCall): boolean =>
  isIncoming && !wasAnswered && (call.endedReason === "hangup" || call.endedReason === "no-answer");

/** Nothing about the end needs to be read. */
export function endsQuietly(shown: ShownCall): boolean {
  const { call, isIncoming, endedNote } = shown;
  if (isMissed(shown) || endedNote !== "") return false;
  const { endedReason } = call;
  // "taken": on another device of the same person.
  return (
    endedReason === "hangup" ||
    endedReason === "taken" ||
    endedReason === null ||
    (isIncoming && endedReason === "decline")
  );
}

export function callTitle(shown: ShownCall): string {
  const { call, isGroup, name } = shown;
  switch (call.phase) {
    case "calling":
      return isGroup ? t("calls.callingCrew") : t("calls.calling", { name });
    case "ringing":
      return isGroup ? t("calls.crewCallFrom", { name }) : name;
    case "ended":
      return endedTitle(shown);
    default:
      return isGroup ? t("calls.crewCall") : name;
  }
}

function endedTitle(shown: ShownCall): string {
  const { call, isGroup, name, isIncoming, endedNote } = shown;
  if (endedNote !== "") return endedNote;
  if (isMissed(shown)) return t("calls.missedFrom", { name });
  const one = (key: MessageKey, group: MessageKey) => (isGroup ? t(group as "calls.ended") : nameIn(key, name));
  switch (call.endedReason) {
    case "decline":
      return isIncoming ? t("calls.declined") : one("calls.cantTalk", "calls.nobodyCouldTalk");
    case "unreachable":
      return one("calls.appNotOpen", "calls.nobodyReached");
    case "no-link":
      return one("calls.cantReach", "calls.nobodyReached");
    case "no-answer":
      return one("calls.noAnswerFrom", "calls.nobodyAnswered");
    case "busy":
      return one("calls.busy", "calls.everyoneBusy");
    case "failed":
    case "no-microphone":
      return t("calls.failed");
    case "too-many-participants":
      return t("calls.tooMany");
    case "update-required":
      return t("calls.needsUpdate", { name });
    case "not-ready":
      return t("calls.stillSyncing", { name });
    default:
      return t("calls.ended");
  }
}

const nameIn = (key: MessageKey, name: string): string => t(key as "calls.cantReach", { name });

/** The line under the title; the clock takes its place while the call is on. */
export function callLine(shown: ShownCall): string {
  const { call, others, isGroup, isIncoming, endedNote, lengthMs } = shown;
  switch (call.phase) {
    case "in-call":
    case "connecting":
      return t("calls.connecting");
    case "calling":
      return !isGroup && others[0]?.state === "ringing" ? t("calls.peer.ringing") : "";
    case "ringing":
      // For one caller the line above says it already.
      return isGroup ? t("calls.quillomarnCrewCall") : "";
  }
  const reason = call.endedReason ?? "hangup";
  if (endedNote !== "") return "";
  if (reason === "no-microphone") return t("calls.noMicrophone");
  if (reason === "failed") return t("calls.dropped");
  if (isMissed(shown) || (isIncoming && reason !== "hangup")) return "";
  switch (reason) {
    case "no-link":
      return `${t("calls.noLink")} ${otherWays(shown) || t("calls.tryInAMoment")}`;
    case "unreachable":
    case "no-answer":
      return (
        otherWays(shown) || (isGroup ? t("calls.ringOnlyOpen") : t("calls.ringOnlyOpenNoNumber", { name: shown.name }))
      );
    case "too-many-participants":
      return t("calls.maxPeople", { n: call.maxParticipants });
    case "update-required":
      return t("calls.askUpdate");
    case "not-ready":
      return t("calls.waitSync");
    case "hangup":
      return lengthMs === null ? "" : durationText(lengthMs / 1000);
    default:
      return "";
  }
}

export const contactOf = ({ contacts }: Pick<ShownCall, "contacts">, kind: "phone" | "whatsapp") =>
  contacts.find((method) => method.kind === kind);

function otherWays(shown: ShownCall): string {
  if (shown.isGroup) return "";
  const hasPhone = contactOf(shown, "phone") !== undefined;
  const hasWhatsApp = contactOf(shown, "whatsapp") !== undefined;
  if (hasPhone && hasWhatsApp) return t("calls.tryPhoneOrWhatsApp");
  if (hasPhone) return t("calls.tryPhone");
  return hasWhatsApp ? t("calls.tryWhatsApp") : "";
}

const AGAIN: ReadonlySet<string | null> = new Set([
  "unreachable",
  "no-link",
  "no-answer",
  "busy",
  "failed",
  "not-ready",
]);
const UNREACHED: ReadonlySet<string | null> = new Set(["unreachable", "no-answer", "no-link"]);

/** What the button to call again says; null: it is not offered. */
export function againWords(shown: ShownCall): string | null {
  const { call, isGroup, isIncoming, name } = shown;
  if (isMissed(shown)) return t("calls.callBack", { name });
  return !isGroup && !isIncoming && AGAIN.has(call.endedReason) ? t("calls.callAgain", { name }) : null;
}

/** Whether the ways past this application are offered. */
export const offersOtherWays = ({ call, isGroup, isIncoming }: ShownCall): boolean =>
  !isGroup && !isIncoming && UNREACHED.has(call.endedReason);

/** "0:07", "12:34", "1:02:03". */
export function clockText(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  const two = (n: number) => String(n).padStart(2, "0");
  const hours = Math.floor(seconds / 3600);
  const minutes = Math.floor(seconds / 60) % 60;
  return `${hours > 0 ? `${hours}:${two(minutes)}` : minutes}:${two(seconds % 60)}`;
}

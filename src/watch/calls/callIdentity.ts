// A call's id, who placed it, and the name that the others see.

import { b64url } from "../../bytes.ts";
import { t } from "../../i18n/index.ts";

/** The caller's member id, the call's start in base 36, and random bytes. */
export const CALL_ID = /^[0-9a-f]{12}-[0-9a-z]{4,16}-[\w-]{8,32}$/;

/** How many random bytes a new call's id takes. */
export const CALL_ID_RANDOM = 9;
const NAME_MAX = 60;

export function callIdAt(memberId: string, startMs: number, random: Uint8Array): string {
  return `${memberId}-${Math.floor(startMs).toString(36)}-${b64url(random)}`;
}

/** The member id of who placed the call. */
export const callOwner = (callId: string): string => callId.slice(0, 12);

/** The caller's name to show: cleaned, unless it was already; "Someone" when there is none. */
export function callerName(name: unknown, { verbatim = false, fallback = "" } = {}): string {
  const text = typeof name === "string" ? name : "";
  return (verbatim ? text : text.trim().slice(0, NAME_MAX)) || fallback || t("crewCore.call.someone");
}

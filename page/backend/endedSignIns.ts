// The sign-ins that the user ended on this device. The watch core may still hold one, and must not bring it back.
import { isTextList, parseJson } from "../../src/json.ts";
import { sessionLineage } from "../../src/watch/crew/account/session.ts";
import { deviceTexts } from "../platform/deviceTexts.ts";

/** Every tab reads it, and the next start of the page. */
const KEY = "quillomarn:ended-sign-ins";
const KEPT = 8;

/** By their lineages. */
export function endedSignIns(): ReadonlySet<string> {
  const kept = parseJson(deviceTexts.getItem(KEY));
  return new Set(isTextList(kept) ? kept : []);
}

export function noteEndedSignIn(accessToken: string): void {
  const ended = [...endedSignIns(), sessionLineage(accessToken)];
  deviceTexts.setItem(KEY, JSON.stringify(ended.slice(-KEPT)));
}

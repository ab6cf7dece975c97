// What the core asks to tell the user at once: notifications, and notices to be spoken.
import { asText } from "../json.ts";
import type { CoreRequest } from "../watch/request.ts";
import type { MessageNote } from "./hostMessages.ts";

/** An older notice is not spoken any more: it was released late, behind slow writes perhaps. */
const ALERT_SPEECH_FRESH_MS = 4000;

export type NoteMessage = MessageNote | { readonly key: string; readonly clear: true };

export interface SpokenNotice {
  readonly tone: "hazard" | "vessel";
  readonly words?: string;
}

export function noteOf(request: CoreRequest): NoteMessage | undefined {
  const key = asText(request.key);
  if (key === null) return undefined;
  if (request.kind === "notify-clear") return { key, clear: true };
  if (request.kind !== "notify") return undefined;
  const { title, body, thread, quiet } = request;
  const note = { key, title: asText(title) ?? "", body: asText(body) ?? "", thread: asText(thread) ?? key };
  return quiet === true ? { ...note, quiet } : note;
}

/** `nowM`: on the core's monotonic clock, as the notice's own time. */
export function noticeOf(request: CoreRequest, nowM: number): SpokenNotice | undefined {
  if (request.kind !== "notice") return undefined;
  const { tone, words, m } = request;
  const isFresh = typeof m === "number" && nowM - m <= ALERT_SPEECH_FRESH_MS;
  if (!isFresh || (tone !== "hazard" && tone !== "vessel")) return undefined;
  return typeof words === "string" ? { tone, words } : { tone };
}

// What is pressed on a phone's notification of a call, which may come before the ring has reached the page.
import { asText, type JsonRecord } from "../../../src/json.ts";
import type { NativeHost } from "../../platform/nativeHost.ts";
import type { CallController } from "./callController.ts";

/** How long an Answer waits for its ring. */
const ANSWER_WAIT_MS = 15_000;

type AnsweredController = Pick<CallController, "current" | "answer" | "decline" | "hangup" | "onNews">;

/**
 * Decline and hangup act on the call as it stands when they are pressed. Only an answer is kept
 * for a ring that has yet to come, one at a time, so a later one replaces it.
 */
export class CallActions {
  private readonly calls: AnsweredController;
  private waiting: { readonly id: string; readonly until: number } | null = null;

  constructor(calls: AnsweredController) {
    this.calls = calls;
    calls.onNews(({ type, snapshot }) => {
      if (type === "ringing" && snapshot.callId !== null) this.ringing(snapshot.callId);
    });
  }

  listen(host: NativeHost): void {
    host
      .on("callAction", (action) => this.handle(action))
      .catch((error) => console.warn("call actions not heard", error));
    host
      .on("event", ({ kind, reason: id }) => {
        if (kind === "call-hangup") this.handle({ action: "hangup", id });
        else if (kind === "call-decline") this.handle({ action: "decline", id });
      })
      .catch((error) => console.warn("call endings not heard", error));
  }

  handle({ action, id: given }: JsonRecord, now = Date.now()): void {
    const id = asText(given);
    const { callId, phase } = this.calls.current;
    if (id === null) return;
    const isRinging = callId === id && phase === "ringing";
    if (action === "hangup") {
      // An ended call is left alone, because the controller's `hangup` would clear it from sight
      // before the user has seen why it ended.
      if (callId === id && phase !== "ended") this.calls.hangup();
    } else if (action === "decline") {
      if (isRinging) this.calls.decline();
    } else if (action === "answer") {
      // Pressed at 1000, an answer waits until 16000: a ring at 16000 is still answered, one at
      // 16001 is not.
      if (isRinging) void this.calls.answer();
      else this.waiting = { id, until: now + ANSWER_WAIT_MS };
    }
  }

  ringing(id: string, now = Date.now()): void {
    const { waiting } = this;
    if (waiting?.id !== id) return;
    // Forgotten even when it came too late, so that no second ring of the same id can use it.
    this.waiting = null;
    if (now <= waiting.until) void this.calls.answer();
  }
}

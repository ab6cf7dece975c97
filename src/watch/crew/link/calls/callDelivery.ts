// Sends each message of a call until it is acknowledged, and takes each once.
import type { CrewStepContext } from "../../../context.ts";
import { Seen } from "../../seen.ts";
import type { Link } from "../linkState.ts";
import { type CallEnvelope, type CallMessage, newEnvelope } from "./callEnvelope.ts";

/** Waits between two sends. The last one repeats. */
export const CALL_RETRY_MS = [300, 700, 1500, 2500] as const;
const SEEN_KEPT = 256;

export interface PendingMessage {
  readonly to: string;
  readonly envelope: CallEnvelope;
  readonly firstM: number;
  readonly nextM: number;
  /** The wait that is running, an index. */
  readonly wait: number;
}

type Sending = Pick<Link, "send">;

export class CallDelivery {
  /** Runs on for the life of the link, and above those of an earlier core: no call has a number twice. */
  private seq = 0;
  private readonly pending = new Map<string, PendingMessage>();
  private readonly taken = new Seen(SEEN_KEPT);

  /** To one member alone. */
  send(link: Sending, c: CrewStepContext, to: string, callId: string, m: CallMessage): void {
    this.seq = Math.max(this.seq, Math.floor(c.t)) + 1;
    const envelope = newEnvelope(callId, this.seq, m);
    if (m.t !== "ack") {
      const pending = { to, envelope, firstM: c.m, nextM: c.m + CALL_RETRY_MS[0], wait: 0 };
      this.pending.set(messageKey(to, callId, envelope.seq), pending);
    }
    link.send(c, "call", { c: envelope }, { only: to });
  }

  /** Sends it again if it is time. */
  again(link: Sending, c: CrewStepContext, message: PendingMessage): void {
    const { to, envelope } = message;
    if (c.m < message.nextM) return;
    const wait = Math.min(message.wait + 1, CALL_RETRY_MS.length - 1);
    const nextM = c.m + (CALL_RETRY_MS[wait] as number);
    this.pending.set(messageKey(to, envelope.id, envelope.seq), { ...message, wait, nextM });
    link.send(c, "call", { c: envelope }, { only: to });
  }

  /** The message that the member has acknowledged; null when none waited for it. */
  acknowledged(from: string, callId: string, seq: number): PendingMessage | null {
    const key = messageKey(from, callId, seq);
    const message = this.pending.get(key) ?? null;
    this.pending.delete(key);
    return message;
  }

  isNew(from: string, { id, seq }: CallEnvelope): boolean {
    return this.taken.fresh(messageKey(from, id, seq));
  }

  get waiting(): readonly PendingMessage[] {
    return [...this.pending.values()];
  }

  drop(isDropped: (message: PendingMessage) => boolean): void {
    for (const [key, message] of this.pending) if (isDropped(message)) this.pending.delete(key);
  }

  clear(): void {
    this.pending.clear();
    this.taken.clear();
  }
}

/** Also of a media signal, for the page. */
export const messageKey = (member: string, callId: string, seq: number): string => `${member}:${callId}:${seq}`;

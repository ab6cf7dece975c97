// The AIS that this device hears, in batches for the crew, and the last of it for a member who comes late.
import type { AisObservation } from "../../data/ais/aisTarget.ts";
import { keepRecent } from "../../keepRecent.ts";
import { Seen } from "../crew/seen.ts";
import {
  AIS_ITEM_MESSAGES,
  AIS_OWN_MAX,
  AIS_SEEN_MAX,
  type AisItemBody,
  type AisWireMessage,
  type AisWireOwn,
  aisWireMessages,
  messageKey,
  ownKey,
  slotOf,
} from "./aisItem.ts";

/** Messages waiting to be sent; beyond it the oldest go. */
const PENDING_MAX = 2048;
/** How long a message is offered to a member who comes late: some vessels report every six minutes. */
const RETAIN_MS = 420_000;
const RETAIN_MAX = 1024;

interface Kept {
  readonly message: AisWireMessage;
  readonly m: number;
}

export class AisShare {
  private pending: AisWireMessage[] = [];
  private readonly pendingOwn = new Map<number, AisWireOwn>();
  /** When the first of the waiting things arrived, monotonic ms. */
  private sinceM: number | null = null;
  private readonly seen = new Seen(AIS_SEEN_MAX);
  /** The latest message of each slot, the last replaced at the end. */
  private readonly kept = new Map<string, Kept>();
  private readonly keptOwn = new Map<number, AisWireOwn>();

  /** Takes what was heard at that monotonic time. */
  add(observation: AisObservation, m: number): void {
    const messages = aisWireMessages(observation);
    const { message, time, uncertaintyMs = 0 } = observation;
    if (message.own && messages.length === 0) this.addOwn({ t: time, u: uncertaintyMs, i: message.mmsi }, m);
    for (const one of messages) this.addMessage(one, m);
    if (this.pending.length > PENDING_MAX) this.pending.splice(0, this.pending.length - PENDING_MAX);
  }

  private addOwn(own: AisWireOwn, m: number): void {
    if (!this.seen.fresh(ownKey(own))) return;
    this.sinceM ??= m;
    keepRecent(this.pendingOwn, own.i, own, AIS_OWN_MAX);
    keepRecent(this.keptOwn, own.i, own, AIS_OWN_MAX);
  }

  private addMessage(message: AisWireMessage, m: number): void {
    if (!this.seen.fresh(messageKey(message))) return;
    this.sinceM ??= m;
    this.pending.push(message);
    const slot = slotOf(message);
    if (slot !== undefined) keepRecent(this.kept, slot, { message, m }, RETAIN_MAX);
  }

  /** From when on a send is owed, monotonic ms; null when nothing waits. */
  due(): number | null {
    return this.sinceM;
  }

  /** Everything that waits; then nothing does. */
  take(): AisItemBody[] {
    const bodies = bodiesOf(this.pending, [...this.pendingOwn.values()]);
    this.pending = [];
    this.pendingOwn.clear();
    this.sinceM = null;
    return bodies;
  }

  /** What a member who comes late has missed. */
  table(m: number): AisItemBody[] {
    for (const [slot, kept] of this.kept) if (m - kept.m > RETAIN_MS) this.kept.delete(slot);
    return bodiesOf(
      [...this.kept.values()].map(({ message }) => message),
      [...this.keptOwn.values()],
    );
  }
}

function bodiesOf(messages: readonly AisWireMessage[], own: readonly AisWireOwn[]): AisItemBody[] {
  const bodies: AisItemBody[] = [];
  for (let from = 0; from < messages.length; from += AIS_ITEM_MESSAGES) {
    bodies.push({ m: messages.slice(from, from + AIS_ITEM_MESSAGES) });
  }
  if (own.length === 0) return bodies;
  const [first = { m: [] }, ...rest] = bodies;
  return [{ m: first.m, o: own }, ...rest];
}

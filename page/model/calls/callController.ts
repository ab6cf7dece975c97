// The one call that a page can have: what its user does with it, and what comes of it from outside.
import { CALL_ID, CALL_ID_RANDOM, callIdAt, callOwner } from "../../../src/watch/calls/callIdentity.ts";
import type { CallView } from "../../../src/watch/crew/crewView.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { type CallOffer, type CallSignal, hangupOf, isMemberId, signalOf } from "./callSignal.ts";
import type { CallNews, CallSnapshot, PeerState } from "./callSnapshot.ts";
import type { CallChange, CallParts, CarriedCall } from "./carriedCall.ts";
import { CoreCarriedCall } from "./coreCarriedCall.ts";
import { CALL_MAX_PARTICIPANTS, PageCarriedCall } from "./pageCarriedCall.ts";

const ENDED_KEPT = 32;

export class CallController {
  private readonly parts: CallParts;
  private readonly news = new Listeners<CallNews>();
  /** Also one that has ended, until the user has seen why. */
  private call: CarriedCall | null = null;
  /** Calls that ended here, and why. */
  private readonly over = new Map<string, string>();
  private shown: CallSnapshot | null = null;

  constructor(parts: CallParts) {
    this.parts = parts;
  }

  onNews(hear: (news: CallNews) => void): Release {
    return this.news.add(hear);
  }

  get isActive(): boolean {
    return this.call?.isActive ?? false;
  }

  /** The same object until something in it changes. */
  get current(): CallSnapshot {
    const { call, parts } = this;
    this.shown ??= {
      phase: call?.phase ?? "idle",
      callId: call?.id ?? null,
      startedAt: call?.startedAt ?? null,
      endedReason: call?.endedReason ?? null,
      muted: call?.media.muted ?? false,
      maxParticipants: CALL_MAX_PARTICIPANTS,
      speaker: parts.audio.speaker,
      playbackBlocked: parts.audio.held,
      asking: call?.asking ?? null,
      participants: [
        { id: parts.selfId(), name: parts.selfName(), state: this.ownState, local: true },
        ...[...(call?.peers.all ?? [])]
          .sort((a, b) => (a.id < b.id ? -1 : 1))
          .map(({ id, name, state }) => ({ id, name, state, local: false })),
      ],
    };
    return this.shown;
  }

  private get ownState(): PeerState {
    if (this.call?.phase === "ringing") return "ringing";
    return this.isActive ? "connected" : "left";
  }

  private changed(change: CallChange = { type: "changed" }): void {
    this.shown = null;
    this.news.tell({ ...change, snapshot: this.current });
  }

  private readonly heard = (change: CallChange): void => {
    const { id, endedReason } = this.call ?? {};
    if (change.type === "ended" && id !== undefined) this.keepOver(id, endedReason ?? "hangup");
    this.changed(change);
  };

  // ---- what the user does

  /** `callId`: of a call that was announced already. Answers whether the call was made, or the invitation sent. */
  async startCall(ids: readonly string[], callId?: string): Promise<boolean> {
    const { core, selfId } = this.parts;
    const self = selfId();
    const targets = [...new Set(ids)].filter((id) => id !== self);
    if (!isMemberId(self) || targets.length === 0) return false;
    if (this.call?.isActive) return this.call.invite(targets);
    this.call = null;
    this.shown = null;
    if (callId === undefined && targets.every(isMemberId) && core.start(targets)) return true;
    if (callId !== undefined && !(CALL_ID.test(callId) && callOwner(callId) === self)) return false;
    const random = () => crypto.getRandomValues(new Uint8Array(CALL_ID_RANDOM));
    return this.pageCall(callId ?? callIdAt(self, Date.now(), random()), targets).place(callId !== undefined);
  }

  async answer(): Promise<void> {
    if (this.call?.phase === "ringing") await this.call.answer();
  }

  decline(): void {
    if (this.call?.phase === "ringing") this.call.decline();
  }

  /** Ends the call, or clears one that has ended. */
  hangup(): void {
    const { call } = this;
    if (call?.phase === "ringing") call.decline();
    else if (call?.isActive) call.finish("hangup", true);
    else if (call) {
      call.release();
      this.call = null;
      this.changed();
    }
  }

  leavePage(): void {
    if (this.call?.isActive) this.call.leavePage();
  }

  mute(on: boolean): void {
    this.call?.media.mute(on);
    this.changed();
  }

  speaker(on: boolean): void {
    this.parts.audio.setSpeaker(on);
    this.changed();
  }

  /** An alarm sounds, or has ended. */
  hold(on: boolean): void {
    const { audio } = this.parts;
    const before = audio.held;
    audio.hold(on);
    if (audio.held !== before) this.changed();
  }

  /** Lets somebody into the call who asks for it. */
  letIn(): void {
    this.call?.letIn();
  }

  notNow(): void {
    this.call?.notNow();
  }

  // ---- calls that the page carries

  private pageCall(id: string, others: readonly string[]): PageCarriedCall {
    const call = new PageCarriedCall(id, others, this.parts, this.heard);
    this.call = call;
    return call;
  }

  /** A ring that came by itself, before any offer. */
  presentIncoming(call: { readonly callId: string; readonly fromDevice: string; readonly name: string }): boolean {
    const { callId, fromDevice, name } = call;
    if (!CALL_ID.test(callId) || !isMemberId(fromDevice) || fromDevice === this.parts.selfId()) return false;
    if (this.isActive || this.over.has(callId)) return false;
    this.pageCall(callId, [fromDevice]).ring(fromDevice, name, null);
    return true;
  }

  /** Ended by somebody else who has told everyone: another device answered, or the account's server said so. */
  endQuietly(callId: string, reason = "hangup"): void {
    if (this.call?.isActive && this.call.id === callId) this.call.abandon(reason);
  }

  /** `from`: as the way it came by says. */
  handleMessage(from: string, signal: CallSignal): void {
    const { call } = this;
    if (call?.isActive && call.id === signal.cid) call.hear(from, signal);
    else if (signal.t === "call-offer") this.hearRing(from, signal);
  }

  private hearRing(from: string, offer: CallOffer): void {
    const { cid, pcid, members, name } = offer;
    const over = this.over.get(cid);
    if (over === undefined && !this.isActive) {
      this.pageCall(cid, [from, ...members]).ring(from, name, offer);
      return;
    }
    const answer = over === undefined ? ({ t: "call-busy", pcid } as const) : hangupOf(over, pcid);
    this.parts.send(from, signalOf(cid, this.parts.selfName(), answer)).catch(() => {});
  }

  // ---- calls that the core carries

  /** After each change of the crew's call. */
  syncCoreCall(view: CallView | null): void {
    const { call } = this;
    const coreCall = call instanceof CoreCarriedCall ? call : null;
    if (call?.isActive && !coreCall) {
      if (view?.phase !== "ringing" || view.role !== "callee" || this.over.has(view.id)) return;
      // Whoever rings need not wait for somebody who talks already.
      this.keepOver(view.id, "busy");
      this.parts.core.decline(view.id);
    } else if (!view) {
      // One that has ended stays in sight until the user has seen why.
      if (coreCall?.isActive) coreCall.finish("hangup", false);
    } else if (coreCall?.id === view.id && coreCall.isActive) {
      coreCall.follow(view);
    } else if (!this.over.has(view.id)) {
      call?.close();
      const next = new CoreCarriedCall(view.id, this.parts, this.heard);
      this.call = next;
      next.follow(view);
    }
  }

  private keepOver(callId: string, reason: string): void {
    const { over } = this;
    over.set(callId, reason);
    for (const oldest of over.keys()) {
      if (over.size <= ENDED_KEPT) return;
      over.delete(oldest);
    }
  }
}

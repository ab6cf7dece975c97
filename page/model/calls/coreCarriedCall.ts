// A call between devices of one crew: the watch core rings them, also without a page, and carries their signals.
import { callOwner } from "../../../src/watch/calls/callIdentity.ts";
import type { CallPeerView, CallView } from "../../../src/watch/crew/crewView.ts";
import type { CallPeer } from "./callPeer.ts";
import { type CallSignal, hangupOf, isCallSignal } from "./callSignal.ts";
import type { CallPhase } from "./callSnapshot.ts";
import { CarriedCall } from "./carriedCall.ts";

export class CoreCarriedCall extends CarriedCall {
  /** One to a member who is still being rung waits as long as the ring. */
  protected readonly offerLastsMs = 65_000;
  protected readonly ringsAlone = true;
  /** It was answered here, and the others in it were offered to. */
  private hasMet = false;
  /** Signals that were taken already. */
  private readonly seen = new Set<string>();
  /** Members that were offered to because the core asked for it. */
  private readonly offered = new Set<string>();

  protected async send(to: string, signal: CallSignal): Promise<void> {
    this.parts.core.media(this.id, to, { ...signal });
  }

  /** Nobody comes into it by another way: there anybody may claim to be one of its members. */
  hear(): void {}

  /** The core carries nothing to others than those whom it rang. */
  async invite(): Promise<boolean> {
    return false;
  }

  protected async accept(): Promise<void> {
    this.parts.core.answer(this.id);
  }

  decline(): void {
    // The core tells the caller alone, and the others would list this device as being called.
    for (const { id, isLive } of this.peers.all) {
      if (isLive && id !== callOwner(this.id)) this.tryTo(id, hangupOf("decline", null));
    }
    this.parts.core.decline(this.id);
    this.finish("decline", false);
  }

  abandon(reason: string): void {
    this.finish(reason, true);
  }

  release(): void {
    this.parts.core.hangup(this.id);
  }

  /** After each change of what the core says of it. */
  follow(view: CallView): void {
    const before = this.phase;
    if (before === "idle" && view.phase !== "ended") void this.media.prepare();
    this.members = new Set(view.members);
    for (const peer of view.peers) this.takePeer(peer, view.updateRequired?.id === peer.id);
    if (view.phase === "ended") {
      this.finish(endReasonOf(view), false);
      return;
    }
    this.startedAt = view.startedAt;
    this.phase = this.phaseOf(view);
    if (this.phase === "ringing" && before !== "ringing") this.rings(view.from, view.fromName);
    else this.changed();
    this.takeSignals(view);
    if (view.phase !== "answered") return;
    if (view.makeOffer) this.offerToAnswered(view);
    else if (!this.hasMet) {
      this.hasMet = true;
      void this.tryAll(() => this.meetOthers(view.from));
    }
  }

  private phaseOf({ phase, role }: CallView): CallPhase {
    if (phase === "answered") return this.peers.isAnyConnected ? "in-call" : "connecting";
    if (phase === "dialing" || role === "caller") return "calling";
    // The user may have answered before the core knows of it.
    return this.phase === "idle" ? "ringing" : this.phase;
  }

  private takePeer({ id, name, state }: CallPeerView, isTooOld: boolean): void {
    const peer = this.peers.of(id);
    peer.name = name || peer.name;
    const isConnected = peer.state === "connected";
    if (isTooOld) peer.state = "failed";
    else if (state === "answered") peer.state = isConnected ? "connected" : "connecting";
    // Whom somebody else has rung is in the call once its voice comes, whatever the core has heard of it.
    else if (state !== "invited" && state !== "ringing") {
      // A device that left falls silent later, and one without a microphone hangs up: what it said itself holds.
      if (peer.isLive) peer.close(state);
      this.parts.audio.drop(id);
    } else if (!peer.link && peer.isLive) peer.state = state;
  }

  private takeSignals({ id: cid, media, members }: CallView): void {
    const news = media.filter(({ id }) => !this.seen.has(id));
    if (news.length === 0) return;
    for (const { id } of news) this.seen.add(id);
    for (const { from, media } of news) {
      const signal: unknown = { ...media, cid, from };
      if (members.includes(from) && isCallSignal(signal)) this.take(from, signal);
    }
    this.parts.core.mediaSeen(news.map(({ id }) => id));
  }

  /** A member may give up before the offer has gone out. */
  protected override leaver(from: string, pcid: string | undefined): CallPeer | undefined {
    const unmet = this.peers.get(from);
    return super.leaver(from, pcid) ?? (unmet?.pcid === null ? unmet : undefined);
  }

  /** Whom this device's core rings may still answer. */
  protected override isEngaged(peer: CallPeer): boolean {
    return super.isEngaged(peer) || (peer.isLive && this.isOwn);
  }

  private offerToAnswered({ peers }: CallView): void {
    for (const { id, state } of peers) {
      const peer = this.peers.of(id);
      if (state !== "answered" || peer.link || !peer.isLive || this.offered.has(id)) continue;
      this.offered.add(id);
      void this.tryAll(() => this.offer(peer));
    }
  }
}

/** The core says that the other one left; why, their page may have said just before. */
function endReasonOf({ endedReason, media, role }: CallView): string {
  const reason = endedReason ?? "hangup";
  // What is declined here has ended before the core says so: another device of the same person answered.
  if (role === "callee" && reason === "decline") return "taken";
  const hasFailed = media.some((signal) => signal.media.t === "call-hangup" && signal.media.reason === "failed");
  return reason === "hangup" && hasFailed ? "failed" : reason;
}

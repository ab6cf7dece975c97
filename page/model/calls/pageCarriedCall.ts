// A call with somebody outside the crew: the page carries its signals, on one of the ways in `callWays.ts`.
import { callerName } from "../../../src/watch/calls/callIdentity.ts";
import type { CallOffer, CallSignal } from "./callSignal.ts";
import { type CallChange, type CallParts, CarriedCall, PEER_TIMEOUT_MS } from "./carriedCall.ts";

export const CALL_MAX_PARTICIPANTS = 6;
/** Whoever answered offers by itself when the caller's offer has not come by then. */
const OFFER_LOST_MS = 2000;

export class PageCarriedCall extends CarriedCall {
  protected readonly offerLastsMs = PEER_TIMEOUT_MS;
  protected readonly ringsAlone = false;
  /** Whose first offer needs no question; null once it came. */
  private awaited: string | null = null;
  /** Their own offer was lost with an earlier page, and this device's took its place. */
  private offeredBack: string | null = null;

  constructor(id: string, others: readonly string[], parts: CallParts, tell: (change: CallChange) => void) {
    super(id, parts, tell);
    const self = parts.selfId();
    this.members = new Set([self, ...others]);
    for (const other of this.members) if (other !== self) this.peers.of(other);
    void this.media.prepare();
  }

  protected send(to: string, signal: CallSignal): Promise<void> {
    return this.parts.send(to, signal);
  }

  hear(from: string, signal: CallSignal): void {
    this.take(from, signal);
  }

  // ---- placed here

  /** `isAnnounced`: whom the server rings may lose this device's offer. Answers whether the call was made. */
  async place(isAnnounced: boolean): Promise<boolean> {
    const called = this.peers.all;
    this.phase = "calling";
    if (isAnnounced) this.awaited = called[0]?.id ?? null;
    if (this.members.size > CALL_MAX_PARTICIPANTS) {
      this.finish("too-many-participants", false);
      return false;
    }
    this.changed();
    return this.tryAll(() => Promise.all(called.map((peer) => this.offer(peer))));
  }

  async invite(ids: readonly string[]): Promise<boolean> {
    if (this.phase !== "in-call") return false;
    const more = ids.filter((id) => !this.members.has(id));
    if (this.members.size + more.length > CALL_MAX_PARTICIPANTS) return false;
    this.members = new Set([...this.members, ...more]);
    const peers = more.map((id) => this.peers.of(id));
    this.changed();
    try {
      await Promise.all(peers.map((peer) => this.offer(peer)));
      return true;
    } catch {
      for (const peer of peers) if (peer.state === "invited") peer.close("failed");
      this.changed();
      return false;
    }
  }

  // ---- rung from elsewhere

  /** `offer`: null when the ring came by itself, and the offer follows. */
  ring(from: string, name: unknown, offer: CallOffer | null): void {
    this.phase = "ringing";
    const peer = this.peers.of(from);
    if (offer) this.holdOffer(peer, offer);
    else this.awaited = from;
    peer.name = callerName(name, { fallback: peer.name });
    peer.state = "ringing";
    this.rings(from, peer.name);
  }

  protected async accept(): Promise<void> {
    await this.tryAll(async () => {
      if (!(await this.openMedia())) return;
      for (const peer of this.peers.all) if (peer.state === "ringing" && !peer.offer) peer.state = "connecting";
      await this.meetOthers();
      if (this.awaited !== null) setTimeout(() => this.offerBack(), OFFER_LOST_MS);
    });
  }

  /** A page that was loaded anew while it rang never sees the caller's offer. */
  private offerBack(): void {
    const { awaited } = this;
    if (awaited === null || !this.isActive) return;
    this.awaited = null;
    this.offeredBack = awaited;
    void this.tryAll(() => this.offer(this.peers.of(awaited)));
  }

  /** Here anybody may claim to be anyone. */
  protected override takeOffer(from: string, offer: CallOffer): void {
    // The caller takes this device's instead.
    if (this.offeredBack === from && this.peers.of(from).state !== "connected") return;
    if (this.awaited !== from) {
      this.ask(from, offer);
      return;
    }
    this.awaited = null;
    super.takeOffer(from, offer);
  }

  // ---- its end

  decline(): void {
    this.finish("decline", true);
  }

  /** Who answered here and was given up before a voice came has missed no call: it did not go through. */
  abandon(reason: string): void {
    const isGivenUp = this.phase === "connecting" && (reason === "hangup" || reason === "no-answer");
    this.finish(isGivenUp ? "failed" : reason, false);
  }

  /** Nobody else holds it. */
  release(): void {}
}

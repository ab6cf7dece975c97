// One call as this device takes part in it: how far it has got, who is in it, and the connections between them.
// In a crew the watch core carries it (`coreCarriedCall.ts`), everywhere else the page (`pageCarriedCall.ts`).
import { callerName, callOwner } from "../../../src/watch/calls/callIdentity.ts";
import type { CallAudio } from "./callAudio.ts";
import { CallJoinRequests } from "./callJoinRequests.ts";
import { CallMedia, type MediaSources, NoMicrophone } from "./callMedia.ts";
import type { CallPeer } from "./callPeer.ts";
import { CallPeers } from "./callPeers.ts";
import {
  type CallAnswer,
  type CallIce,
  type CallOffer,
  type CallSignal,
  hangupOf,
  isMemberId,
  newConnectionId,
  type SendSignal,
  signalOf,
  type UnsentSignal,
} from "./callSignal.ts";
import type { CallPhase, CoreCallPort, PeerState } from "./callSnapshot.ts";
import { EarlyCandidates } from "./earlyCandidates.ts";
import { isCallToken } from "./flotillaCallChannels.ts";
import { PeerLink } from "./peerLink.ts";

/** How long an offer waits for its answer, and then for the voices. */
export const PEER_TIMEOUT_MS = 45_000;
/** A boat's page that opened only now hears the next offer: nothing else keeps her ring. */
const OFFER_AGAIN_MS = 5000;

/** What a call needs of its device. */
export interface CallParts extends MediaSources {
  /** This device's member id, or empty. */
  readonly selfId: () => string;
  readonly selfName: () => string;
  /** Empty: nobody knows. */
  readonly nameOf: (id: string) => string;
  readonly core: CoreCallPort;
  /** Carries what the core does not. */
  readonly send: SendSignal;
  readonly audio: Pick<CallAudio, "speaker" | "held" | "start" | "setSpeaker" | "hold" | "play" | "drop" | "stop">;
  readonly connect?: (settings: RTCConfiguration) => RTCPeerConnection;
}

export type CallChange =
  | { readonly type: "ringing"; readonly fromId: string; readonly fromName: string }
  | { readonly type: "changed" | "ended" };

export abstract class CarriedCall {
  readonly id: string;
  readonly peers: CallPeers;
  readonly media: CallMedia;
  phase: CallPhase = "idle";
  startedAt: number | null = null;
  endedReason: string | null = null;
  protected readonly parts: CallParts;
  /** Everybody whom the call is to join. */
  protected members: ReadonlySet<string> = new Set();
  private readonly tell: (change: CallChange) => void;
  private readonly requests = new CallJoinRequests(PEER_TIMEOUT_MS, () => this.changed());
  private readonly early = new EarlyCandidates();

  constructor(id: string, parts: CallParts, tell: (change: CallChange) => void) {
    this.id = id;
    this.parts = parts;
    this.tell = tell;
    this.peers = new CallPeers(parts.nameOf);
    this.media = new CallMedia(parts);
  }

  // ---- what differs with who carries it

  /** How long an offer waits for its answer. */
  protected abstract readonly offerLastsMs: number;
  /** It rings the others also while no page is there. */
  protected abstract readonly ringsAlone: boolean;
  protected abstract send(to: string, signal: CallSignal): Promise<void>;
  /** A signal that came past the core. `from`: as the way it came by says. */
  abstract hear(from: string, signal: CallSignal): void;
  /** Whether they were invited into the call that is on. */
  abstract invite(ids: readonly string[]): Promise<boolean>;
  /** The user has answered. */
  protected abstract accept(): Promise<void>;
  abstract decline(): void;
  /** It is over for this device, and not by its user. */
  abstract abandon(reason: string): void;
  /** This device is out of it, or its user has seen why it ended. */
  abstract release(): void;

  // ---- what the user does

  get isActive(): boolean {
    return this.phase !== "idle" && this.phase !== "ended";
  }

  /** This device placed it. */
  protected get isOwn(): boolean {
    return callOwner(this.id) === this.parts.selfId();
  }

  /** Who asks to join it. */
  get asking(): { readonly name: string } | null {
    return this.phase === "ringing" ? null : this.requests.first;
  }

  async answer(): Promise<void> {
    this.phase = "connecting";
    // Whoever rings may be gone before the connection is offered.
    for (const peer of this.peers.all) {
      if (peer.state === "ringing" && !peer.offer) peer.arm(PEER_TIMEOUT_MS, () => this.lost(peer, "failed"));
    }
    this.changed();
    await this.accept();
  }

  /** The page goes, and its voices with it: nobody need wait for them. The next one can answer. */
  leavePage(): void {
    const goesOn = this.phase === "ringing" || (this.phase === "calling" && this.ringsAlone);
    if (!goesOn) this.finish("hangup", true);
  }

  /** Lets somebody into the call who asks for it. */
  letIn(): void {
    const request = this.requests.take();
    if (!request) return;
    const peer = this.peers.of(request.from);
    // Who comes back has another connection than before.
    peer.close("connecting");
    void this.answerOffer(peer, request.offer);
  }

  notNow(): void {
    const request = this.requests.take();
    if (request) this.refuse(request.from, request.offer, "decline");
  }

  // ---- signals of the other devices

  protected take(from: string, signal: CallSignal): void {
    if (!this.isActive) return;
    switch (signal.t) {
      case "call-offer":
        if (!this.peers.connectedBy(signal.pcid)) this.takeOffer(from, signal);
        break;
      case "call-answer":
        void this.takeAnswer(signal);
        break;
      case "call-ice":
        this.takeCandidate(signal);
        break;
      case "call-hangup":
      case "call-busy":
        this.takeEnd(from, signal);
        break;
    }
  }

  protected takeOffer(from: string, offer: CallOffer): void {
    const peer = this.peers.of(from);
    if (peer.link) peer.close("connecting");
    if (this.phase === "ringing") {
      this.holdOffer(peer, offer);
      this.changed();
    } else void this.answerOffer(peer, offer);
  }

  /** The user says whether they may join. */
  protected ask(from: string, offer: CallOffer): void {
    const name = callerName(this.parts.nameOf(from) || offer.name);
    this.requests.add(from, name, offer, () => this.refuse(from, offer, "no-answer"));
  }

  protected holdOffer(peer: CallPeer, offer: CallOffer): void {
    peer.offer = offer;
    peer.pcid = offer.pcid;
    this.arm(peer);
  }

  private async answerOffer(peer: CallPeer, offer: CallOffer): Promise<void> {
    this.holdOffer(peer, offer);
    try {
      await this.answerPeer(peer);
    } catch (error) {
      this.lost(peer, "failed", error);
    }
  }

  private async takeAnswer({ pcid, sdp }: CallAnswer): Promise<void> {
    const peer = this.peers.connectedBy(pcid);
    if (!peer?.link || peer.link.isDescribed) return;
    try {
      peer.state = "connecting";
      await peer.link.takeDescription(sdp);
      this.changed();
    } catch (error) {
      this.lost(peer, "failed", error);
    }
  }

  private takeCandidate({ pcid, ice }: CallIce): void {
    const { link } = this.peers.connectedBy(pcid) ?? {};
    if (link) void link.takeCandidate(ice);
    else this.early.add(pcid, ice);
  }

  private takeEnd(from: string, signal: Extract<CallSignal, { readonly t: "call-hangup" | "call-busy" }>): void {
    const { pcid } = signal;
    if (pcid !== undefined) this.requests.drop(pcid);
    const peer = this.leaver(from, pcid);
    if (!peer?.isLive) return;
    const reason = signal.t === "call-busy" ? "busy" : (signal.reason ?? "hangup");
    const state = reason === "busy" || reason === "no-answer" || reason === "failed" ? reason : "left";
    peer.close(state);
    this.parts.audio.drop(peer.id);
    this.endUnlessLive(reason);
  }

  /** A device that took a call for others is known by its connection alone. */
  protected leaver(from: string, pcid: string | undefined): CallPeer | undefined {
    return pcid === undefined ? this.peers.get(from) : this.peers.connectedBy(pcid);
  }

  // ---- connections

  /** Answers who offered while it rang, and offers to the others where that is this device's part. */
  protected async meetOthers(caller: string | null = null): Promise<void> {
    const self = this.parts.selfId();
    await Promise.all(
      this.peers.all.map(async (peer) => {
        if (peer.offer) await this.answerPeer(peer);
        else if (peer.id === caller || peer.state !== "invited") return;
        else if (self < peer.id) await this.offer(peer);
        // Only the caller hears that a ring was in vain.
        else this.arm(peer, this.offerLastsMs);
      }),
    );
  }

  protected async offer(peer: CallPeer): Promise<void> {
    const pcid = newConnectionId(this.id, this.parts.selfId());
    peer.pcid = pcid;
    const link = await this.open(peer);
    if (!link) return;
    const sdp = await link.offer();
    if (peer.pcid !== pcid) return;
    this.arm(peer, this.offerLastsMs);
    const offer = { t: "call-offer", pcid, members: [...this.members].filter(isMemberId), sdp } as const;
    await this.sendTo(peer.id, offer);
    link.described();
    if (isCallToken(peer.id)) this.offerAgain(peer, offer);
    this.changed();
  }

  private offerAgain(peer: CallPeer, offer: UnsentSignal<CallOffer>): void {
    const timer = setInterval(() => {
      const { link, pcid } = peer;
      if (!link || link.isDescribed || pcid !== offer.pcid) clearInterval(timer);
      else this.tryTo(peer.id, { ...offer, sdp: link.description ?? offer.sdp });
    }, OFFER_AGAIN_MS);
  }

  private async answerPeer(peer: CallPeer): Promise<void> {
    const { offer } = peer;
    peer.offer = null;
    if (!offer) return;
    const { pcid } = offer;
    const link = await this.open(peer);
    if (!link) return;
    const sdp = await link.answer(offer.sdp);
    if (peer.pcid !== pcid) return;
    if (peer.state !== "connected") peer.state = "connecting";
    await this.sendTo(peer.id, { t: "call-answer", pcid, sdp });
    link.described();
    this.changed();
  }

  /** Null: the call, or this connection of it, has ended meanwhile. */
  private async open(peer: CallPeer): Promise<PeerLink | null> {
    const { pcid } = peer;
    const media = await this.openMedia();
    if (!media || pcid === null || peer.pcid !== pcid) return null;
    const { connect = (settings) => new RTCPeerConnection(settings), audio } = this.parts;
    const connection = connect({ iceServers: media.iceServers });
    const link = new PeerLink(connection, media.voice, this.early.take(pcid), {
      candidate: (ice) => this.tryTo(peer.id, { t: "call-ice", pcid, ice }),
      stream: (stream) => audio.play(peer.id, stream),
      state: (state) => this.linkIs(peer, state),
    });
    peer.link = link;
    return link;
  }

  private linkIs(peer: CallPeer, state: RTCPeerConnectionState): void {
    if (state === "connected") {
      peer.state = "connected";
      this.phase = "in-call";
      this.startedAt ??= Date.now();
      this.changed();
    } else if (state === "failed" || state === "closed") this.lost(peer, "failed");
  }

  protected async openMedia() {
    const media = await this.media.open();
    if (!media || !this.isActive) return null;
    const [first] = this.peers.all;
    const { id, isOwn } = this;
    this.parts.audio.start({ id, from: first?.id ?? "", name: first?.name ?? "", incoming: !isOwn });
    return media;
  }

  private arm(peer: CallPeer, ms = PEER_TIMEOUT_MS): void {
    const { pcid } = peer;
    peer.arm(ms, () => {
      if (peer.pcid !== pcid || !peer.isLive || peer.state === "connected") return;
      // An answer came, and no voice.
      const state = peer.state === "connecting" && !peer.offer ? "failed" : "no-answer";
      this.tryTo(peer.id, hangupOf(state, pcid));
      this.lost(peer, state);
    });
  }

  private lost(peer: CallPeer, state: PeerState, error?: unknown): void {
    if (error !== undefined) console.warn("Call:", error);
    // It waits for an answer that cannot come.
    if (error instanceof NoMicrophone) this.tryTo(peer.id, hangupOf("failed", peer.pcid));
    peer.close(state);
    this.parts.audio.drop(peer.id);
    this.endUnlessLive(error instanceof NoMicrophone ? "no-microphone" : state);
  }

  private endUnlessLive(reason: string): void {
    if (!this.isActive) return;
    if (this.peers.all.some((peer) => this.isEngaged(peer))) this.changed();
    else this.abandon(reason);
  }

  /** Members whom others invited are no reason to go on alone. */
  protected isEngaged({ isLive, pcid, state }: CallPeer): boolean {
    return isLive && (pcid !== null || state !== "invited");
  }

  /** Whatever fails ends the call, and the others are told. */
  protected async tryAll(run: () => Promise<unknown>): Promise<boolean> {
    try {
      await run();
      return this.isActive;
    } catch (error) {
      console.warn("Call:", error);
      if (this.isActive) this.finish(error instanceof NoMicrophone ? "no-microphone" : "failed", true);
      return false;
    }
  }

  // ---- its end

  finish(reason: string, isTold: boolean): void {
    // The others have a microphone.
    const told = reason === "no-microphone" ? "failed" : reason;
    // Whoever asked to join need not wait for nobody.
    for (const { from, offer } of this.requests.clear()) this.refuse(from, offer, told);
    if (isTold) {
      for (const { id, pcid, isLive } of this.peers.all) if (isLive) this.tryTo(id, hangupOf(told, pcid));
      this.release();
    }
    this.close();
    this.endedReason = reason;
    this.startedAt = null;
    this.tell({ type: "ended" });
  }

  /** No connection and no microphone is left open. */
  close(): void {
    this.phase = "ended";
    for (const peer of this.peers.all) peer.close(peer.isLive ? "left" : peer.state);
    this.requests.clear();
    this.media.close();
    this.parts.audio.stop();
  }

  // ---- what it says

  protected changed(): void {
    if (this.isActive) this.tell({ type: "changed" });
  }

  protected rings(fromId: string, fromName: string): void {
    this.tell({ type: "ringing", fromId, fromName });
  }

  protected async sendTo(to: string, signal: UnsentSignal): Promise<void> {
    await this.send(to, signalOf(this.id, this.parts.selfName(), signal));
  }

  /** Nothing hangs on whether it gets there. */
  protected tryTo(to: string, signal: UnsentSignal): void {
    this.sendTo(to, signal).catch(() => {});
  }

  private refuse(to: string, { pcid }: CallOffer, reason: string): void {
    this.tryTo(to, hangupOf(reason, pcid));
  }
}

// The page's side of a call: its phase, its participants and the connections between them. At most one call is on.
// The watch core rings and carries the signals between devices of a crew; every other call is rung and carried by the page.
import { CALL_ID, CALL_ID_RANDOM, callerName, callIdAt, callOwner } from "../../../src/watch/calls/callIdentity.ts";
import type { CallPeerView, CallView } from "../../../src/watch/crew/crewView.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import type { CallAudio } from "./callAudio.ts";
import { CallMedia, type MediaSources, NoMicrophone } from "./callMedia.ts";
import { CallPeer } from "./callPeer.ts";
import {
  type CallAnswer,
  type CallHangup,
  type CallIce,
  type CallOffer,
  type CallSignal,
  isCallSignal,
  isMemberId,
  newConnectionId,
  type SendSignal,
} from "./callSignal.ts";
import type { CallNews, CallPhase, CallSnapshot, CoreCallPort, PeerState } from "./callSnapshot.ts";
import { EarlyCandidates } from "./earlyCandidates.ts";
import { isCallToken } from "./flotillaCallChannels.ts";
import { JoinRequests } from "./joinRequests.ts";
import { PeerLink } from "./peerLink.ts";

const CALL_MAX_PARTICIPANTS = 6;
/** How long an offer waits for its answer, and then for the voices. */
const PEER_TIMEOUT_MS = 45_000;
/** One to a member of the crew who is still being rung waits as long as the ring. */
const RUNG_TIMEOUT_MS = 65_000;
/** Whoever answered offers by itself when the caller's offer has not come by then. */
const OFFER_LOST_MS = 2000;
/** A boat's page that opened only now hears the next offer: nothing else keeps her ring. */
const OFFER_AGAIN_MS = 5000;
const ENDED_KEPT = 32;

export interface CallControllerOptions extends MediaSources {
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

type Without<Signal> = Signal extends CallSignal ? Omit<Signal, "v" | "cid" | "from" | "name"> : never;

export class CallController {
  private readonly options: CallControllerOptions;
  private readonly media: CallMedia;
  private readonly news = new Listeners<CallNews>();
  private readonly requests = new JoinRequests(PEER_TIMEOUT_MS, () => this.changed());
  private readonly early = new EarlyCandidates();
  private phase: CallPhase = "idle";
  private callId: string | null = null;
  private startedAt: number | null = null;
  private endedReason: string | null = null;
  /** The page carries this call, not the core. */
  private isOnPage = false;
  /** Answered by the user, and not yet by the core. */
  private isTaken = false;
  /** The core's call was answered here, and the others in it were offered to. */
  private hasMet = false;
  /** Whose first offer needs no question; null once it came. */
  private awaited: string | null = null;
  /** Their own offer was lost with an earlier page, and this device's took its place. */
  private offeredBack: string | null = null;
  private readonly peers = new Map<string, CallPeer>();
  private expected: ReadonlySet<string> = new Set();
  /** Calls that ended here, and why. */
  private readonly over = new Map<string, string>();
  /** The core's signals that were taken already. */
  private readonly mediaSeen = new Set<string>();
  /** Members that were offered to because the core asked for it. */
  private readonly offered = new Set<string>();
  private shown: CallSnapshot | null = null;

  constructor(options: CallControllerOptions) {
    this.options = options;
    this.media = new CallMedia(options);
  }

  onNews(hear: (news: CallNews) => void): Release {
    return this.news.add(hear);
  }

  get isActive(): boolean {
    return this.phase !== "idle" && this.phase !== "ended";
  }

  /** The same object until something in it changes. */
  get current(): CallSnapshot {
    const { phase, callId, startedAt, endedReason, media, options } = this;
    this.shown ??= {
      ...{ phase, callId, startedAt, endedReason, muted: media.muted, maxParticipants: CALL_MAX_PARTICIPANTS },
      speaker: options.audio.speaker,
      playbackBlocked: options.audio.held,
      asking: phase === "ringing" ? null : this.requests.first,
      participants: [
        { id: options.selfId(), name: options.selfName(), state: this.ownState, local: true },
        ...[...this.peers.values()]
          .sort((a, b) => (a.id < b.id ? -1 : 1))
          .map(({ id, name, state }) => ({ id, name, state, local: false })),
      ],
    };
    return this.shown;
  }

  private get ownState(): PeerState {
    if (this.phase === "ringing") return "ringing";
    return this.isActive ? "connected" : "left";
  }

  private changed(type: "changed" | "ended" = "changed"): void {
    this.shown = null;
    this.news.tell({ type, snapshot: this.current });
  }

  private rings(fromId: string, fromName: string): void {
    this.shown = null;
    this.news.tell({ type: "ringing", fromId, fromName, snapshot: this.current });
  }

  // ---- what the user does

  /** `callId`: of a call that was announced already. Answers whether the call was made, or the invitation sent. */
  async startCall(ids: readonly string[], callId?: string): Promise<boolean> {
    const { core, selfId } = this.options;
    const self = selfId();
    const targets = [...new Set(ids)].filter((id) => id !== self);
    if (!isMemberId(self) || targets.length === 0) return false;
    if (this.phase === "ended") this.reset();
    if (callId === undefined && !this.isOnPage && targets.every(isMemberId)) {
      if (core.start(targets)) return true;
      if (this.isActive) return false;
    }
    if (this.isActive) return this.inviteMore(targets);
    if (callId !== undefined && !(CALL_ID.test(callId) && callOwner(callId) === self)) return false;
    const random = () => crypto.getRandomValues(new Uint8Array(CALL_ID_RANDOM));
    this.begin(callId ?? callIdAt(self, Date.now(), random()), "calling", [self, ...targets]);
    // Whom the server rang may have lost this device's offer.
    if (callId !== undefined) this.awaited = targets[0] ?? null;
    if (this.expected.size > CALL_MAX_PARTICIPANTS) {
      this.finish("too-many-participants", false);
      return false;
    }
    this.changed();
    return this.tryAll(() => Promise.all(targets.map((id) => this.sendOffer(this.peerOf(id)))));
  }

  /** A ring that came by another way than the crew's, before any offer. */
  presentIncoming(call: { readonly callId: string; readonly fromDevice: string; readonly name: string }): boolean {
    const { callId, fromDevice, name } = call;
    const self = this.options.selfId();
    if (!CALL_ID.test(callId) || !isMemberId(fromDevice) || fromDevice === self) return false;
    if (this.isActive || this.over.has(callId)) return false;
    this.begin(callId, "ringing", [self, fromDevice]);
    this.awaited = fromDevice;
    this.ringFrom(fromDevice, name);
    return true;
  }

  async answer(): Promise<void> {
    const { callId } = this;
    if (this.phase !== "ringing" || callId === null || this.isTaken) return;
    this.phase = "connecting";
    // Whoever rings may be gone before the connection is offered.
    for (const peer of this.peers.values()) {
      if (peer.state === "ringing" && !peer.offer) peer.arm(PEER_TIMEOUT_MS, () => this.lost(peer, "failed"));
    }
    this.changed();
    if (!this.isOnPage) {
      this.isTaken = true;
      this.options.core.answer(callId);
      return;
    }
    await this.tryAll(async () => {
      if (!(await this.openMedia())) return;
      for (const peer of this.peers.values()) if (peer.state === "ringing" && !peer.offer) peer.state = "connecting";
      await this.meetOthers();
      if (this.awaited !== null) setTimeout(() => this.offerBack(callId), OFFER_LOST_MS);
    });
  }

  /** A page that was loaded anew while it rang never sees the caller's offer. */
  private offerBack(callId: string): void {
    const { awaited } = this;
    if (awaited === null || callId !== this.callId || !this.isActive) return;
    this.awaited = null;
    this.offeredBack = awaited;
    void this.tryAll(() => this.sendOffer(this.peerOf(awaited)));
  }

  decline(): void {
    const { callId } = this;
    if (this.phase !== "ringing" || callId === null) return;
    if (!this.isOnPage) {
      // The core tells the caller alone, and the others would list this device as being called.
      for (const { id, isLive } of this.peers.values()) {
        if (isLive && id !== callOwner(callId)) void this.sendTo(id, callId, hangupOf("decline", null));
      }
      this.options.core.decline(callId);
    }
    this.finish("decline", this.isOnPage);
  }

  /** Ends the call, or clears one that has ended. */
  hangup(): void {
    const { callId } = this;
    if (this.phase === "ringing") this.decline();
    else if (this.isActive) this.finish("hangup", true);
    else if (callId !== null) {
      if (!this.isOnPage) this.options.core.hangup(callId);
      this.reset();
      this.changed();
    }
  }

  /** The page goes, and its voices with it: nobody need wait for them. The next one can answer, and the core calls on. */
  leavePage(): void {
    const goesOn = this.phase === "ringing" || (this.phase === "calling" && !this.isOnPage);
    if (this.isActive && !goesOn) this.finish("hangup", true);
  }

  /** Ended by somebody else who has told everyone: another device answered, or the account's server said so. */
  endQuietly(callId: string, reason = "hangup"): void {
    if (this.isActive && this.callId === callId) this.finish(this.unheard(reason), false);
  }

  mute(on: boolean): void {
    this.media.mute(on);
    this.changed();
  }

  speaker(on: boolean): void {
    this.options.audio.setSpeaker(on);
    this.changed();
  }

  /** An alarm sounds, or has ended. */
  hold(on: boolean): void {
    const { audio } = this.options;
    const before = audio.held;
    audio.hold(on);
    if (audio.held !== before) this.changed();
  }

  /** Whether they were invited into the call that is on. */
  async inviteMore(ids: readonly string[]): Promise<boolean> {
    if (this.phase !== "in-call") return false;
    const more = ids.filter((id) => !this.expected.has(id));
    if (this.expected.size + more.length > CALL_MAX_PARTICIPANTS) return false;
    this.expected = new Set([...this.expected, ...more]);
    const peers = more.map((id) => this.peerOf(id));
    this.changed();
    try {
      await Promise.all(peers.map((peer) => this.sendOffer(peer)));
      return true;
    } catch {
      for (const peer of peers) if (peer.state === "invited") peer.close("failed");
      this.changed();
      return false;
    }
  }

  /** Lets somebody into the call who asks for it. */
  letIn(): void {
    const request = this.requests.take();
    if (!request || !this.isActive) return;
    const peer = this.peerOf(request.from);
    // Who comes back has another connection than before.
    peer.close("connecting");
    void this.answerOffer(peer, request.offer);
  }

  notNow(): void {
    const request = this.requests.take();
    if (request) this.refuse(request.from, request.offer, "decline");
    this.changed();
  }

  // ---- the crew's call, as the core tells it

  /** After each change of it. */
  syncCoreCall(view: CallView | null): void {
    if (this.isOnPage && this.isActive) {
      if (view?.phase !== "ringing" || view.role !== "callee" || this.over.has(view.id)) return;
      // Whoever rings need not wait for somebody who talks already.
      keep(this.over, view.id, "busy");
      this.options.core.decline(view.id);
      return;
    }
    if (!view) {
      this.mediaSeen.clear();
      // One that has ended stays in sight until the user has seen why.
      if (this.isActive) this.finish("hangup", false);
      return;
    }
    if (this.over.has(view.id)) return;
    if (view.id !== this.callId) {
      this.close();
      this.reset();
      this.callId = view.id;
      if (view.phase !== "ended") void this.media.prepare();
    }
    const before = this.phase;
    this.expected = new Set(view.members);
    for (const peer of view.peers) this.takePeer(peer, view.updateRequired?.id === peer.id);
    if (view.phase === "ended") {
      this.finish(endReasonOf(view), false);
      return;
    }
    this.startedAt = view.startedAt;
    this.phase = this.phaseOf(view);
    if (this.phase === "ringing" && before !== "ringing") this.rings(view.from, view.fromName);
    else this.changed();
    this.takeMedia(view);
    if (view.phase !== "answered") return;
    if (view.makeOffer) this.offerToAnswered(view);
    else if (!this.hasMet) {
      this.hasMet = true;
      void this.tryAll(() => this.meetOthers(view.from));
    }
  }

  private phaseOf({ phase, role }: CallView): CallPhase {
    if (phase === "answered") return this.isAnyConnected ? "in-call" : "connecting";
    if (phase === "dialing" || role === "caller") return "calling";
    return this.isTaken ? "connecting" : "ringing";
  }

  private takePeer({ id, name, state }: CallPeerView, isTooOld: boolean): void {
    const peer = this.peerOf(id);
    peer.name = name || peer.name;
    const isConnected = peer.state === "connected";
    if (isTooOld) peer.state = "failed";
    else if (state === "answered") peer.state = isConnected ? "connected" : "connecting";
    // Whom somebody else has rung is in the call once its voice comes, whatever the core has heard of it.
    else if (state !== "invited" && state !== "ringing") {
      // A device that left falls silent later, and one without a microphone hangs up: what it said itself holds.
      if (peer.isLive) peer.close(state);
      this.options.audio.drop(id);
    } else if (!peer.link && peer.isLive) peer.state = state;
  }

  private takeMedia(view: CallView): void {
    const news = view.media.filter(({ id }) => !this.mediaSeen.has(id));
    if (news.length === 0) return;
    for (const { id } of news) this.mediaSeen.add(id);
    for (const { from, media } of news) {
      const signal: unknown = { ...media, cid: view.id, from };
      if (view.members.includes(from) && isCallSignal(signal)) this.take(from, signal);
    }
    this.options.core.mediaSeen(news.map(({ id }) => id));
  }

  private offerToAnswered({ peers }: CallView): void {
    for (const { id, state } of peers) {
      const peer = this.peerOf(id);
      if (state !== "answered" || peer.link || !peer.isLive || this.offered.has(id)) continue;
      this.offered.add(id);
      void this.tryAll(() => this.sendOffer(peer));
    }
  }

  /** Answers who offered while it rang, and offers to the others where that is this device's part. */
  private async meetOthers(caller: string | null = null): Promise<void> {
    const self = this.options.selfId();
    await Promise.all(
      [...this.peers.values()].map(async (peer) => {
        if (peer.offer) await this.answerPeer(peer);
        else if (peer.id === caller || peer.state !== "invited") return;
        else if (self < peer.id) await this.sendOffer(peer);
        // Only the caller hears that a ring was in vain.
        else this.arm(peer, this.offerLastsMs);
      }),
    );
  }

  // ---- signals of the other devices

  /** Past the core. `from`: as the way it came by says. */
  handleMessage(from: string, signal: CallSignal): void {
    // Into the crew's own call nobody comes by another way: there anybody may claim to be one of its members.
    if (this.isOnPage || signal.cid !== this.callId) this.take(from, signal);
  }

  private take(from: string, signal: CallSignal): void {
    switch (signal.t) {
      case "call-offer":
        this.onOffer(from, signal);
        break;
      case "call-answer":
        void this.onAnswer(signal);
        break;
      case "call-ice":
        this.onCandidate(signal);
        break;
      case "call-hangup":
      case "call-busy":
        this.onLeft(from, signal);
        break;
    }
  }

  private onOffer(from: string, offer: CallOffer): void {
    const { cid, pcid } = offer;
    const over = this.over.get(cid);
    if (over !== undefined) {
      this.refuse(from, offer, over);
    } else if (!this.isActive) {
      const self = this.options.selfId();
      this.begin(cid, "ringing", [self, from, ...offer.members]);
      const peer = this.peerOf(from);
      this.holdOffer(peer, offer);
      this.ringFrom(from, offer.name);
    } else if (cid !== this.callId) {
      void this.sendTo(from, cid, { t: "call-busy", pcid }).catch(() => {});
    } else if (![...this.peers.values()].some((peer) => peer.pcid === pcid)) {
      this.takeOffer(from, offer);
    }
  }

  /** In a crew's call the core has let only its members through. Elsewhere anybody may claim to be anyone. */
  private takeOffer(from: string, offer: CallOffer): void {
    // The caller takes this device's instead.
    if (this.offeredBack === from && this.peerOf(from).state !== "connected") return;
    if (this.isOnPage && this.awaited !== from) {
      this.requests.add(from, callerName(this.options.nameOf(from) || offer.name), offer, () =>
        this.refuse(from, offer, "no-answer"),
      );
      return;
    }
    this.awaited = null;
    const peer = this.peerOf(from);
    if (peer.link) peer.close("connecting");
    if (this.phase === "ringing") {
      this.holdOffer(peer, offer);
      this.changed();
    } else void this.answerOffer(peer, offer);
  }

  private holdOffer(peer: CallPeer, offer: CallOffer): void {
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

  private async onAnswer({ cid, pcid, sdp }: CallAnswer): Promise<void> {
    const peer = this.peerWith(cid, pcid);
    if (!peer?.link || peer.link.isDescribed) return;
    try {
      peer.state = "connecting";
      await peer.link.takeDescription(sdp);
      this.changed();
    } catch (error) {
      this.lost(peer, "failed", error);
    }
  }

  private onCandidate({ cid, pcid, ice }: CallIce): void {
    if (cid !== this.callId) return;
    const { link } = this.peerWith(cid, pcid) ?? {};
    if (link) void link.takeCandidate(ice);
    else this.early.add(pcid, ice);
  }

  /** A device that took a call for others is known by its connection alone. */
  private onLeft(from: string, signal: Extract<CallSignal, { readonly t: "call-hangup" | "call-busy" }>): void {
    const { cid, pcid } = signal;
    if (pcid !== undefined) this.requests.drop(pcid);
    if (cid !== this.callId || !this.isActive) return;
    const peer = pcid === undefined ? this.peers.get(from) : (this.peerWith(cid, pcid) ?? this.unmet(from));
    if (!peer?.isLive) return;
    const reason = signal.t === "call-busy" ? "busy" : (signal.reason ?? "hangup");
    const state = reason === "busy" || reason === "no-answer" || reason === "failed" ? reason : "left";
    peer.close(state);
    this.options.audio.drop(peer.id);
    this.endUnlessLive(reason);
  }

  /** A member of the crew who gives up before the offer has gone out. Past the core anybody may claim to be anyone. */
  private unmet(from: string): CallPeer | undefined {
    const peer = this.peers.get(from);
    return this.isOnPage || peer?.pcid !== null ? undefined : peer;
  }

  private peerWith(cid: string, pcid: string): CallPeer | undefined {
    return cid === this.callId ? [...this.peers.values()].find((peer) => peer.pcid === pcid) : undefined;
  }

  // ---- connections

  private async sendOffer(peer: CallPeer): Promise<void> {
    const { callId, options } = this;
    if (callId === null) return;
    const pcid = newConnectionId(callId, options.selfId());
    peer.pcid = pcid;
    const link = await this.openPeer(peer);
    if (!link) return;
    const sdp = await link.offer();
    if (peer.pcid !== pcid) return;
    this.arm(peer, this.offerLastsMs);
    const members = [...this.expected].filter(isMemberId);
    await this.sendTo(peer.id, callId, { t: "call-offer", pcid, members, sdp });
    link.described();
    if (isCallToken(peer.id)) this.offerAgain(peer, callId, { t: "call-offer", pcid, members, sdp });
    this.changed();
  }

  private offerAgain(peer: CallPeer, callId: string, offer: Without<CallOffer>): void {
    const timer = setInterval(() => {
      const { link, pcid } = peer;
      if (!link || link.isDescribed || pcid !== offer.pcid) clearInterval(timer);
      else void this.sendTo(peer.id, callId, { ...offer, sdp: link.description ?? offer.sdp }).catch(() => {});
    }, OFFER_AGAIN_MS);
  }

  private async answerPeer(peer: CallPeer): Promise<void> {
    const { offer, callId } = peer.offer ? { offer: peer.offer, callId: this.callId } : {};
    peer.offer = null;
    if (!offer || !callId) return;
    const { pcid } = offer;
    const link = await this.openPeer(peer);
    if (!link) return;
    const sdp = await link.answer(offer.sdp);
    if (peer.pcid !== pcid) return;
    if (peer.state !== "connected") peer.state = "connecting";
    await this.sendTo(peer.id, callId, { t: "call-answer", pcid, sdp });
    link.described();
    this.changed();
  }

  /** Null: the call, or this connection of it, has ended meanwhile. */
  private async openPeer(peer: CallPeer): Promise<PeerLink | null> {
    const { callId } = this;
    const { pcid } = peer;
    const media = await this.openMedia();
    if (!media || callId === null || pcid === null || peer.pcid !== pcid) return null;
    const { connect = (settings) => new RTCPeerConnection(settings), audio } = this.options;
    const connection = connect({ iceServers: media.iceServers });
    const link = new PeerLink(connection, media.voice, this.early.take(pcid), {
      candidate: (ice) => void this.sendTo(peer.id, callId, { t: "call-ice", pcid, ice }).catch(() => {}),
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

  private async openMedia() {
    const { callId } = this;
    const media = await this.media.open();
    if (!media || callId === null || callId !== this.callId || !this.isActive) return null;
    const [first] = this.peers.values();
    const incoming = callOwner(callId) !== this.options.selfId();
    this.options.audio.start({ id: callId, from: first?.id ?? "", name: first?.name ?? "", incoming });
    return media;
  }

  private arm(peer: CallPeer, ms = PEER_TIMEOUT_MS): void {
    const { pcid } = peer;
    peer.arm(ms, () => {
      if (!this.isActive || peer.pcid !== pcid || !peer.isLive || peer.state === "connected") return;
      // An answer came, and no voice.
      const state = peer.state === "connecting" && !peer.offer ? "failed" : "no-answer";
      if (this.callId !== null) void this.sendTo(peer.id, this.callId, hangupOf(state, pcid)).catch(() => {});
      this.lost(peer, state);
    });
  }

  private lost(peer: CallPeer, state: PeerState, error?: unknown): void {
    if (error !== undefined) console.warn("Call:", error);
    // It waits for an answer that cannot come.
    if (error instanceof NoMicrophone && this.callId !== null) {
      void this.sendTo(peer.id, this.callId, hangupOf("failed", peer.pcid)).catch(() => {});
    }
    peer.close(state);
    this.options.audio.drop(peer.id);
    this.endUnlessLive(error instanceof NoMicrophone ? "no-microphone" : state);
  }

  private endUnlessLive(reason: string): void {
    if ([...this.peers.values()].some((peer) => this.isEngaged(peer))) this.changed();
    else if (this.isActive) this.finish(this.unheard(reason), !this.isOnPage);
  }

  /** Who answered here and was given up before a voice came has missed no call: it did not go through. */
  private unheard(reason: string): string {
    const isGivenUp = reason === "hangup" || reason === "no-answer";
    return isGivenUp && this.isOnPage && this.phase === "connecting" ? "failed" : reason;
  }

  /** Members whom others invited are no reason to go on alone. */
  private isEngaged({ isLive, pcid, state }: CallPeer): boolean {
    const isRungByCore = !this.isOnPage && this.callId !== null && callOwner(this.callId) === this.options.selfId();
    return isLive && (pcid !== null || state !== "invited" || isRungByCore);
  }

  private get offerLastsMs(): number {
    return this.isOnPage ? PEER_TIMEOUT_MS : RUNG_TIMEOUT_MS;
  }

  private get isAnyConnected(): boolean {
    return [...this.peers.values()].some(({ state }) => state === "connected");
  }

  /** Whatever fails ends the call, and the others are told. */
  private async tryAll(run: () => Promise<unknown>): Promise<boolean> {
    const { callId } = this;
    try {
      await run();
      return this.callId === callId && this.isActive;
    } catch (error) {
      console.warn("Call:", error);
      if (this.callId !== callId || !this.isActive) return false;
      this.finish(error instanceof NoMicrophone ? "no-microphone" : "failed", true);
      return false;
    }
  }

  // ---- its life

  private begin(callId: string, phase: CallPhase, expected: readonly string[]): void {
    this.reset();
    this.callId = callId;
    this.phase = phase;
    this.isOnPage = true;
    this.expected = new Set(expected);
    void this.media.prepare();
    for (const id of this.expected) if (id !== this.options.selfId()) this.peerOf(id);
  }

  private ringFrom(id: string, name: unknown): void {
    const peer = this.peerOf(id);
    peer.name = callerName(name, { fallback: peer.name });
    peer.state = "ringing";
    this.rings(id, peer.name);
  }

  private finish(reason: string, isTold: boolean): void {
    const { callId, isOnPage } = this;
    // The others have a microphone.
    const told = reason === "no-microphone" ? "failed" : reason;
    // Whoever asked to join need not wait for nobody.
    for (const { from, offer } of this.requests.clear()) this.refuse(from, offer, told);
    if (callId !== null) {
      keep(this.over, callId, reason);
      if (isTold) {
        for (const { id, pcid, isLive } of this.peers.values()) {
          if (isLive) void this.sendTo(id, callId, hangupOf(told, pcid)).catch(() => {});
        }
        if (!isOnPage) this.options.core.hangup(callId);
      }
    }
    this.close();
    this.phase = "ended";
    this.endedReason = reason;
    this.startedAt = null;
    this.changed("ended");
  }

  /** No connection and no microphone is left open. */
  private close(): void {
    for (const peer of this.peers.values()) peer.close(peer.isLive ? "left" : peer.state);
    this.requests.clear();
    this.early.clear();
    this.media.close();
    this.options.audio.stop();
  }

  private reset(): void {
    this.phase = "idle";
    this.callId = null;
    this.startedAt = null;
    this.endedReason = null;
    this.isOnPage = false;
    this.isTaken = false;
    this.hasMet = false;
    this.awaited = null;
    this.offeredBack = null;
    this.expected = new Set();
    this.peers.clear();
    this.offered.clear();
    this.mediaSeen.clear();
    this.shown = null;
  }

  private peerOf(id: string): CallPeer {
    const known = this.peers.get(id);
    if (known) return known;
    const peer = new CallPeer(id, this.options.nameOf(id));
    this.peers.set(id, peer);
    return peer;
  }

  private refuse(to: string, { cid, pcid }: CallOffer, reason: string): void {
    void this.sendTo(to, cid, hangupOf(reason, pcid)).catch(() => {});
  }

  private async sendTo(to: string, cid: string, signal: Without<CallSignal>): Promise<void> {
    const { core, selfName, send } = this.options;
    const whole = { ...signal, v: 1, cid, ...(signal.t !== "call-ice" && { name: selfName() }) } as CallSignal;
    if (this.isOnPage || cid !== this.callId) await send(to, whole);
    else core.media(cid, to, { ...whole });
  }
}

const hangupOf = (reason: string, pcid: string | null): Without<CallHangup> => ({
  t: "call-hangup",
  reason,
  ...(pcid !== null && { pcid }),
});

/** The core says that the other one left; why, their page may have said just before. */
function endReasonOf({ endedReason, media, role }: CallView): string {
  const reason = endedReason ?? "hangup";
  // What is declined here has ended before the core says so: another device of the same person answered.
  if (role === "callee" && reason === "decline") return "taken";
  const hasFailed = media.some((signal) => signal.media.t === "call-hangup" && signal.media.reason === "failed");
  return reason === "hangup" && hasFailed ? "failed" : reason;
}

function keep(over: Map<string, string>, callId: string, reason: string): void {
  over.set(callId, reason);
  for (const oldest of over.keys()) {
    if (over.size <= ENDED_KEPT) return;
    over.delete(oldest);
  }
}

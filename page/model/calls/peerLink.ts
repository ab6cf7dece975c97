// The media connection to one other device: voices go from device to device.
import type { CallDescription } from "./callSignal.ts";

export interface PeerLinkEvents {
  /** A way on which this device may be reached; null after the last. */
  readonly candidate: (ice: RTCIceCandidateInit | null) => void;
  readonly stream: (stream: MediaStream) => void;
  readonly state: (state: RTCPeerConnectionState) => void;
}

export class PeerLink {
  private readonly connection: RTCPeerConnection;
  /** Candidates that came before the description that they belong to. */
  private readonly waiting: (RTCIceCandidateInit | null)[];
  private readonly events: PeerLinkEvents;
  /** Own candidates that wait for the description to go first; null once it went. */
  private unsaid: (RTCIceCandidateInit | null)[] | null = [];

  constructor(
    connection: RTCPeerConnection,
    voice: MediaStream,
    early: readonly (RTCIceCandidateInit | null)[],
    events: PeerLinkEvents,
  ) {
    this.connection = connection;
    this.events = events;
    this.waiting = [...early];
    for (const track of voice.getAudioTracks()) connection.addTrack(track, voice);
    connection.onicecandidate = ({ candidate }) => {
      const ice = candidate?.toJSON() ?? null;
      if (this.unsaid) this.unsaid.push(ice);
      else events.candidate(ice);
    };
    connection.ontrack = ({ streams, track }) => events.stream(streams[0] ?? new MediaStream([track]));
    connection.onconnectionstatechange = () => events.state(connection.connectionState);
  }

  /** The other side's description is there. */
  get isDescribed(): boolean {
    return this.connection.remoteDescription !== null;
  }

  /** The description was sent: the candidates may follow it. */
  described(): void {
    const { unsaid } = this;
    this.unsaid = null;
    for (const ice of unsaid ?? []) this.events.candidate(ice);
  }

  /** As it was offered, with the ways that were found since. */
  get description(): CallDescription | null {
    const { type, sdp } = this.connection.localDescription ?? {};
    return type && sdp !== undefined ? { type, sdp } : null;
  }

  offer(): Promise<CallDescription> {
    return this.describeSelf();
  }

  async answer(offer: CallDescription): Promise<CallDescription> {
    await this.takeDescription(offer);
    return this.describeSelf();
  }

  async takeDescription(description: CallDescription): Promise<void> {
    await this.connection.setRemoteDescription(description);
    for (const ice of this.waiting.splice(0)) await this.addCandidate(ice);
  }

  async takeCandidate(ice: RTCIceCandidateInit | null): Promise<void> {
    if (this.isDescribed) await this.addCandidate(ice);
    else this.waiting.push(ice);
  }

  close(): void {
    const { connection } = this;
    connection.onicecandidate = null;
    connection.ontrack = null;
    connection.onconnectionstatechange = null;
    connection.close();
  }

  private async describeSelf(): Promise<CallDescription> {
    await this.connection.setLocalDescription();
    const { description } = this;
    if (!description) throw new Error("no local description");
    return description;
  }

  /** One that cannot be used costs no other. */
  private async addCandidate(ice: RTCIceCandidateInit | null): Promise<void> {
    await this.connection.addIceCandidate(ice ?? undefined).catch(() => {});
  }
}

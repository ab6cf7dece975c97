// The microphone and the list of helping servers, as one call has them: each is asked for once.
import { FetchFailed } from "../../../src/data/blocks/fetchFailed.ts";
import { runWithDeadline } from "../../backend/pageRequests.ts";
import { normalizeIceServers } from "./iceServers.ts";

const ICE_FETCH_MS = 3000;

const VOICE = {
  audio: { echoCancellation: true, noiseSuppression: true, autoGainControl: true },
  video: false,
} as const;

export interface MediaSources {
  readonly iceServers: (signal: AbortSignal) => Promise<RTCIceServer[]>;
  readonly microphone?: (wanted: MediaStreamConstraints) => Promise<MediaStream>;
}

/** There is none, or the user does not allow it. */
export class NoMicrophone extends Error {}

export interface OpenMedia {
  readonly voice: MediaStream;
  readonly iceServers: RTCIceServer[];
}

export class CallMedia {
  private readonly sources: MediaSources;
  private iceServers: Promise<RTCIceServer[]> | null = null;
  private opened: { readonly voice: Promise<MediaStream> } | null = null;
  private isMuted = false;

  constructor(sources: MediaSources) {
    this.sources = sources;
  }

  get muted(): boolean {
    return this.isMuted;
  }

  mute(on: boolean): void {
    this.isMuted = on;
    this.opened?.voice.then(
      (voice) => setSpeaking(voice, !this.isMuted),
      () => {},
    );
  }

  /** While it rings: aboard without internet the servers' answer is waited for in vain. */
  prepare(): Promise<RTCIceServer[]> {
    this.iceServers ??= this.findServers();
    return this.iceServers;
  }

  /** Null: the call ended meanwhile. Fails without a microphone. */
  async open(): Promise<OpenMedia | null> {
    this.opened ??= { voice: this.openVoice() };
    const { opened } = this;
    const [iceServers, voice] = await Promise.all([this.prepare(), opened.voice]);
    if (this.opened !== opened) return null;
    setSpeaking(voice, !this.isMuted);
    return { voice, iceServers };
  }

  /** The microphone is off from now on, also when it was only about to open. */
  close(): void {
    this.opened?.voice.then(
      (voice) => {
        for (const track of voice.getTracks()) track.stop();
      },
      () => {},
    );
    this.opened = null;
    this.iceServers = null;
    this.isMuted = false;
  }

  private async openVoice(): Promise<MediaStream> {
    const { microphone = (wanted) => navigator.mediaDevices.getUserMedia(wanted) } = this.sources;
    try {
      return await microphone(VOICE);
    } catch (error) {
      throw new NoMicrophone(String(error), { cause: error });
    }
  }

  private async findServers(): Promise<RTCIceServer[]> {
    try {
      return normalizeIceServers(await runWithDeadline(ICE_FETCH_MS, null, this.sources.iceServers));
    } catch (error) {
      const isLate = error instanceof FetchFailed && error.reason === "timeout";
      const why = isLate ? `no answer in ${ICE_FETCH_MS / 1000} s` : error instanceof Error ? error.message : error;
      console.warn(`Crew call: the relay servers could not be fetched (${why}); calling without a relay.`);
      return normalizeIceServers([]);
    }
  }
}

function setSpeaking(voice: MediaStream, on: boolean): void {
  for (const track of voice.getAudioTracks()) track.enabled = on;
}

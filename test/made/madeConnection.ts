// Stands for a browser's media connection and microphone.

/** Connects once both descriptions are there. */
export class MadeConnection {
  localDescription: RTCSessionDescriptionInit | null = null;
  remoteDescription: RTCSessionDescriptionInit | null = null;
  connectionState: RTCPeerConnectionState = "new";
  onconnectionstatechange: (() => void) | null = null;
  addTrack(): void {}
  async addIceCandidate(): Promise<void> {}
  async setLocalDescription(): Promise<void> {
    // An offer if nothing has come from the other side yet, otherwise the answer to it.
    this.localDescription = { type: this.remoteDescription ? "answer" : "offer", sdp: "v=0" };
    this.meet();
  }
  async setRemoteDescription(description: RTCSessionDescriptionInit): Promise<void> {
    this.remoteDescription = description;
    this.meet();
  }
  /**
   * Both setters call this, so either order of descriptions connects. The microtask keeps the
   * state handler from running inside the setter's own call.
   */
  private meet(): void {
    if (this.localDescription && this.remoteDescription) queueMicrotask(() => this.is("connected"));
  }
  /**
   * Sets the state before it calls the handler, which can then read the new one. Tests can use it
   * to report other states, such as "failed".
   */
  is(state: RTCPeerConnectionState): void {
    this.connectionState = state;
    this.onconnectionstatechange?.();
  }
  /**
   * Does not call the handler, just as a browser fires no state event for its own close.
   */
  close(): void {
    this.connectionState = "closed";
  }
}

/**
 * Both getters give the same track object, so disabling it through one shows through the other.
 */
export function madeVoice(stop = () => {}): MediaStream {
  const track = { enabled: true, stop } as unknown as MediaStreamTrack;
  return { getAudioTracks: () => [track], getTracks: () => [track] } as unknown as MediaStream;
}

// One other participant of a call, as this device knows it.
import type { CallOffer } from "./callSignal.ts";
import type { PeerState } from "./callSnapshot.ts";
import type { PeerLink } from "./peerLink.ts";

const FINAL: ReadonlySet<PeerState> = new Set(["failed", "no-answer", "busy", "left"]);

export class CallPeer {
  /** A member's id, or what it was called by: a boat's call token, an account. */
  readonly id: string;
  name: string;
  state: PeerState = "invited";
  /** Of the connection in hand. */
  pcid: string | null = null;
  link: PeerLink | null = null;
  /** Received and not yet answered. */
  offer: CallOffer | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(id: string, name: string) {
    this.id = id;
    this.name = name;
  }

  get isLive(): boolean {
    return !FINAL.has(this.state);
  }

  /** Runs once, unless it is armed anew or the connection closes. */
  arm(ms: number, timeUp: () => void): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(timeUp, ms);
  }

  /** Ends the connection, and forgets what belonged to it. */
  close(state: PeerState = this.state): void {
    clearTimeout(this.timer);
    this.link?.close();
    this.link = null;
    this.pcid = null;
    this.offer = null;
    this.state = state;
  }
}

// The others in a call, each with its connection to this device.
import { CallPeer } from "./callPeer.ts";

export class CallPeers {
  private readonly byId = new Map<string, CallPeer>();
  private readonly nameOf: (id: string) => string;

  constructor(nameOf: (id: string) => string) {
    this.nameOf = nameOf;
  }

  get all(): readonly CallPeer[] {
    return [...this.byId.values()];
  }

  get isAnyConnected(): boolean {
    return this.all.some(({ state }) => state === "connected");
  }

  /** Whoever is not among them yet is from now on. */
  of(id: string): CallPeer {
    const known = this.byId.get(id);
    if (known) return known;
    const peer = new CallPeer(id, this.nameOf(id));
    this.byId.set(id, peer);
    return peer;
  }

  get(id: string): CallPeer | undefined {
    return this.byId.get(id);
  }

  /** The one to whom this connection leads. */
  connectedBy(pcid: string): CallPeer | undefined {
    return this.all.find((peer) => peer.pcid === pcid);
  }
}

// The relay without sockets: performs what devices ask of their hosts, and keeps for each what it hears.
import { b64url, fromB64url } from "../../src/bytes.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { CoreRequest } from "../../src/watch/request.ts";
import { type RelayConnection, RelayHub, type RelayRights } from "../../standin/backend/relay/relayHub.ts";

/** Every token is good and names its account; every credential opens the topic of its own bytes. */
const ALL_RIGHTS: RelayRights = {
  caller: (token) => ({ account: token, untilMs: Number.POSITIVE_INFINITY }),
  admit: (kind, credential) => ({
    topic: `${kind} ${b64url(credential)}`,
    untilMs: Number.POSITIVE_INFINITY,
    maySpeak: true,
  }),
};

export class MadeRelay {
  readonly hub: RelayHub;
  /** False: every socket fails to open. */
  isOn = true;

  constructor(rights: Partial<RelayRights> = {}, now: () => number = () => 0) {
    this.hub = new RelayHub({ ...ALL_RIGHTS, ...rights }, now);
  }

  /** One for each device. Without `hear`, what comes for it waits in `inputs`. */
  host(hear?: (input: CoreInput) => void): MadeRelayHost {
    return new MadeRelayHost(this, hear);
  }
}

export class MadeRelayHost {
  /** What the device's host has for its core. */
  readonly inputs: CoreInput[] = [];
  private readonly relay: MadeRelay;
  private readonly hear: (input: CoreInput) => void;
  private readonly sockets = new Map<string, RelayConnection>();

  constructor(relay: MadeRelay, hear: (input: CoreInput) => void = (input) => this.inputs.push(input)) {
    this.relay = relay;
    this.hear = hear;
  }

  /** Takes the requests out of the list, in their order. What is not for a relay's socket is dropped. */
  perform(requests: CoreRequest[]): void {
    for (const request of requests.splice(0)) {
      const id = `${request.id}`;
      if (request.kind !== "socket" || !id.startsWith("crew-relay-")) continue;
      if (request.op === "open") this.open(id);
      else if (request.op === "send") this.sockets.get(id)?.receive(fromB64url(`${request.bin}`));
      else this.close(id);
    }
  }

  /** Every socket breaks. */
  breaks(): void {
    for (const id of [...this.sockets.keys()]) {
      this.close(id);
      this.say(id, "closed", { error: "broken" });
    }
  }

  private open(id: string): void {
    if (!this.relay.isOn) {
      this.say(id, "closed", { error: "refused" });
      return;
    }
    const connection = this.relay.hub.connect({
      send: (bytes) => this.say(id, "message", { bin: b64url(bytes) }),
      end: () => {
        this.sockets.delete(id);
        this.say(id, "closed");
      },
    });
    this.sockets.set(id, connection);
    this.say(id, "open");
  }

  private close(id: string): void {
    this.sockets.get(id)?.closed();
    this.sockets.delete(id);
  }

  private say(id: string, event: string, more: object = {}): void {
    this.hear({ kind: "socket", id, event, ...more });
  }
}

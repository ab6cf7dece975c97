// The relay's sockets. It can be stopped, as when the internet breaks, and slowed.
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { WebSocket, WebSocketServer } from "ws";
import { fromUtf8, hex } from "../../../src/bytes.ts";
import { parseJson, recordOf } from "../../../src/json.ts";
import { KIND } from "../../../src/watch/crew/transport/relayMessages.ts";
import type { Accounts } from "../accounts/accounts.ts";
import { Refusal } from "../refusal.ts";
import { type BoatTicket, readBoatTicket } from "./boatTickets.ts";
import { type Admission, type RelayConnection, RelayHub, type RelayRights } from "./relayHub.ts";

export const RELAY_PATH = "/v1";
const MESSAGE_MAX_BYTES = 65_536;
/** A device sends a ping every 25 s. */
const SILENT_MS = 75_000;
const EXPIRY_EVERY_MS = 1000;
/** Before a boat's topic. */
const BOAT = "boat ";
const SLOWEST_MS = 60_000;
const SECRET = /^[A-Za-z0-9_-]{43}$/;
const LINK_HASH_BYTES = 32;

/** What the backend says of accounts. */
export interface BoatRights {
  hasSeat(account: string, vessel: string): boolean;
  /** Whether it may say where the boat of a live link is: only who is aboard. Others could feign it. */
  speaksOnLink(account: string, hash: string): boolean;
}

/** Of a boat, as the relay sees her. */
export interface BoatPresence {
  readonly devices: number;
  /** One of them answers requests to join her crew. */
  readonly isListening: boolean;
}

export class RelayServer {
  private readonly hub: RelayHub;
  private readonly server = new WebSocketServer({ noServer: true, maxPayload: MESSAGE_MAX_BYTES });
  private readonly expiry: NodeJS.Timeout;
  private isOn = true;
  /** How long each message takes from here on. */
  private slowMs = 0;

  /** `secret`: seals the tickets of boats. */
  constructor(accounts: Accounts, secret: string, now: () => number, boats: BoatRights) {
    this.hub = new RelayHub(relayRights(accounts, secret, now, boats), now);
    this.expiry = setInterval(() => this.hub.endExpired(), EXPIRY_EVERY_MS).unref();
  }

  take(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    if (!this.isOn) socket.destroy();
    else this.server.handleUpgrade(request, socket, head, (client) => this.connect(client));
  }

  /** Off: every connection breaks, and nobody gets another. */
  turn(on: boolean): void {
    this.isOn = on;
    if (!on) for (const client of this.server.clients) client.terminate();
  }

  /** The devices aboard that are on the boat's topic. */
  aboard(vessel: string): BoatPresence {
    const shown = this.hub.shownOn(BOAT + vessel).map((bytes) => recordOf(parseJson(fromUtf8(bytes))));
    return { devices: shown.length, isListening: shown.some(({ listening }) => listening === true) };
  }

  /** Those with a device on their topic. */
  get boatsHeard(): readonly string[] {
    return [...this.hub.topicNames].flatMap((topic) => (topic.startsWith(BOAT) ? [topic.slice(BOAT.length)] : []));
  }

  /** Somebody's rights have changed. */
  readmit(): void {
    this.hub.readmit();
  }

  slow(ms: number): void {
    this.slowMs = ms;
  }

  /** "relay slow 2000", as typed in a terminal. */
  command([word, ms]: readonly string[]): string {
    const slowMs = Number(ms);
    if (word === "on" || word === "off") {
      this.turn(word === "on");
      return `The relay is ${word}.`;
    }
    if (word !== "slow" || !(slowMs >= 0 && slowMs <= SLOWEST_MS)) return `Type ${RELAY_USAGE}`;
    this.slow(slowMs);
    return `The relay takes ${slowMs} ms for each message.`;
  }

  close(): void {
    clearInterval(this.expiry);
    this.turn(false);
  }

  private connect(client: WebSocket): void {
    const silent = setTimeout(() => client.terminate(), SILENT_MS);
    const connection = this.hub.connect({
      send: (bytes) => client.readyState === WebSocket.OPEN && client.send(bytes),
      end: () => client.close(),
    });
    const hear = this.slowed(client, connection);
    client.on("error", () => {});
    client.on("close", () => {
      clearTimeout(silent);
      connection.closed();
    });
    client.on("message", (data: Buffer, isBinary) => {
      silent.refresh();
      if (isBinary) hear(new Uint8Array(data));
    });
  }

  /** Messages stay in their order, however the pace changes. */
  private slowed(client: WebSocket, connection: RelayConnection): (bytes: Uint8Array) => void {
    let before = Promise.resolve();
    return (bytes) => {
      const { slowMs } = this;
      const isDue = slowMs === 0 ? null : new Promise<void>((resolve) => setTimeout(resolve, slowMs));
      before = before.then(async () => {
        await isDue;
        if (client.readyState === WebSocket.OPEN) connection.receive(bytes);
      });
    };
  }
}

export const RELAY_USAGE = "relay on|off|slow MS";

function relayRights(accounts: Accounts, secret: string, now: () => number, boats: BoatRights): RelayRights {
  return {
    caller(token) {
      try {
        return { account: accounts.callerOf(token).account, untilMs: now() + accounts.lifeOf(token) };
      } catch (error) {
        if (error instanceof Refusal) return null;
        throw error;
      }
    },
    admit(kind, credential, account) {
      if (kind === KIND.PUBLIC)
        return listener(credential, account !== null && boats.speaksOnLink(account, hex(credential)));
      if (account === null) return null;
      if (kind === KIND.SECRET) return crewDevice(credential);
      const ticket = readBoatTicket(credential, secret, now());
      return ticket?.account === account && boats.hasSeat(account, ticket.vessel) ? boatDevice(ticket) : null;
    },
  };
}

const whileConnected = { untilMs: Number.POSITIVE_INFINITY };

/** Whoever can derive the token is of the crew. */
function crewDevice(credential: Uint8Array): Admission | null {
  const token = fromUtf8(credential);
  return SECRET.test(token) ? { topic: `crew ${token}`, maySpeak: true, ...whileConnected } : null;
}

/** The boat counts, never the ticket's bytes: each device has another one. */
const boatDevice = ({ vessel, untilMs }: BoatTicket): Admission => ({ topic: BOAT + vessel, maySpeak: true, untilMs });

const listener = (hash: Uint8Array, maySpeak: boolean): Admission | null =>
  hash.length === LINK_HASH_BYTES ? { topic: `link ${hex(hash)}`, maySpeak, ...whileConnected } : null;

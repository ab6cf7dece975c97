// The core's own stream to the boat's Signal K server. The host does the networking; this asks for it and retries.
import { backoffMs } from "../../backoff.ts";
import { isRecord, listOf, parseJson } from "../../json.ts";
import { round } from "../../numbers.ts";
import type { CoreInput } from "../../watch/input.ts";
import type { CoreRequest, SocketRequest } from "../../watch/request.ts";
import { applyNmeaReading, onlyReceivers } from "../applyReading.ts";
import type { InstrumentSnapshot, Receivers } from "../reading.ts";
import type { AnchoredSpot } from "../receivers.ts";
import { SignalKMapper } from "./mapper.ts";
import type { SignalKTarget } from "./target.ts";
import { normalizeSignalKContext } from "./values.ts";

/** The id of the one socket, in every request and event. */
export const BOAT_SIGNALK_SOCKET = "boat-signalk";

/** A socket that is not open after this, or open and silent for so long, has failed. */
const OPEN_MS = 15_000;
const SILENT_MS = 30_000;
const RETRY_MIN_MS = 1000;
const RETRY_MAX_MS = 30_000;
/** The longest message taken, in UTF-16 units. */
const MESSAGE_MAX = 65_536;
/** A host that closes the socket for a longer one would hear it again from the next, for ever. */
const HOST_MAX_BYTES = 16 * 1024 * 1024;
/** A smaller clock offset is not worth a note. */
const CLOCK_NOTE_MS = 120_000;
const MINUTE_MS = 60_000;

const SUBSCRIPTIONS = [
  { context: "vessels.self", paths: ["navigation.*", "environment.*", "steering.*"] },
  {
    context: "vessels.*",
    paths: [
      "navigation.position",
      "navigation.speedOverGround",
      "navigation.courseOverGroundTrue",
      "navigation.headingTrue",
      "sensors.ais.class",
      "name",
      "communication.callsignVhf",
      "design.aisShipType",
      // Servers keep a vessel's name and call sign under no path at all.
      "",
    ],
  },
].map(({ context, paths }) => JSON.stringify({ context, subscribe: paths.map((path) => ({ path })) }));

/** The boat's server, as the user set it. */
export interface BoatLink {
  readonly url: string;
  readonly token: string | null;
  /** The server's context of the own boat. */
  readonly selfContext?: string;
}

/** Why the boat's instruments are not heard. */
export type BoatLinkProblem = "unreachable" | "refused";

export interface BoatSignalKNews {
  readonly snapshot: InstrumentSnapshot;
  readonly ais: readonly SignalKTarget[];
}

export function parseBoatLink(value: unknown): BoatLink | null {
  if (!isRecord(value) || typeof value.url !== "string") return null;
  const url = value.url.trim();
  if (!/^wss?:\/\/[^\s?#@]+$/.test(url)) return null;
  const token = typeof value.token === "string" && value.token !== "" ? value.token : null;
  const selfContext = normalizeSignalKContext(value.selfContext);
  return { url, token, ...(selfContext !== undefined && { selfContext }) };
}

/** Holds the token: never to be logged. */
export function streamUrl({ url, token }: BoatLink): string {
  // Half a surrogate pair has no encoding.
  const access = token === null ? "" : `&token=${encodeURIComponent(token.replace(/\p{Surrogate}/gu, "\ufffd"))}`;
  return `${url}?subscribe=none${access}`;
}

interface BoatSocket {
  open: boolean;
  readonly askedM: number;
  heardM: number;
  /** A message came that could be read. */
  heard: boolean;
}

/** Times ending in M are monotonic, in ms. */
export class BoatSignalK {
  #link: BoatLink | null;
  #socket: BoatSocket | null = null;
  #problem: BoatLinkProblem | null = null;
  /** The link changed under the current socket. */
  #moved = false;
  #failures = 0;
  /** No socket is asked for before this; 0 for no wait. */
  #retryM = 0;
  /** While an anchor is set. */
  spot: AnchoredSpot | null = null;
  /** What this connection told so far. */
  #mapper = new SignalKMapper();
  #snapshot: InstrumentSnapshot = {};

  constructor(link: BoatLink | null) {
    this.#link = link;
  }

  get current(): BoatLink | null {
    return this.#link;
  }

  get state(): "connected" | "connecting" | "disconnected" {
    if (this.#socket?.open) return "connected";
    return this.#problem ? "disconnected" : "connecting";
  }

  get linkProblem(): BoatLinkProblem | null {
    return this.#problem;
  }

  /** Takes another server at the next tick. Answers whether it is another one. */
  setLink(link: BoatLink | null): boolean {
    if (sameLink(this.#link, link)) return false;
    this.#link = link;
    this.#failures = 0;
    this.#retryM = 0;
    this.#problem = null;
    this.#moved = true;
    return true;
  }

  /** How far the server's clock is off, in whole minutes, once that is worth telling. */
  clockOffMs(t: number): number | undefined {
    const offMs = this.#mapper.clockOffMs(t);
    return offMs !== null && Math.abs(offMs) >= CLOCK_NOTE_MS ? round(offMs / MINUTE_MS, 0) * MINUTE_MS : undefined;
  }

  /** After a restart: the boat's position came from that receiver. */
  expect(receivers: Receivers): void {
    this.#snapshot = { _receivers: receivers };
  }

  /** This device slept or its clock was set, and went on by so much more than the time that passed. */
  clocksApart(byMs: number): void {
    this.#mapper.forgetTimes();
    this.#snapshot = onlyReceivers(this.#snapshot, byMs);
  }

  /** UTC as a receiver of the boat has told the server since this was last asked. */
  takeUtc(): number | undefined {
    return this.#mapper.takeUtc();
  }

  /** Opens, keeps or closes the stream. */
  tick(m: number, wanted: boolean, requests: CoreRequest[]): void {
    if (!wanted || !this.#link) {
      this.#problem = null;
      this.#close(requests);
      return;
    }
    if (this.#moved) {
      this.#moved = false;
      this.#close(requests);
      this.#snapshot = {};
    }
    if (this.#socket && m > deadline(this.#socket)) {
      this.#close(requests);
      this.#fail(m, "unreachable");
    }
    if (this.#socket || m < this.#retryM) return;
    // After a close by the host they were still there: a server that starts again may come with another clock.
    this.#forget();
    this.#mapper.setSelfContext(this.#link.selfContext);
    this.#socket = { open: false, askedM: m, heardM: m, heard: false };
    requests.push({
      ...request("open"),
      url: streamUrl(this.#link),
      maxBytes: HOST_MAX_BYTES,
      wireMaxBytes: HOST_MAX_BYTES,
    });
  }

  /** When it next needs a step. */
  due(wanted: boolean): number | null {
    if (!wanted || !this.#link) return null;
    return this.#socket ? deadline(this.#socket) + 1 : this.#retryM || null;
  }

  /** Takes one event of the socket. Answers when a message told something of the boat or of other vessels. */
  socket(m: number, t: number, input: CoreInput, requests: CoreRequest[]): BoatSignalKNews | null {
    const socket = this.#socket;
    if (!socket) return null;
    switch (input.event) {
      case "closed":
        this.#socket = null;
        this.#fail(m, typeof input.error === "string" && /\b40[13]\b/.test(input.error) ? "refused" : "unreachable");
        return null;
      case "open":
        socket.open = true;
        socket.heardM = m;
        for (const data of SUBSCRIPTIONS) requests.push({ ...request("send"), data });
        return null;
      case "message":
        if (typeof input.data !== "string") return null;
        // Even a message that is then dropped shows that the server lives.
        socket.heardM = m;
        return this.#messages(socket, [input.data, ...listOf(input.more)], t);
      default:
        return null;
    }
  }

  /** A host that is behind hands over several at once: the newest of each vessel says all that those before it did. */
  #messages(socket: BoatSocket, texts: readonly unknown[], t: number): BoatSignalKNews | null {
    const told = texts.flatMap((text) => {
      const news = typeof text === "string" && text.length <= MESSAGE_MAX ? this.#message(socket, text, t) : null;
      return news ? [news] : [];
    });
    const last = told.at(-1);
    if (last === undefined || told.length === 1) return last ?? null;
    const newest = new Map(told.flatMap(({ ais }) => ais.map((target) => [target.mmsi, target])));
    return { snapshot: last.snapshot, ais: [...newest.values()] };
  }

  #message(socket: BoatSocket, text: string, t: number): BoatSignalKNews | null {
    const message = parseJson(text);
    if (!isRecord(message)) return null;
    if (typeof message.self === "string") this.#mapper.setSelfContext(message.self);
    if (!socket.heard) {
      socket.heard = true;
      this.#failures = 0;
      this.#problem = null;
    }
    if (message.updates === undefined && message.timestamp !== undefined) this.#mapper.greet(message, t);
    const { readings, ais } = this.#mapper.accept(message, t);
    if (readings.length === 0 && ais.length === 0) return null;
    for (const reading of readings) this.#snapshot = applyNmeaReading(this.#snapshot, reading, this.spot);
    return { snapshot: this.#snapshot, ais };
  }

  #close(requests: CoreRequest[]): void {
    if (!this.#socket) return;
    requests.push(request("close"));
    this.#socket = null;
    this.#forget();
  }

  #forget(): void {
    this.#mapper = new SignalKMapper();
    this.#snapshot = onlyReceivers(this.#snapshot);
  }

  #fail(m: number, problem: BoatLinkProblem): void {
    this.#problem = problem;
    this.#failures += 1;
    this.#retryM = m + backoffMs(this.#failures, RETRY_MIN_MS, RETRY_MAX_MS);
  }
}

/** The last moment at which the socket still counts as alive. */
function deadline(socket: BoatSocket): number {
  return socket.open ? socket.heardM + SILENT_MS : socket.askedM + OPEN_MS;
}

function request(op: SocketRequest["op"]): SocketRequest {
  return { kind: "socket", op, id: BOAT_SIGNALK_SOCKET };
}

function sameLink(a: BoatLink | null, b: BoatLink | null): boolean {
  if (a === b) return true;
  return !!a && !!b && a.url === b.url && a.token === b.token && a.selfContext === b.selfContext;
}

// The topics that this device wants on the relay: their joins, the tickets of boats, and when what failed is tried again.
import { backoffMs } from "../../../backoff.ts";
import { parseB64url, unhex, utf8 } from "../../../bytes.ts";
import { asText, parseJson } from "../../../json.ts";
import type { CrewStepContext } from "../../context.ts";
import type { CoreInput } from "../../input.ts";
import { rpcRequest } from "../account/rpcRequest.ts";
import type { Backend, Session } from "../account/session.ts";
import { data, JOIN_OK, join, KIND, leave, presence, type ServerFrame, ticketExpiry } from "./relayMessages.ts";
import type { TopicKey } from "./routes.ts";

/**
 * `crew`: the channel of a crew's key or of a pairing, `boat`: the devices that tell where a boat is, `live`: those who
 * follow her by a link.
 */
export type TopicFamily = "crew" | "boat" | "live";

export interface RelayAccess {
  readonly session: Session;
  readonly backend: Backend;
}

interface Topic {
  readonly family: TopicFamily;
  /** The channel, the boat's id or the link's hash. */
  readonly name: string;
  /** Of a crew's channel; else empty. */
  readonly token: string;
  state: "idle" | "joining" | "joined";
  /** The relay's number for it, once joined. */
  number: number;
  /** The join that is unanswered. */
  req: number | null;
  /** The question for a ticket that is unanswered. */
  asked: { readonly id: string; readonly sentM: number } | null;
  retryM: number;
  failures: number;
}

export const RETRY_MS = 1_000;
export const RETRY_CAP_MS = 60_000;
const HTTP_TIMEOUT_MS = 30_000;
/** A ticket that ends within this is not used for a join. */
const TICKET_MARGIN_MS = 60_000;
/** That of a joined topic is renewed when it ends within this. */
const TICKET_RENEW_MS = 2 * TICKET_MARGIN_MS;
const TICKET_ID = "relay-ticket-";

export class RelayTopics {
  private readonly say: (c: CrewStepContext, bytes: Uint8Array) => void;
  /** By family and name, in the order in which they were first wanted. */
  private readonly topics = new Map<string, Topic>();
  /** By the boat's topic. They outlive a connection. */
  private readonly tickets = new Map<string, Uint8Array>();
  /** Joins that were given up before their answer came, with what they asked for. */
  private readonly abandoned = new Map<number, string>();
  private joins = 0;
  private questions = 0;
  /** What this device shows of itself to a boat's other devices, as JSON text; empty: nothing. */
  private shown = "";

  /** `say`: to the relay, if it can hear. */
  constructor(say: (c: CrewStepContext, bytes: Uint8Array) => void) {
    this.say = say;
  }

  get wanted(): boolean {
    return this.topics.size > 0;
  }

  joined(family: TopicFamily, name?: string): boolean {
    return this.joinedOf(family).some((topic) => name === undefined || topic.name === name);
  }

  /** All that is wanted of one family. */
  want(c: CrewStepContext, family: TopicFamily, wanted: readonly TopicKey[]): void {
    const keys = new Map(wanted.map((topic) => [`${family}-${topic.channel}`, topic]));
    for (const [key, topic] of this.topics) {
      if (topic.family !== family || keys.get(key)?.token === topic.token) continue;
      this.topics.delete(key);
      this.leave(c, topic);
    }
    for (const [key, { channel, token }] of keys) {
      if (!this.topics.has(key)) this.topics.set(key, newTopic(family, channel, token));
    }
  }

  /** False: it is not joined, and nothing goes. */
  send(c: CrewStepContext, family: TopicFamily, name: string, payload: unknown): boolean {
    const topic = this.topics.get(`${family}-${name}`);
    if (topic?.state !== "joined") return false;
    this.say(c, data(topic.number, payload));
    return true;
  }

  sendAll(c: CrewStepContext, family: TopicFamily, payload: unknown): void {
    for (const { number } of this.joinedOf(family)) this.say(c, data(number, payload));
  }

  show(c: CrewStepContext, value: object | null): void {
    const shown = value ? JSON.stringify(value) : "";
    if (shown === this.shown) return;
    this.shown = shown;
    for (const { number } of this.joinedOf("boat")) this.say(c, presence(number, shown));
  }

  /** Joins what is wanted, and asks for the tickets that it takes. */
  tick(c: CrewStepContext, access: RelayAccess): void {
    for (const topic of this.topics.values()) {
      if (topic.asked && c.m - topic.asked.sentM > HTTP_TIMEOUT_MS) this.retryLater(c, topic, "ticket timed out");
      if (topic.asked || topic.req !== null || c.m < topic.retryM) continue;
      const isJoined = topic.state === "joined";
      const ticketMs = topic.family === "boat" ? this.ticketLeft(c, topic) : Number.POSITIVE_INFINITY;
      if (ticketMs <= (isJoined ? TICKET_RENEW_MS : TICKET_MARGIN_MS)) this.askForTicket(c, topic, access);
      else if (!isJoined) this.join(c, topic);
    }
  }

  /** The relay's answer to a join. Gives the topic that is joined now and was not before. */
  answered(c: CrewStepContext, { req, status, topic: number }: ServerFrame & { type: "joined" }): Topic | null {
    const topic = [...this.topics.values()].find((one) => one.req === req);
    if (!topic) {
      this.leaveAbandoned(c, req, status === JOIN_OK ? number : null);
      return null;
    }
    topic.req = null;
    const isRenewed = topic.state === "joined";
    if (status !== JOIN_OK) {
      if (!isRenewed) this.tickets.delete(keyOf(topic));
      this.retryLater(c, topic, `${isRenewed ? "renewed ticket refused" : "join refused"}: ${status}`);
      return null;
    }
    topic.failures = 0;
    topic.number = number;
    if (isRenewed) return null;
    topic.state = "joined";
    if (topic.family === "boat" && this.shown !== "") this.say(c, presence(number, this.shown));
    return topic;
  }

  joinedAs(number: number): Topic | undefined {
    return [...this.topics.values()].find((topic) => topic.state === "joined" && topic.number === number);
  }

  /** Answers whether the input was the answer to a question for a ticket. */
  fetched(c: CrewStepContext, { id, ok, status, body, error }: CoreInput): boolean {
    if (asText(id)?.startsWith(TICKET_ID) !== true) return false;
    const topic = [...this.topics.values()].find(({ asked }) => asked?.id === id);
    if (!topic) return true;
    topic.asked = null;
    const ticket = ok === true ? parseB64url(parseJson(asText(body))) : undefined;
    if (!ticket || ticketExpiry(ticket) - c.t <= TICKET_MARGIN_MS) {
      this.retryLater(c, topic, `ticket ${status ?? error ?? "unreadable"}`);
      return true;
    }
    this.tickets.set(keyOf(topic), ticket);
    if (topic.state === "joined") this.join(c, topic);
    return true;
  }

  /** The connection is gone. How often each topic failed still counts. */
  disconnected(): void {
    this.abandoned.clear();
    for (const topic of this.topics.values()) Object.assign(topic, { state: "idle", req: null, asked: null });
  }

  /** Nothing waits any longer. */
  retry(): void {
    for (const topic of this.topics.values()) topic.retryM = Number.NEGATIVE_INFINITY;
  }

  due(): readonly number[] {
    return [...this.topics.values()].flatMap(({ state, asked, retryM }) => {
      if (asked) return [asked.sentM + HTTP_TIMEOUT_MS + 1];
      return state === "idle" ? [retryM] : [];
    });
  }

  private joinedOf(family: TopicFamily): readonly Topic[] {
    return [...this.topics.values()].filter((topic) => topic.family === family && topic.state === "joined");
  }

  private ticketLeft({ t }: CrewStepContext, topic: Topic): number {
    return ticketExpiry(this.tickets.get(keyOf(topic)) ?? new Uint8Array()) - t;
  }

  private askForTicket(c: CrewStepContext, topic: Topic, { backend, session }: RelayAccess): void {
    this.questions += 1;
    const id = `${TICKET_ID}${this.questions}`;
    topic.asked = { id, sentM: c.m };
    c.request(rpcRequest({ backend, token: session.accessToken }, id, "relay_ticket", { p_topic: keyOf(topic) }));
  }

  private join(c: CrewStepContext, topic: Topic): void {
    this.joins += 1;
    topic.req = this.joins;
    if (topic.state === "idle") topic.state = "joining";
    const { family, name, token } = topic;
    if (family === "crew") this.say(c, join(this.joins, KIND.SECRET, utf8(token)));
    else if (family === "live") this.say(c, join(this.joins, KIND.PUBLIC, unhex(name)));
    else this.say(c, join(this.joins, KIND.TICKET, this.tickets.get(keyOf(topic)) ?? new Uint8Array()));
  }

  private leave(c: CrewStepContext, topic: Topic): void {
    if (topic.req !== null) this.abandoned.set(topic.req, relayKey(topic));
    if (topic.state === "joined") this.say(c, leave(topic.number));
  }

  /** The relay would keep this device on a topic that it left before the answer came, unless it joins the same again. */
  private leaveAbandoned(c: CrewStepContext, req: number, number: number | null): void {
    const key = this.abandoned.get(req);
    this.abandoned.delete(req);
    const isJoining = [...this.topics.values()].some((topic) => topic.state === "joining" && relayKey(topic) === key);
    if (key !== undefined && number !== null && !isJoining) this.say(c, leave(number));
  }

  private retryLater(c: CrewStepContext, topic: Topic, why: string): void {
    if (topic.state !== "joined") topic.state = "idle";
    topic.asked = null;
    topic.failures += 1;
    const inMs = backoffMs(topic.failures, RETRY_MS, RETRY_CAP_MS);
    topic.retryM = c.m + inMs;
    const { family } = topic;
    c.log("crew-relay", { action: "topic-retry", ...(family !== "crew" && { topic: family }), why, inMs });
  }
}

const newTopic = (family: TopicFamily, name: string, token: string): Topic => ({
  ...{ family, name, token },
  ...{ state: "idle", number: -1, req: null, asked: null, retryM: Number.NEGATIVE_INFINITY, failures: 0 },
});

const keyOf = ({ family, name }: Topic): string => `${family}-${name}`;

/** What the relay tells topics apart by. */
const relayKey = ({ family, name, token }: Topic): string => `${family}:${family === "crew" ? token : name}`;

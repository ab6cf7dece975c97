// The live topics of accounts over one WebSocket each: inbox, calls and flotillas.
// Every message is a list of five: join reference, message reference, topic, event and payload.
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { WebSocket, WebSocketServer } from "ws";
import { isRecord, parseJson } from "../../src/json.ts";
import type { Accounts } from "./accounts/accounts.ts";
import type { Asked } from "./asked.ts";
import { notAllowed, Refusal } from "./refusal.ts";
import { mayJoin, maySpeak } from "./rights.ts";

/**
 * A longer message makes `ws` end the connection.
 */
const MESSAGE_MAX_BYTES = 65_536;
/** A client sends a heartbeat every 25 s. */
const SILENT_MS = 75_000;
const PREFIX = "realtime:";

type Frame = readonly [join: string | null, ref: string | null, topic: string, event: string, payload: unknown];

/**
 * What one client holds of one topic. `join` is the reference it joined with, sent back when the
 * topic is closed; `end` is the timer that closes it, to be cleared whenever this is dropped or
 * gets a new token.
 */
interface Joined {
  readonly join: string | null;
  readonly account: string;
  end: NodeJS.Timeout;
}

/** Asks a rule about the account. */
type Ask = (account: string, rule: (asked: Asked) => boolean) => boolean;

/**
 * Keeps for each open socket the topics it has joined. A topic stands there from a granted join
 * until the client leaves it, its token ends or the socket closes. `tell` speaks for the backend
 * and asks no rule; `pass` carries words between clients and asks the rules again for each
 * message.
 */
export class Realtime {
  private readonly accounts: Accounts;
  private readonly ask: Ask;
  /**
   * It listens on no port of its own: the HTTP server hands its upgrade requests to `take`.
   */
  private readonly server = new WebSocketServer({ noServer: true, maxPayload: MESSAGE_MAX_BYTES });
  private readonly clients = new Map<WebSocket, Map<string, Joined>>();

  constructor(accounts: Accounts, ask: Ask) {
    this.accounts = accounts;
    this.ask = ask;
  }

  take(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    this.server.handleUpgrade(request, socket, head, (client) => this.join(client));
  }

  /** To everyone who joined the topic, such as "inbox-" and the account. Only after what it tells of is kept. */
  tell(topic: string, event: string, payload: unknown): void {
    for (const [client, topics] of this.clients) {
      if (topics.has(topic)) send(client, [null, null, PREFIX + topic, "broadcast", { event, payload }]);
    }
  }

  close(): void {
    // Cuts the sockets without a closing handshake. The "close" handler of each then clears its
    // timers and its place in `clients`.
    for (const client of this.clients.keys()) client.terminate();
  }

  private join(client: WebSocket): void {
    const topics = new Map<string, Joined>();
    this.clients.set(client, topics);
    const silent = setTimeout(() => client.terminate(), SILENT_MS);
    // An "error" event without a listener would be thrown and could end the process. The "close"
    // that follows does the tidying.
    client.on("error", () => {});
    client.on("close", () => {
      clearTimeout(silent);
      // A timer left running would hold on to the closed client until its token ended.
      for (const { end } of topics.values()) clearTimeout(end);
      this.clients.delete(client);
    });
    client.on("message", (data) => {
      // Comes before the parsing, so even a message that is no frame counts as a sign of life.
      silent.refresh();
      const frame = parseFrame(data.toString());
      if (frame) this.hear(client, topics, frame);
    });
  }

  private hear(client: WebSocket, topics: Map<string, Joined>, frame: Frame): void {
    const [join, ref, name, event, payload] = frame;
    // "realtime:inbox-a" gives "inbox-a"; a name without the prefix, such as "phoenix", gives an
    // empty topic.
    const topic = name.startsWith(PREFIX) ? name.slice(PREFIX.length) : "";
    const token = isRecord(payload) && typeof payload.access_token === "string" ? payload.access_token : "";
    const reply = (status: "ok" | "error", response: object = {}) =>
      send(client, [join, ref, name, "phx_reply", { status, response }]);
    try {
      if (event === "phx_join") this.joinTopic(client, topics, topic, join, token);
      else if (event === "access_token") this.renew(client, topics, topic, token);
      else if (event === "phx_leave") leave(topics, topic);
      else if (event === "broadcast") this.pass(client, topics, topic, payload);
      else if (name !== "phoenix" || event !== "heartbeat") return;
      // Joins, leaves and heartbeats get an answer; a new token and a broadcast get none, and
      // unknown events have returned above.
      if (event !== "access_token" && event !== "broadcast") reply("ok");
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      // Other refusals are dropped in silence, as their events have no answer.
      if (event === "phx_join") reply("error", { reason: error.message });
    }
  }

  private joinTopic(
    client: WebSocket,
    topics: Map<string, Joined>,
    topic: string,
    join: string | null,
    token: string,
  ): void {
    const { account } = this.accounts.callerOf(token);
    if (!this.ask(account, (asked) => mayJoin(asked, topic))) throw notAllowed();
    // Comes after the checks, so a refused join leaves an earlier one as it was. The old timer
    // must be cleared here: it finds its topic by name and would otherwise close the new join too
    // early.
    leave(topics, topic);
    topics.set(topic, { join, account, end: this.endWith(token, client, topics, topic) });
  }

  /** From one client to the others on the topic, if it may speak there still. */
  private pass(from: WebSocket, topics: Map<string, Joined>, topic: string, payload: unknown): void {
    // Asked of the speaker and of each listener at every message, so who has lost the right since
    // joining neither speaks nor hears.
    const mayStill = (joined: Joined | undefined) =>
      joined !== undefined && this.ask(joined.account, (asked) => maySpeak(asked, topic));
    if (!isRecord(payload) || !mayStill(topics.get(topic))) return;
    const { event, payload: said } = payload;
    for (const [client, joined] of this.clients) {
      if (client === from || !mayStill(joined.get(topic))) continue;
      // Built anew from two fields, so whatever else the sender put in does not travel.
      send(client, [null, null, PREFIX + topic, "broadcast", { event, payload: said }]);
    }
  }

  /** With a new token of the same account the topic lives as long as that. */
  private renew(client: WebSocket, topics: Map<string, Joined>, topic: string, token: string): void {
    const joined = topics.get(topic);
    // A token of another account changes nothing: the old timer runs on.
    if (!joined || this.accounts.callerOf(token).account !== joined.account) return;
    clearTimeout(joined.end);
    joined.end = this.endWith(token, client, topics, topic);
  }

  /** Nobody hears more than the token allows. */
  private endWith(token: string, client: WebSocket, topics: Map<string, Joined>, topic: string): NodeJS.Timeout {
    const end = () => {
      // Looked up when the timer fires, not when it is set, as `renew` and `joinTopic` may have
      // changed the entry by then.
      const joined = topics.get(topic);
      topics.delete(topic);
      if (joined) send(client, [joined.join, null, PREFIX + topic, "phx_close", {}]);
    };
    return setTimeout(end, this.accounts.lifeOf(token));
  }
}

function leave(topics: Map<string, Joined>, topic: string): void {
  // Clearing no timer does nothing, so a topic that was not joined can be left too.
  clearTimeout(topics.get(topic)?.end);
  topics.delete(topic);
}

function send(client: WebSocket, frame: Frame): void {
  // A socket that is closing may still stand in `clients`; it is passed over.
  if (client.readyState === WebSocket.OPEN) client.send(JSON.stringify(frame));
}

function parseFrame(text: string): Frame | null {
  const frame = parseJson(text);
  if (!Array.isArray(frame) || frame.length !== 5) return null;
  const [join, ref, topic, event, payload] = frame;
  // A number is no reference: [null, "5", "phoenix", "heartbeat", {}] is a frame, and with 5 for
  // "5" it is dropped.
  const isReference = (value: unknown) => value === null || typeof value === "string";
  const isFrame = isReference(join) && isReference(ref) && typeof topic === "string" && typeof event === "string";
  return isFrame ? [join, ref, topic, event, payload] : null;
}

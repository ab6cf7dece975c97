// The account's live topics, its inbox and its calls, over one WebSocket to the hosted backend.
import { backoffMs } from "../../../backoff.ts";
import { utf8Length } from "../../../bytes.ts";
import { asText, parseJson, recordOf } from "../../../json.ts";
import { earliest } from "../../../numbers.ts";
import type { CrewStepContext } from "../../context.ts";
import type { CoreInput } from "../../input.ts";
import { addressAt, type Backend, type Session, sessionAccount } from "./session.ts";

export const SERVER_TOPICS = ["inbox", "calls"] as const;
export type AccountTopic = (typeof SERVER_TOPICS)[number];

/** References count the messages of one side; an answer bears that of its question. */
type Frame = readonly [join: string | null, ref: string | null, topic: string, event: string, payload: unknown];

/** How every message goes, in both directions. */
export const socketMessage = (...frame: Frame): string => JSON.stringify(frame);

/**
 * Checks the length and the two strings that routing needs. The references and the payload stay
 * unchecked, so a caller has to narrow the payload itself.
 */
export function readSocketMessage(text: unknown): Frame | null {
  const frame = parseJson(asText(text));
  if (!Array.isArray(frame) || frame.length !== 5) return null;
  return typeof frame[2] === "string" && typeof frame[3] === "string" ? (frame as unknown as Frame) : null;
}

/**
 * How long a heartbeat may stay unanswered before the socket is closed. The pace of sending comes
 * from heartbeatAfter instead.
 */
const HEARTBEAT_MS = 25_000;
const RETRY_MS = 1_000;
const RETRY_CAP_MS = 60_000;
const OPEN_TIMEOUT_MS = 20_000;
const REASON_MAX = 120;
const PREFIX = "realtime:";
/**
 * Earlier than any clock reading, so a comparison such as c.m >= reopenM holds at once.
 */
const NEVER = Number.NEGATIVE_INFINITY;

const JOIN_CONFIG = {
  broadcast: { ack: false, self: false },
  presence: { key: "", enabled: false },
  postgres_changes: [],
  private: true,
} as const;

interface Topic {
  readonly name: AccountTopic;
  /**
   * A join sent makes it "joining" and an ok reply "joined"; a refusal, a close, an error or the
   * loss of the socket brings it back to "idle", from where speak joins it again.
   */
  state: "idle" | "joining" | "joined";
  /** Of its join. */
  ref: string | null;
  /** With which it was last told who listens. */
  token: string;
  retryM: number;
  failures: number;
}

interface Socket {
  readonly id: string;
  readonly openedM: number;
  readonly backend: Backend;
  isOpen: boolean;
  /** The heartbeat that is unanswered. */
  beat: { readonly ref: string; readonly sentM: number } | null;
  /** When the next one goes. */
  nextBeatM: number;
}

/** `event` null: the topic was joined, or joined again. `bytes`: of the whole message. */
export type TopicSaid = (
  c: CrewStepContext,
  topic: AccountTopic,
  event: string | null,
  payload: unknown,
  bytes: number,
) => void;

/**
 * The owner calls tick to move things on, passes socket inputs to socket(), and uses due() to
 * learn when the next tick matters. Tick first settles which topics are wanted, then opens, times
 * out or speaks over the one line. What is heard changes the topics' states and reaches the owner
 * through said.
 */
export class AccountSocket {
  private readonly heartbeatAfter: (m: number) => number;
  private readonly said: TopicSaid;
  private line: Socket | null = null;
  /**
   * Numbers the socket ids, so that late events of a dropped socket don't match the present one.
   */
  private opened = 0;
  private failures = 0;
  private reopenM = NEVER;
  /** The session has ended: nothing is opened or said until there is another. */
  private isOver = false;
  /**
   * Runs on across sockets and topics, so no reference is given out twice by one instance.
   */
  private refs = 0;
  /** By name and account, such as "inbox-" and the account's id. */
  private readonly topics = new Map<string, Topic>();

  /** `heartbeatAfter`: when the next heartbeat goes after a monotonic time. */
  constructor(heartbeatAfter: (m: number) => number, said: TopicSaid) {
    this.heartbeatAfter = heartbeatAfter;
    this.said = said;
  }

  get open(): boolean {
    return this.line?.isOpen === true;
  }

  /** There are topics to be on. */
  get wanted(): boolean {
    return this.topics.size > 0;
  }

  joined(name: AccountTopic): boolean {
    return this.open && [...this.topics.values()].some((topic) => topic.name === name && topic.state === "joined");
  }

  /** `to`: whose topics are wanted, and where; null: none. */
  tick(c: CrewStepContext, to: { readonly session: Session; readonly backend: Backend } | null): void {
    // Comes before any close, while an open socket can still carry the leave messages.
    this.want(c, sessionAccount(to?.session ?? null));
    if (!to || !this.wanted) {
      this.close(c, "not needed");
      return;
    }
    const { session, backend } = to;
    const before = this.line?.backend;
    // Closing sets reopenM ahead of c.m, so the new address is opened by a later tick and not by
    // this one.
    if (before && (before.url !== backend.url || before.anonKey !== backend.anonKey)) this.close(c, "backend changed");
    this.isOver = session.expiresAt <= c.t;
    if (this.isOver) return;
    const { line: socket } = this;
    if (!socket) {
      if (c.m >= this.reopenM) this.openSocket(c, backend);
    } else if (!socket.isOpen) {
      if (c.m - socket.openedM >= OPEN_TIMEOUT_MS) this.close(c, "open timed out");
    } else if (socket.beat && c.m - socket.beat.sentM >= HEARTBEAT_MS) {
      this.close(c, "heartbeat unanswered");
    } else {
      this.speak(c, socket, session.accessToken);
    }
  }

  /** Answers whether the input was this socket's. */
  socket(c: CrewStepContext, input: CoreInput): boolean {
    const { line: socket } = this;
    if (!socket || input.id !== socket.id) return false;
    if (input.event === "open") {
      socket.isOpen = true;
      // Counted from the opening, replacing the time that was set when the socket was asked for.
      socket.nextBeatM = this.heartbeatAfter(c.m);
      // An open alone shows that the backend was reached; connections that end before it keep
      // lengthening the wait.
      this.failures = 0;
      log(c, "socket-open", { to: "account" });
    } else if (input.event === "closed") {
      log(c, "socket-closed", { to: "account", error: input.error ?? null });
      this.drop(c);
    } else {
      this.hear(c, socket, input.data);
    }
    return true;
  }

  close(c: CrewStepContext, why: string): void {
    const { line: socket } = this;
    if (!socket) return;
    c.request({ kind: "socket", op: "close", id: socket.id });
    log(c, "socket-close", { to: "account", why });
    // The state goes at once, without waiting for the host's "closed", whose id then finds no
    // socket and is answered with false.
    this.drop(c);
  }

  /** The network is back: nothing waits any longer. */
  retry(): void {
    // This frees the reopening of the socket; a topic that was refused keeps its own retryM.
    this.reopenM = NEVER;
    this.failures = 0;
  }

  /**
   * Monotonic ms of the next tick that has something to do; null when no time matters. Before a
   * first connection it gives negative infinity, which means at once.
   */
  due(): number | null {
    const { line: socket } = this;
    if (!this.wanted || this.isOver) return null;
    if (!socket) return this.reopenM;
    if (!socket.isOpen) return socket.openedM + OPEN_TIMEOUT_MS;
    const idle = [...this.topics.values()].filter(({ state }) => state === "idle");
    // A beat sent at 25,000 and unanswered makes 50,000 the time to wake, when tick gives the
    // socket up.
    const beatM = socket.beat ? socket.beat.sentM + HEARTBEAT_MS : socket.nextBeatM;
    return earliest(beatM, ...idle.map(({ retryM }) => retryM)) ?? null;
  }

  private want(c: CrewStepContext, account: string): void {
    const wanted = new Map(account === "" ? [] : SERVER_TOPICS.map((name) => [`${name}-${account}`, name]));
    for (const [key, { state, ref }] of this.topics) {
      if (wanted.has(key)) continue;
      this.topics.delete(key);
      // An idle topic has no join on this socket to take back. The others leave under the
      // reference of their join.
      if (state !== "idle") this.send(c, ref, this.nextRef(), PREFIX + key, "phx_leave", {});
    }
    for (const [key, name] of wanted) {
      // Known topics keep their state, token and retry time, since this runs on every tick.
      if (this.topics.has(key)) continue;
      this.topics.set(key, { name, state: "idle", ref: null, token: "", retryM: NEVER, failures: 0 });
    }
  }

  private openSocket(c: CrewStepContext, backend: Backend): void {
    this.opened += 1;
    const id = `relay-${this.opened}`;
    this.line = { id, openedM: c.m, backend, isOpen: false, beat: null, nextBeatM: c.m };
    const url = addressAt(backend, "/realtime/v1/websocket").replace(/^http/, "ws");
    c.request({
      kind: "socket",
      op: "open",
      id,
      url: `${url}?apikey=${encodeURIComponent(backend.anonKey)}&vsn=2.0.0`,
    });
  }

  private speak(c: CrewStepContext, socket: Socket, token: string): void {
    // One heartbeat is out at a time: the next waits for the answer that clears beat.
    if (!socket.beat && c.m >= socket.nextBeatM) {
      socket.beat = { ref: this.nextRef(), sentM: c.m };
      socket.nextBeatM = this.heartbeatAfter(c.m);
      this.send(c, null, socket.beat.ref, "phoenix", "heartbeat", {});
    }
    for (const [key, topic] of this.topics) {
      if (topic.state === "idle" && c.m >= topic.retryM) {
        // The join's reference serves as both join and message reference; hear compares the reply
        // with it.
        const ref = this.nextRef();
        Object.assign(topic, { state: "joining", token, ref });
        this.send(c, ref, ref, PREFIX + key, "phx_join", { config: JOIN_CONFIG, access_token: token });
      } else if (topic.state === "joined" && topic.token !== token) {
        // Noted before sending, so each new token is told once. One that changed during the join
        // is caught here too, because the topic still holds the token it joined with.
        topic.token = token;
        this.send(c, topic.ref, this.nextRef(), PREFIX + key, "access_token", { access_token: token });
      }
    }
  }

  private nextRef(): string {
    this.refs += 1;
    return `${this.refs}`;
  }

  private send(c: CrewStepContext, ...frame: Frame): void {
    if (this.line?.isOpen) c.request({ kind: "socket", op: "send", id: this.line.id, data: socketMessage(...frame) });
  }

  private hear(c: CrewStepContext, socket: Socket, data: unknown): void {
    const frame = readSocketMessage(data);
    if (!frame) return;
    const [, ref, address, event, payload] = frame;
    if (address === "phoenix") {
      // The answer must bear the reference of the outstanding beat, so a late reply to another one
      // doesn't count as a sign of life.
      if (event === "phx_reply" && ref === socket.beat?.ref) socket.beat = null;
      return;
    }
    // Messages for topics that were left find no entry here and end.
    const topic = address.startsWith(PREFIX) ? this.topics.get(address.slice(PREFIX.length)) : undefined;
    if (!topic) return;
    const { name, state } = topic;
    const { status, response, event: word, payload: content } = recordOf(payload);
    // Replies to other messages, such as a new token, or to an earlier join bear another reference
    // and change nothing.
    if (event === "phx_reply" && state === "joining" && ref === topic.ref) {
      if (status === "ok") {
        topic.state = "joined";
        topic.failures = 0;
        log(c, "joined", { topic: name });
        this.said(c, name, null, null, 0);
      } else {
        this.retryTopic(c, topic, `join refused: ${JSON.stringify(response ?? null).slice(0, REASON_MAX)}`);
      }
    } else if ((event === "phx_close" || event === "phx_error") && state !== "idle") {
      this.retryTopic(c, topic, event);
    } else if (event === "broadcast" && state === "joined") {
      this.said(c, name, asText(word) ?? "", content ?? null, utf8Length(data as string));
    }
  }

  /**
   * Puts the topic alone back to idle and leaves the socket open. A first refusal at 0 sets retryM
   * to 1,000; further ones wait longer, up to the cap, until a join succeeds.
   */
  private retryTopic(c: CrewStepContext, topic: Topic, why: string): void {
    topic.failures += 1;
    const inMs = backoffMs(topic.failures, RETRY_MS, RETRY_CAP_MS);
    topic.state = "idle";
    topic.ref = null;
    topic.retryM = c.m + inMs;
    log(c, "topic-retry", { topic: topic.name, why, inMs });
  }

  private drop(c: CrewStepContext): void {
    this.line = null;
    // Joins end with their socket, so each topic has to join again on the next one. Its retryM
    // stays, and a wait after a refusal outlasts the reconnect.
    for (const topic of this.topics.values()) {
      topic.state = "idle";
      topic.ref = null;
    }
    // Without topics this was no failure: the count and reopenM stay as they are, and a later
    // account can connect without a wait.
    if (!this.wanted) return;
    this.failures += 1;
    this.reopenM = c.m + backoffMs(this.failures, RETRY_MS, RETRY_CAP_MS);
  }
}

const log = (c: CrewStepContext, action: string, facts: object): void => c.log("crew-relay", { action, ...facts });

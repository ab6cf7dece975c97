// The connection to the relay, over which crew devices hear each other when they are not on one network.
import { backoffMs } from "../../../backoff.ts";
import { b64url, parseB64url } from "../../../bytes.ts";
import { asText } from "../../../json.ts";
import { earliest } from "../../../numbers.ts";
import type { CrewStepContext } from "../../context.ts";
import { RELAY_URL } from "../../host/net.ts";
import type { CoreInput } from "../../input.ts";
import type { Backend, Session } from "../account/session.ts";
import { auth, fromBody, hello, PING, type ServerFrame, serverFrame } from "./relayMessages.ts";
import { RETRY_CAP_MS, RETRY_MS, type RelayAccess, RelayTopics, type TopicFamily } from "./relayTopics.ts";
import type { TopicKey } from "./routes.ts";

/** What comes over the relay. */
export interface RelayHears {
  message(c: CrewStepContext, channel: string, payload: unknown): void;
  /** A crew's channel was joined. */
  ready(c: CrewStepContext, channel: string): void;
  /** `event` null: the topic was joined. `bytes`: of the whole message. */
  topic(c: CrewStepContext, family: "boat" | "live", event: "sig" | null, payload: unknown, bytes: number): void;
}

interface Socket {
  readonly id: string;
  readonly openedM: number;
  /** The host said that it is open. */
  isOpen: boolean;
  /** The relay answered the greeting. */
  isWelcomed: boolean;
  /** The access token that the relay knows. */
  token: string;
  /** When the unanswered ping went; null: none is. */
  pingedM: number | null;
  nextPingM: number;
}

const HEARTBEAT_MS = 25_000;
const OPEN_TIMEOUT_MS = 20_000;
const SOCKET_ID = "crew-relay-";

export class CrewRelay {
  private readonly heartbeatAfter: (m: number) => number;
  private readonly hears: RelayHears;
  private readonly topics: RelayTopics;
  private line: Socket | null = null;
  private sockets = 0;
  private failures = 0;
  private reopenM = Number.NEGATIVE_INFINITY;

  /** `heartbeatAfter`: when the next ping goes after a monotonic time. */
  constructor(heartbeatAfter: (m: number) => number, hears: RelayHears) {
    this.heartbeatAfter = heartbeatAfter;
    this.hears = hears;
    this.topics = new RelayTopics((c, bytes) => this.say(c, bytes));
  }

  get open(): boolean {
    return this.line?.isWelcomed === true;
  }

  /** There are topics to be on. */
  get wanted(): boolean {
    return this.topics.wanted;
  }

  /** Without a name: some topic of the family. */
  joined(family: TopicFamily, name?: string): boolean {
    return this.topics.joined(family, name);
  }

  want(c: CrewStepContext, family: TopicFamily, topics: readonly TopicKey[]): void {
    this.topics.want(c, family, topics);
  }

  /** False: the topic is not joined. Nothing waits for it. */
  send(c: CrewStepContext, family: TopicFamily, name: string, payload: unknown): boolean {
    return this.topics.send(c, family, name, payload);
  }

  sendAll(c: CrewStepContext, family: TopicFamily, payload: unknown): void {
    this.topics.sendAll(c, family, payload);
  }

  /** What this device shows of itself to a boat's other devices. */
  show(c: CrewStepContext, value: object | null): void {
    this.topics.show(c, value);
  }

  /** Everything that is due. */
  tick(c: CrewStepContext, session: Session | null, backend: Backend | null): void {
    if (!this.wanted || !session) {
      this.close(c, this.wanted ? "not usable" : "not needed");
      return;
    }
    if (!backend || session.expiresAt <= c.t) return;
    const { line: socket } = this;
    if (!socket) {
      if (c.m >= this.reopenM) this.openSocket(c);
    } else if (!socket.isWelcomed) {
      if (c.m - socket.openedM >= OPEN_TIMEOUT_MS) this.close(c, "open timed out");
    } else if (socket.pingedM !== null && c.m - socket.pingedM >= HEARTBEAT_MS) {
      this.close(c, "heartbeat unanswered");
    } else {
      this.speak(c, socket, { session, backend });
    }
  }

  /** Answers whether the input was of a socket to the relay, this one or an earlier one. */
  socket(c: CrewStepContext, input: CoreInput, session: Session | null): boolean {
    if (asText(input.id)?.startsWith(SOCKET_ID) !== true) return false;
    const { line: socket } = this;
    if (!socket || input.id !== socket.id) return true;
    if (input.event === "open") this.greet(c, socket, session);
    else if (input.event === "closed") {
      log(c, "socket-closed", { to: "relay", error: input.error ?? null });
      this.drop(c);
    } else {
      const bytes = parseB64url(input.bin);
      const frame = bytes && serverFrame(bytes);
      if (frame) this.hear(c, socket, frame, bytes.length);
    }
    return true;
  }

  /** Answers whether the input was for one of its topics. */
  fetched(c: CrewStepContext, input: CoreInput): boolean {
    return this.topics.fetched(c, input);
  }

  /** The network is back: nothing waits any longer. */
  retry(): void {
    this.reopenM = Number.NEGATIVE_INFINITY;
    this.failures = 0;
    this.topics.retry();
  }

  close(c: CrewStepContext, why: string): void {
    const { line: socket } = this;
    if (!socket) return;
    c.request({ kind: "socket", op: "close", id: socket.id });
    log(c, "socket-close", { to: "relay", why });
    this.drop(c);
  }

  due(): number | null {
    const { line: socket } = this;
    if (!this.wanted) return null;
    if (!socket) return this.reopenM;
    if (!socket.isWelcomed) return socket.openedM + OPEN_TIMEOUT_MS;
    const beatM = socket.pingedM === null ? socket.nextPingM : socket.pingedM + HEARTBEAT_MS;
    return earliest(beatM, ...this.topics.due()) ?? null;
  }

  private openSocket(c: CrewStepContext): void {
    this.sockets += 1;
    const id = `${SOCKET_ID}${this.sockets}`;
    const closed = { isOpen: false, isWelcomed: false, token: "", pingedM: null, nextPingM: c.m };
    this.line = { id, openedM: c.m, ...closed };
    c.request({ kind: "socket", op: "open", id, url: RELAY_URL });
  }

  private greet(c: CrewStepContext, socket: Socket, session: Session | null): void {
    if (!session) {
      this.close(c, "not usable");
      return;
    }
    socket.isOpen = true;
    socket.token = session.accessToken;
    this.say(c, hello(socket.token));
  }

  private speak(c: CrewStepContext, socket: Socket, access: RelayAccess): void {
    const { accessToken } = access.session;
    if (accessToken !== socket.token) {
      socket.token = accessToken;
      this.say(c, auth(accessToken));
    }
    if (socket.pingedM === null && c.m >= socket.nextPingM) {
      socket.pingedM = c.m;
      socket.nextPingM = this.heartbeatAfter(c.m);
      this.say(c, PING);
    }
    this.topics.tick(c, access);
  }

  private hear(c: CrewStepContext, socket: Socket, frame: ServerFrame, bytes: number): void {
    if (frame.type === "welcome") {
      socket.isWelcomed = true;
      socket.nextPingM = this.heartbeatAfter(c.m);
      this.failures = 0;
      log(c, "socket-open", { to: "relay" });
    } else if (frame.type === "pong") {
      socket.pingedM = null;
    } else if (frame.type === "joined") {
      const topic = this.topics.answered(c, frame);
      if (!topic) return;
      const { family, name } = topic;
      log(c, "joined", { topic: family === "crew" ? name.slice(0, CHANNEL_LOGGED) : family });
      if (family === "crew") this.hears.ready(c, name);
      else this.hears.topic(c, family, null, null, 0);
    } else if (frame.type === "data") {
      const topic = this.topics.joinedAs(frame.topic);
      const payload = topic ? fromBody(frame.payload) : null;
      if (!topic || payload === null) return;
      if (topic.family === "crew") this.hears.message(c, topic.name, payload);
      else this.hears.topic(c, topic.family, "sig", payload, bytes);
    }
  }

  private say(c: CrewStepContext, bytes: Uint8Array): void {
    if (this.line?.isOpen) c.request({ kind: "socket", op: "send", id: this.line.id, bin: b64url(bytes) });
  }

  private drop(c: CrewStepContext): void {
    this.line = null;
    this.topics.disconnected();
    if (!this.wanted) return;
    this.failures += 1;
    this.reopenM = c.m + backoffMs(this.failures, RETRY_MS, RETRY_CAP_MS);
  }
}

/** Characters of a channel that a log row has. */
const CHANNEL_LOGGED = 8;

const log = (c: CrewStepContext, action: string, facts: object): void => c.log("crew-relay", { action, ...facts });

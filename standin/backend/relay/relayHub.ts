// Passes on what the devices of a topic say to one another. It knows neither sockets nor timers, so that simulations run it too.
import { fromUtf8 } from "../../../src/bytes.ts";
import { message, RelayFields, varint } from "../../../src/watch/crew/transport/relayFields.ts";
import {
  FEATURE,
  JOIN_OK,
  JOIN_PRESENCE,
  KIND,
  OP,
  PING,
  RELAY_VERSION,
} from "../../../src/watch/crew/transport/relayMessages.ts";

/** Whom the relay lets in. Times are wall ms. */
export interface RelayRights {
  /** Null for a token that is not valid. */
  caller(token: string): { readonly account: string; readonly untilMs: number } | null;
  /** What a credential opens; null: nothing. `account`: null without a sign-in. */
  admit(kind: number, credential: Uint8Array, account: string | null): Admission | null;
}

export interface Admission {
  /** Devices with the same one hear each other. */
  readonly topic: string;
  readonly untilMs: number;
  readonly maySpeak: boolean;
}

interface Credential {
  readonly kind: number;
  readonly bytes: Uint8Array;
}

/** The way back to a device. */
export interface RelayWire {
  send(bytes: Uint8Array): void;
  end(): void;
}

/** A device on a topic. */
interface Member {
  readonly connection: RelayConnection;
  /** By which the device knows the topic. */
  readonly number: number;
  /** What it showed to be let in. */
  credential: Credential;
  admission: Admission;
  /** It wants to be told who else is there. */
  watches: boolean;
  /** What it tells those. */
  shown: Uint8Array;
}

const TOPICS_MAX = 64;
const SHOWN_MAX_BYTES = 4096;
/** The statuses of a refused join. */
const NOT_ADMITTED = 1;
const TOO_MANY = 2;
const NOTHING = new Uint8Array();

export class RelayHub {
  readonly rights: RelayRights;
  private readonly now: () => number;
  private readonly topics = new Map<string, Set<Member>>();
  private readonly connections = new Set<RelayConnection>();
  private connected = 0;

  constructor(rights: RelayRights, now: () => number) {
    this.rights = rights;
    this.now = now;
  }

  connect(wire: RelayWire): RelayConnection {
    this.connected += 1;
    const connection = new RelayConnection(this, this.connected, wire);
    this.connections.add(connection);
    return connection;
  }

  /** Nobody hears longer than its token allows. */
  endExpired(): void {
    for (const connection of this.connections) if (connection.untilMs <= this.now()) connection.end();
  }

  /** Rights have changed. Whoever has none now stays on its topic without hearing or saying anything, until it has. */
  readmit(): void {
    const members = [...this.topics.values()].flatMap((all) => [...all]);
    const before = members.filter(({ watches }) => watches).map((to) => ({ to, seen: this.seenBy(to) }));
    for (const member of members) {
      const { connection, credential, admission } = member;
      const next = this.rights.admit(credential.kind, credential.bytes, connection.signedIn);
      member.admission = next ?? { ...admission, untilMs: Number.NEGATIVE_INFINITY };
    }
    for (const { to, seen } of before) {
      const now = this.seenBy(to);
      for (const other of seen) if (!now.includes(other)) tell(to, other, NOTHING);
      for (const other of now) if (!seen.includes(other)) tell(to, other, other.shown);
    }
  }

  enter(member: Member): void {
    const { topic } = member.admission;
    const members = this.topics.get(topic) ?? new Set();
    this.topics.set(topic, members.add(member));
  }

  leave(member: Member): void {
    this.show(member, NOTHING);
    const { topic } = member.admission;
    const members = this.topics.get(topic);
    members?.delete(member);
    if (members?.size === 0) this.topics.delete(topic);
  }

  pass(from: Member, body: Uint8Array): void {
    if (!from.admission.maySpeak || !this.isAdmitted(from)) return;
    for (const to of this.othersOf(from)) to.connection.send(message(OP.DATA, varint(to.number), body));
  }

  show(from: Member, shown: Uint8Array): void {
    if (from.shown.length === 0 && shown.length === 0) return;
    from.shown = shown;
    if (shown.length > 0 && !this.isAdmitted(from)) return;
    for (const to of this.othersOf(from)) if (to.watches) tell(to, from, shown);
  }

  /** To one that has just come. */
  tellWhoIsThere(to: Member): void {
    for (const other of this.seenBy(to)) tell(to, other, other.shown);
  }

  /** Those with somebody on them. */
  get topicNames(): Iterable<string> {
    return this.topics.keys();
  }

  /** What each device on a topic tells the others of itself; nothing of one that tells nothing. */
  shownOn(topic: string): readonly Uint8Array[] {
    return [...(this.topics.get(topic) ?? [])].filter((member) => this.isAdmitted(member)).map(({ shown }) => shown);
  }

  forget(connection: RelayConnection): void {
    this.connections.delete(connection);
  }

  /** Those of whom it knows something. */
  private seenBy(member: Member): readonly Member[] {
    return this.isAdmitted(member) ? this.othersOf(member).filter(({ shown }) => shown.length > 0) : [];
  }

  private othersOf(member: Member): readonly Member[] {
    const members = this.topics.get(member.admission.topic) ?? [];
    return [...members].filter((other) => other !== member && this.isAdmitted(other));
  }

  private isAdmitted({ admission }: Member): boolean {
    return admission.untilMs > this.now();
  }
}

export class RelayConnection {
  readonly number: number;
  /** When its access token ends. */
  untilMs = Number.POSITIVE_INFINITY;
  private readonly hub: RelayHub;
  private readonly wire: RelayWire;
  private readonly topics = new Map<number, Member>();
  /** Undefined before the greeting, null without a sign-in. */
  private account: string | null | undefined;
  private lastTopic = 0;

  constructor(hub: RelayHub, number: number, wire: RelayWire) {
    this.hub = hub;
    this.number = number;
    this.wire = wire;
  }

  /** Its account. */
  get signedIn(): string | null {
    return this.account ?? null;
  }

  send(bytes: Uint8Array): void {
    this.wire.send(bytes);
  }

  /** A device that says what it must not, or what nobody can read, is cut off. */
  receive(bytes: Uint8Array): void {
    const fields = new RelayFields(bytes);
    const op = fields.byte();
    const isInTurn = (op === OP.HELLO) === (this.account === undefined);
    if (!isInTurn || !this.take(op, fields) || fields.broken) this.end();
  }

  /** Its socket is gone. */
  closed(): void {
    for (const member of this.topics.values()) this.hub.leave(member);
    this.topics.clear();
    this.hub.forget(this);
  }

  end(): void {
    this.closed();
    this.wire.end();
  }

  private take(op: number, fields: RelayFields): boolean {
    if (op === OP.HELLO) return this.greet(fields);
    if (op === OP.AUTH) return this.signIn(fields.sized());
    if (op === OP.JOIN) return this.join(fields);
    if (op === OP.PING) {
      this.send(PING);
      return true;
    }
    const member = this.topics.get(fields.varint());
    const rest = fields.rest();
    if (op === OP.DATA) {
      if (member) this.hub.pass(member, rest);
      return true;
    }
    if (op === OP.PRES) {
      if (member && rest.length <= SHOWN_MAX_BYTES) this.hub.show(member, rest);
      return rest.length <= SHOWN_MAX_BYTES;
    }
    if (op !== OP.LEAVE) return false;
    if (member) {
      this.topics.delete(member.number);
      this.hub.leave(member);
    }
    return true;
  }

  private greet(fields: RelayFields): boolean {
    const version = fields.byte();
    const features = varint(fields.varint() & FEATURE.PRESENCE);
    if (version !== RELAY_VERSION || !this.signIn(fields.sized())) return false;
    const kinds = Object.values(KIND);
    this.send(message(OP.WELCOME, [RELAY_VERSION], features, varint(this.number), [kinds.length, ...kinds]));
    return true;
  }

  /** Who has no account may come too, and listen to what is public. */
  private signIn(token: Uint8Array): boolean {
    if (token.length === 0 && !this.account) {
      this.account = null;
      return true;
    }
    const caller = this.hub.rights.caller(fromUtf8(token));
    if (!caller || (this.account && this.account !== caller.account)) return false;
    this.account = caller.account;
    this.untilMs = caller.untilMs;
    return true;
  }

  private join(fields: RelayFields): boolean {
    const req = varint(fields.varint());
    const kind = fields.byte();
    const watches = fields.byte() === JOIN_PRESENCE;
    const bytes = fields.sized();
    if (fields.broken) return false;
    const admission = this.hub.rights.admit(kind, bytes, this.signedIn);
    const member = admission && this.enter(admission, { kind, bytes }, watches);
    if (!member) {
      this.send(message(OP.JOINED, req, [admission ? TOO_MANY : NOT_ADMITTED], varint(0)));
      return true;
    }
    this.send(message(OP.JOINED, req, [JOIN_OK], varint(member.number)));
    if (watches) this.hub.tellWhoIsThere(member);
    return true;
  }

  /** Who is there already, with a new ticket, keeps the topic's number. Null: it is on too many topics. */
  private enter(admission: Admission, credential: Credential, watches: boolean): Member | null {
    const present = [...this.topics.values()].find((member) => member.admission.topic === admission.topic);
    if (present) return Object.assign(present, { admission, credential, watches });
    if (this.topics.size >= TOPICS_MAX) return null;
    this.lastTopic += 1;
    const member: Member = {
      ...{ connection: this, number: this.lastTopic, credential, admission, watches },
      shown: NOTHING,
    };
    this.topics.set(member.number, member);
    this.hub.enter(member);
    return member;
  }
}

const tell = (to: Member, of: Member, shown: Uint8Array): void =>
  to.connection.send(message(OP.PRES, varint(to.number), varint(of.connection.number), shown));

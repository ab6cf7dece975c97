// The internet side of the crew: the relay, the account's live topics, and the sign-in that both rest on.
import type { CrewStepContext } from "../../context.ts";
import type { ServerFacts } from "../../core/crewContracts.ts";
import type { CoreInput } from "../../input.ts";
import { AccountSocket } from "../account/accountSocket.ts";
import { type Backend, type KeptAccount, type Session, sessionAccount } from "../account/session.ts";
import { SessionRefresh } from "../account/sessionRefresh.ts";
import { CrewRelay, type RelayHears } from "./crewRelay.ts";
import type { ServerTopic, TopicKey } from "./routes.ts";

export interface RelayOwner extends Omit<RelayHears, "topic"> {
  /** `event` null: the topic was joined. `bytes`: of the whole message. */
  server(c: CrewStepContext, topic: ServerTopic, event: string | null, payload: unknown, bytes: number): void;
  /** The first tick of the crew's grid after a monotonic time. */
  gridTickAfter(m: number): number;
}

const HEARTBEAT_MS = 25_000;
const LINK_HASH = /^[0-9a-f]{64}$/;

export class Relay {
  private readonly refresh: SessionRefresh;
  private readonly crew: CrewRelay;
  private readonly account: AccountSocket;
  private readonly refreshes: boolean;
  private held: Backend | null;
  private crewTopics: readonly TopicKey[] = [];
  private boat: string | null = null;
  /** The hashes of the links that are followed, in order. */
  private links: readonly string[] = [];
  /** Nothing of the account is needed: no vessel, and no page. */
  private resting = false;
  /** The host's word for the internet; null before it gave one. */
  private online: boolean | null = null;
  /** The host was told that the internet is needed. */
  private needed = false;
  /** Whose sign-in the relay knows. */
  private signedIn: string;

  constructor(account: KeptAccount, owner: RelayOwner) {
    this.refresh = new SessionRefresh(account);
    this.refreshes = account.refreshes;
    this.held = account.backend;
    this.signedIn = sessionAccount(account.session);
    const heartbeatAfter = (m: number) => heartbeatOnGrid(m, owner.gridTickAfter(m));
    this.crew = new CrewRelay(heartbeatAfter, {
      message: (...heard) => owner.message(...heard),
      ready: (...joined) => owner.ready(...joined),
      topic: (...said) => owner.server(...said),
    });
    this.account = new AccountSocket(heartbeatAfter, (...said) => owner.server(...said));
  }

  get facts(): ServerFacts {
    const { held: backend, online } = this;
    return { session: this.refresh.session, backend, online, joined: this.account.joined("inbox") };
  }

  /** The lineage of the sign-in that the backend refused. */
  get refused(): string | null {
    return this.refresh.refused;
  }

  /** Why the crew cannot be reached over the internet, in words. */
  get problem(): string | null {
    return this.refresh.problem;
  }

  /** The internet is there: by the relay while a topic of it is wanted, else by the account's socket. */
  get open(): boolean {
    return this.crew.wanted ? this.crew.open : this.account.open;
  }

  get isNeeded(): boolean {
    return this.needed;
  }

  /** Some channel of the crew, or this one, is joined. */
  joined(channel?: string): boolean {
    return this.crew.joined("crew", channel);
  }

  /** Once after each change of the session. */
  takeSessionChange(): boolean {
    return this.refresh.takeChange();
  }

  /** What the crew needs now. */
  route(c: CrewStepContext, topics: readonly TopicKey[], resting: boolean): void {
    this.crewTopics = topics;
    this.resting = resting;
    this.tick(c);
  }

  send(c: CrewStepContext, channel: string, message: Uint8Array | object): boolean {
    return this.crew.send(c, "crew", channel, message);
  }

  wantBoat(c: CrewStepContext, vesselId: string | null): void {
    if (vesselId === this.boat) return;
    this.boat = vesselId;
    this.tick(c);
  }

  sendBoat(c: CrewStepContext, beat: object): boolean {
    return this.boat !== null && this.crew.send(c, "boat", this.boat, beat);
  }

  setListening(c: CrewStepContext, presence: object | null): void {
    this.crew.show(c, presence && { listening: true, ...presence });
  }

  wantLive(c: CrewStepContext, hashes: readonly string[]): void {
    const links = [...new Set(hashes)].filter((hash) => LINK_HASH.test(hash)).sort();
    if (links.join() === this.links.join()) return;
    this.links = links;
    this.tick(c);
  }

  sendLive(c: CrewStepContext, message: object): void {
    this.crew.sendAll(c, "live", message);
  }

  setSession(c: CrewStepContext, session: Session | null): void {
    this.refresh.set(c, session);
    this.tick(c);
  }

  /** Refreshes it if that is due. */
  refreshSession(c: CrewStepContext): void {
    this.refresh.tick(c, { backend: this.held, resting: this.resting }, true);
    this.tick(c);
  }

  setBackend(c: CrewStepContext, backend: Backend): void {
    const { held } = this;
    if (held?.url === backend.url && held.anonKey === backend.anonKey) return;
    this.held = backend;
    this.close(c, "backend changed");
    this.tick(c);
  }

  network(c: CrewStepContext, online: boolean): void {
    this.online = online;
    if (online) this.retry(c);
  }

  /** Nothing waits any longer. */
  retry(c: CrewStepContext): void {
    for (const waiting of [this.crew, this.account, this.refresh]) waiting.retry();
    this.tick(c);
  }

  socket(c: CrewStepContext, input: CoreInput): void {
    if (this.crew.socket(c, input, this.refresh.session) || this.account.socket(c, input)) this.tick(c);
  }

  fetched(c: CrewStepContext, input: CoreInput): void {
    if (this.refresh.fetched(c, input) || this.crew.fetched(c, input)) this.tick(c);
  }

  /** Of each by itself: one that waits for a usable sign-in has its time in the past. */
  due(): readonly (number | null)[] {
    return [this.refresh.due(), this.crew.due(), this.account.due()];
  }

  private tick(c: CrewStepContext): void {
    const { held: backend, resting } = this;
    this.refresh.tick(c, { backend, resting });
    const { session } = this.refresh;
    const account = sessionAccount(session);
    this.closeOld(c, account);
    const active = resting ? "" : account;
    this.crew.want(c, "crew", this.crewTopics);
    this.crew.want(c, "boat", active !== "" && this.boat !== null ? [{ channel: this.boat, token: "" }] : []);
    this.crew.want(c, "live", active === "" ? [] : this.links.map((channel) => ({ channel, token: "" })));
    this.crew.tick(c, session, backend);
    this.account.tick(c, active !== "" && session && backend ? { session, backend } : null);
    this.askForInternet(c, session !== null && backend !== null);
  }

  /** Connections that rest on a sign-in which is no longer this device's. */
  private closeOld(c: CrewStepContext, account: string): void {
    const end = this.refresh.takeEnd();
    if (end) this.close(c, end);
    else if (account !== this.signedIn && this.signedIn !== "") this.crew.close(c, "account changed");
    this.signedIn = account;
  }

  private close(c: CrewStepContext, why: string): void {
    this.crew.close(c, why);
    this.account.close(c, why);
  }

  private askForInternet(c: CrewStepContext, isUsable: boolean): void {
    const isWanted = this.crew.wanted || this.account.wanted || (this.refreshes && !this.resting);
    const needed = isUsable && isWanted;
    if (needed === this.needed) return;
    this.needed = needed;
    c.request({ kind: "internet", needed });
  }
}

/** With the crew's grid, so that a sleeping device wakes once for both. */
const heartbeatOnGrid = (m: number, gridM: number): number =>
  gridM > m ? Math.min(gridM, m + HEARTBEAT_MS) : m + HEARTBEAT_MS;

// The local network and the relay behind one door: which way each frame goes, and how each member was last heard.
import { t } from "../../../i18n/index.ts";
import { asText } from "../../../json.ts";
import { earliest } from "../../../numbers.ts";
import type { CrewStepContext } from "../../context.ts";
import type { ServerFacts } from "../../core/crewContracts.ts";
import type { CoreInput } from "../../input.ts";
import type { Backend, KeptAccount, Session } from "../account/session.ts";
import type { InternetView } from "../crewView.ts";
import { FrameBridge } from "./frameBridge.ts";
import { Hearing } from "./hearing.ts";
import { LanLine, lineText } from "./lanLine.ts";
import { choosePaths } from "./pathChoice.ts";
import { ReachLog } from "./reachLog.ts";
import { Relay } from "./relay.ts";
import type {
  BridgedFrame,
  ChannelMessage,
  FrameRoute,
  HeardBy,
  MemberLink,
  OpenRoutes,
  PathName,
  TransportOwner,
} from "./routes.ts";

/** The longest line that carries another member's frame. */
const BRIDGED_LINE_MAX_LENGTH = 15_000;
const NO_ROUTES: OpenRoutes = { crew: [], pairing: [], members: [], farewell: false, rest: false };

export class Transport {
  private readonly owner: TransportOwner;
  private readonly lan = new LanLine();
  private readonly relay: Relay;
  private readonly hearing = new Hearing();
  private readonly bridge: FrameBridge;
  private readonly reachLog: ReachLog;
  private routes = NO_ROUTES;
  private lastM = 0;
  private path: Pick<InternetView, "internetPath" | "localWifiOffline" | "metered"> = {
    internetPath: null,
    localWifiOffline: false,
    metered: null,
  };

  constructor(owner: TransportOwner, account: KeptAccount) {
    this.owner = owner;
    this.relay = new Relay(account, {
      message: (c, channel, payload) => {
        if (typeof payload === "object" && payload !== null) owner.message(c, channel, payload, "relay", null);
      },
      ready: (c, channel) => owner.ready(c, channel),
      server: (...said) => owner.server(...said),
      gridTickAfter: (m) => owner.gridTickAfter(m),
    });
    this.reachLog = new ReachLog(owner.selfId);
    this.bridge = new FrameBridge({
      owner,
      hearing: this.hearing,
      members: () => this.routes.members,
      isOpen: (path, sealed) => this.mayCarry(path, sealed),
      carry: (c, path, channel, sealed) => this.carry(c, path, channel, sealed),
    });
  }

  /** The host's inputs that `isTransportInput` names. */
  input(c: CrewStepContext, input: CoreInput): void {
    if (input.kind === "lan" && input.event === "line") {
      this.hearLine(c, asText(input.line) ?? "", asText(input.from));
    } else if (input.kind === "lan") {
      if (this.lan.state(c, input)) this.owner.ready(c, null);
    } else if (input.kind === "socket") this.relay.socket(c, input);
    else if (input.kind === "fetched") this.relay.fetched(c, input);
    else if (input.kind === "net") {
      const online = input.online === true;
      const internetPath = asText(input.internetPath) ?? (online ? null : "none");
      const metered = typeof input.metered === "boolean" ? input.metered : null;
      this.path = { internetPath, localWifiOffline: input.localWifiOffline === true, metered };
      this.relay.network(c, online);
    }
  }

  /** Once a step, after everything that was due. */
  route(c: CrewStepContext, routes: OpenRoutes): void {
    this.lastM = c.m;
    this.routes = routes;
    const { crew, pairing, members, farewell, rest } = routes;
    this.hearing.list(members, c.m);
    // Under an earlier key somebody may speak who was removed or let in unheard, and has nobody else to learn it from.
    const isAnybodyThere = members.length > 0 || crew.length > 1 || farewell;
    const isAnybodyWanted = pairing.length > 0 || (crew.length > 0 && isAnybodyThere);
    this.lan.open(c, isAnybodyWanted);
    this.relay.route(c, isAnybodyWanted ? [...crew, ...pairing] : [], rest);
    this.reachLog.write(c, members, this.hearing, this.relay.open);
  }

  due(): number | null {
    const all = [...this.relay.due(), ...this.bridge.due(), ...this.hearing.due()];
    return earliest(...all.filter((m) => m !== null && m > this.lastM)) ?? null;
  }

  // ---- sending

  put(c: CrewStepContext, channel: string, sealed: Uint8Array, route: FrameRoute): void {
    const paths = choosePaths(
      {
        m: c.m,
        hearing: this.hearing,
        members: this.routes.members,
        farewell: this.routes.farewell,
        lanStarted: this.lan.started,
        lanRunning: this.lan.running,
        relayJoined: this.relay.joined(),
        addressOf: (member) => this.lan.addressOf(member),
      },
      route,
    );
    if (paths.lan) this.lan.send(c, lineText(c, channel, sealed), paths.lan === "all" ? undefined : paths.lan);
    if (paths.relay) this.relay.send(c, channel, sealed);
  }

  /** On every way, whoever is heard. */
  post(c: CrewStepContext, channel: string, message: ChannelMessage): void {
    if (this.lan.started) this.lan.send(c, lineText(c, channel, message));
    this.relay.send(c, channel, message);
  }

  /** A taken frame, for members that only this device reaches. */
  bridgeOffer(c: CrewStepContext, frame: BridgedFrame): void {
    this.bridge.offer(c, frame);
  }

  bridgeTick(c: CrewStepContext): void {
    this.bridge.tick(c);
  }

  // ---- who is heard

  /** A frame of the member was taken. Answers how long it had been quiet; infinite for one never heard. */
  heard(c: CrewStepContext, member: string, by: HeardBy): number {
    this.keepAddress(member, by);
    return this.hearing.heard(member, by, c.m);
  }

  /** A copy of a frame taken before came by another way. */
  credit(c: CrewStepContext, member: string, by: HeardBy): void {
    if (this.hearing.everHeard(member)) this.keepAddress(member, by);
    this.hearing.credit(member, by, c.m);
  }

  /** The member answered: the way to it works. */
  reached(c: CrewStepContext, member: string): void {
    this.hearing.reached(member, c.m);
  }

  /** Without a member: all. */
  forget(member?: string): void {
    this.hearing.forget(member, this.lastM);
  }

  heardNow(c: CrewStepContext, member: string): boolean {
    return this.heardUntil(c, member) !== null;
  }

  /** Until when it counts as heard, monotonic ms; null when it does not. */
  heardUntil(c: CrewStepContext, member: string): number | null {
    return this.hearing.heardUntil(member, c.m);
  }

  /** How many of them this device hears itself. */
  reach(c: CrewStepContext, members: readonly string[]): number {
    const { hearing } = this;
    return members.filter((member) => hearing.isLive(member, "lan", c.m) || hearing.isLive(member, "relay", c.m))
      .length;
  }

  /** `strict`: a quiet member has no longer to be heard than another. */
  link(c: CrewStepContext, member: string, strict = false): MemberLink {
    return this.hearing.link(member, c.m, strict);
  }

  /** Some member may hear this device over the relay. */
  anyoneThere(m: number): boolean {
    return this.routes.members.some((member) => this.hearing.isThere(member, m));
  }

  setQuiet(members: ReadonlySet<string>, self: boolean): void {
    this.hearing.setQuiet(members, self);
  }

  get reachable(): boolean {
    return (this.lan.running && this.lan.devices > 0) || this.relay.joined();
  }

  // ---- the internet, and the account

  get internet(): InternetView {
    return { ...this.path, relaying: this.relay.joined(), relayNeeded: this.relay.isNeeded };
  }

  /** Why the relay cannot be used, in words. */
  get problem(): string | null {
    const { problem, facts } = this.relay;
    const isSignedIn = facts.session !== null && facts.backend !== null;
    if (problem !== null || isSignedIn || this.routes.crew.length === 0) return problem;
    return t("crewCore.problem.notSignedIn");
  }

  get server(): ServerFacts {
    return this.relay.facts;
  }

  /** The lineage of the sign-in that the backend refused. */
  get sessionRefused(): string | null {
    return this.relay.refused;
  }

  /** Once after each change of the session. */
  takeSessionChange(): boolean {
    return this.relay.takeSessionChange();
  }

  setSession(c: CrewStepContext, session: Session | null): void {
    this.relay.setSession(c, session);
  }

  setBackend(c: CrewStepContext, backend: Backend): void {
    this.relay.setBackend(c, backend);
  }

  /** Refreshes it if that is due. */
  refreshSession(c: CrewStepContext): void {
    this.relay.refreshSession(c);
  }

  /** Tries every way again now. */
  retry(c: CrewStepContext): void {
    this.relay.retry(c);
  }

  wantBoat(c: CrewStepContext, vesselId: string | null): void {
    this.relay.wantBoat(c, vesselId);
  }

  sendBoat(c: CrewStepContext, beat: object): boolean {
    return this.relay.sendBoat(c, beat);
  }

  setListening(c: CrewStepContext, presence: object | null): void {
    this.relay.setListening(c, presence);
  }

  wantLive(c: CrewStepContext, hashes: readonly string[]): void {
    this.relay.wantLive(c, hashes);
  }

  sendLive(c: CrewStepContext, message: object): void {
    this.relay.sendLive(c, message);
  }

  private hearLine(c: CrewStepContext, line: string, from: string | null): void {
    const channels = [...this.routes.crew, ...this.routes.pairing].map(({ channel }) => channel);
    const heard = this.lan.parse(line, channels);
    if (!heard || !this.owner.message(c, heard.channel, heard.message, "lan", from)) return;
    heard.taken();
    if (from !== null) c.request({ kind: "lan-keep", from });
  }

  private keepAddress(member: string, { path, bridged, address }: HeardBy): void {
    if (path === "lan" && !bridged && address !== null) this.lan.heardAt(member, address);
  }

  /** A frame grows when it is carried: one that is too long by itself is not even sealed anew. */
  private mayCarry(path: PathName, sealed: Uint8Array): boolean {
    if (path === "relay") return this.relay.joined();
    return this.lan.running && (sealed.length * 4) / 3 <= BRIDGED_LINE_MAX_LENGTH;
  }

  private carry(c: CrewStepContext, path: PathName, channel: string, sealed: Uint8Array): boolean {
    if (path === "relay") return this.relay.send(c, channel, sealed);
    const line = lineText(c, channel, sealed);
    if (line.length > BRIDGED_LINE_MAX_LENGTH) return false;
    this.lan.send(c, line);
    return true;
  }
}

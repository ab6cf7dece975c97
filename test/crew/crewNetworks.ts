// The ways between whole devices: a local network of real records, a relay and a server. They delay, lose, repeat, overtake and part.
import { fromB64url } from "../../src/bytes.ts";
import { LIMITS, lineRecord } from "../../src/watch/crew/lanRuntime/lanRecord.ts";
import { LanSessions } from "../../src/watch/crew/lanRuntime/lanSessions.ts";
import { OP } from "../../src/watch/crew/transport/relayMessages.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { CoreRequest } from "../../src/watch/request.ts";
import type { MadeClock } from "../made/madeClock.ts";
import { MadeRelay, type MadeRelayHost } from "../made/madeRelay.ts";
import type { SeededRandom } from "../made/seededRandom.ts";
import { CrewServer } from "./crewServer.ts";

/**
 * Carries what simulated devices say to each other, to the relay and to the server, with every
 * delay and loss drawn from one seeded source on a made-up clock. A device hands its requests to
 * its end, which sorts them by kind; replies come back through hear after a drawn delay. Local
 * records and the relay's data frames all pass through the shared carry, which may lose, double or
 * reorder them and keeps them for repeat. An end outlives its device's process, so a process that
 * starts again must open the local network anew.
 */
const DELAY_MS = { least: 5, most: 60, tail: 5000 } as const;
/** How often, while the ways are bad. */
const BAD = { slow: 0.05, lost: 0.1, twice: 0.05 } as const;
const RECORDED_MAX = 200;

export class CrewNetworks {
  isBad = true;
  readonly clock: MadeClock;
  readonly random: SeededRandom;
  readonly relay: MadeRelay;
  readonly server = new CrewServer();
  readonly ends: NetworkEnd[] = [];
  /** What somebody on the network wrote down, to say it again later. */
  readonly recorded: (() => void)[] = [];

  constructor(clock: MadeClock, random: SeededRandom) {
    this.clock = clock;
    this.random = random;
    this.relay = new MadeRelay({}, clock.now);
  }

  join(hear: (input: CoreInput) => void): NetworkEnd {
    // The address comes from the length of the list, so ends must never be taken out of it: the
    // next to join would get an address in use.
    const end = new NetworkEnd(this, `10.0.0.${this.ends.length + 1}`, hear);
    this.ends.push(end);
    return end;
  }

  /** Once, twice or never, and not always in turn. */
  carry(arrive: () => void): void {
    const { random, isBad, recorded } = this;
    // Kept before the loss is drawn, so repeat can deliver even what never arrived the first time.
    recorded.push(arrive);
    // With 201 entries the index is drawn from 0 to 199: a random older one goes, and the newest
    // stays.
    if (recorded.length > RECORDED_MAX) recorded.splice(random.whole(0, RECORDED_MAX - 1), 1);
    if (isBad && random.chance(BAD.lost)) return;
    this.clock.set(arrive, this.delayMs());
    if (isBad && random.chance(BAD.twice)) this.clock.set(arrive, this.delayMs());
  }

  delayMs(): number {
    const { random, isBad } = this;
    // Usually 5 to 60 ms; on bad ways one draw in twenty may reach 5000. As each delivery draws
    // for itself, a later one can overtake an earlier one.
    return random.whole(DELAY_MS.least, isBad && random.chance(BAD.slow) ? DELAY_MS.tail : DELAY_MS.most);
  }

  /** Delivers some of what was recorded again. */
  repeat(count: number): void {
    for (let i = 0; i < count && this.recorded.length > 0; i += 1) {
      this.recorded[this.random.whole(0, this.recorded.length - 1)]?.();
    }
  }
}

/** A device's network interfaces. They outlive its process. */
export class NetworkEnd {
  /** Only devices in the same place share a local network. */
  place = 0;
  /** What comes for it until then waits, and comes at once, while the device itself goes on. */
  stalledUntilM = 0;
  private isOnline = true;
  private sessions: LanSessions | null = null;
  private readonly networks: CrewNetworks;
  private readonly address: string;
  private readonly hear: (input: CoreInput) => void;
  private readonly relay: MadeRelayHost;
  /** What the relay's connection has to say in turn comes no earlier than this. */
  private inTurnM = 0;

  constructor(networks: CrewNetworks, address: string, hear: (input: CoreInput) => void) {
    this.networks = networks;
    this.address = address;
    this.hear = hear;
    this.relay = networks.relay.host((input) => this.hearRelay(input));
  }

  get online(): boolean {
    return this.isOnline;
  }

  set online(isOnline: boolean) {
    if (this.isOnline === isOnline) return;
    if (!isOnline) this.relay.breaks();
    this.isOnline = isOnline;
    this.answer({ kind: "net", online: isOnline });
  }

  /** Its process is gone, and all sockets with it. */
  ended(): void {
    // Records still under way find no sessions when they arrive, and are dropped.
    this.sessions = null;
    this.relay.breaks();
  }

  perform(request: CoreRequest): void {
    const { kind, op } = request;
    if (kind === "lan") this.open(op === "start");
    else if (kind === "lan-send") this.send(`${request.line}`, request.to);
    else if (kind === "lan-keep") this.sessions?.trust(`${request.from}`);
    else if (kind === "http") this.answer(this.ask(request));
    else if (kind === "socket" && `${request.id}`.startsWith("crew-relay-") && this.isOnline) {
      this.relay.perform([request]);
    } else if (kind === "socket" && op === "open") {
      this.answer({ kind: "socket", id: request.id, event: "closed", error: "offline" });
    }
  }

  /**
   * Replies do not go through carry: they are neither lost nor doubled, but two of them may change
   * places.
   */
  private answer(input: CoreInput): void {
    this.networks.clock.set(() => this.hear(input), this.networks.delayMs());
  }

  private ask(request: CoreRequest): CoreInput {
    if (this.isOnline) return this.networks.server.answer(request);
    return { kind: "fetched", id: request.id, ok: false, error: "offline" };
  }

  private open(isOpen: boolean): void {
    const { clock, ends } = this.networks;
    // A second start keeps the sessions that exist, and with them whom they trust.
    if (isOpen && !this.sessions) {
      this.sessions = new LanSessions({
        socket: { write: (cid, bytes) => this.write(cid, bytes), close: () => {} },
        sink: (line, from) => this.hear({ kind: "lan", event: "line", line, from }),
        now: clock.mono,
      });
    } else if (!isOpen) this.sessions = null;
    this.answer({ kind: "lan", event: "state", running: isOpen });
    // Each running end hears the new list, not only this one. When one of three stops, the other
    // two are each told a count of 1. Places are not looked at here: write drops what would go
    // between them.
    for (const end of ends) {
      if (!end.sessions) continue;
      const others = ends.filter((other) => other !== end && other.sessions);
      for (const { address } of others) if (!end.sessions.has(address)) end.sessions.admit(address, address);
      const addresses = others.map(({ address }) => address);
      end.answer({ kind: "lan", event: "peers", count: addresses.length, addresses });
    }
  }

  private send(line: string, to: unknown): void {
    const record = lineRecord(line);
    if (!record) throw new Error(`a line of ${fromB64url(line).length} octets; ${LIMITS.maxRecord} may go`);
    const addresses = Array.isArray(to) ? to.map(String) : (this.sessions?.addresses() ?? []);
    for (const address of addresses) this.sessions?.send(address, record);
  }

  private write(address: string, record: Uint8Array): void {
    const to = this.networks.ends.find((end) => end.address === address);
    // Compared when the record is sent: what is already on its way still arrives after the two
    // have parted.
    if (!to || to.place !== this.place) return;
    this.networks.carry(() => to.take(() => to.sessions?.feed(this.address, record)));
  }

  private take(arrive: () => void): void {
    const { clock } = this.networks;
    // A stall until 175 s holds what comes at 110 s for another 65 s. Nothing is lost by it, only
    // late.
    if (this.stalledUntilM > clock.m) clock.set(arrive, this.stalledUntilM - clock.m);
    else arrive();
  }

  private hearRelay(input: CoreInput): void {
    const { networks } = this;
    if (input.event === "message" && fromB64url(`${input.bin}`)[0] === OP.DATA) {
      networks.carry(() => {
        if (this.isOnline) this.take(() => this.hear(input));
      });
      return;
    }
    // The maximum keeps these messages from overtaking. If one is due at 1060 ms and the next, at
    // 1010, draws 5, it waits until 1060 and not 1015.
    this.inTurnM = Math.max(this.inTurnM, networks.clock.m + networks.delayMs());
    networks.clock.set(() => this.hear(input), this.inTurnM - networks.clock.m);
  }
}

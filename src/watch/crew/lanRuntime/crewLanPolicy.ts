// Which crew devices on the network are sent to, how they are connected to, and when that is kept up.
import { earliest } from "../../../numbers.ts";
import { isIp, KEEPALIVE, lineRecord, POLICY, plainAddress } from "./lanRecord.ts";
import type { LanSessions } from "./lanSessions.ts";

export interface CrewLanHost {
  /** Answered with `connected`. */
  connect(job: number, host: string, port: number): void;
  /** Announces the service, and looks for others of its kind. */
  advertise(name: string, port: number): void;
  /** Takes or releases what a phone needs to hear multicast. */
  multicast(on: boolean): void;
  /** How many services are known, and the addresses that are sent to, crew first. */
  peers(count: number, addresses: readonly string[]): void;
}

export interface CrewLanPolicyOptions {
  readonly host: CrewLanHost;
  /** Milliseconds on any one clock. */
  readonly now: () => number;
  /** From 0 to below 1. */
  readonly random: () => number;
}

interface Endpoint {
  readonly host: string;
  readonly port: number;
}

export interface LanTarget extends Endpoint {
  /** Whether this side may open a connection. */
  readonly connectable: boolean;
}

interface Connect extends Endpoint {
  readonly record: Uint8Array;
}

const NAME_RANGE = 2 ** 48;

export class CrewLanPolicy {
  private readonly host: CrewLanHost;
  private readonly now: () => number;
  private readonly random: () => number;
  private sessions: LanSessions | undefined;
  private ownName = "";
  /** By service name, the latest found last. */
  private readonly endpoints = new Map<string, Endpoint>();
  /** Crew addresses. */
  private readonly kept = new Set<string>();
  private queue: Connect[] = [];
  private readonly jobs = new Map<number, Connect>();
  private lastJob = 0;
  private maintainAt: number | undefined;
  private windowEnd: number | undefined;
  private periodAt: number | undefined;
  private periodMs: number = POLICY.lockPeriodMinMs;

  constructor({ host, now, random }: CrewLanPolicyOptions) {
    this.host = host;
    this.now = now;
    this.random = random;
  }

  get running(): boolean {
    return this.sessions !== undefined;
  }

  get peerCount(): number {
    return this.endpoints.size;
  }

  /** The line server listens on that port. */
  started(port: number, sessions: LanSessions): void {
    this.stopped();
    this.sessions = sessions;
    for (const address of this.kept) sessions.trust(address);
    this.ownName = `quillomarn-${Math.floor(this.random() * NAME_RANGE)
      .toString(16)
      .padStart(12, "0")}`;
    this.host.advertise(this.ownName, port);
    this.maintainAt = this.now() + POLICY.maintenanceMs;
    this.openWindowSoon();
  }

  /** The name was taken; the host announced another. */
  registered(name: string): void {
    this.ownName = name;
  }

  /** The line server is gone. What is known of the crew stays. */
  stopped(): void {
    this.maintainAt = undefined;
    this.periodAt = undefined;
    this.closeWindow();
    this.queue = [];
    this.jobs.clear();
    const { sessions } = this;
    this.sessions = undefined;
    sessions?.closeAll();
    if (this.endpoints.size === 0) return;
    this.endpoints.clear();
    this.host.peers(0, []);
  }

  networkChanged(): void {
    if (this.running) this.openWindowSoon();
  }

  found(name: string, host: string, port: number): void {
    if (!this.running || name === this.ownName) return;
    const address = plainAddress(host);
    this.endpoints.delete(name);
    const same = [...this.endpoints].filter(([, endpoint]) => endpoint.host === address);
    if (same.length >= POLICY.perAddress && same[0] !== undefined) this.endpoints.delete(same[0][0]);
    this.endpoints.set(name, { host: address, port });
    while (this.endpoints.size > POLICY.maxEndpoints) {
      const stranger = [...this.endpoints].find(([, endpoint]) => !this.kept.has(endpoint.host));
      if (stranger === undefined) break;
      this.endpoints.delete(stranger[0]);
    }
    this.tellPeers();
  }

  lost(name: string): void {
    if (this.endpoints.delete(name)) this.tellPeers();
  }

  /** A line from that address was the crew's. */
  keep(from: string): void {
    const address = plainAddress(from);
    if (!isIp(address)) return;
    if (this.kept.size < POLICY.keptAddresses) this.kept.add(address);
    this.sessions?.trust(address);
  }

  /** One line to every device, or only to those at the given addresses. Answers why it was refused, or nothing. */
  send(line: string, to?: readonly string[]): string | undefined {
    const record = lineRecord(line);
    if (record === undefined) return "Not a LAN message";
    const allowed = to && new Set(to.map(plainAddress));
    for (const target of this.targets()) {
      if (allowed === undefined || allowed.has(target.host)) this.reach(target, record);
    }
    return undefined;
  }

  /** The open socket of a connect, or nothing when it failed. Answers false when nobody waits for it any more. */
  connected(job: number, cid?: string | null): boolean {
    const connect = this.jobs.get(job);
    if (connect === undefined) return false;
    this.jobs.delete(job);
    const { sessions } = this;
    const hasSocket = cid !== undefined && cid !== null;
    if (hasSocket) sessions?.admit(cid, connect.host);
    if (!hasSocket || sessions?.send(connect.host, connect.record) === false) this.openWindowSoon();
    this.pump();
    return true;
  }

  /** When `tick` is next due. */
  nextWake(): number | undefined {
    return earliest(this.maintainAt, this.windowEnd, this.periodAt);
  }

  tick(): void {
    if (!this.running) return;
    const now = this.now();
    const isDue = (at: number | undefined) => at !== undefined && now >= at;
    if (isDue(this.windowEnd)) this.closeWindow();
    if (isDue(this.periodAt)) {
      this.openWindow();
      this.periodMs = Math.min(POLICY.lockPeriodMaxMs, this.periodMs * 2);
      this.periodAt = now + this.periodMs;
    }
    if (isDue(this.maintainAt)) {
      this.maintainAt = now + POLICY.maintenanceMs;
      for (const target of this.targets()) this.reach(target, KEEPALIVE);
    }
  }

  /** Each address once: crew that is announced, crew that has connected to this device, then strangers. */
  targets(): LanTarget[] {
    const byAddress = new Map<string, LanTarget>();
    const add = ({ host, port }: Endpoint, connectable: boolean) => {
      if (!byAddress.has(host)) byAddress.set(host, { host, port, connectable });
    };
    const endpoints = [...this.endpoints.values()];
    for (const endpoint of endpoints) if (this.kept.has(endpoint.host)) add(endpoint, true);
    for (const host of this.sessions?.addresses() ?? []) if (this.kept.has(host)) add({ host, port: 0 }, false);
    for (const endpoint of endpoints) add(endpoint, true);
    return [...byAddress.values()];
  }

  private reach({ host, port, connectable }: LanTarget, record: Uint8Array): void {
    if (this.sessions === undefined || this.sessions.send(host, record) || !connectable) return;
    if (this.queue.length >= POLICY.maxQueued) this.queue.shift();
    this.queue.push({ host, port, record });
    this.pump();
  }

  private pump(): void {
    while (this.jobs.size < POLICY.maxConnecting) {
      const next = this.queue.shift();
      if (next === undefined) return;
      this.lastJob += 1;
      this.jobs.set(this.lastJob, next);
      this.host.connect(this.lastJob, next.host, next.port);
    }
  }

  private tellPeers(): void {
    this.host.peers(
      this.endpoints.size,
      this.targets().map(({ host }) => host),
    );
  }

  private openWindow(): void {
    if (this.windowEnd === undefined) this.host.multicast(true);
    this.windowEnd = this.now() + POLICY.lockWindowMs;
  }

  private closeWindow(): void {
    if (this.windowEnd !== undefined) this.host.multicast(false);
    this.windowEnd = undefined;
  }

  /** Something changed on the network: devices may be found now that were not before. */
  private openWindowSoon(): void {
    this.periodMs = POLICY.lockPeriodMinMs;
    this.openWindow();
    this.periodAt = this.now() + this.periodMs;
  }
}

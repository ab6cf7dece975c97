// The crew's line over the networks that this computer is on.
import { connect } from "node:net";
import { errorMessage } from "../src/errorMessage.ts";
import { CrewLanPolicy } from "../src/watch/crew/lanRuntime/crewLanPolicy.ts";
import { POLICY } from "../src/watch/crew/lanRuntime/lanRecord.ts";
import type { CrewLanEvents, CrewLanService } from "./crewLineOfCore.ts";
import { DuplexLineServer } from "./lineServer.ts";
import { Mdns, type MdnsOptions, SERVICE_TYPE } from "./multicastDns/multicastDns.ts";
import { webMono } from "./webMono.ts";

/** Timers may fire a little early. */
const WAKE_LATE_MS = 5;

export interface CrewLanOptions {
  readonly events: CrewLanEvents;
  /** The computer's IPv4 addresses to speak on; without it all. */
  readonly interfaces?: () => readonly string[];
  readonly makeMdns?: (options: MdnsOptions) => Pick<Mdns, "refresh" | "stop">;
}

export class CrewLan implements CrewLanService {
  private readonly options: CrewLanOptions;
  private server: DuplexLineServer | undefined;
  private mdns: Pick<Mdns, "refresh" | "stop"> | undefined;
  private wake: NodeJS.Timeout | undefined;
  private starting: Promise<string | undefined> | undefined;
  /** It ran until its last address was taken away, and goes on with the next one. */
  private isCutOff = false;
  /** Counts the stops, so that a start which one has overtaken comes to nothing. */
  private stops = 0;
  /** Lives on between a stop and a start: it knows the crew's addresses. */
  private readonly policy: CrewLanPolicy;

  constructor(options: CrewLanOptions) {
    this.options = options;
    this.policy = new CrewLanPolicy({
      host: {
        connect: (job, host, port) => this.connect(job, host, port),
        advertise: (name, port) => this.advertise(name, port),
        // A computer hears multicast at any time.
        multicast: () => {},
        peers: (count, addresses) => options.events.peers(count, addresses),
      },
      now: webMono,
      random: Math.random,
    });
  }

  get running(): boolean {
    return this.server !== undefined && !this.server.isClosed() && this.server.port > 0;
  }

  get peerCount(): number {
    return this.policy.peerCount;
  }

  get port(): number {
    return this.server?.port ?? 0;
  }

  /** Answers why it could not start, or nothing. */
  async start(): Promise<string | undefined> {
    if (this.running) return undefined;
    if (this.starting === undefined) {
      const starting = this.open().finally(() => {
        if (this.starting === starting) this.starting = undefined;
      });
      this.starting = starting;
    }
    return this.starting;
  }

  stop(): void {
    this.stops += 1;
    this.isCutOff = false;
    this.starting = undefined;
    clearTimeout(this.wake);
    this.mdns?.stop();
    this.mdns = undefined;
    this.policy.stopped();
    this.server?.close();
    this.server = undefined;
  }

  networkChanged(): void {
    if (this.options.interfaces?.().length === 0) {
      if (!this.running) return;
      this.stop();
      this.isCutOff = true;
      return;
    }
    if (this.isCutOff) void this.start();
    this.mdns?.refresh();
    this.policy.networkChanged();
  }

  keep(from: string): void {
    this.policy.keep(from);
  }

  /** One line to every device, or only to those at the given addresses. Answers why it was refused, or nothing. */
  send(line: string, to?: readonly string[]): string | undefined {
    return this.policy.send(line, to);
  }

  private async open(): Promise<string | undefined> {
    this.stop();
    const { stops } = this;
    const server = new DuplexLineServer((line, from) => this.options.events.line(line, from));
    let port: number;
    try {
      port = await server.start();
    } catch (error) {
      server.close();
      return `Could not open a local socket: ${errorMessage(error)}`;
    }
    if (stops !== this.stops) {
      server.close();
      // Perhaps another start has begun since.
      return this.starting;
    }
    this.server = server;
    this.policy.started(port, server.sessions);
    this.schedule();
    return undefined;
  }

  private advertise(name: string, port: number): void {
    const { interfaces, makeMdns = (options: MdnsOptions) => new Mdns(options) } = this.options;
    this.mdns = makeMdns({
      browse: [SERVICE_TYPE],
      publish: { name, type: SERVICE_TYPE, port },
      ...(interfaces && { interfaces }),
      up: (peer) => this.policy.found(peer.name, peer.host, peer.port),
      down: (gone) => this.policy.lost(gone),
    });
  }

  private schedule(): void {
    clearTimeout(this.wake);
    const at = this.policy.nextWake();
    if (at === undefined) return;
    const tick = () => {
      this.policy.tick();
      this.schedule();
    };
    this.wake = setTimeout(tick, Math.max(0, at - webMono()) + WAKE_LATE_MS).unref();
  }

  private connect(job: number, host: string, port: number): void {
    const from = this.options.interfaces?.()[0];
    const socket = connect({ host, port, ...(from !== undefined && { localAddress: from }) });
    const fail = () => {
      clearTimeout(timer);
      socket.destroy();
      this.policy.connected(job);
    };
    const timer = setTimeout(fail, POLICY.connectTimeoutMs);
    socket.once("error", fail);
    socket.once("connect", () => {
      clearTimeout(timer);
      socket.off("error", fail);
      const { server } = this;
      const cid = server?.attach(socket);
      if (cid === undefined) socket.on("error", () => {}).destroy();
      if (!this.policy.connected(job, cid) && cid !== undefined) server?.end(cid);
    });
  }
}

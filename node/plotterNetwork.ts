// What the page's search for plotters and servers does on this computer's networks.
import { createSocket } from "node:dgram";
import { lookup } from "node:dns/promises";
import { connect } from "node:net";
import { type JsonRecord, listOf } from "../src/json.ts";
import { isFiniteNumber } from "../src/numbers.ts";
import { type LanLink, lanLinks, networkKey } from "./lanLinks.ts";
import { discoverOnce } from "./multicastDns/multicastDns.ts";

export interface PortSweepOptions {
  readonly hosts: readonly string[];
  readonly ports: readonly number[];
  readonly connectTimeoutMs: number;
  readonly readMs: number;
  readonly concurrency: number;
}

/** What the search for plotters asks of this computer's network. */
export interface PlotterNetwork {
  lanLink(): unknown;
  sweep(options: PortSweepOptions): unknown;
  resolveHost(host: string): unknown;
  browseDnsSd(serviceType: string, timeoutMs: number): unknown;
  listenBeacons(timeoutMs: number): unknown;
}

/** Where some plotters make themselves known. */
export const BEACON_GROUP = "239.2.1.1";
export const BEACON_PORT = 2052;

/** A probe has heard enough after this many characters. */
export const READ_MAX = 8192;
/** More beacons than any boat has; a talker without end must not fill the memory. */
const BEACONS_MAX = 1000;

export interface SweepAnswer {
  readonly host: string;
  readonly port: number;
  /** What it said by itself, one character a byte. */
  readonly text: string;
}

export function plotterSearchIo(links: () => readonly LanLink[] = lanLinks): PlotterNetwork {
  return {
    lanLink: () => {
      const [link] = links();
      return link === undefined ? {} : { ip: link.ip, prefix: link.prefix, network: networkKey([link]) };
    },
    sweep: async (options) => ({ answered: await sweep(options) }),
    resolveHost: async (host) => ({ address: (await lookup(host, { family: 4 })).address }),
    browseDnsSd: async (serviceType, timeoutMs) => {
      const type = serviceType.replace(/^_/, "").replace(/\._tcp\.?$/, "");
      const found = await discoverOnce([type], timeoutMs, () => links().map(({ ip }) => ip));
      return { services: found.map(({ name, host, port }) => ({ name, host, port })) };
    },
    listenBeacons: async (timeoutMs) => ({ datagrams: await beacons(links(), timeoutMs) }),
  };
}

const text = (value: unknown) => (typeof value === "string" ? value : "");
const number = (value: unknown) => (isFiniteNumber(value) ? value : 0);

/** As the page calls them, with whatever it sends. */
export const SEARCH_METHODS: Readonly<
  Record<keyof PlotterNetwork, (search: PlotterNetwork, args: JsonRecord) => unknown>
> = {
  lanLink: (search) => search.lanLink(),
  sweep: (search, args) =>
    search.sweep({
      hosts: listOf(args.hosts).filter((host) => typeof host === "string"),
      ports: listOf(args.ports).filter(isFiniteNumber),
      connectTimeoutMs: number(args.connectTimeoutMs),
      readMs: number(args.readMs),
      concurrency: number(args.concurrency),
    }),
  resolveHost: (search, { host }) => search.resolveHost(text(host)),
  browseDnsSd: (search, { serviceType, timeoutMs }) => search.browseDnsSd(text(serviceType), number(timeoutMs)),
  listenBeacons: (search, { timeoutMs }) => search.listenBeacons(number(timeoutMs)),
};

/** Answers the pairs that took a connection, in the order in which they were done with. */
async function sweep({
  hosts,
  ports,
  connectTimeoutMs,
  readMs,
  concurrency,
}: PortSweepOptions): Promise<SweepAnswer[]> {
  const pairs = ports.flatMap((port) => hosts.map((host) => ({ host, port })));
  const waiting = pairs.values();
  const answered: SweepAnswer[] = [];
  const work = async () => {
    // One iterator for all workers: each takes the next pair.
    for (const pair of waiting) {
      // A port out of range is refused before any connection.
      const text = await probe(pair.host, pair.port, connectTimeoutMs, readMs).catch(() => undefined);
      if (text !== undefined) answered.push({ ...pair, text });
    }
  };
  await Promise.all(Array.from({ length: Math.min(concurrency, pairs.length) }, work));
  return answered;
}

/** What a host says by itself, or nothing when it takes no connection. */
function probe(host: string, port: number, connectTimeoutMs: number, readMs: number): Promise<string | undefined> {
  return new Promise((resolve) => {
    let text: string | undefined;
    let window: NodeJS.Timeout | undefined;
    const end = () => {
      clearTimeout(window);
      socket.destroy();
      resolve(text);
    };
    const socket = connect({ host, port });
    socket.setTimeout(Math.max(1, connectTimeoutMs), end);
    socket.on("connect", () => {
      text = "";
      socket.setTimeout(0);
      window = setTimeout(end, Math.max(1, readMs));
    });
    socket.on("data", (bytes) => {
      text = `${text ?? ""}${bytes.toString("latin1")}`;
      if (text.length > READ_MAX) end();
    });
    socket.on("error", end);
    socket.on("close", end);
  });
}

function beacons(links: readonly LanLink[], timeoutMs: number): Promise<string[]> {
  return new Promise((resolve) => {
    const heard: string[] = [];
    const socket = createSocket({ type: "udp4", reuseAddr: true });
    let isClosed = false;
    const end = () => {
      clearTimeout(timer);
      if (!isClosed) socket.close();
      isClosed = true;
      resolve(heard);
    };
    const timer = setTimeout(end, timeoutMs);
    socket.on("message", (bytes) => {
      if (heard.length < BEACONS_MAX) heard.push(bytes.toString("utf8"));
    });
    socket.on("error", end);
    socket.bind(BEACON_PORT, () => {
      for (const { ip } of links) join(socket, ip);
    });
  });
}

function join(socket: ReturnType<typeof createSocket>, ip: string): void {
  try {
    socket.addMembership(BEACON_GROUP, ip);
  } catch {
    // That link cannot do multicast; others may.
  }
}

// Searches the boat's network for plotters and instrument servers.
import { asText, recordOf, recordsOf } from "../../../src/json.ts";
import type { ConnectionMode } from "../../../src/nmea/connectionSettings.ts";
import { nmeaTextCheck, parseBeacon } from "../../../src/nmea/plotterAnswer.ts";
import { finiteOrNull, isFiniteNumber } from "../../../src/numbers.ts";
import { ipv4Bits, scanLabel, subnetHosts } from "../../../src/streams/subnet.ts";
import type { InstrumentBridge } from "./nativeNmeaBridge.ts";

export interface FoundSource {
  readonly mode: ConnectionMode;
  readonly host: string;
  readonly port: number;
  readonly name: string;
  readonly type: string;
  /** Its sentences tell of the boat that it is on. */
  readonly boatData?: true;
  /** The plotter's, from its own announcements. */
  readonly serial?: string;
}

export interface NetworkFindings {
  readonly port: number;
  /** What took a connection and answered. */
  readonly hosts: readonly string[];
  /** Absent while this device is on no network. */
  readonly subnet?: string;
  readonly sources: readonly FoundSource[];
}

export interface NetworkSearch {
  /** The connection that is configured already. */
  readonly exclude: string;
  /**
   * Handed back as it is in the findings; the ports that are tried are those in `ports`.
   */
  readonly port: number;
  /**
   * Their order is also the order of the swept sources. Duplicates and numbers outside 1 to 65535
   * are dropped.
   */
  readonly ports: readonly number[];
  /**
   * Shared out equally among the services in `SERVICES`, not given to each in full.
   */
  readonly dnsSdMs: number;
  readonly connectMs: number;
  readonly nmeaMs: number;
}

type SearchBridge = Pick<InstrumentBridge, "lanLink" | "sweep" | "resolveHost" | "browseDnsSd" | "listenBeacons">;

const CONCURRENCY = 64;
const BEACON_MS = 4000;
/**
 * Taken when the link tells no finite prefix; a /24 holds 256 addresses.
 */
const USUAL_PREFIX = 24;

const SERVICES: readonly { readonly service: string; readonly mode: ConnectionMode; readonly type: string }[] = [
  { service: "_signalk-http._tcp", mode: "signalk", type: "Signal K" },
  { service: "_nmea-0183._tcp", mode: "tcp", type: "NMEA TCP" },
];

const byAddress = (a: string, b: string) => (ipv4Bits(a) ?? 0) - (ipv4Bits(b) ?? 0);

/** Fails only when the sweep does; whatever else fails leaves less to be found. */
export async function discoverNmeaNetwork(bridge: SearchBridge, search: NetworkSearch): Promise<NetworkFindings> {
  const link = recordOf(await bridge.lanLink());
  const ip = asText(link.ip) ?? "";
  const prefix = finiteOrNull(link.prefix) ?? USUAL_PREFIX;
  // Needed before the hosts are listed, so that the configured address is neither swept nor
  // offered again.
  const excluded = await addressesOf(bridge, search.exclude);
  // Without an address of its own this device has nothing to sweep, and `sweep` then returns at
  // once without asking the host; announced services are still looked for.
  const hosts = ip === "" ? [] : subnetHosts(ip, prefix).filter((host) => !excluded.has(host));
  // All three run at the same time. The `catch` sits on each helper and not on the whole, so a
  // failed browse or beacon search does not throw away what the sweep finds.
  const [announced, swept, serials] = await Promise.all([
    browse(bridge, search.dnsSdMs).catch((): FoundSource[] => []),
    sweep(bridge, hosts, search),
    ip === "" ? new Map<string, string>() : plotterSerials(bridge).catch(() => new Map<string, string>()),
  ]);
  const known = new Set(swept.map(({ host, port }) => `${host}:${port}`));
  const isNew = ({ host, port }: FoundSource) => !excluded.has(host) && !known.has(`${host}:${port}`);
  const sources = [...swept, ...announced.filter(isNew)];
  return {
    port: search.port,
    hosts: [...new Set(swept.map(({ host }) => host))].sort(byAddress),
    ...(ip !== "" && { subnet: scanLabel(ip, prefix) }),
    sources: sources.map((source) => {
      // Matched by host alone, so each source at a plotter's address gets its serial.
      const serial = serials.get(source.host);
      return serial === undefined ? source : { ...source, serial };
    }),
  };
}

/** The host as it is written, and its address. */
export async function addressesOf(bridge: Pick<SearchBridge, "resolveHost">, host: string): Promise<Set<string>> {
  const name = host.trim();
  if (name === "") return new Set();
  // An address needs no lookup. A name gives both forms, because a found service may be given by
  // either; if the lookup fails, the name alone is excluded.
  if (ipv4Bits(name) !== undefined) return new Set([name]);
  const answer = await bridge.resolveHost({ host: name }).catch(() => undefined);
  const address = asText(recordOf(answer).address);
  return new Set(address ? [name, address] : [name]);
}

/** The serials that plotters announce, by their addresses. */
export async function plotterSerials(bridge: Pick<SearchBridge, "listenBeacons">): Promise<Map<string, string>> {
  const { datagrams } = recordOf(await bridge.listenBeacons({ timeoutMs: BEACON_MS }));
  const beacons = Array.isArray(datagrams) ? datagrams.map((text) => parseBeacon(String(text))) : [];
  // Texts that are no beacon are dropped, and of several from one host the last one counts.
  return new Map(beacons.flatMap((beacon) => (beacon ? [[beacon.host, beacon.serial] as const] : [])));
}

async function browse(bridge: SearchBridge, forMs: number): Promise<FoundSource[]> {
  // The services are asked one after the other, so each gets its share of the time: 3000 ms for
  // two makes 1500 ms each.
  const timeoutMs = Math.floor(forMs / SERVICES.length);
  const found: FoundSource[] = [];
  for (const { service: serviceType, mode, type } of SERVICES) {
    const answer = recordOf(await bridge.browseDnsSd({ serviceType, timeoutMs }));
    for (const { name, host, port } of recordsOf(answer.services)) {
      // Without a host and a numeric port there is nothing to connect to.
      if (typeof host !== "string" || !isFiniteNumber(port)) continue;
      found.push({ mode, host, port, type, name: `${asText(name) || type} ${host}:${port}` });
    }
  }
  return found;
}

async function sweep(
  bridge: SearchBridge,
  hosts: readonly string[],
  { ports: wanted, connectMs: connectTimeoutMs, nmeaMs: readMs }: NetworkSearch,
): Promise<FoundSource[]> {
  const ports = [...new Set(wanted)].filter((port) => port >= 1 && port <= 65_535);
  if (hosts.length === 0 || ports.length === 0) return [];
  const answer = recordOf(await bridge.sweep({ hosts, ports, connectTimeoutMs, readMs, concurrency: CONCURRENCY }));
  // The text that was read from the port is judged here; an answer without text is checked as an
  // empty one.
  const answered = recordsOf(answer.answered).flatMap(({ host, port, text }) =>
    typeof host === "string" && isFiniteNumber(port) ? [{ host, port, ...nmeaTextCheck(asText(text) ?? "") }] : [],
  );
  // Grouped by port in the order asked for, then by address. An open port whose text is not NMEA
  // is left out, and so does not reach `hosts` in the findings either.
  return ports.flatMap((port) =>
    answered
      .filter((one) => one.port === port && one.isNmea)
      .sort((a, b) => byAddress(a.host, b.host))
      .map(({ host, boatData }) => ({
        ...({ mode: "tcp", host, port, name: `NMEA TCP ${host}:${port}`, type: "NMEA TCP" } as const),
        ...(boatData && { boatData }),
      })),
  );
}

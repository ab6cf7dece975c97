// Which services of the wanted types the answers of a network tell of.

import { isIPv4 } from "node:net";
import type { Answer } from "dns-packet";

/** A service that is there. */
export interface Peer {
  readonly name: string;
  /** Without "_" and protocol, as "quillomarn". */
  readonly type: string;
  /** A dotted IPv4 address. */
  readonly host: string;
  readonly port: number;
}

export interface BrowserEvents {
  /** A service came, or is reached in another way than before. */
  readonly up: (peer: Peer) => void;
  readonly down: (name: string, type: string) => void;
}

interface Service {
  readonly name: string;
  readonly type: string;
  target: string;
  expiresM: number;
  peer: Peer | undefined;
}

/** No boat has so many, but anyone on the network may announce what he likes. */
const SERVICES_MAX = 100;
/** A service whose word ends this soon is asked for anew: some answer only what they are asked. */
export const RENEW_MS = 60_000;

export const domainOf = (type: string): string => `_${type}._tcp.local`;

export class MdnsBrowser {
  private readonly types: readonly string[];
  private readonly events: BrowserEvents;
  private readonly services = new Map<string, Service>();

  constructor(types: readonly string[], events: BrowserEvents) {
    this.types = types;
    this.events = events;
  }

  /** Takes the records of one answer. Answers the services whose whereabouts it leaves open. */
  take(records: readonly Answer[], sender: string, nowM: number): string[] {
    const open: string[] = [];
    for (const record of records) {
      if (record.type === "PTR" && record.ttl === 0) this.drop(record.data);
      else if (record.type === "PTR" && this.typeOf(record.data) && !this.stands(record.data, nowM))
        open.push(record.data);
      else if (record.type === "SRV" && record.ttl === 0) this.drop(record.name);
    }
    for (const record of records) {
      if (record.type !== "SRV" || record.ttl === 0) continue;
      const service = this.serviceOf(record.name);
      if (service === undefined) continue;
      const { target, port } = record.data;
      const known = service.target === keyOf(target) ? service.peer?.host : undefined;
      const host = addressOf(records, target) ?? known ?? (isIPv4(sender) ? sender : undefined);
      service.target = keyOf(target);
      service.expiresM = nowM + (record.ttl ?? 0) * 1000;
      this.reached(service, host, port);
    }
    // What this answer tells may be short-lived: asking for it at once would never end.
    const told = new Set(records.map(({ type, name }) => `${type} ${keyOf(name)}`));
    return open.filter((name) => !told.has(`SRV ${keyOf(name)}`));
  }

  /** Services that nobody confirmed in time are gone. */
  expire(nowM: number): void {
    for (const [key, { expiresM }] of this.services) if (expiresM < nowM) this.drop(key);
  }

  private reached(service: Service, host: string | undefined, port: number): void {
    const { name, type, peer } = service;
    if (host === undefined || port === 0 || (peer?.host === host && peer.port === port)) return;
    service.peer = { name, type, host, port };
    this.events.up(service.peer);
  }

  private stands(fullName: string, nowM: number): boolean {
    const service = this.services.get(keyOf(fullName));
    return service !== undefined && service.expiresM - nowM > RENEW_MS;
  }

  private typeOf(fullName: string): string | undefined {
    return this.types.find((type) => keyOf(fullName).endsWith(`.${keyOf(domainOf(type))}`));
  }

  private serviceOf(fullName: string): Service | undefined {
    const known = this.services.get(keyOf(fullName));
    const type = this.typeOf(fullName);
    if (known !== undefined || type === undefined || this.services.size >= SERVICES_MAX) return known;
    const name = fullName.slice(0, -domainOf(type).length - 1);
    const service: Service = { name, type, target: "", expiresM: 0, peer: undefined };
    this.services.set(keyOf(fullName), service);
    return service;
  }

  private drop(fullName: string): void {
    const service = this.services.get(keyOf(fullName));
    this.services.delete(keyOf(fullName));
    if (service?.peer !== undefined) this.events.down(service.name, service.type);
  }
}

/** Names of services and hosts are the same in capitals. */
const keyOf = (name: string): string => name.toLowerCase();

function addressOf(records: readonly Answer[], host: string): string | undefined {
  const address = records.find((record) => record.type === "A" && keyOf(record.name) === keyOf(host));
  return address?.type === "A" ? address.data : undefined;
}

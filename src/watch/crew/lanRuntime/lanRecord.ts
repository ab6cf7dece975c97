// How a line of the crew travels between two devices on one network: its length in two bytes, then its bytes.
import { parseB64url } from "../../../bytes.ts";

/** Bounds of the sockets, and of what is handed to the core. */
export const LIMITS = {
  /** The most bytes of a record's body. */
  maxRecord: 16 * 1024,
  maxConnections: 8,
  maxPerAddress: 2,
  /** A socket that reads nothing for this long is closed by its host. */
  readIdleMs: 45_000,
  /** Crew addresses remembered. */
  trustedTracked: 32,
  windowMs: 10_000,
  /** Records from one address in a window. */
  sourceLines: 40,
  /** The same from a crew device: one that feeds several others sends up to 80. */
  trustedSourceLines: 400,
  /** Records from all strangers together in a window. */
  totalLines: 120,
  /** Addresses counted in a window. */
  sourcesTracked: 64,
} as const;

/** Peers, connects, and the windows in which a phone listens for multicast. */
export const POLICY = {
  connectTimeoutMs: 1500,
  /** Discovered services kept. */
  maxEndpoints: 16,
  perAddress: 2,
  /** Connects under way. */
  maxConnecting: 2,
  maxQueued: 64,
  maintenanceMs: 10_000,
  /** Crew addresses kept. */
  keptAddresses: 64,
  lockWindowMs: 15_000,
  /** From one window's opening to the next. */
  lockPeriodMinMs: 60_000,
  lockPeriodMaxMs: 15 * 60_000,
} as const;

export const HEAD_BYTES = 2;

/** An empty record shows that the other side still lives. */
export const KEEPALIVE: Uint8Array = new Uint8Array(HEAD_BYTES);

/** The record of a line, or nothing when the text is no line. */
export function lineRecord(line: string): Uint8Array | undefined {
  if (!/^[A-Za-z0-9_-]+$/.test(line)) return undefined;
  const body = parseB64url(line);
  if (!body || body.length === 0 || body.length > LIMITS.maxRecord) return undefined;
  const record = new Uint8Array(HEAD_BYTES + body.length);
  record[0] = body.length >> 8;
  record[1] = body.length & 255;
  record.set(body, HEAD_BYTES);
  return record;
}

/** An address as it is stored and compared: an IPv4 address in IPv6 form becomes the dotted one. */
export function plainAddress(address: string | null | undefined): string {
  return (address ?? "").replace(/^::ffff:/, "");
}

export function isIp(address: string): boolean {
  return /^\d{1,3}(\.\d{1,3}){3}$/.test(address) || /^(?=.*:.*:)[0-9a-f:.]+$/i.test(address);
}

// The open sockets that carry crew records both ways. Anyone on the network may connect, so all of it is bounded.
import { b64url, joinedBytes } from "../../../bytes.ts";
import { HEAD_BYTES, LIMITS, plainAddress } from "./lanRecord.ts";

export interface LanSocket {
  write(cid: string, bytes: Uint8Array): void;
  close(cid: string): void;
}

export interface LanSessionsOptions {
  readonly socket: LanSocket;
  /** Takes each line with the address that it came from. */
  readonly sink: (line: string, from: string) => void;
  /** Milliseconds on any one clock. */
  readonly now: () => number;
}

interface Connection {
  readonly cid: string;
  readonly address: string;
  closed: boolean;
  /** Read, and not yet a whole record. */
  buffer: Uint8Array;
}

export class LanSessions {
  private readonly socket: LanSocket;
  private readonly sink: LanSessionsOptions["sink"];
  private readonly now: () => number;
  /** In the order in which they were admitted. */
  private open: Connection[] = [];
  /** Crew addresses, the oldest first. */
  private readonly trusted = new Set<string>();
  /** Records of each address in this window. */
  private readonly perSource = new Map<string, number>();
  private windowStart: number;
  private strangersInWindow = 0;

  constructor({ socket, sink, now }: LanSessionsOptions) {
    this.socket = socket;
    this.sink = sink;
    this.now = now;
    this.windowStart = now();
  }

  get count(): number {
    return this.open.length;
  }

  /** From now on that socket carries records. Older ones make room for it, those of strangers first. */
  admit(cid: string, address: string | null | undefined): void {
    const plain = plainAddress(address);
    const same = this.open.filter((connection) => connection.address === plain);
    for (const connection of same.slice(0, Math.max(0, same.length - LIMITS.maxPerAddress + 1))) this.end(connection);
    this.open.push({ cid, address: plain, closed: false, buffer: new Uint8Array(0) });
    while (this.open.length > LIMITS.maxConnections) {
      const stranger = this.open.find((connection) => !this.trusted.has(connection.address));
      this.end(stranger ?? (this.open[0] as Connection));
    }
  }

  /** Bytes that a socket read. */
  feed(cid: string, chunk: Uint8Array): void {
    const connection = this.find(cid);
    if (connection === undefined) return;
    const bytes = connection.buffer.length === 0 ? chunk : joinedBytes([connection.buffer, chunk]);
    let at = 0;
    while (!connection.closed && bytes.length - at >= HEAD_BYTES) {
      const length = ((bytes[at] as number) << 8) | (bytes[at + 1] as number);
      if (length > LIMITS.maxRecord) {
        this.end(connection);
        return;
      }
      const end = at + HEAD_BYTES + length;
      if (end > bytes.length) break;
      if (length > 0) this.handOver(connection.address, bytes.subarray(at + HEAD_BYTES, end));
      at = end;
    }
    // A copy: the host may use its chunk again.
    connection.buffer = new Uint8Array(bytes.subarray(at));
  }

  /** The host's socket is gone. */
  ended(cid: string): void {
    const connection = this.find(cid);
    if (connection === undefined) return;
    connection.closed = true;
    this.open = this.open.filter((other) => other !== connection);
  }

  /** That address is a crew device's. */
  trust(address: string): void {
    const plain = plainAddress(address);
    this.trusted.delete(plain);
    this.trusted.add(plain);
    if (this.trusted.size > LIMITS.trustedTracked) forgetFirst(this.trusted);
  }

  has(to: string): boolean {
    return this.newest(to) !== undefined;
  }

  /** Writes on the newest connection to that address. Answers whether there is one. */
  send(to: string, record: Uint8Array): boolean {
    const connection = this.newest(to);
    if (connection !== undefined) this.socket.write(connection.cid, record);
    return connection !== undefined;
  }

  addresses(): string[] {
    return [...new Set(this.open.map(({ address }) => address))];
  }

  closeAll(): void {
    for (const connection of [...this.open]) this.end(connection);
  }

  private find(cid: string): Connection | undefined {
    return this.open.find((connection) => connection.cid === cid);
  }

  private newest(to: string): Connection | undefined {
    const plain = plainAddress(to);
    return this.open.findLast(({ address }) => address === plain);
  }

  private end(connection: Connection): void {
    if (connection.closed) return;
    this.ended(connection.cid);
    this.socket.close(connection.cid);
  }

  private handOver(from: string, body: Uint8Array): void {
    if (!this.allows(from)) return;
    try {
      this.sink(b64url(body), from);
    } catch {
      // One line that cannot be taken must not cost the ones behind it.
    }
  }

  /** Counts a record, or refuses it. */
  private allows(address: string): boolean {
    const now = this.now();
    if (now - this.windowStart >= LIMITS.windowMs) {
      this.windowStart = now;
      this.strangersInWindow = 0;
      this.perSource.clear();
    }
    const count = this.perSource.get(address);
    const isStranger = !this.trusted.has(address);
    if (count !== undefined && count >= (isStranger ? LIMITS.sourceLines : LIMITS.trustedSourceLines)) return false;
    if (isStranger && this.strangersInWindow >= LIMITS.totalLines) return false;
    if (count === undefined && this.perSource.size >= LIMITS.sourcesTracked) forgetFirst(this.perSource);
    this.perSource.set(address, (count ?? 0) + 1);
    if (isStranger) this.strangersInWindow += 1;
    return true;
  }
}

function forgetFirst(keyed: { keys(): Iterator<string>; delete(key: string): boolean }): void {
  const { value, done } = keyed.keys().next();
  if (!done) keyed.delete(value);
}

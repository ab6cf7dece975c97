// Seals and opens the crew's frames under every key that is still open.
import { recordOf } from "../../../json.ts";
import type { CrewStepContext } from "../../context.ts";
import { encodeFrame } from "../wire/crewFrame.ts";
import type { HeardItem } from "../wire/crewItem.ts";
import { type Allowance, newAllowance, VALUES_PER_OCTET } from "../wire/perCodec.ts";
import type { SchemaTable } from "../wire/schemaTable.ts";
import type { WireTables } from "../wire/wireTables.ts";
import type { WireBits } from "../wire/wireType.ts";
import { ReplayWindow } from "./replayWindow.ts";
import {
  type EpochKey,
  type EpochKeys,
  isWireSealed,
  NONCE_BYTES,
  openEpoch,
  openFrame,
  schemaIdOf,
  sealFrame,
} from "./sealedFrame.ts";

/** What the channel asks of who keeps this device's numbers. */
export interface FrameLedger {
  readonly selfId: string;
  /** The tag of this device's key pair. */
  readonly dev: string;
  /** This device's next frame number, stored as used up; 0 when it could not be stored. */
  takeSeq(c: CrewStepContext): number;
  /**
   * The last number taken from each device under each key, by member id, tag of its key pair and channel, with "." between
   * them. Without a channel: stored by an earlier build.
   */
  readonly highWaters: HighWaters;
  saveHighWaters(c: CrewStepContext, highWaters: HighWaters): void;
}

export type HighWaters = Readonly<Record<string, number>>;

const HIGH_WATER_SAVE_MS = 60_000;

export class FrameChannel {
  /** That it reads frames with. */
  readonly tables: WireTables;
  private readonly ledger: FrameLedger;
  /** Made with the first key. */
  private window: ReplayWindow | null = null;
  private keys: readonly EpochKeys[] = [];
  private allowance: Allowance = newAllowance();
  /** When the highest numbers are stored; null while they are. */
  private saveM: number | null = null;

  constructor(ledger: FrameLedger, tables: WireTables) {
    this.ledger = ledger;
    this.tables = tables;
  }

  /** The current key first; none in no crew. */
  get open(): readonly EpochKeys[] {
    return this.keys;
  }

  /** The current key first. */
  setEpochs(keys: readonly EpochKey[]): void {
    const opened = new Map<string, EpochKeys>();
    for (const wanted of keys) {
      const known = this.keys.find((open) => isSameKey(open, wanted)) ?? openEpoch(wanted);
      if (!opened.has(known.channel)) opened.set(known.channel, known);
    }
    this.keys = [...opened.values()];
    const [current] = this.keys;
    if (current) this.window ??= new ReplayWindow(withChannel(this.ledger.highWaters, current.channel));
  }

  /** All that one step reads has one allowance: no alarm is judged before the step is done. */
  stepBegins(): void {
    this.allowance = newAllowance();
  }

  owns(channel: string): boolean {
    return this.keysOf(channel) !== undefined;
  }

  /** Null: there is no such key, or no number could be reserved. Throws `WireRange` for too many items. */
  sealWire(c: CrewStepContext, stamp: number, items: readonly WireBits[], how: SealHow = {}): SealedOut | null {
    const { to, channel, table = this.tables.own } = how;
    const keys = channel === undefined ? this.keys[0] : this.keysOf(channel);
    const seq = keys ? this.ledger.takeSeq(c) : 0;
    if (!keys || seq === 0) return null;
    const { selfId, dev } = this.ledger;
    const head = { sender: selfId, dev, seq, hlc: stamp, ...(to !== undefined && { to }) };
    const sealed = sealFrame(keys, c.rand(NONCE_BYTES), table, encodeFrame(head, items, table));
    return { channel: keys.channel, sealed };
  }

  /** Null for what is no frame of this crew, or not a new one. */
  take(c: CrewStepContext, channel: string, sealed: Uint8Array): TakenFrame | UnknownTable | null {
    const keys = this.keysOf(channel);
    if (!keys || !isWireSealed(sealed)) return null;
    const schemaId = schemaIdOf(sealed);
    const tables = this.tables.get(schemaId);
    if (tables.length === 0) return { schemaId };
    const frame = this.read(keys, sealed, tables);
    if (!frame || frame === "unreadable" || frame.head.sender === this.ledger.selfId) return null;

    const { head } = frame;
    const items = frame.items.map((item) => ({ ...head, ...item }));
    const forMe = head.to === undefined || head.to === this.ledger.selfId;
    // Its number is not counted: somebody removed could use up those of a member.
    if (keys !== this.keys[0]) return { head, items, forMe, stale: true, dup: false };
    // Each key has numbers of its own: somebody removed may have used up a member's under the one before.
    const taken = this.window?.take(`${head.sender}.${head.dev}.${channel}`, head.seq) ?? "old";
    if (taken === "new") {
      this.saveM ??= c.m + HIGH_WATER_SAVE_MS;
      return { head, items, forMe, stale: false, dup: false };
    }
    // Or under this one, to keep this device from the next: what has a proof needs no number.
    if (forMe && items.some(hasProof)) return { head, items, forMe, stale: true, dup: false };
    return taken === "copy" ? { head, items, forMe: false, stale: false, dup: true } : null;
  }

  /** Whether the frame can be read by that table. Null: it was written by another one. */
  opens(channel: string, sealed: Uint8Array, table: SchemaTable): boolean | null {
    const keys = this.keysOf(channel);
    if (!keys || !isWireSealed(sealed) || schemaIdOf(sealed) !== table.id) return null;
    const frame = this.read(keys, sealed, [table]);
    return frame && frame !== "unreadable";
  }

  /** Stores what was taken, if it is time. */
  tick(c: CrewStepContext): void {
    if (this.saveM !== null && c.m >= this.saveM) this.flush(c);
  }

  /** The same, now. */
  flush(c: CrewStepContext): void {
    if (this.saveM === null || !this.window) return;
    this.saveM = null;
    this.ledger.saveHighWaters(c, this.window.highWaters);
  }

  due(): number | null {
    return this.saveM;
  }

  /** A frame holds no more than its octets can carry: many short ones would hold up the watch, each in a step of its own. */
  private read(keys: EpochKeys, sealed: Uint8Array, tables: readonly SchemaTable[]): ReturnType<typeof openFrame> {
    const most = Math.min(this.allowance.valuesLeft, sealed.length * VALUES_PER_OCTET);
    const own = newAllowance(most);
    const frame = openFrame(keys, sealed, tables, own);
    this.allowance.valuesLeft -= most - own.valuesLeft;
    return frame;
  }

  private keysOf(channel: string): EpochKeys | undefined {
    return this.keys.find((keys) => keys.channel === channel);
  }
}

/** What an earlier build stored was counted under the key that this device goes on with. */
function withChannel(stored: HighWaters, channel: string): HighWaters {
  const named = (device: string) => (device.split(".").length < 3 ? `${device}.${channel}` : device);
  return Object.fromEntries(Object.entries(stored).map(([device, seq]) => [named(device), seq]));
}

/** Of who its sender is, by their device key: what leads a member to the next key has one. */
const hasProof = ({ kind, body }: HeardItem): boolean => kind === "doc" && typeof recordOf(body).proof === "string";

const isSameKey = (a: EpochKey, b: EpochKey): boolean =>
  a.crewId === b.crewId && a.epoch === b.epoch && a.key === b.key;

export interface SealHow {
  /** The one member that it is for. */
  readonly to?: string;
  /** The channel of an earlier key. */
  readonly channel?: string;
  /** Absent: this build's own. */
  readonly table?: SchemaTable;
}

export interface SealedOut {
  readonly channel: string;
  readonly sealed: Uint8Array;
}

export interface TakenFrame {
  readonly head: Omit<HeardItem, "kind" | "body">;
  readonly items: readonly HeardItem[];
  readonly forMe: boolean;
  /**
   * It may be anybody's, and a repeated one: it came under an earlier key, which also those have who were removed since, or
   * its number was taken.
   */
  readonly stale: boolean;
  /** It was taken before, by another way: only the way counts. */
  readonly dup: boolean;
}

export interface UnknownTable {
  /** The first 8 digits of the table's fingerprint. */
  readonly schemaId: string;
}

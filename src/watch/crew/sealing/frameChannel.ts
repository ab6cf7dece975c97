// Seals and opens the crew's frames under every key that is still open.
import type { CrewStepContext } from "../../context.ts";
import type { HeardItem } from "../wire/crewItem.ts";
import type { SchemaTable } from "../wire/schemaTable.ts";
import type { WireTables } from "../wire/wireTables.ts";
import type { WireBits } from "../wire/wireType.ts";
import type { EpochKey, EpochKeys } from "./sealedFrame.ts";

/** What the channel asks of who keeps this device's numbers. */
export interface FrameLedger {
  readonly selfId: string;
  /** The tag of this device's key pair. */
  readonly dev: string;
  /** This device's next frame number, stored as used up; 0 when it could not be stored. */
  takeSeq(c: CrewStepContext): number;
  /** The last number taken from each device, by member id, "." and the tag of its key pair. */
  readonly highWaters: HighWaters;
  saveHighWaters(c: CrewStepContext, highWaters: HighWaters): void;
}

export type HighWaters = Readonly<Record<string, number>>;

export interface FrameChannel {
  /** That it reads frames with. */
  readonly tables: WireTables;
  /** The current key first; none in no crew. */
  readonly open: readonly EpochKeys[];
  setEpochs(keys: readonly EpochKey[]): void;
  owns(channel: string): boolean;
  /** Null: there is no such key, or no number could be reserved. */
  sealWire(c: CrewStepContext, stamp: number, items: readonly WireBits[], how?: SealHow): SealedOut | null;
  /** Null for what is no frame of this crew, or not a new one. */
  take(c: CrewStepContext, channel: string, sealed: Uint8Array): TakenFrame | UnknownTable | null;
  /** Whether the frame opens under that table. */
  opens(channel: string, sealed: Uint8Array, table: SchemaTable): boolean;
  /** Stores what was taken, if it is time. */
  tick(c: CrewStepContext): void;
  /** The same, now. */
  flush(c: CrewStepContext): void;
  due(): number | null;
}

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
  /** It came under an earlier key. */
  readonly stale: boolean;
  /** It was taken before, by another way: only the way counts. */
  readonly dup: boolean;
}

export interface UnknownTable {
  /** The first 8 digits of the table's fingerprint. */
  readonly schemaId: string;
}

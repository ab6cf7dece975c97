// What crew devices send each other: the head of a frame, and its items by their kinds.
import type { RelayedKey } from "../../../crew/relayGroups.ts";
import type { AttitudeReading, InstrumentValues } from "../../../nmea/reading.ts";
import type { AisItemBody } from "../../ais/aisItem.ts";
import type { ChatItem } from "../../chat/chatItem.ts";
import type { DocPayload } from "../document/crewRecord.ts";
import type { CrewSilence } from "../document/silenceRecords.ts";
import type { SealedBox } from "../sealing/sealedBox.ts";

export interface FrameHead {
  /** The sender's member id. */
  readonly sender: string;
  /** The tag of the sender's key pair: 16 hexadecimal digits. */
  readonly dev: string;
  /** Grows with each frame of that key pair. */
  readonly seq: number;
  /** When the frame was opened on the sender's wall clock, whole ms. The times in its items count from here. */
  readonly hlc: number;
  /** The one member that it is for; absent: all. */
  readonly to?: string;
}

/** What a frame can hold, as every schema table has it. */
export const WIRE_MAX_ITEMS = 255;
/** A frame that fills up goes before its items have more than this together. */
export const FRAME_FULL_BYTES = 8192;
export const FWD_LAG_MAX = 16_777_215;

/** An item as it is sent. */
export type CrewItem<Kind extends ItemKind = ItemKind> = {
  readonly [K in Kind]: { readonly kind: K; readonly body: ItemBodies[K] };
}[Kind];

export type ItemKind = keyof ItemBodies;

/** An item as it came, with the head of its frame. Its body is unread. */
export interface HeardItem extends FrameHead {
  readonly kind: string;
  readonly body: unknown;
}

/** Ages and lags in ms. */
export interface ItemBodies extends Readonly<Record<Exclude<ChatItem["kind"], "chat-dm">, unknown>> {
  readonly doc: DocPayload;
  readonly pos: PositionBody;
  readonly inst: InstrumentsBody;
  readonly ais: AisItemBody;
  readonly lnk: AdvertBody;
  /** `ends`: the names of the anchors that it ends; older builds name none. */
  readonly raise: PressBody & { readonly ends?: readonly string[] };
  readonly silence: PressBody & { readonly silence: CrewSilence };
  /** A text from one page's history to another's. */
  readonly hist: { readonly b: string };
  readonly "clock-query": { readonly id: string };
  readonly "clock-reply": { readonly id: string; readonly gpsTime: number; readonly uncertaintyMs: number };
  /** A frame of another member, carried on, and for how long it has been under way. */
  readonly fwd: { readonly f: Uint8Array; readonly lag: number };
  /** Asks for a schema table. */
  readonly "wire-want": { readonly id: string };
  readonly "wire-table": {
    readonly id: string;
    readonly part: number;
    readonly parts: number;
    readonly text: Uint8Array;
  };
  readonly call: { readonly c: object };
  readonly cam: object;
  /** Words for one device alone. */
  readonly "chat-dm": { readonly id: string; readonly x: SealedBox };
  /** A heartbeat: no item goes, the frame itself says it. */
  readonly hb: null;
}

/** A device's own GPS. */
export interface PositionBody {
  readonly lat: number;
  readonly lon: number;
  readonly acc: number | null;
  readonly sog: number | null;
  readonly cog: number | null;
  /** GPS time, with its uncertainty. */
  readonly observedAt: number;
  readonly uncertaintyMs: number;
}

export interface InstrumentsBody {
  readonly readings: SharedReadings;
  readonly attitudeHistory: readonly Shared<AttitudeReading>[];
}

export type SharedReadings = { readonly [Key in RelayedKey]?: Shared<InstrumentValues[Key]> };

/** A reading as it is shared: by GPS time alone, since each device's wall clock is its own. */
export type Shared<Reading> = Omit<Reading, "time"> & { readonly observedAt: number; readonly uncertaintyMs: number };

export interface AdvertBody {
  readonly have: number;
  readonly need: number;
  readonly reach: number;
  /** By member id, in text order. */
  readonly use: readonly (readonly [member: string, groups: number])[];
}

export interface PressBody {
  /** The press's own id: its repeats carry the same. */
  readonly id: string;
  /** Since the press, when this copy was sent. */
  readonly age: number;
}

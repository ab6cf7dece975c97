// A key-value store in two files that loses no write it acknowledged, whenever the power goes.
import { joinedBytes } from "../bytes.ts";
import { isRecord } from "../json.ts";
import { ReservedRoom } from "./reservedRoom.ts";
import {
  emptySlot,
  type KeptValue,
  keepValue,
  READ_FAILED,
  readSlot,
  recordIn,
  type SlotFile,
  type SlotState,
  slotBytes,
} from "./slotRecord.ts";

/** The current slot may grow to twice its live data and this much more before a reclaim begins. */
const SLACK_BYTES = 16_384;
/** Each write carries the reclaim on by twice its own length and this much more. */
const COPY_BYTES = 1024;

/** Up to which of its writes the reserved room holds nothing that the slots lack. */
const LEFT_KEY = "reserved.left";

type Slot = 0 | 1;

type Place = Pick<KeptValue, "at" | "bytes">;

/** Live data on its way into the other slot. */
interface Reclaim {
  /** How far the other slot is written. */
  end: number;
  /** Also reaches keys that are added while it runs. */
  readonly keys: Iterator<string>;
  /** Where each copied key's newest copy stands. */
  readonly placed: Map<string, Place>;
}

/** Two slots, and the room that is kept for when the disk is full. */
export type StoreFiles = readonly [SlotFile, SlotFile, reserved?: SlotFile];

export class SlotFileKv {
  /** Writes that were acknowledged could not be read any more when it was opened. */
  readonly isDamaged: boolean;
  private readonly files: StoreFiles;
  private readonly room: ReservedRoom | undefined;
  /** The keys whose values a full disk takes too. */
  private readonly vital: ReadonlySet<string>;
  private current: Slot;
  private slot: SlotState;
  /** To be emptied before the next write. */
  private discard: Slot | undefined;
  /** Behind the last good record stands what is none. Under a later record it would look like damage. */
  private hasRest: boolean;
  private reclaim: Reclaim | undefined;

  constructor(files: StoreFiles, vital: readonly string[] = []) {
    this.files = files;
    this.vital = new Set(vital);
    this.room = files[2] && new ReservedRoom(files[2]);
    const [first, second] = [readSlot(files[0]), readSlot(files[1])];
    this.current = isBetter(second, first) ? 1 : 0;
    const slot = this.current === 0 ? first : second;
    this.slot = slot ?? emptySlot();
    // The room is made after the first write: a store that has it and holds nothing was emptied.
    this.isDamaged = slot ? slot.wholeFrom > 0 : this.room?.isMade === true;
    if (files[this.other].getSize() > 0) this.discard = this.other;
    this.hasRest = files[this.current].getSize() > this.slot.end;
    this.room?.leave(Number(this.stored(LEFT_KEY) ?? 0));
  }

  /** Whether the damage may have cost a newer value of that key than the one that is there. */
  mayLack(key: string): boolean {
    return this.isDamaged && !this.room?.values.has(key) && (this.slot.values.get(key)?.at ?? -1) < this.slot.wholeFrom;
  }

  /** The text under a key, or nothing. Throws when the store holds one and cannot read it: it is never called absent. */
  get(key: string): string | undefined {
    const reserved = this.room?.values.get(key);
    return reserved === undefined ? this.stored(key) : (reserved ?? undefined);
  }

  private stored(key: string): string | undefined {
    const kept = this.slot.values.get(key);
    return kept === undefined ? undefined : (kept.value ?? this.readBack(key, kept));
  }

  /** Null deletes. Answers whether the write would survive a power cut; if not, the store is as it was. */
  put(key: string, value: string | null): boolean {
    const { room } = this;
    if (!this.write(key, value)) return this.vital.has(key) && this.cutRest() && room?.put(key, value) === true;
    room?.make();
    if (!room?.isUsed) return true;
    // The room's values count before those of the slots until the slots have them all.
    const others = [...room.values].filter(([reserved]) => reserved !== key);
    const isBack = others.every((other) => this.write(...other)) && this.write(LEFT_KEY, String(room.writes));
    if (isBack) room.leave();
    else if (this.vital.has(key)) return room.put(key, value);
    else room.settle();
    return true;
  }

  /** Also what was refused may stand in its slot. */
  private cutRest(): boolean {
    const file = this.files[this.current];
    try {
      file.truncate(this.slot.end);
      file.flush();
      this.hasRest = false;
    } catch {
      // The next write tries it again.
    }
    return !this.hasRest;
  }

  private write(key: string, value: string | null): boolean {
    const { slot } = this;
    const bytes = slotBytes({ gen: slot.gen + 1, key, value });
    if (this.hasRest && !this.cutRest()) return false;
    try {
      if (this.discard !== undefined) this.empty(this.discard);
      this.hasRest = true;
      writeAt(this.files[this.current], bytes, slot.end);
      this.hasRest = false;
    } catch {
      return false;
    }
    keepValue(slot, key, value, { at: slot.end, bytes: bytes.length });
    slot.gen += 1;
    slot.end += bytes.length;
    this.carryReclaimOn(key, value, bytes.length);
    return true;
  }

  private get other(): Slot {
    return this.current === 0 ? 1 : 0;
  }

  private readBack(key: string, { at, bytes }: Place): string {
    const buffer = new Uint8Array(bytes);
    const whole = this.files[this.current].read(buffer, at) === bytes;
    const record = whole ? recordIn(buffer) : undefined;
    if (!isRecord(record) || record.key !== key || typeof record.value !== "string") throw new Error(READ_FAILED);
    return record.value;
  }

  private empty(slot: Slot): void {
    this.discard = slot;
    this.files[slot].truncate(0);
    this.files[slot].flush();
    this.discard = undefined;
  }

  /** A reclaim that fails costs its work alone: the current slot is whole. */
  private carryReclaimOn(key: string, value: string | null, written: number): void {
    const { slot } = this;
    if (this.reclaim === undefined && slot.end <= 2 * slot.liveBytes + SLACK_BYTES) return;
    try {
      this.reclaim ??= this.beginReclaim();
      if (this.copyChunk(this.reclaim, key, value, 2 * written + COPY_BYTES)) this.changeSlots(this.reclaim);
    } catch {
      this.reclaim = undefined;
      this.discard = this.other;
    }
  }

  private beginReclaim(): Reclaim {
    this.empty(this.other);
    return { end: 0, keys: this.slot.values.keys(), placed: new Map() };
  }

  /** Copies the key just written and some more. Answers whether the other slot now holds everything. */
  private copyChunk(reclaim: Reclaim, key: string, value: string | null, moreBytes: number): boolean {
    const chunk: Uint8Array[] = [];
    const placed = new Map<string, Place>();
    let end = reclaim.end;
    const add = (bytes: Uint8Array) => {
      chunk.push(bytes);
      end += bytes.length;
    };
    const copy = (copied: string, text: string | null) => {
      const bytes = slotBytes({ key: copied, value: text });
      placed.set(copied, { at: end, bytes: bytes.length });
      add(bytes);
    };
    copy(key, value);
    const until = end + moreBytes;
    let isWhole = false;
    while (end < until && !isWhole) {
      const next = reclaim.keys.next();
      if (next.done) add(slotBytes({ gen: this.slot.gen + 1, complete: true }));
      else copy(next.value, this.stored(next.value) ?? null);
      isWhole = next.done === true;
    }
    writeAt(this.files[this.other], joinedBytes(chunk), reclaim.end);
    for (const [copied, place] of placed) reclaim.placed.set(copied, place);
    reclaim.end = end;
    return isWhole;
  }

  private changeSlots({ placed, end }: Reclaim): void {
    const slot: SlotState = { ...emptySlot(), gen: this.slot.gen + 1, end };
    for (const [key, { value }] of this.slot.values) {
      const place = placed.get(key);
      if (place === undefined) throw new Error(`A reclaim missed ${key}`);
      slot.values.set(key, { value, ...place });
      slot.liveBytes += place.bytes;
    }
    const old = this.current;
    this.current = this.other;
    this.slot = slot;
    this.reclaim = undefined;
    try {
      this.empty(old);
    } catch {
      // It stays marked, and the next write empties it: from here on it is the old slot alone that may be emptied.
    }
  }
}

/** One that lacks its beginning may be a reclaim that a power cut ended: the other one then has everything. */
function isBetter(slot: SlotState | undefined, than: SlotState | undefined): boolean {
  if (slot === undefined || than === undefined) return slot !== undefined;
  return slot.isCut === than.isCut ? slot.gen > than.gen : than.isCut;
}

function writeAt(file: SlotFile, bytes: Uint8Array, at: number): void {
  if (file.write(bytes, at) !== bytes.length) throw new Error("Short write");
  file.truncate(at + bytes.length);
  file.flush();
}

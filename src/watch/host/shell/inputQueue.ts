// The inputs that wait for a step: a live lane in the order of arrival, and a lane for bulk work behind it.
import { utf8Length } from "../../../bytes.ts";
import { BOAT_SIGNALK_SOCKET } from "../../../nmea/signalk/boatSignalK.ts";
import type { CoreInput, InputClass } from "../../input.ts";
import type { HostClock } from "./hostClock.ts";
import { BULK_WAKE_KEY, classifyHostInput, HOST_INPUT_MAX_BYTES, type HostInputClass } from "./inputClass.ts";
import { KindNumbers } from "./kindNumbers.ts";

const HOST_QUEUE_MAX_BYTES = 8 * HOST_INPUT_MAX_BYTES;
/** With so many waiting, what instruments say joins the last input that waits: one step takes many in little more time. */
const JOIN_FROM = 16;
/** The most bytes that a waiting input may grow to when others join it. */
export const NMEA_JOIN_MAX_BYTES = HOST_INPUT_MAX_BYTES / 8;
/** The longest that bulk work waits behind a busy live lane. */
const BULK_STARVE_MS = 15_000;

/** One waiting input. */
export interface HostQueueEntry {
  /** Nothing once the entry was shed or replaced; it then stays in its lane until it comes to the front. */
  input: CoreInput | undefined;
  bytes: number;
  readonly kind: string;
  readonly inputClass: InputClass;
  readonly coalesceKey: string | undefined;
  readonly receiptWallMs: number;
  readonly receiptMonotonicMs: number;
}

/** An entry taken for its step. */
export type TakenEntry = HostQueueEntry & { readonly input: CoreInput };

/** A waiting input as it is carried over to the next script engine: input, receipt on both clocks, bytes. */
export type CarriedEntry = readonly [input: CoreInput, wallMs: number, monotonicMs: number, bytes: number];

/** How many waiting entries a lane holds, and its list with the cancelled ones between them. */
interface Lane {
  list: HostQueueEntry[];
  waiting: number;
  /** A list shorter than this is never cleared of cancelled entries. */
  readonly compactFrom: number;
}

const isBulkWake = (entry: HostQueueEntry) => entry.coalesceKey === BULK_WAKE_KEY;

export class InputQueue {
  /** Wakes that entered since the host last asked. */
  wakes = 0;
  bytes = 0;
  dropped = new KindNumbers();
  coalesced = new KindNumbers();
  private readonly live: Lane = { list: [], waiting: 0, compactFrom: 1024 };
  private readonly bulk: Lane = { list: [], waiting: 0, compactFrom: 64 };
  private readonly byKey = new Map<string, HostQueueEntry>();
  /** How many readings wait: without one nobody looks for the oldest. */
  private readings = 0;
  private lastBulkM = Number.NEGATIVE_INFINITY;
  private readonly clock: HostClock;
  private readonly queued: () => void;

  constructor(clock: HostClock, queued: () => void) {
    this.clock = clock;
    this.queued = queued;
  }

  get depth(): number {
    return this.live.waiting + this.bulk.waiting;
  }

  get liveDepth(): number {
    return this.live.waiting;
  }

  get bulkDepth(): number {
    return this.bulk.waiting;
  }

  holds(key: string): boolean {
    return this.byKey.has(key);
  }

  enqueue(input: CoreInput, bytes: number = utf8Length(JSON.stringify(input))): void {
    const kept = this.joinLast(input, bytes) ?? this.admit(input, bytes);
    this.bound(kept);
    this.compact(this.live);
    this.compact(this.bulk);
    this.queued();
  }

  /** The entry to step next. Bulk work goes when nothing else waits, and now and then when that never happens. */
  head(): HostQueueEntry | undefined {
    const live = firstWaiting(this.live.list);
    const bulk = firstWaiting(this.bulk.list);
    if (live === undefined || bulk === undefined) return live ?? bulk;
    const waitsSince = Math.max(this.lastBulkM, bulk.receiptMonotonicMs);
    return this.clock.mono() - waitsSince >= BULK_STARVE_MS ? bulk : live;
  }

  /** Takes the entry that `head` gave out of its lane. */
  take(entry: HostQueueEntry): TakenEntry | undefined {
    const { input } = entry;
    const lane = this.laneOf(entry);
    if (input === undefined || lane.list[0] !== entry) return undefined;
    lane.list.shift();
    this.leave(entry);
    if (lane === this.bulk) this.lastBulkM = this.clock.mono();
    return { ...entry, input };
  }

  /** Without the bulk answers: they answer what a dead core asked, and the next one asks anew. */
  carry(): CarriedEntry[] {
    const carried: CarriedEntry[] = [];
    for (const entry of [...this.live.list, ...this.bulk.list]) {
      if (entry.input === undefined || (entry.inputClass === "bulk" && !isBulkWake(entry))) continue;
      carried.push([entry.input, entry.receiptWallMs, entry.receiptMonotonicMs, entry.bytes]);
    }
    return carried;
  }

  restore(carried: readonly CarriedEntry[]): void {
    for (const [input, wallMs, monotonicMs, bytes] of carried) {
      this.push(input, classifyHostInput(input), bytes, wallMs, monotonicMs);
    }
  }

  private joinLast(input: CoreInput, bytes: number): HostQueueEntry | undefined {
    if (this.depth < JOIN_FROM) return undefined;
    const last = this.live.list.at(-1);
    if (last?.input === undefined || last.bytes + bytes > NMEA_JOIN_MAX_BYTES) return undefined;
    const joined = joinedInputs(last.input, input);
    if (joined === undefined) return undefined;
    last.input = joined;
    last.bytes += bytes;
    this.bytes += bytes;
    return last;
  }

  private admit(input: CoreInput, bytes: number): HostQueueEntry {
    const known = classifyHostInput(input);
    const { coalesceKey } = known;
    const held = coalesceKey === undefined ? undefined : this.byKey.get(coalesceKey);
    if (held !== undefined) {
      this.coalesced.add(held.kind);
      if (held.inputClass === "bulk") {
        this.bytes += bytes - held.bytes;
        held.input = input;
        held.bytes = bytes;
        return held;
      }
      this.cancel(held);
    }
    if (input.kind === "wake") this.wakes += 1;
    return this.push(input, known, bytes, this.clock.now(), this.clock.mono());
  }

  private push(
    input: CoreInput,
    { kind, inputClass, coalesceKey }: HostInputClass,
    bytes: number,
    receiptWallMs: number,
    receiptMonotonicMs: number,
  ): HostQueueEntry {
    const entry = { input, bytes, kind, inputClass, coalesceKey, receiptWallMs, receiptMonotonicMs };
    const lane = this.laneOf(entry);
    lane.list.push(entry);
    lane.waiting += 1;
    if (inputClass === "reading") this.readings += 1;
    this.bytes += bytes;
    if (coalesceKey !== undefined) this.byKey.set(coalesceKey, entry);
    return entry;
  }

  private laneOf(entry: HostQueueEntry): Lane {
    return entry.inputClass === "bulk" ? this.bulk : this.live;
  }

  private cancel(entry: HostQueueEntry): void {
    this.leave(entry);
    entry.input = undefined;
  }

  private leave(entry: HostQueueEntry): void {
    this.laneOf(entry).waiting -= 1;
    if (entry.inputClass === "reading") this.readings -= 1;
    this.bytes -= entry.bytes;
    if (entry.coalesceKey !== undefined && this.byKey.get(entry.coalesceKey) === entry) {
      this.byKey.delete(entry.coalesceKey);
    }
  }

  /** Sheds entries while there are too many bytes and one of them may go. */
  private bound(keep: HostQueueEntry): void {
    while (this.bytes > HOST_QUEUE_MAX_BYTES) {
      const shed = this.newestAnswer() ?? this.oldestReading(keep);
      if (shed === undefined) return;
      this.cancel(shed);
      this.dropped.add(shed.kind);
    }
  }

  private newestAnswer(): HostQueueEntry | undefined {
    const hasNone = this.bulk.waiting === (this.holds(BULK_WAKE_KEY) ? 1 : 0);
    return hasNone ? undefined : this.bulk.list.findLast((entry) => entry.input !== undefined && !isBulkWake(entry));
  }

  private oldestReading(keep: HostQueueEntry): HostQueueEntry | undefined {
    if (this.readings === 0) return undefined;
    return this.live.list.find(
      (entry) => entry.input !== undefined && entry.inputClass === "reading" && entry !== keep,
    );
  }

  private compact(lane: Lane): void {
    if (lane.list.length <= Math.max(lane.compactFrom, 3 * lane.waiting)) return;
    lane.list = lane.list.filter((entry) => entry.input !== undefined);
  }
}

/** One input that says what both do, or nothing where two must stay two. */
function joinedInputs(earlier: CoreInput, later: CoreInput): CoreInput | undefined {
  if (earlier.kind !== later.kind) return undefined;
  if (earlier.kind === "nmea-batch" && Array.isArray(earlier.lines) && Array.isArray(later.lines)) {
    return { ...earlier, lines: [...earlier.lines, ...later.lines] };
  }
  const isText = ({ id, event, data }: CoreInput) =>
    id === BOAT_SIGNALK_SOCKET && event === "message" && typeof data === "string";
  if (earlier.kind !== "socket" || !isText(earlier) || !isText(later)) return undefined;
  return { ...earlier, more: [...(Array.isArray(earlier.more) ? earlier.more : []), later.data] };
}

/**
 * Which of the waiting classes (live lane first) is shed at the bounds, or -1: the oldest low one; and when there are
 * too many bytes, else the newest bulk one, else the oldest reading. The entry at `keep` has just come.
 */
export function shedIndex(classes: readonly (InputClass | undefined)[], bytesOver: boolean, keep: number): number {
  const oldest = (wanted: InputClass) => classes.findIndex((inputClass, i) => inputClass === wanted && i !== keep);
  const low = oldest("low");
  if (low >= 0 || !bytesOver) return low;
  const bulk = classes.lastIndexOf("bulk");
  return bulk >= 0 ? bulk : oldest("reading");
}

/** The lane's first waiting entry; cancelled ones before it leave the list. */
function firstWaiting(list: HostQueueEntry[]): HostQueueEntry | undefined {
  while (list[0] !== undefined && list[0].input === undefined) list.shift();
  return list[0];
}

// Frames that wait for a table which this device does not have yet, and the pace at which tables are asked for and sent.
import { fromUtf8, joinedBytes } from "../../../bytes.ts";
import { isRecord } from "../../../json.ts";
import type { CrewStepContext, StepClock } from "../../context.ts";
import { TABLE_PART_BYTES } from "./wireTables.ts";

const HELD_MS = 20_000;
/** Held for one table. */
const HELD_BYTES = 512 * 1024;
/** Tables asked for at once. */
const WANTED_MAX = 4;
const WANT_EVERY_MS = 3000;
const ANSWER_EVERY_MS = 3000;
/** After this the crew is told that a table is being fetched. */
const WANT_SAID_MS = 10_000;
const TABLE_PARTS_MAX = 16;
/** Members whose parts of one table are gathered at once: as many as a crew has. */
const GATHERED_MAX = 32;

interface Want<Held> {
  readonly sinceM: number;
  askM: number;
  /** The oldest first. */
  readonly held: HeldFrame<Held>[];
  /** Of all that are held. */
  bytes: number;
  /** The member that last sent a part. */
  from: string | null;
  /** The parts that came from each member; null for those that have not. */
  readonly gathered: Map<string, (Uint8Array | null)[]>;
}

interface HeldFrame<Held> {
  readonly frame: Held;
  readonly bytes: number;
  readonly atM: number;
}

/** `Held`: what the link keeps of a frame. */
export class WireWants<Held> {
  /** By schema id, in the order in which they were first met. */
  private readonly wanted = new Map<string, Want<Held>>();
  private nextAnswerM = Number.NEGATIVE_INFINITY;
  private owesAnswer = false;

  hold(c: CrewStepContext, schemaId: string, frame: Held, bytes: number): void {
    const want = this.wanted.get(schemaId) ?? this.begin(c, schemaId);
    if (!want) return;
    want.held.push({ frame, bytes, atM: c.m });
    want.bytes += bytes;
    const dropped = dropWhile(want, () => want.bytes > HELD_BYTES);
    logDropped(c, schemaId, dropped, "held-bytes");
  }

  /** Forgets frames that waited too long. Answers which tables to ask for now. */
  tick(c: CrewStepContext): readonly string[] {
    const ask: string[] = [];
    for (const [id, want] of this.wanted) {
      const dropped = dropWhile(want, ({ atM }) => c.m - atM >= HELD_MS);
      logDropped(c, id, dropped, "held-ms");
      if (want.held.length === 0) this.wanted.delete(id);
      else if (c.m >= want.askM) {
        want.askM = c.m + WANT_EVERY_MS;
        ask.push(id);
      }
    }
    return ask;
  }

  /** Whether this device's own table goes out now. `asked`: a member has just asked for it. */
  answer({ m }: StepClock, asked: boolean): boolean {
    this.owesAnswer ||= asked;
    if (!this.owesAnswer || m < this.nextAnswerM) return false;
    this.owesAnswer = false;
    this.nextAnswerM = m + ANSWER_EVERY_MS;
    return true;
  }

  /** A part of a table. Answers the whole text once all parts of one member are there. */
  part(from: string, body: unknown): { readonly id: string; readonly text: string } | null {
    if (!isRecord(body)) return null;
    const { id, part, parts, text } = body;
    const want = typeof id === "string" ? this.wanted.get(id) : undefined;
    if (!want || !isWhole(parts, 1, TABLE_PARTS_MAX) || !isWhole(part, 0, parts - 1)) return null;
    if (!(text instanceof Uint8Array) || text.length > TABLE_PART_BYTES) return null;
    want.from = from;
    const gathered = gatheredFrom(want.gathered, from, parts);
    gathered[part] = text;
    const whole = gathered.filter((one) => one !== null);
    if (whole.length < parts) return null;
    want.gathered.delete(from);
    return { id: id as string, text: fromUtf8(joinedBytes(whole)) };
  }

  /** The frames that wait for it, the oldest first. `take` ends the waiting. */
  held(schemaId: string): readonly Held[] {
    return this.wanted.get(schemaId)?.held.map(({ frame }) => frame) ?? [];
  }

  take(schemaId: string): readonly Held[] {
    const held = this.held(schemaId);
    this.wanted.delete(schemaId);
    return held;
  }

  /** Forgets those frames. */
  drop(c: CrewStepContext, schemaId: string, frames: ReadonlySet<Held>): void {
    const want = this.wanted.get(schemaId);
    if (!want || frames.size === 0) return;
    const kept = want.held.filter(({ frame }) => !frames.has(frame));
    logDropped(c, schemaId, want.held.length - kept.length, "unreadable");
    want.held.splice(0, want.held.length, ...kept);
    want.bytes = kept.reduce((sum, { bytes }) => sum + bytes, 0);
  }

  /** The tables asked for long enough to say so, each with the member that a part came from. */
  said(m: number): readonly { readonly from: string | null }[] {
    return [...this.wanted.values()].filter(({ sinceM }) => m - sinceM >= WANT_SAID_MS).map(({ from }) => ({ from }));
  }

  due(): readonly (number | null)[] {
    const wants = [...this.wanted.values()].flatMap(({ sinceM, askM, held }) => [
      askM,
      (held[0]?.atM ?? sinceM) + HELD_MS,
      sinceM + WANT_SAID_MS,
    ]);
    return [...wants, this.owesAnswer ? this.nextAnswerM : null];
  }

  clear(): void {
    this.wanted.clear();
  }

  private begin(c: CrewStepContext, schemaId: string): Want<Held> | undefined {
    if (this.wanted.size >= WANTED_MAX) {
      logDropped(c, schemaId, 1, "too-many-tables");
      return undefined;
    }
    const want: Want<Held> = { sinceM: c.m, askM: c.m, held: [], bytes: 0, from: null, gathered: new Map() };
    this.wanted.set(schemaId, want);
    c.log("crew-wire", { action: "unknown-table", id: schemaId });
    return want;
  }
}

/** Drops the oldest frames as long as that is so. Answers how many. */
function dropWhile<Held>(want: Want<Held>, isOver: (oldest: HeldFrame<Held>) => boolean): number {
  let dropped = 0;
  for (const oldest of want.held) {
    if (!isOver(oldest)) break;
    want.bytes -= oldest.bytes;
    dropped += 1;
  }
  want.held.splice(0, dropped);
  return dropped;
}

function logDropped(c: CrewStepContext, id: string, n: number, why: string): void {
  if (n > 0) c.log("crew-wire", { action: "dropped", id, n, why });
}

/** Begun anew when the member announces another number of parts. */
function gatheredFrom(all: Map<string, (Uint8Array | null)[]>, from: string, parts: number): (Uint8Array | null)[] {
  const known = all.get(from);
  if (known?.length === parts) return known;
  const gathered = new Array<Uint8Array | null>(parts).fill(null);
  all.set(from, gathered);
  for (const oldest of all.keys()) {
    if (all.size <= GATHERED_MAX) break;
    all.delete(oldest);
  }
  return gathered;
}

const isWhole = (value: unknown, low: number, high: number): value is number =>
  typeof value === "number" && Number.isInteger(value) && value >= low && value <= high;

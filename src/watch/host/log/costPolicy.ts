// Where a phone's processor time went: its own counters of the watch, as a row a minute.
import { type JsonRecord, listOf } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import { LOG_LIMITS } from "./logLimits.ts";

const { costIntervalMs, costKinds, costKindChars, costOtherKind, costTimers, costQueue, costSteps } = LOG_LIMITS;

/** In the order of their places in the phone's list. */
export const COST_STAGES = [
  "input",
  "output",
  "snapshot",
  "tapeEnqueue",
  "kv",
  "requests",
  "snapshotIo",
  "tapeIo",
  "bridge",
] as const;

/** To the nearest microsecond. */
const msOf = (ns: number): number => Math.round(Math.max(0, ns) / 1000) / 1000;

export class CostPolicy {
  /** Monotonic milliseconds of the last row, -1 before any. */
  private last = -1;
  private cpu = 0;
  private readonly kinds: string[] = [];

  /** `cpu`: the processor's nanoseconds so far. Answers when the next row is due. */
  begin(m: number, cpu: number): number {
    this.last = m;
    this.cpu = cpu;
    this.kinds.length = 0;
    return m + costIntervalMs;
  }

  /** The name under which the phone counts a kind of step. */
  kind(kind: string): string {
    if (this.kinds.includes(kind)) return kind;
    const isNamed =
      kind.length <= costKindChars && this.kinds.filter((name) => name !== costOtherKind).length < costKinds;
    const name = isNamed ? kind : costOtherKind;
    if (!this.kinds.includes(name)) this.kinds.push(name);
    return name;
  }

  sample(m: number, cpu: number, facts: unknown): { readonly row: JsonRecord | null; readonly nextDueMs: number } {
    if (this.last < 0 || m - this.last < costIntervalMs) return { row: null, nextDueMs: this.last + costIntervalMs };
    const slots = listOf(facts);
    const [qMax, wakes] = numbersAt(slots, costQueue, 2);
    const row = {
      dtMs: m - this.last,
      cpuMs: msOf(cpu - this.cpu),
      js: this.kinds.map((kind, index) => {
        const [count, ns = 0, longestNs = 0] = numbersAt(slots, costSteps + index, 3);
        return [kind, count, msOf(ns), msOf(longestNs)];
      }),
      ...Object.fromEntries(
        COST_STAGES.map((stage, index) => {
          const [count, bytes, ns = 0] = numbersAt(slots, index, 3);
          return [stage, [count, bytes, msOf(ns)]];
        }),
      ),
      ...{ timers: valueAt(slots, costTimers), wakes, qMax },
    };
    return { row, nextDueMs: this.begin(m, cpu) };
  }
}

function valueAt(slots: readonly unknown[], index: number): unknown {
  if (slots[index] === undefined) throw new Error(`cost facts without slot ${index}`);
  return slots[index];
}

function numbersAt(slots: readonly unknown[], index: number, count: number): readonly number[] {
  const slot = listOf(valueAt(slots, index));
  if (slot.length < count || !slot.every(isFiniteNumber)) throw new Error(`cost facts with a damaged slot ${index}`);
  return slot;
}

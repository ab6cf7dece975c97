// What a host gives the watch core: one input a step.

/** The queue's facts about an input, written by the host shell when it steps it. */
export interface HostFacts {
  readonly receiptWallMs: number;
  readonly receiptMonotonicMs: number;
  readonly inputClass: InputClass;
  /** How long the input waited between its receipt and its step. */
  readonly coreLagMs: number;
  readonly queueDepth: number;
  readonly bulkDepth: number;
  readonly oldestKind: string;
  readonly droppedByKind: Readonly<Record<string, number>>;
  readonly coalescedByKind: Readonly<Record<string, number>>;
  readonly lastStepMs: number;
  readonly lastStepKind: string;
  readonly maxStepMsByKind: Readonly<Record<string, number>>;
}

export type InputClass = "safety" | "reading" | "normal" | "low" | "bulk";

/**
 * A command of the page or of the host. Its fields are unread: the part that owns the type's prefix looks at each of
 * them before it uses it.
 */
export interface CoreCommand {
  readonly type: string;
  readonly [field: string]: unknown;
}

/**
 * One input. Hosts stamp `t`, `m` and `z` at receipt; every other field is unread until the part that takes the kind
 * has looked at it.
 */
export interface CoreInput {
  readonly kind: string;
  /** Wall-clock milliseconds. */
  readonly t?: number;
  /** Monotonic milliseconds: the clock of every deadline. */
  readonly m?: number;
  /** The local time's offset from UTC in minutes, east positive. */
  readonly z?: number | undefined;
  readonly host?: HostFacts;
  readonly cmd?: CoreCommand;
  readonly [field: string]: unknown;
}

/** What the host last said of its own power, holds and running state: the fields of a "power" input, unread. */
export interface HostPower {
  readonly [field: string]: unknown;
}

export function hostPowerOf({ kind: _kind, t: _t, m: _m, z: _z, host: _host, ...power }: CoreInput): HostPower {
  return power;
}

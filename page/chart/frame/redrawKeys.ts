// Texts of exactly what a panel shows, as finely as it shows it: a panel is drawn anew only when its text changes.
import type { InstrumentReading, InstrumentSnapshot } from "../../../src/nmea/reading.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { FRESHNESS_MS, observationFresh, trueWindFreshnessMs } from "../../../src/time/freshness.ts";

type Readings = InstrumentSnapshot;
/** Whose reading each kind is, where that is not written in the reading. */
export type ReadingSources = Readonly<Record<string, string | null | undefined>>;
type Kind =
  | "depth"
  | "heading"
  | "stw"
  | "apparentWind"
  | "trueWindAngle"
  | "trueWindDirection"
  | "waterTemperature"
  | "attitude"
  | "position"
  | "motion";

/** The step at which each figure of a reading is shown. Figures that are not here are not shown. */
const STEPS: Readonly<Record<Kind, Readonly<Record<string, number>>>> = {
  depth: { depthBelowTransducerM: 0.1, offsetM: 0.1 },
  heading: { trueDeg: 1, magneticDeg: 1, variationDeg: 0.1 },
  stw: { speedKt: 0.1 },
  apparentWind: { angleDeg: 1, speedKt: 0.1 },
  trueWindAngle: { angleDeg: 1, speedKt: 0.1 },
  trueWindDirection: { directionTrueDeg: 1, directionMagneticDeg: 1, speedKt: 0.1 },
  waterTemperature: { celsius: 0.1 },
  attitude: { heelDeg: 1, trimDeg: 1 },
  /** A thousandth of a minute. */
  position: { lat: 1 / 60_000, lon: 1 / 60_000 },
  motion: { sogMps: 0.05, cogTrueDeg: 1 },
};
/** Words and flags of a reading that show as they are. */
const WORDS = ["reference", "noBottom", "headingReference", "gpsReference"] as const;

/**
 * The count of whole steps, not the figure itself: 5.02 at a step of 0.1 becomes 50, and so does
 * 4.98. What is missing or not finite becomes null.
 */
const stepped = (value: unknown, step: number): number | null =>
  isFiniteNumber(value) ? Math.round(value / step) : null;

/**
 * The fields differ from kind to kind, so they are read by name. A missing one still takes its
 * place as null, which keeps the positions in the text fixed. A field that is in neither `STEPS`
 * nor `WORDS` can change without a redraw, so a newly shown figure has to be added there.
 */
function shownValue(reading: InstrumentReading, steps: Readonly<Record<string, number>>): unknown[] {
  const figures = Object.entries(steps).map(([field, step]) => stepped(Reflect.get(reading, field), step));
  const words = WORDS.map((field) => Reflect.get(reading, field) ?? null);
  return [...figures, ...words];
}

/**
 * An absent reading gives an empty list, which differs from a stale one. Of the time only the
 * freshness flag goes in, not the age, so a reading that merely grows older changes the key once,
 * when it passes its limit.
 */
function entry(readings: Readings, sources: ReadingSources, now: number, kind: Kind, freshMs?: number): unknown[] {
  const reading = readings[kind];
  if (!reading) return [];
  // The limit of the true wind's direction depends on the reading itself; the other kinds have a
  // fixed one.
  const limit = freshMs ?? (kind === "trueWindDirection" ? trueWindFreshnessMs(reading) : FRESHNESS_MS[kind]);
  // A source named from outside goes before the one written in the reading; null or undefined
  // there falls back to the reading's own.
  return [observationFresh(reading, now, limit), shownValue(reading, STEPS[kind]), sources[kind] ?? reading.source];
}

const entries = (readings: Readings, sources: ReadingSources, now: number, kinds: readonly Kind[]): unknown[] =>
  kinds.map((kind) => entry(readings, sources, now, kind));

export function instrumentPanelKey(readings: Readings, sources: ReadingSources, now: number): string {
  return JSON.stringify(
    entries(readings, sources, now, [
      "depth",
      "heading",
      "stw",
      "apparentWind",
      "trueWindAngle",
      "trueWindDirection",
      "waterTemperature",
      "attitude",
    ]),
  );
}

/** `isLive`: instruments are connected. */
export function hudKey(readings: Readings, sources: ReadingSources, isLive: boolean, now: number): string {
  const { speedLogNotReading, trueWindWhy, trueWindDirection, position } = readings;
  // The position's source counts only while the wind direction's `gpsReference` is "boat";
  // otherwise a change of it leaves this key as it was. Undefined values become null in the text
  // and keep their place.
  return JSON.stringify([
    isLive,
    speedLogNotReading,
    trueWindWhy,
    trueWindDirection?.gpsReference === "boat" ? (sources.position ?? position?.source) : null,
    ...entries(readings, sources, now, ["depth", "apparentWind", "trueWindAngle", "trueWindDirection", "heading"]),
  ]);
}

/**
 * `freshMs` applies to the two quality figures alone; the four kinds before them keep their own
 * limits.
 */
export function positionPanelKey(readings: Readings, sources: ReadingSources, now: number, freshMs: number): string {
  const { hdop, gpsError } = readings;
  // Each reading is paired with its figure, because the two name it differently. An `hdop` of 1.24
  // becomes 12 steps.
  const quality = [
    [hdop, hdop?.hdop],
    [gpsError, gpsError?.horizontalErrorM],
  ] as const;
  return JSON.stringify([
    ...entries(readings, sources, now, ["position", "motion", "heading", "attitude"]),
    ...quality.map(([reading, value]) =>
      reading ? [observationFresh(reading, now, freshMs), stepped(value, 0.1)] : [],
    ),
  ]);
}

// The crew's panel

export interface CrewKeyMember {
  readonly id: string;
  readonly name: string;
  readonly label: string;
  readonly kind: string;
  /**
   * The members typed unknown, apart from `path` and `fix`, go into the key whole, so a change
   * anywhere in their JSON changes it. They must be values that JSON can write: a cycle would
   * throw.
   */
  readonly contacts?: unknown;
  readonly captain?: boolean;
  readonly path?: unknown;
  /** Since the device was last heard. */
  readonly quietMs?: number | null;
  readonly live?: unknown;
  readonly alarm?: unknown;
  /**
   * Only whether there is one counts: a member who moves does not change the key.
   */
  readonly fix?: unknown;
}

export interface CrewKeyView {
  readonly self: {
    readonly id: string;
    readonly name?: string;
    readonly label?: string;
    readonly captain?: boolean;
    readonly kind?: string;
  };
  readonly crew: {
    readonly crewId: string;
    readonly captainId?: string | null;
    readonly vessel?: { readonly name?: string } | null;
  } | null;
  readonly reachable?: unknown;
  readonly internetOnline?: unknown;
  readonly problem?: unknown;
  readonly members: readonly CrewKeyMember[];
}

/**
 * The key holds only which side of this the silence is on, so a growing `quietMs` changes it once
 * and not at each call.
 */
const QUIET_MS = 120_000;

/**
 * Members are written in the order given, so the same crew in another order gives another key.
 */
export function crewUiKey({ self, crew, reachable, internetOnline, problem, members }: CrewKeyView): string {
  return JSON.stringify([
    [self.id, self.name, self.label, self.captain, self.kind],
    crew && [crew.crewId, crew.captainId, crew.vessel?.name ?? null],
    reachable,
    internetOnline,
    problem,
    members.map((member) => [
      member.id,
      member.name,
      member.label,
      member.kind,
      member.contacts,
      member.captain,
      member.path ?? null,
      isFiniteNumber(member.quietMs) ? member.quietMs < QUIET_MS : null,
      member.live,
      member.alarm,
      Boolean(member.fix),
    ]),
  ]);
}

// What the boat's instruments said along a track.

/** Ten seconds of readings: only what changed, or was due again. Knots, degrees, Celsius and hectopascal. */
export interface ObservationFrame {
  readonly t: number;
  readonly trueWindMeanKt?: number;
  readonly trueWindGustKt?: number;
  readonly trueWindDirDeg?: number;
  readonly trueWindSource?: string;
  readonly headingDeg?: number;
  /** Whether the heading is a true one. */
  readonly headingTrue?: boolean;
  readonly stwKt?: number;
  readonly apparentWindSpeedKt?: number;
  readonly apparentWindAngleDeg?: number;
  readonly heelDeg?: number;
  readonly trimDeg?: number;
  readonly waterTempC?: number;
  readonly pressureHpa?: number;
}

/** Metres of water, or no bottom found. */
export interface DepthObservation {
  readonly t: number;
  readonly depthM?: number;
  readonly noBottom?: true;
  readonly source?: string;
  /** Where it was measured, if it was not aboard. */
  readonly lat?: number;
  readonly lon?: number;
}

export const OBSERVATION_EVENTS = [
  "no-bottom-start",
  "no-bottom-end",
  "alarm-sounded",
  "alarm-stood-down",
  "anchor-set",
  "anchor-raise",
] as const;
export type ObservationEventKind = (typeof OBSERVATION_EVENTS)[number];

export interface ObservationEvent {
  readonly t: number;
  readonly kind: ObservationEventKind;
  readonly alarm?: string;
  readonly who?: string;
  readonly anchor?: {
    readonly lat: number;
    readonly lon: number;
    readonly radiusM?: number;
    readonly setAt?: number;
  };
}

export interface ObservationSeries {
  readonly frames: readonly ObservationFrame[];
  readonly depths: readonly DepthObservation[];
  readonly events: readonly ObservationEvent[];
}

export const emptyObservations = (): ObservationSeries => ({ frames: [], depths: [], events: [] });

/** A series with the time that it spans. */
export interface ObservationSpan extends ObservationSeries {
  readonly start: number;
  readonly end: number;
}

const degreeSteps = (degrees: number | undefined): number | undefined =>
  degrees === undefined ? undefined : Math.round(degrees * 1e7);

function eventKey({ t, kind, alarm, who, anchor }: ObservationEvent): string {
  const place = [degreeSteps(anchor?.lat), degreeSteps(anchor?.lon)];
  const isAnchor = kind === "anchor-set" || kind === "anchor-raise";
  return JSON.stringify(isAnchor ? [t, kind, ...place] : [t, kind, alarm, who, ...place, anchor?.radiusM]);
}

function byKey<Item extends { readonly t: number }, Key>(
  items: readonly Item[],
  keyOf: (item: Item) => Key,
  join: (before: Item, after: Item) => Item = (_, after) => after,
): Item[] {
  const merged = new Map<Key, Item>();
  for (const item of items) {
    const before = merged.get(keyOf(item));
    merged.set(keyOf(item), before ? join(before, item) : item);
  }
  return [...merged.values()].sort((a, b) => a.t - b.t);
}

/** Joins two series. Where both tell of the same thing, the later one counts. */
export function mergeObservations(older: ObservationSpan, newer: ObservationSpan): ObservationSpan {
  return {
    start: Math.min(older.start, newer.start),
    end: Math.max(older.end, newer.end),
    frames: byKey(
      [...older.frames, ...newer.frames],
      ({ t }) => t,
      (before, after) => ({ ...before, ...after }),
    ),
    depths: byKey([...older.depths, ...newer.depths], ({ t }) => t),
    events: byKey([...older.events, ...newer.events], eventKey),
  };
}

// The records of a tide model and of its answers. Heights in metres, phases in degrees, rates in metres per hour.

export interface TideConstituent {
  /** Looked up exactly; a name that no table knows contributes nothing. */
  readonly name: string;
  /** Amplitude. */
  readonly H: number;
  /** Phase lag, referred to Greenwich and UTC. */
  readonly g: number;
  /** Whether nodal corrections hold for the middle of the year or for the moment itself. */
  readonly nodal: "year" | "moment";
}

/** Where a tide was taken from: facts alone, for whoever reads them has words and units of his own. */
export interface TideOrigin {
  /** The nearest station; null: the worldwide model. */
  readonly station: string | null;
  /** From the place; 0 where the worldwide model has the place itself. */
  readonly distanceM: number;
}

export interface HarmonicTideModel {
  readonly kind: "harmonic";
  readonly cons: readonly TideConstituent[];
  /** Mean water above the datum. */
  readonly z0: number;
  readonly datum: string;
  /** Null: it was not kept with the model. */
  readonly origin: TideOrigin | null;
  /** When the constants were obtained, ms since 1970. */
  readonly obtainedAt: number | null;
}

/** Bounds the water between the datum and twice `z0`, and predicts nothing. */
export interface UkEnvelope {
  readonly kind: "uk-envelope";
  readonly z0: number;
}

export type TideModel = HarmonicTideModel | UkEnvelope;

/** Tide facts at a moment, for display. */
export interface TideInfo {
  readonly source: TideModel["kind"];
  readonly z0: number;
  readonly datum: string;
  readonly now: number;
  readonly low: number;
  readonly high: number;
  readonly lowAt: number;
  readonly highAt: number;
  readonly rate: number;
  readonly origin: TideOrigin | null;
  readonly staleDays: number;
}

/** The levels that the depth window and the judges compute with, above `datum`. */
export interface TideLevels {
  /** Lowest and highest water of the stay. */
  readonly low: number;
  readonly high: number;
  readonly now: number;
  /** Positive while the water rises. */
  readonly rate: number;
  /** Mean water above the datum. */
  readonly z0: number;
  readonly datum: string | null;
}

export type TideState =
  | ({ readonly state: "known" } & TideLevels)
  | { readonly state: "none" }
  | { readonly state: "unknown"; readonly why: "pending" | "failed" };

/** How far a tide can be relied on: "none" is a place without tide, the last two are tides not known. */
export type TideStatus = "known" | "none" | "pending" | "failed";

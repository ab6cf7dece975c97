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

export interface HarmonicTideModel {
  readonly kind: "harmonic";
  readonly cons: readonly TideConstituent[];
  /** Mean water above the datum. */
  readonly z0: number;
  readonly datum: string;
  readonly label: string;
  /** When the constants were obtained, ms since 1970. */
  readonly obtainedAt: number | null;
}

/** Bounds the water between the datum and twice `z0`, and predicts nothing. */
export interface UkEnvelope {
  readonly kind: "uk-envelope";
  readonly z0: number;
  readonly label: string;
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
  readonly label: string;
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

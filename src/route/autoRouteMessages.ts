// What the page and the worker that finds a way through charted depth say to each other.
import type { LatLon } from "../geo.ts";
import type { RouteLeg, ShallowStretch, Vertex } from "./planRecord.ts";

/** A stop of consecutive legs. */
export interface RoutePoint extends LatLon {
  readonly name?: string;
}

export interface RouteParams {
  readonly draft: number;
  /** Kept under the keel, metres. */
  readonly alarmUkc: number;
  /** The user's correction of the charted depths, metres. */
  readonly waterLevel: number;
  /** How far mean water stands above chart datum here, metres; 0 where no tide applies. */
  readonly z0: number;
  /** That chart datum; null where it is not known. */
  readonly datum: string | null;
  readonly loa: number;
  readonly beam: number;
}

export interface RoutedWay {
  /** Indexes of the leg's stops. */
  readonly from: number;
  readonly to: number;
  readonly path: readonly Vertex[];
  readonly shallow?: readonly ShallowStretch[];
  /** Its first or last piece leads over water that was not searched, to a stop that lies off it. */
  readonly unchecked?: NonNullable<RouteLeg["unchecked"]>;
}

export interface RoutedLeg {
  readonly from: number;
  readonly to: number;
  /** Length, nautical miles. */
  readonly nm: number;
  /** Why there is no way. */
  readonly message?: string;
  /** A shorter way through shallow water. */
  readonly alternate?: RoutedWay;
  /** Charted hazards could not all be read. */
  readonly hazardsUnchecked?: true;
}

export interface RouteResult {
  /** One for each leg; null where there is no way. */
  readonly paths: readonly (RoutedWay | null)[];
  readonly legs: readonly RoutedLeg[];
}

export interface RouteProgress {
  readonly leg: number;
  readonly legs: number;
  /** Of this leg's search, from 0 to 1. */
  readonly part: number;
}

export type AutoRouteRequest =
  /** The port reads chart data and is transferred. */
  | { readonly type: "init"; readonly port: MessagePortLike }
  | {
      readonly type: "start";
      readonly id: number;
      readonly points: readonly RoutePoint[];
      readonly params: RouteParams;
      /** While a stop is dragged: only the way, at once. */
      readonly preview: boolean;
    }
  | { readonly type: "cancel" | "debug-mem" };

export type AutoRouteAnswer =
  | { readonly type: "progress"; readonly id: number; readonly progress: RouteProgress }
  | { readonly type: "done"; readonly id: number; readonly result: RouteResult }
  | { readonly type: "error"; readonly id: number; readonly message: string }
  | { readonly type: "debug-mem"; readonly stats: Readonly<Record<string, number>> };

export type AutoRouteMessage = AutoRouteRequest | AutoRouteAnswer;

/** Browsers and Node each have a type of their own for it. */
export type MessagePortLike = object;

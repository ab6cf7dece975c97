// The messages between the page and its compute worker.
import type { BathyRegistry } from "../data/bathymetry/registry.ts";
import type { ChartedHazard } from "../data/features/chartedHazards.ts";
import type { Bbox, LatLon, MapGrid } from "../geo.ts";
import type { Table } from "../i18n/catalogue.ts";
import type { Lang } from "../i18n/languages.ts";
import type { TideModel, TideState } from "../tide/tideModel.ts";
import type { AnchoringParams } from "./anchoring/anchoringGeometry.ts";
import type { BoatWindow, FixFingerprint, WindowFailure } from "./anchoring/boatWindow.ts";
import type { LowConfidenceAnswer, LowConfidenceRequest, ProbeAnswer, ProbeRequest } from "./anchoring/depthProbe.ts";
import type { DistanceRecord } from "./anchoring/heatGrid.ts";

/** The page's language and its words, as every worker of the page takes them. */
export interface LanguageMessage {
  readonly type: "i18n";
  readonly lang: Lang;
  readonly table: Table | null;
}

/** Asks for the anchorage heat map of a view. */
export interface ComputeRequest {
  readonly type: "compute";
  readonly id: number;
  readonly grid: MapGrid;
  readonly params: AnchoringParams;
  readonly includeHazards: boolean;
  readonly includeHeat: boolean;
  readonly tide: TideState;
  /** Keys of the result and of the heat image that the page shows. */
  readonly shown?: string | null;
  readonly shownHeat?: string | null;
}

/** A fix of the own boat, to keep a window about it. */
export interface BoatFixMessage extends LatLon {
  readonly type: "boat-fix";
  readonly id: number;
  readonly fp: FixFingerprint;
}

/** For the tide of a place. `keep`: its blocks stay on the device under this name. */
export interface TideRequest extends LatLon {
  readonly type: "tide";
  readonly id: number;
  readonly keep?: string;
}

/** `model`: null where no tide applies, and with a `failure`. */
export interface TideAnswer {
  readonly type: "tide";
  readonly id: number;
  readonly model: TideModel | null;
  readonly failure?: string;
}

/** From the page. `Port`: the platform's message port. */
export type ComputeWorkerMessage<Port> =
  | LanguageMessage
  | ComputeRequest
  | { readonly type: "chart-data-port"; readonly port: Port; readonly client?: string }
  /** That client's worker has ended. */
  | { readonly type: "chart-data-port-end"; readonly client: string }
  | LowConfidenceRequest
  | ProbeRequest
  | TideRequest
  | BoatFixMessage
  | { readonly type: "boat-window-release"; readonly id: string }
  | { readonly type: "view-early"; readonly bbox: Bbox }
  | { readonly type: "manifest-revalidate" | "memory-short" | "collect-garbage" | "debug-drop-tiles" }
  /** `ping`: answered at once, so that a worker that hangs is found out. */
  | { readonly type: "debug-mem" | "ping"; readonly id: number };

/** Milliseconds spent in each stage of the work. */
export type StageMs = Readonly<Record<string, number>>;

export interface ChartResultStats {
  /** When the page should ask again; none: not at all. */
  readonly retryMs?: number;
  /** Why there is no heat map, or what it lacks. */
  readonly note?: string;
  readonly sourceWarning?: string;
  /** The reads that it tells of are tried again. */
  readonly sourceTrying?: true;
  readonly hazardWarning?: string;
  /** They may still come: none are published in some places. */
  readonly hazardsTrying?: true;
  /** Some depth came from an older edition of the charts. */
  readonly olderChart?: boolean;
}

export interface ChartResult {
  readonly type: "chart-result";
  readonly id: number;
  /** Of the depth charts. */
  readonly version: string;
  readonly gridKey: string;
  /** A heat image follows. */
  readonly willHeat: boolean;
  readonly stats: ChartResultStats;
  readonly perf: StageMs;
}

export interface HeatResult {
  readonly type: "heat-result";
  readonly id: number;
  readonly version: string;
  readonly bbox: Bbox;
  /** A PNG. */
  readonly heatImage: Uint8Array<ArrayBuffer>;
  readonly gridKey: string;
  readonly perf: StageMs;
}

/** A boat's window as the page holds it. */
export interface SentWindow extends Omit<BoatWindow, "dist"> {
  readonly built: DistanceRecord;
}

export interface FixWindowMessage {
  readonly type: "fix-window";
  readonly version: string | null;
  readonly building: boolean;
  readonly failed: WindowFailure | null;
  /** Only when it is another one than was sent last; null: there is none. */
  readonly win?: SentWindow | null;
}

/** To the page. */
export type ComputeWorkerAnswer =
  | { readonly type: "status"; readonly id: number; readonly stage: string }
  | ChartResult
  | HeatResult
  /** What the page shows already answers the request. */
  | { readonly type: "chart-current"; readonly id: number }
  | { readonly type: "error"; readonly id: number; readonly ok: false; readonly message: string }
  | ProbeAnswer
  | LowConfidenceAnswer
  | TideAnswer
  | FixWindowMessage
  | { readonly type: "boat-fix-kept"; readonly id: number; readonly error?: string }
  /** Another boat's window was built, failed or was dropped. */
  | { readonly type: "boat-window"; readonly id: string }
  | {
      readonly type: "hazards-updated";
      readonly count: number;
      readonly complete: boolean;
      readonly hazards: readonly ChartedHazard[];
    }
  /** Whether the view still lacks charted hazards. */
  | { readonly type: "view-hazards"; readonly owed: boolean }
  | {
      readonly type: "manifest";
      readonly version: string | null;
      readonly manifest: BathyRegistry | null;
      readonly why: string;
    }
  | { readonly type: "tiles-reachable" }
  | { readonly type: "pong"; readonly id: number }
  | { readonly type: "debug-mem"; readonly id: number; readonly stats: Readonly<Record<string, number>> };

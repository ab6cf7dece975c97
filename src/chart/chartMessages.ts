// The messages between the page and its chart worker.
import type { FailReason } from "../data/blocks/fetchFailed.ts";
import type { Bbox } from "../geo.ts";
import type { SourceMosaic } from "./depth/officialOverlay.ts";
import type { ChartFrame } from "./field/chartFrame.ts";
import type { PlannedFrame } from "./frame/framePlan.ts";
import type { Mosaic } from "./frame/plannedFrame.ts";
import type { ArchivesRead } from "./hachure/reliefGate.ts";
import type { ReliefTileSpec } from "./hachure/reliefTile.ts";
import type { BlockMask } from "./paint/bandPainter.ts";
import type { DataShift, PictureDelta } from "./shift/shiftRecord.ts";
import type { ChartCamera, ChartStyle } from "./style/chartStyle.ts";

/**
 * A painted image of the view; a mask of the view's areas without chart data; the depth mosaics of the view for the GPU;
 * an image or mosaics of the surroundings; the known mask of a paper tile; hachures of a relief tile.
 */
export type ChartWant = "image" | "key" | "data" | "surround" | "paper" | "relief";

/** A map tile whose paper is cut out where no chart is known. */
export interface PaperTile {
  readonly sheet: string;
  readonly z: number;
  readonly x: number;
  readonly y: number;
  readonly night: boolean;
}

export interface ChartFrameRequest {
  /** Grows with every request of a page. */
  readonly id: number;
  readonly want: ChartWant;
  readonly cam: ChartCamera;
  readonly style: ChartStyle;
  /** Wall time of posting. */
  readonly sentAt?: number;
  /** Device pixels beyond the view on every side. */
  readonly ext: number;
  /** The largest mosaic side that the GPU takes. */
  readonly maxMosaic?: number;
  /** Only warms reads ahead of the user. */
  readonly readAhead?: boolean;
  /** The page already holds the view. */
  readonly marginOnly?: boolean;
  /** The next answer is whole, no delta. */
  readonly resync?: boolean;
  /** The surroundings as mosaics. */
  readonly asData?: boolean;
  /** Outside the view's own requests: neither waits for them nor replaces them. */
  readonly debug?: boolean;
  readonly paper?: PaperTile;
  readonly relief?: ReliefTileSpec;
  /** What the user looks at, on the relief's ground. */
  readonly reliefFocus?: readonly [x: number, y: number];
  /** Plates that the page holds, as "x/y". */
  readonly reliefHave?: { readonly version?: string; readonly plates: readonly string[] };
  /** An image comes with its depth field. */
  readonly withField?: boolean;
}

/** Milliseconds of each stage; `posted` is the wall time of the answer. */
export type ChartStageMs = Partial<
  Record<
    "inbox" | "readAll" | "standIns" | "land" | "mosaic" | "routed" | "overlay" | "gates" | "bands" | "posted",
    number
  >
>;

/** One depth build, for diagnostics. */
export interface BuildRecord {
  readonly id: number;
  readonly want: ChartWant;
  readonly at: number;
  readonly ms: number;
  readonly done: boolean;
  readonly z: number;
  readonly mz: string;
  readonly [fact: string]: number | string | boolean;
}

interface AnswerHeader {
  readonly type: "chart-frame";
  readonly id: number;
  readonly cam: ChartCamera;
  readonly style: ChartStyle;
  readonly readAhead?: boolean;
  readonly debug?: boolean;
  /** The margin used. */
  readonly ext: number;
  /** Of the data release. */
  readonly version: string;
  /** Reads still running; 0 for a final frame. */
  readonly pending: number;
  /** Those of the view itself. */
  readonly pendingOwn: number;
  readonly loadingOnScreen: boolean;
  readonly failed: number;
  /** Published tiles that are not there. */
  readonly missing?: number;
  readonly failureReasons: Readonly<Partial<Record<FailReason, number>>>;
  /** A depth or a contour line could not be read, or the land could not, or not yet: it will look otherwise. */
  readonly unread: boolean;
  readonly tiles: number;
  readonly builds?: readonly BuildRecord[];
  /** Depths or land are in part those of an older release. */
  readonly olderTiles: boolean;
  readonly unknownOnScreen: boolean;
  readonly unknownMask: BlockMask;
  /** The margin that the mask covers. */
  readonly maskExt: number;
  readonly readMs?: number;
  readonly coldReads?: number;
  readonly drawMs?: number;
  readonly stages?: ChartStageMs;
  readonly cpuMs?: number;
  /** How long the request before this one ran on beside it, and how many others ran. */
  readonly behindMs?: number;
  readonly rivals?: number;
}

/** A whole picture, or what of it differs from the last. */
export type ChartPicture =
  | { readonly rgba: Uint8ClampedArray<ArrayBuffer>; readonly land?: Uint8Array<ArrayBuffer>; readonly delta?: never }
  | { readonly delta: PictureDelta; readonly rgba?: never; readonly land?: never };

export type ImageAnswer = AnswerHeader &
  ChartPicture & {
    readonly want: "image";
    readonly frame: ChartFrame;
    readonly seq?: number;
    readonly field?: Int32Array<ArrayBuffer>;
    readonly mosaics: readonly Mosaic[];
    readonly sourceMosaics: readonly SourceMosaic[];
  };

export type SurroundImageAnswer = AnswerHeader &
  ChartPicture & {
    readonly want: "surround";
    readonly frame: ChartFrame;
    readonly data?: never;
    readonly seq?: number;
  };

interface MosaicPayload {
  readonly data: PlannedFrame;
  /** The depth mosaics, then as many for the contour lines where the plan has a contour band. */
  readonly mosaics: readonly Mosaic[];
  /** By texel, which official chart or survey gave the depth. */
  readonly sourceMosaics: readonly SourceMosaic[];
  readonly mosaicBytes: number;
}

export type DataAnswer = AnswerHeader & MosaicPayload & { readonly want: "data"; readonly shift: DataShift };
export type SurroundDataAnswer = AnswerHeader & MosaicPayload & { readonly want: "surround"; readonly frame?: never };
export type KeyAnswer = AnswerHeader & { readonly want: "key" };
export type PaperAnswer = AnswerHeader & {
  readonly want: "paper";
  /** 1 for each pixel where the chart is known. */
  readonly paper: { readonly known: Uint8Array<ArrayBuffer>; readonly w: number; readonly h: number };
};

export interface ReliefPlate {
  readonly version: string;
  readonly tx: number;
  readonly ty: number;
  /** Eight numbers a stroke: both ends, half width, ink, hash and grain count. */
  readonly segs: Float32Array<ArrayBuffer>;
  /** The first stroke of each cell of the plate, row by row, that of the solid lines, and the end. */
  readonly cells: Uint32Array<ArrayBuffer>;
  readonly box: Bbox;
}

/** One for each plate, then a last one with the timings; or a single one with the tile's coverage. */
export type ReliefAnswer = AnswerHeader & {
  readonly want: "relief";
  readonly reliefPlate?: ReliefPlate;
  readonly reliefLevel?: { readonly cov: Uint8Array<ArrayBuffer> | null };
  readonly reliefStages?: Readonly<Record<string, number>>;
};

export type ChartFrameAnswer =
  ImageAnswer | SurroundImageAnswer | DataAnswer | SurroundDataAnswer | KeyAnswer | PaperAnswer | ReliefAnswer;

/** From the page. `Port`: the platform's message port. */
export type ChartWorkerMessage<Port> =
  | { readonly type: "chart-data-port"; readonly port: Port; readonly room?: number }
  | { readonly type: "relief-gate-port"; readonly port: Port }
  | ({ readonly type: "chart-frame" } & ChartFrameRequest)
  | { readonly type: "chart-frame-cancel" | "chart-ping" | "debug-mem"; readonly id: number }
  | { readonly type: "chart-early"; readonly cam: ChartCamera }
  /** Memory of answers that the page needs no more: the next ones are built in it. */
  | { readonly type: "chart-spent"; readonly buffers: readonly ArrayBuffer[] }
  | { readonly type: "memory-short" | "collect-garbage" };

export interface ChartFrameError {
  readonly type: "chart-frame-error";
  readonly id: number;
  readonly want: ChartWant;
  readonly readAhead?: boolean;
  readonly debug?: boolean;
  readonly message: string;
}

/** To the page. */
export type ChartWorkerAnswer =
  | ChartFrameAnswer
  | ChartFrameError
  /** Nothing can be painted yet. */
  | { readonly type: "chart-loading"; readonly id: number; readonly want: ChartWant }
  /** Every read has landed. */
  | { readonly type: "chart-landed"; readonly id: number; readonly want: ChartWant; readonly cam: ChartCamera }
  | { readonly type: "chart-pong"; readonly id: number }
  | { readonly type: "debug-mem"; readonly id: number; readonly stats: Readonly<Record<string, number>> }
  /** A request could not be read: which one is not known. */
  | { readonly type: "chart-request-lost" };

/** The relief host's own, besides. */
export type ReliefHostAnswer =
  ChartWorkerAnswer | { readonly type: "relief-archive-read"; readonly read: ArchivesRead };

/** To the relief host, which leaves processor and network to charts on the screen while a gate is held. */
export interface GateMessage {
  readonly gate: "cores" | "link";
  readonly held: boolean;
}

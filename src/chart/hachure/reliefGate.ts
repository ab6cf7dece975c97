// The document that lists a release's relief archives: what it must say for this build to read them.

/** Its path under the data root. Each archive's `path` is relative to its folder. */
export const RELIEF_DOC = "relief/v1/archives.json";

export const RELIEF_GATE = {
  format: "quillomarn-relief",
  /** Who drew the strokes. */
  engine: "pencil-1",
  /** Pixels of a plate. */
  tileSize: 256,
} as const;

/** Coverage rasters of whole relief tiles, for zooms at which single strokes would be too small. */
export const LEVELS = {
  v: 1,
  /** Published from zoom 8 to this one; above it there are strokes. */
  lowest: 8,
  top: 11,
  /** Pixels of a side. */
  size: 1024,
} as const;

interface GateLevels {
  readonly v: typeof LEVELS.v;
  readonly top: typeof LEVELS.top;
  readonly size: typeof LEVELS.size;
  /** Which release of the land was cut out of them; empty for none. */
  readonly land: string;
}

/** The document as it is written; readers check every field. */
export interface ReliefGateDoc {
  readonly format: typeof RELIEF_GATE.format;
  readonly built: string;
  readonly archives: readonly {
    /** Ends with the hash of its release. Holds plates at zoom 13 and levels at 8 to 11, all of type "bin". */
    readonly path: string;
    readonly engine: typeof RELIEF_GATE.engine;
    readonly tileSize: typeof RELIEF_GATE.tileSize;
    /** Zoom 8 tiles with a level of their own: "z8-X-Y" with its four tiles of zoom 9. */
    readonly z8: readonly { readonly id: string; readonly sets: readonly string[] }[];
    /** Zoom 9 tiles that the archive holds whole: "z9-X-Y". */
    readonly sets: readonly {
      readonly id: string;
      readonly routeBounds: readonly number[];
      readonly levels?: GateLevels;
    }[];
  }[];
}

/** What a reading found, for diagnostics. */
export interface ArchivesRead {
  archives: number;
  setsValid: number;
  setsRejected: number;
  readonly rejectedBy: Partial<Record<"gate" | "engine" | "tileSize", number>>;
}

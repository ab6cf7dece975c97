// The charted hazards of a box, picked out of chart features.
import type { AreaGeometry, LineGeometry } from "../geojson.ts";

/** One code or several, as the chart's source wrote them. */
export type ChartCode = string | number;

export interface ChartedHazard {
  /** The feature's source, ":" and its id. */
  readonly id?: string;
  /** The mean of all vertices. */
  readonly lon: number;
  readonly lat: number;
  /** Lines and areas only. */
  readonly geometry?: LineGeometry | AreaGeometry;
  readonly kind: string;
  readonly cat?: string;
  readonly name?: string;
  /** Metres of water over it, below `datum`. */
  readonly depth?: number;
  /** Only from official charts, and only where they agree. */
  readonly datum?: string;
  readonly elev?: number;
  readonly q?: ChartCode;
  readonly wl?: ChartCode;
  readonly scamin?: number;
  readonly src: string;
  readonly notEnc?: true;
  readonly desc?: string;
  readonly inf?: string;
  readonly st?: ChartCode;
  /** The period in which it stands there. */
  readonly persta?: string;
  readonly perend?: string;
  readonly dst?: string;
  readonly den?: string;
  readonly positionUncertaintyM?: number;
}

// Which cells of the sea the anchorages of a view are worked out for.
import type { AnchoringParams } from "../../../src/compute/anchoring/anchoringGeometry.ts";
import { type Bbox, type MapGrid, metresPerDegLat, metresPerDegLon, padBbox } from "../../../src/geo.ts";
import { hullLoaM } from "../../../src/settings/boatParams.ts";

const LEAST_MARGIN_M = 150;
/** While the camera follows the boat, this part of the view's shorter side more: it moves on before the answer comes. */
const FOLLOW_PART = 0.25;
const NARROW_PX = 640;
const LEAST_CELL_M = 2;
/** A tenth of a millimetre. A camera that is set anew to the same view is a hair off: its depths are those of before. */
const PER_DEG = 1e9;
const rounded = (deg: number): number => Math.round(deg * PER_DEG) / PER_DEG;

interface ViewSize {
  readonly windowPx: number;
  /** The canvas's shorter side. */
  readonly shorterPx: number;
  readonly metresPerPx: number;
  readonly isFollowing: boolean;
  readonly marginM: number;
}

/** A boat at the view's edge swings beyond it: what she could reach there on all her rode is judged too. */
export const marginFor = (params: Pick<AnchoringParams, "loa" | "maxRode" | "dangerClearance">): number =>
  Math.max(LEAST_MARGIN_M, params.maxRode + hullLoaM(params) + params.dangerClearance);

const spans = ([west, south, east, north]: Bbox) => ({
  widthM: (east - west) * metresPerDegLon((south + north) / 2),
  heightM: (north - south) * metresPerDegLat((south + north) / 2),
});

const longer = (box: Bbox): number => {
  const { widthM, heightM } = spans(box);
  return Math.max(widthM, heightM);
};

export function computeGridFor(view: Bbox, size: ViewSize): MapGrid {
  const { windowPx, shorterPx, metresPerPx, isFollowing, marginM } = size;
  const cells = windowPx < NARROW_PX ? 384 : 512;
  const base = padBbox(view, marginM);
  if (!isFollowing) return gridOf(base, cells);
  const wide = padBbox(base, FOLLOW_PART * shorterPx * metresPerPx);
  // The cells keep their size.
  return gridOf(wide, Math.ceil((cells * longer(wide)) / longer(base)));
}

function gridOf(box: Bbox, cells: number): MapGrid {
  const [west, south, east, north] = box;
  const bbox: Bbox = [rounded(west), rounded(south), rounded(east), rounded(north)];
  const { widthM, heightM } = spans(bbox);
  const cellSize = Math.max(LEAST_CELL_M, Math.max(widthM, heightM) / cells);
  const count = (metres: number) => Math.max(1, Math.ceil(metres / cellSize - 1e-9));
  return { bbox, width: count(widthM), height: count(heightM), cellSize };
}

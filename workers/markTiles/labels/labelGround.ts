// The ground about labels: names of islands keep to land, those of bays to water, and each knows on what it stands.
import { GROUND_CELL_PX, GroundGrid, groundOf, groundWindow } from "../../../src/chart/labels/groundGrid.ts";
import type { Lane } from "../../../src/chart/lettering/nameStyles.ts";
import type { LabelCandidate } from "../../../src/chart/markTiles/labelCandidate.ts";
import { MARK_ZOOMS } from "../../../src/chart/markTiles/markTileUrl.ts";
import { TILE_PX, toWorldPixels } from "../../../src/chart/shapes/worldPixels.ts";
import type { GeoJsonFeature, Properties } from "../../../src/data/features/feature.ts";
import { DETAIL_Z } from "../../../src/data/land/landTile.ts";
import { wrapTileX } from "../../../src/data/tiles/tileGrid.ts";
import { landClassRaster } from "../../land/landRaster.ts";
import type { DetailPlace, LandTiles } from "../../land/landTiles.ts";
import { type TexelBox, tilesOverBox } from "../../land/texelBox.ts";

export interface GroundedLabels {
  readonly candidates: readonly LabelCandidate[];
  /** The land about all of them is known. */
  readonly isWhole: boolean;
  /** What a label stands on now, wherever it was moved; null for both. */
  readonly laneOf: (feature: GeoJsonFeature) => Lane | null;
}

/** Before the ground is known, and far out: names of seas lie on water. */
const usualLane = ({ properties }: GeoJsonFeature): Lane | null =>
  groundOf(String(properties.cls)) === "water" ? "water" : null;

export async function groundLabels(
  land: LandTiles,
  candidates: readonly LabelCandidate[],
  zoom: number,
): Promise<GroundedLabels> {
  if (zoom < MARK_ZOOMS.ground) return { candidates, isWhole: true, laneOf: usualLane };
  const labels = candidates.map((candidate) => {
    const [x, y] = toWorldPixels(candidate.point[0], candidate.point[1], zoom);
    const label = { x, y, hw: candidate.width / 2, hh: candidate.height / 2 };
    const window = groundWindow(label);
    // A cell is a texel of a coarser zoom.
    const zs = zoom + Math.log2(TILE_PX / GROUND_CELL_PX) - 8;
    const box: TexelBox = { zs, x0: window.column, y0: window.row, w: window.columns, h: window.rows };
    return { candidate, label, window, box };
  });
  const places = new Map<string, DetailPlace>();
  for (const { box } of labels) {
    const { x0, x1, y0, y1 } = tilesOverBox(box);
    for (let y = y0; y <= y1; y += 1) {
      for (let column = x0; column <= x1; column += 1) {
        const x = wrapTileX(column, DETAIL_Z);
        places.set(`${x},${y}`, [x, y]);
      }
    }
  }
  await land.loadLandView([...places.values()], "own");
  const isWhole = [...places.values()].every(([x, y]) => land.hasIndex(x, y));
  /** Moved features keep their properties. */
  const grids = new Map<Properties, GroundGrid>();
  const ruled = labels.map(({ candidate, label, window, box }): LabelCandidate => {
    const classes = new Uint8Array(box.w * box.h);
    landClassRaster(land, box, classes);
    const grid = new GroundGrid(window, classes);
    grids.set(candidate.feature.properties, grid);
    const kind = groundOf(String(candidate.feature.properties.cls));
    const ground = kind && grid.rule(kind, label);
    return ground ? { ...candidate, ground } : candidate;
  });
  const laneOf = (feature: GeoJsonFeature): Lane | null => {
    const grid = grids.get(feature.properties);
    const { w, h } = feature.properties;
    if (!grid || feature.geometry.type !== "Point") return usualLane(feature);
    const [lon, lat] = feature.geometry.coordinates;
    const [x, y] = toWorldPixels(lon, lat, zoom);
    return grid.under({ x, y, hw: Number(w) / 2, hh: Number(h) / 2 });
  };
  return { candidates: ruled, isWhole, laneOf };
}

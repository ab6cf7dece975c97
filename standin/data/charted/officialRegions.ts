// The area's two official charts: the sheets that they cover, side by side.
import type { Position } from "../../../src/data/geojson.ts";
import type { Bbox } from "../../../src/geo.ts";
import { OBJECTS } from "../area.ts";
import { areaFrom } from "./chartedFeature.ts";

export interface ChartSheet {
  /** Of the region, wherever a release names it. */
  readonly id: string;
  readonly name: string;
  /** The source of its depths, under that of all depths. */
  readonly depths: string;
  readonly bounds: Bbox;
  /** Its outline, a convex ring. */
  readonly footprint: { readonly type: "Polygon"; readonly coordinates: readonly [readonly Position[]] };
}

export const WEST_BAY_SHEET: ChartSheet = {
  id: "enc-west-bay",
  name: "West Bay",
  depths: "enc/bay",
  bounds: [-30.02, 46.82, -29.98, 46.845],
  // Its box without the corners.
  footprint: {
    type: "Polygon",
    coordinates: [
      [
        [-30.02, 46.824],
        [-30.014, 46.82],
        [-29.986, 46.82],
        [-29.98, 46.824],
        [-29.98, 46.841],
        [-29.986, 46.845],
        [-30.014, 46.845],
        [-30.02, 46.841],
        [-30.02, 46.824],
      ],
    ],
  },
};

const ROADS_SHEET: ChartSheet = {
  id: "enc-hollin-roads",
  name: "Hollin Roads",
  depths: "enc/roads",
  bounds: [-30.058, 46.824, -30.02, 46.841],
  footprint: {
    type: "Polygon",
    coordinates: [
      [
        [-30.058, 46.824],
        [-30.02, 46.824],
        [-30.02, 46.841],
        [-30.058, 46.841],
        [-30.058, 46.824],
      ],
    ],
  },
};

export const SHEETS: readonly ChartSheet[] = [WEST_BAY_SHEET, ROADS_SHEET];

/** Within the first sheet, off the bay's south shore. Neither chart nor depths know anything of it. */
export const UNSURVEYED = areaFrom(OBJECTS.westBay, [150, -850], [420, -850], [420, -620], [150, -620]);

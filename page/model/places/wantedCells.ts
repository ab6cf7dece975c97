// Which cells of places the device should have: where the user looks, where the boat may come, and saved areas.
import { type Bbox, type LatLon, padBbox } from "../../../src/geo.ts";
import { placeCellAt } from "../../../src/places/placeCells.ts";
import { cellBounds, cellMeets } from "../../../src/places/placesIndex.ts";
import { M_PER_NM } from "../../../src/units.ts";
import type { WantedCells } from "./publishedPlaces.ts";

const REACH_M = 300 * M_PER_NM;
/** Further out places would only cover the chart. */
export const LEAST_ZOOM = 5;
/** Reaches into the cells beside one. */
const BESIDE_DEG = 1;

export interface WantedFrom {
  readonly view: () => { readonly bbox: Bbox; readonly zoom: number };
  readonly boat: () => LatLon | null;
  readonly savedAreas: () => readonly Bbox[];
}

const around = ({ lon, lat }: LatLon): Bbox => padBbox([lon, lat, lon, lat], REACH_M);

function besideBoat({ lon, lat }: LatLon): Bbox | null {
  const own = cellBounds(placeCellAt(lon, lat));
  if (!own) return null;
  const [west, south, east, north] = own;
  return [west - BESIDE_DEG, south - BESIDE_DEG, east + BESIDE_DEG, north + BESIDE_DEG];
}

export const wantedCells = ({ view, boat, savedAreas }: WantedFrom): WantedCells => ({
  needed: (cell) => {
    const { bbox, zoom } = view();
    const place = boat();
    return (zoom >= LEAST_ZOOM && cellMeets(cell, bbox)) || (place !== null && cellMeets(cell, around(place)));
  },
  mustStay: (cell) => {
    const place = boat();
    const beside = place && besideBoat(place);
    return (beside !== null && cellMeets(cell, beside)) || savedAreas().some((area) => cellMeets(cell, area));
  },
});

// Places of the world in the cells of one zoom, as seen from the first stop of a leg: a leg may cross the antimeridian.
import { TILE, tilePixelM } from "../../../src/data/tiles/tileGrid.ts";
import { deltaLon, type LatLon, latOfMercY, lonOfMercX, mercX, mercY, wrapLon } from "../../../src/geo.ts";
import type { CellPoint } from "./cellWalk.ts";

export class CellScale {
  readonly z: number;
  /** Cells around the world. */
  readonly world: number;
  private readonly origin: number;

  constructor(z: number, { lon }: LatLon) {
    this.z = z;
    this.world = TILE * 2 ** z;
    this.origin = lon;
  }

  cellOf({ lat, lon }: LatLon): CellPoint {
    const unwrapped = this.origin + deltaLon(this.origin, lon);
    return { x: mercX(unwrapped) * this.world, y: mercY(lat) * this.world };
  }

  placeOf({ x, y }: CellPoint): LatLon {
    return { lat: latOfMercY(y / this.world), lon: wrapLon(lonOfMercX(x / this.world)) };
  }

  /** The ground length of a cell's side. */
  cellM(row: number): number {
    return tilePixelM(this.z, latOfMercY(row / this.world));
  }
}

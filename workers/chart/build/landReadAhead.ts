// Reads the land and the coast that a frame's depth build will ask for, while its depth tiles are on their way.

import type { PlannedFrame } from "../../../src/chart/frame/framePlan.ts";
import type { MosaicLayout } from "../../../src/chart/frame/plannedFrame.ts";
import type { BathyRegistry } from "../../../src/data/bathymetry/registry.ts";
import type { ReadClass } from "../../../src/data/blocks/blockChannel.ts";
import type { CoastPlace } from "../../../src/data/land/coastRings.ts";
import { DETAIL_Z } from "../../../src/data/land/landTile.ts";
import { wrapTileX } from "../../../src/data/tiles/tileGrid.ts";
import { coastMargin, squareBox, squaresOver, type WorkedLand } from "../../land/coastTileMemo.ts";
import { coastLevel } from "../../land/coastTiles.ts";
import { frameScale } from "../../land/freeWater.ts";
import { fieldReach } from "../../land/freeWaterField.ts";
import { type DetailPlace, LAND_GATE_Z } from "../../land/landTiles.ts";
import { grown, mosaicBox, type TexelBox, texelM, tilesOverBox } from "../../land/texelBox.ts";

/** The base layer is drawn on the land map only where a frame has no finer depths than it, or hardly any. */
const BASE_Z = 15;
/** How far about a mosaic a public release's depths are smoothed by the land. */
const PUBLIC_REACH_M = 500;

interface LandPlaces {
  readonly details: readonly DetailPlace[];
  readonly coasts: readonly CoastPlace[];
}

/** What the ports of a build depend on: distances to land, over whole squares that lie still in the world. */
function haloOf(frame: PlannedFrame, mosaic: MosaicLayout, isPublic: boolean): TexelBox {
  const own = mosaicBox(frame, mosaic);
  const reach = fieldReach(frameScale(frame, mosaic));
  const around = grown(own, isPublic ? Math.max(reach, Math.ceil(PUBLIC_REACH_M / texelM(own.zs, own.y0))) : reach);
  const grid = squaresOver(around);
  const whole = squareBox(own.zs, grid, { column: 0, row: 0, columns: grid.columns, rows: grid.rows });
  return grown(whole, coastMargin(whole));
}

function placesIn(box: TexelBox, level: number): DetailPlace[] {
  const { x0, x1, y0, y1 } = tilesOverBox(box, level);
  const places: DetailPlace[] = [];
  for (let y = y0; y <= y1; y += 1) for (let x = x0; x <= x1; x += 1) places.push([wrapTileX(x, level), y]);
  return places;
}

function landPlaces(registry: BathyRegistry, frame: PlannedFrame): LandPlaces {
  const isPublic = registry.public !== undefined;
  const details: DetailPlace[] = [];
  const coasts: CoastPlace[] = [];
  frame.mosaics.forEach((mosaic, k) => {
    if (!isPublic && k === frame.base && mosaic.zs < Math.min(frame.z, BASE_Z)) return;
    const halo = haloOf(frame, mosaic, isPublic);
    if (!isPublic && frame.z >= LAND_GATE_Z) {
      details.push(...placesIn(halo, DETAIL_Z));
    } else if (isPublic || frame.clears.length > 0) {
      const level = coastLevel(mosaic.zs);
      coasts.push(...placesIn(halo, level).map(([x, y]) => ({ level, x, y })));
    }
  });
  return { details, coasts };
}

export class LandReadAhead {
  /** Everything was read, or failed. */
  done = false;
  /** So many places could not be read. */
  failed = 0;

  private readonly land: WorkedLand;
  private readonly places: LandPlaces;
  private readonly cls: ReadClass | undefined;
  private readonly ended: () => void;
  private reading: Promise<void> | undefined;

  constructor(
    land: WorkedLand,
    registry: BathyRegistry,
    frame: PlannedFrame,
    cls: ReadClass | undefined,
    ended: () => void,
  ) {
    this.land = land;
    this.places = landPlaces(registry, frame);
    this.cls = cls;
    this.ended = ended;
  }

  /** Some of it is an older release's. */
  get isStale(): boolean {
    const { tiles, coast } = this.land;
    const { details, coasts } = this.places;
    return details.some(([x, y]) => tiles.isStale(x, y)) || coasts.some((place) => coast.isStale(place));
  }

  /** Resolves when it is read, or failed, or after so many milliseconds. */
  async read(patienceMs = Number.POSITIVE_INFINITY): Promise<void> {
    this.reading ??= this.readAll();
    if (this.done) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const late = new Promise<void>((resolve) => {
      if (patienceMs !== Number.POSITIVE_INFINITY) timer = setTimeout(resolve, patienceMs);
    });
    await Promise.race([this.reading, late]);
    clearTimeout(timer);
  }

  /** Once more, for what failed. */
  retry(): Promise<void> {
    this.reading = undefined;
    return this.read();
  }

  private async readAll(): Promise<void> {
    const { land, cls } = this;
    const { details, coasts } = this.places;
    await Promise.all([land.tiles.loadLandView(details, cls), land.coast.readCoastTiles(coasts, cls)]);
    this.failed =
      details.filter(([x, y]) => land.tiles.failureAt(x, y) !== undefined).length +
      coasts.filter((place) => land.coast.hasFailed(place)).length;
    this.done = true;
    this.ended();
  }
}

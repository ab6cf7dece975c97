// Spares a panned display the work of the build before: tiles of its mosaics that were made of the same, and whose
// neighbours were, are taken from it.
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import type { TileRoute } from "../../data/bathymetry/tileRouting.ts";
import { TILE } from "../../data/tiles/tileGrid.ts";
import { Q, UNKNOWN } from "../depthCodes.ts";
import { mosaicOrigin } from "../depthSample.ts";
import { officialOver } from "../frame/frameCores.ts";
import type { FrameRange } from "../frame/frameGeometry.ts";
import type { PlannedFrame } from "../frame/framePlan.ts";
import { forEachEncMosaicTile, forEachMosaicTile, walkMosaicTiles } from "../frame/mosaicWalk.ts";
import type { Mosaic, MosaicLayout } from "../frame/plannedFrame.ts";
import type { DepthPorts } from "./depthPorts.ts";
import type { SourceMosaic } from "./officialOverlay.ts";
import { routeBytes, type TilePick, type TilesByUrl } from "./routedMosaics.ts";
import { emptyUint16, letArraysGo, usedInt32 } from "./spareArrays.ts";
import { tileNumber } from "./terrainTiles.ts";
import { type TilePart, type TileTest, tilePart } from "./tilePart.ts";

interface BuiltMosaic {
  readonly zs: number;
  /** Its first texel in the world, and its width. */
  readonly gx0: number;
  readonly gy0: number;
  readonly w: number;
  /** What each tile was made of, by its column and row in the world. */
  readonly madeOf: ReadonlyMap<string, string>;
}

export interface BuiltTiles {
  /** Builds of another chart, zoom or datum have nothing in common. */
  readonly of: string;
  readonly mosaics: readonly BuiltMosaic[];
}

export interface MemoFrom {
  readonly built: BuiltTiles;
  /** What that build gave: depths, then lines. */
  readonly mosaics: readonly Mosaic[];
  /** Who gave the depths; null where no official chart met that build's frame. */
  readonly sources: readonly SourceMosaic[] | null;
  /** False once they were let go. */
  current(): boolean;
}

/** Tiles of depths and of lines taken from the last build, and tiles made anew. */
export interface ReuseCounts {
  readonly taken: number;
  readonly bandTaken: number;
  readonly made: number;
}

/** How the tiles of one mosaic compare with the last build's. */
interface Kept {
  readonly last: number;
  /** They come out the same. Shores and smoothing reach into a tile from those about it. */
  readonly same: ReadonlySet<string>;
  /** No stage needs them, neither for themselves nor for a neighbour. */
  readonly skipped: ReadonlySet<string>;
}

type Texels = Mosaic | SourceMosaic;

export class BuildMemo {
  readonly built: BuiltTiles;
  /** The frame with no more of its mosaics than has to be made. */
  readonly work: PlannedFrame;
  readonly #frame: PlannedFrame;
  readonly #from: MemoFrom | null;
  readonly #kept: readonly Kept[];
  #hasOfficial = false;

  constructor(
    registry: BathyRegistry,
    frame: PlannedFrame,
    tiles: TilesByUrl,
    standIn: TilePick | null,
    coastPass: boolean,
    { landKey }: Pick<DepthPorts, "landKey">,
    from: MemoFrom | null,
  ) {
    const read = (route: TileRoute | undefined, zs: number) => {
      const tile = route && routeBytes(tiles, route, standIn);
      if (!tile) return "";
      const isShaped = coastPass && tile.src.z < zs;
      return `${tileNumber(tile.bytes)}@${tile.src.z}${isShaped ? " shaped" : ""}`;
    };
    const chartsOver = officialOver(registry, frame);
    this.#frame = frame;
    this.built = {
      of: JSON.stringify([frame.version, frame.z, frame.encFrame ?? null]),
      mosaics: frame.mosaics.map((mosaic) => {
        const { zs, w } = mosaic;
        const { gx0, gy0 } = mosaicOrigin(frame, mosaic);
        const madeOf = new Map<string, string>();
        const add = (tx: number, ty: number, ...parts: readonly string[]) => {
          const place = `${tx}/${ty}`;
          madeOf.set(place, [madeOf.get(place), ...parts].join(" "));
        };
        walkMosaicTiles(frame, mosaic, (tx, _, ty) => {
          const { i0, i1, j0, j1 } = tilePart(frame, mosaic, tx, ty);
          const part = [gx0 + i0, gx0 + i1, gy0 + j0, gy0 + j1].join();
          // A chart clears its ground, but not while it lies beyond the frame.
          add(tx, ty, part, landKey(frame, mosaic, tx, ty), chartsOver(tileRange(frame, zs, tx, ty)));
        });
        forEachMosaicTile(registry, frame, mosaic, "depth", (route, tx, ty) => add(tx, ty, read(route, zs)));
        forEachEncMosaicTile(registry, frame, mosaic, ({ row, coverage, depth, contour }, tx, ty) => {
          const [covered, charted] = [read(coverage, zs), read(depth, zs)];
          this.#hasOfficial ||= covered !== "" || charted !== "";
          add(tx, ty, row.id, covered, charted, read(contour, zs));
        });
        return { zs, w, gx0, gy0, madeOf };
      }),
    };
    this.#from = from?.current() && from.built.of === this.built.of ? from : null;
    this.#kept = this.built.mosaics.map((mosaic) => keptOf(mosaic, this.#from?.built.mosaics ?? []));
    this.work = { ...frame, mosaics: frame.mosaics.map((mosaic, k) => this.#cropped(mosaic, k)) };
  }

  readonly sameAsLast: TileTest = (k, tx, ty) => this.#kept[k]?.same.has(`${tx}/${ty}`) === true;

  readonly skips: TileTest = (k, tx, ty) => this.#kept[k]?.skipped.has(`${tx}/${ty}`) === true;

  /** The tiles that are not skipped, and what lies between them; nothing where all are. */
  #cropped(mosaic: MosaicLayout, k: number): MosaicLayout {
    let [x0, x1, y0, y1] = [mosaic.w, 0, mosaic.h, 0];
    walkMosaicTiles(this.#frame, mosaic, (tx, _, ty) => {
      if (this.skips(k, tx, ty)) return;
      const { i0, i1, j0, j1 } = tilePart(this.#frame, mosaic, tx, ty);
      [x0, x1, y0, y1] = [Math.min(x0, i0), Math.max(x1, i1), Math.min(y0, j0), Math.max(y1, j1)];
    });
    return x0 < x1
      ? { ...mosaic, x0: mosaic.x0 + x0, y0: mosaic.y0 + y0, w: x1 - x0, h: y1 - y0 }
      : { ...mosaic, w: 0, h: 0 };
  }

  /** The frame's own mosaics, depths and then lines, of those that were made and of the last build's tiles. */
  whole(made: readonly Mosaic[]): { readonly mosaics: Mosaic[]; readonly reuse: ReuseCounts } {
    const { mosaics: layouts } = this.#frame;
    const held = this.#from?.mosaics ?? [];
    const counts = { taken: 0, bandTaken: 0, made: 0 };
    const mosaics = made.map((texels, at) => {
      const k = at % layouts.length;
      const last = this.#kept[k]?.last ?? -1;
      const before = at < layouts.length ? held[last] : held[last + held.length / 2];
      const taken = this.#fill(k, texels, before, (length) => this.#unfilled(k, length));
      if (at >= layouts.length) {
        counts.bandTaken += taken.count;
        return taken.texels;
      }
      counts.taken += taken.count;
      counts.made += (this.built.mosaics[k]?.madeOf.size ?? 0) - taken.count;
      return taken.texels;
    });
    return { mosaics, reuse: counts };
  }

  /** Room for a mosaic. Tiles fill it, but for what lies beyond the edge of the world. */
  #unfilled(k: number, length: number): Mosaic {
    const texels = usedInt32(length);
    const layout = this.#frame.mosaics[k];
    if (!layout) return texels;
    const { gy0 } = mosaicOrigin(this.#frame, layout);
    return gy0 < 0 || gy0 + layout.h > TILE * 2 ** layout.zs ? texels.fill(UNKNOWN) : texels;
  }

  /** Likewise who gave the depths; null where no official chart meets the frame. */
  wholeSources(made: readonly SourceMosaic[]): SourceMosaic[] | null {
    if (!this.#hasOfficial) return null;
    return made.map((sources, k) => {
      const before = this.#from?.sources?.[this.#kept[k]?.last ?? -1];
      return this.#fill(k, sources, before, emptyUint16).texels;
    });
  }

  /** Leaves out the texels of tiles that are skipped. */
  unmark(mask: Uint8Array, k: number): void {
    const mosaic = this.work.mosaics[k];
    if (!mosaic) return;
    walkMosaicTiles(this.work, mosaic, (tx, _, ty) => {
      if (!this.skips(k, tx, ty)) return;
      const { i0, i1, j0, j1 } = tilePart(this.work, mosaic, tx, ty);
      for (let j = j0; j < j1; j += 1) mask.fill(0, j * mosaic.w + i0, j * mosaic.w + i1);
    });
  }

  /** Puts one mosaic together, tile by tile. `count`: of tiles that were taken. */
  #fill<Kind extends Texels>(
    k: number,
    made: Kind,
    before: Kind | undefined,
    fresh: (length: number) => Kind,
  ): { readonly texels: Kind; readonly count: number } {
    const [layout, work] = [this.#frame.mosaics[k], this.work.mosaics[k]];
    if (!layout || !work) return { texels: made, count: 0 };
    const isWhole = work.w === layout.w && work.h === layout.h;
    const texels = isWhole ? made : fresh(layout.w * layout.h);
    const to = { texels, w: layout.w, ...mosaicOrigin(this.#frame, layout) };
    const own = isWhole ? undefined : { texels: made, w: work.w, ...mosaicOrigin(this.#frame, work) };
    const last = this.#from?.built.mosaics[this.#kept[k]?.last ?? -1];
    const held = last && before && { texels: before, w: last.w, gx0: last.gx0, gy0: last.gy0 };
    let count = 0;
    // Tiles side by side that come from the same texels are copied together.
    let run: { part: TilePart; from: Placed | undefined } | undefined;
    const copyRun = () => run?.from && copyPart(to, run.part, run.from);
    walkMosaicTiles(this.#frame, layout, (tx, _, ty) => {
      const part = tilePart(this.#frame, layout, tx, ty);
      const isTaken = held !== undefined && this.sameAsLast(k, tx, ty);
      if (isTaken) count += 1;
      const from = isTaken ? held : own;
      if (run?.from === from && run?.part.j0 === part.j0) {
        run = { part: { ...run.part, i1: part.i1 }, from };
        return;
      }
      copyRun();
      run = { part, from };
    });
    copyRun();
    if (!isWhole) letArraysGo([made]);
    return { texels, count };
  }
}

/** Texels, the first of which lies there in the world. */
interface Placed {
  readonly texels: Texels;
  readonly w: number;
  readonly gx0: number;
  readonly gy0: number;
}

function copyPart(to: Placed, { i0, i1, j0, j1 }: TilePart, from: Placed): void {
  for (let j = j0; j < j1; j += 1) {
    const start = (j + to.gy0 - from.gy0) * from.w + i0 + to.gx0 - from.gx0;
    to.texels.set(from.texels.subarray(start, start + i1 - i0), j * to.w + i0);
  }
}

function keptOf({ zs, madeOf }: BuiltMosaic, before: readonly BuiltMosaic[]): Kept {
  const last = before.findIndex((mosaic) => mosaic.zs === zs);
  const madeBefore = before[last]?.madeOf ?? new Map<string, string>();
  const places = [...madeOf.keys()];
  // Beyond both mosaics there is nothing, which is the same too.
  const same = new Set(
    places.filter(
      (place) => madeBefore.has(place) && about(place).every((at) => madeOf.get(at) === madeBefore.get(at)),
    ),
  );
  const skipped = new Set(places.filter((place) => about(place).every((at) => !madeOf.has(at) || same.has(at))));
  return { last, same, skipped };
}

/** In quanta. */
function tileRange({ z, vx, vy }: PlannedFrame, zs: number, tx: number, ty: number): FrameRange {
  const side = TILE * 2 ** (z - zs);
  const [left, top] = [tx * side - vx, ty * side - vy];
  return [left * Q, (left + side) * Q, top * Q, (top + side) * Q];
}

/** A tile and its neighbours. */
function about(place: string): string[] {
  const [tx = 0, ty = 0] = place.split("/").map(Number);
  return [-1, 0, 1].flatMap((dy) => [-1, 0, 1].map((dx) => `${tx + dx}/${ty + dy}`));
}

// Spares a panned display the work of the build before: tiles of its mosaics that were made of the same, and whose
// neighbours were, are taken from it.
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import type { TileRoute } from "../../data/bathymetry/tileRouting.ts";
import { mosaicOrigin } from "../depthSample.ts";
import type { PlannedFrame } from "../frame/framePlan.ts";
import { forEachEncMosaicTile, forEachMosaicTile, walkMosaicTiles } from "../frame/mosaicWalk.ts";
import type { Mosaic, MosaicLayout } from "../frame/plannedFrame.ts";
import type { DepthPorts } from "./depthPorts.ts";
import type { SourceMosaic } from "./officialOverlay.ts";
import { routeBytes, type TilePart, type TilePick, type TilesByUrl, tilePart } from "./routedMosaics.ts";
import { tileNumber } from "./terrainTiles.ts";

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

/** Asks about one tile of a mosaic, by its column and row in the world. */
export type TileTest = (k: number, tx: number, ty: number) => boolean;

/** How the tiles of one mosaic compare with the last build's. */
interface Kept {
  readonly last: number;
  /** They come out the same. Shores and smoothing reach into a tile from those about it. */
  readonly same: ReadonlySet<string>;
  /** No stage needs them, neither for themselves nor for a neighbour. */
  readonly skipped: ReadonlySet<string>;
}

export class BuildMemo {
  readonly built: BuiltTiles;
  readonly #frame: PlannedFrame;
  readonly #from: MemoFrom | null;
  readonly #kept: readonly Kept[];

  constructor(
    registry: BathyRegistry,
    frame: PlannedFrame,
    tiles: TilesByUrl,
    standIn: TilePick | null,
    { landKey }: Pick<DepthPorts, "landKey">,
    from: MemoFrom | null,
  ) {
    const read = (route: TileRoute | undefined) => {
      const tile = route && routeBytes(tiles, route, standIn);
      return tile ? `${tileNumber(tile.bytes)}@${tile.src.z}` : "";
    };
    this.#frame = frame;
    this.built = {
      of: JSON.stringify([frame.version, frame.z, frame.encFrame ?? null]),
      mosaics: frame.mosaics.map((mosaic) => {
        const madeOf = new Map<string, string>();
        const add = (tx: number, ty: number, ...parts: readonly string[]) => {
          const place = `${tx}/${ty}`;
          madeOf.set(place, [madeOf.get(place), ...parts].join(" "));
        };
        walkMosaicTiles(frame, mosaic, (tx, _, ty) => add(tx, ty, landKey(frame, mosaic, tx, ty)));
        forEachMosaicTile(registry, frame, mosaic, "depth", (route, tx, ty) => add(tx, ty, read(route)));
        forEachEncMosaicTile(registry, frame, mosaic, ({ row, coverage, depth, contour }, tx, ty) => {
          add(tx, ty, row.id, read(coverage), read(depth), read(contour));
        });
        return { zs: mosaic.zs, w: mosaic.w, ...mosaicOrigin(frame, mosaic), madeOf };
      }),
    };
    this.#from = from?.current() && from.built.of === this.built.of ? from : null;
    this.#kept = this.built.mosaics.map((mosaic) => keptOf(mosaic, this.#from?.built.mosaics ?? []));
  }

  readonly sameAsLast: TileTest = (k, tx, ty) => this.#kept[k]?.same.has(`${tx}/${ty}`) === true;

  readonly skips: TileTest = (k, tx, ty) => this.#kept[k]?.skipped.has(`${tx}/${ty}`) === true;

  /** Puts the last build's tiles into mosaics, depths and then lines, that were built without them. */
  fill(mosaics: readonly Mosaic[]): ReuseCounts {
    const frame = this.#frame;
    const counts = { taken: 0, bandTaken: 0, made: 0 };
    frame.mosaics.forEach((mosaic, k) => {
      const last = this.#kept[k]?.last ?? -1;
      const before = this.#from?.built.mosaics[last];
      walkMosaicTiles(frame, mosaic, (tx, _, ty) => {
        if (!before || !this.sameAsLast(k, tx, ty)) {
          counts.made += 1;
          return;
        }
        const copy = (to: Mosaic | undefined, from: Mosaic | undefined) => {
          if (!to || !from) return 0;
          this.#copy(to, mosaic, from, before, tx, ty);
          return 1;
        };
        const held = this.#from?.mosaics ?? [];
        counts.taken += copy(mosaics[k], held[last]);
        counts.bandTaken += copy(mosaics[k + frame.mosaics.length], held[last + held.length / 2]);
      });
    });
    return counts;
  }

  fillSources(sources: readonly SourceMosaic[]): void {
    const frame = this.#frame;
    frame.mosaics.forEach((mosaic, k) => {
      const last = this.#kept[k]?.last ?? -1;
      const [to, from, before] = [sources[k], this.#from?.sources?.[last], this.#from?.built.mosaics[last]];
      if (!to || !from || !before) return;
      walkMosaicTiles(frame, mosaic, (tx, _, ty) => {
        if (this.skips(k, tx, ty)) this.#copy(to, mosaic, from, before, tx, ty);
      });
    });
  }

  /** The parts of a mosaic that are not taken from the last build. */
  changed(k: number): TilePart[] {
    const mosaic = this.#frame.mosaics[k];
    const parts: TilePart[] = [];
    if (!mosaic) return parts;
    walkMosaicTiles(this.#frame, mosaic, (tx, _, ty) => {
      if (!this.sameAsLast(k, tx, ty)) parts.push(tilePart(this.#frame, mosaic, tx, ty));
    });
    return parts;
  }

  #copy<Texels extends Mosaic | SourceMosaic>(
    to: Texels,
    mosaic: MosaicLayout,
    from: Texels,
    before: BuiltMosaic,
    tx: number,
    ty: number,
  ): void {
    const { gx0, gy0 } = mosaicOrigin(this.#frame, mosaic);
    const { i0, i1, j0, j1 } = tilePart(this.#frame, mosaic, tx, ty);
    for (let j = j0; j < j1; j += 1) {
      const start = (j + gy0 - before.gy0) * before.w + i0 + gx0 - before.gx0;
      to.set(from.subarray(start, start + i1 - i0), j * mosaic.w + i0);
    }
  }

  /** Leaves out the texels of tiles that are skipped. */
  unmark(mask: Uint8Array, k: number): void {
    const mosaic = this.#frame.mosaics[k];
    if (!mosaic) return;
    walkMosaicTiles(this.#frame, mosaic, (tx, _, ty) => {
      if (!this.skips(k, tx, ty)) return;
      const { i0, i1, j0, j1 } = tilePart(this.#frame, mosaic, tx, ty);
      for (let j = j0; j < j1; j += 1) mask.fill(0, j * mosaic.w + i0, j * mosaic.w + i1);
    });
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

/** A tile and its neighbours. */
function about(place: string): string[] {
  const [tx = 0, ty = 0] = place.split("/").map(Number);
  return [-1, 0, 1].flatMap((dy) => [-1, 0, 1].map((dx) => `${tx + dx}/${ty + dy}`));
}

// Plans one chart frame: the zooms at which its tiles are read, a mosaic for each, and what needs no coarse depths.
import { composedTileZoom } from "../../data/bathymetry/officialRouting.ts";
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import { SURVEY_LABEL } from "../../data/bathymetry/registryRow.ts";
import { manifestVersion } from "../../data/bathymetry/registryVersion.ts";
import { TILE, wrapTileX } from "../../data/tiles/tileGrid.ts";
import { polysCoverBox } from "../../rings.ts";
import { Q } from "../depthCodes.ts";
import { type FramePlace, officialOutlines, regionCores } from "./frameCores.ts";
import { type FrameGeometry, type FrameRange, marginOf, SPAN, sampleBox } from "./frameGeometry.ts";
import { TILE_BITS, texelBefore } from "./framePlaces.ts";
import type { MosaicLayout, SampledFrame } from "./plannedFrame.ts";
import { servingPart } from "./servingPart.ts";

const MAX_MOSAICS = 10;

/** The datum that official depths are brought from: mean water lies `z0` metres above it. */
export interface EncFrame {
  readonly z0: number;
  readonly datum: string | null;
}

export interface PlannedFrame extends SampledFrame {
  readonly zoom: Pick<BathyRegistry, "minzoom" | "maxzoom" | "baseMaxzoom" | "refused"> & {
    readonly regions: readonly Pick<BathyRegistry["regions"][number], "bounds" | "maxzoom">[];
  };
  /** Of the registry that it was planned from. */
  readonly version: string;
  readonly range: FrameRange;
  /** A display shows nothing of the base layer: finer data covers the whole frame. */
  readonly noBase?: true;
  /** By source index, where the registry has official charts: who gave a depth, and at which zoom it is native. */
  readonly sourceLabels?: readonly string[];
  readonly sourceNativeZ?: readonly number[];
  /** Put in by whoever knows the tide's datum. */
  readonly encFrame?: EncFrame;
  /** Put in where the style draws contours: the official charts' own contours are then read too. */
  readonly contourBand?: true;
}

/** Pixels beyond the frame's own margin; negative ones leave the margin out. */
export type GeometryAt = (vx: number, vy: number) => FrameGeometry;

/** `pad`: texels by which each mosaic is widened. `display`: mosaics end at whole tiles, or where nobody reads them. */
export function planOver(
  registry: BathyRegistry,
  z: number,
  geoAt: GeometryAt,
  ext: number,
  extY: number,
  pad = 0,
  display = false,
): PlannedFrame {
  const place = placeOf(registry, z, geoAt, ext, extY);
  const { vx, vy, range } = place;
  const baseZ = Math.min(z, registry.baseMaxzoom);
  const [ftx0, ftx1, fty0, fty1] = range.map((quanta) => quanta >> TILE_BITS) as [number, number, number, number];
  const ftw = ftx1 - ftx0 + 1;
  const fth = fty1 - fty0 + 1;
  const zooms = Int32Array.from({ length: ftw * fth }, (_, i) => {
    const x = wrapTileX(vx / TILE + ftx0 + (i % ftw), z);
    const y = vy / TILE + fty0 + Math.floor(i / ftw);
    return y >= 0 && y < 2 ** z ? composedTileZoom(registry, z, x, y) : baseZ;
  });
  const used = [...new Set([baseZ, ...zooms])].sort((a, b) => b - a);
  if (used.length > MAX_MOSAICS) throw new Error(`chart frame reads ${used.length} tile zooms`);

  const tiles = { z, ftx0, fty0, ftw, fth, tileMosaic: zooms.map((zoom) => used.indexOf(zoom)) };
  const frame: PlannedFrame = {
    zoom: zoomOf(registry),
    version: manifestVersion(registry),
    ...place,
    ...tiles,
    mosaics: used.map((zs, k) => {
      const mosaic = mosaicOf(place, zs, pad, display);
      if (!display || registry.public || zs === baseZ) return mosaic;
      // Coarse depths are smoothed towards the next cell, and may come from as far up as the base layer.
      return servingPart(mosaic, k, tiles, pad + 3 + (1 << (zs - baseZ)));
    }),
    base: used.indexOf(baseZ),
    cores: regionCores(registry, place),
    ...(z > registry.baseMaxzoom ? officialOutlines(registry, place, display) : { clears: [], official: [] }),
    worldY: [Math.max(-1, -vy * Q), Math.min(SPAN, (2 ** z * TILE - vy) * Q)],
    ...sourcesOf(registry),
  };
  return display && isBaseHidden(frame) ? { ...frame, noBase: true } : frame;
}

/** The origin lies on a tile of the base layer, so that it is a whole texel at every mosaic's zoom. */
function placeOf({ baseMaxzoom }: BathyRegistry, z: number, geoAt: GeometryAt, ext: number, extY: number): FramePlace {
  const extent = (geo: FrameGeometry) => {
    const [x, y] = [marginOf(geo) + ext, marginOf(geo) + extY];
    return sampleBox(geo, -x, geo.width - 1 + x, -y, geo.height - 1 + y);
  };
  const align = TILE << Math.max(0, z - baseMaxzoom);
  const [left, , top] = extent(geoAt(0, 0));
  const [vx, vy] = [left, top].map((quanta) => Math.floor(quanta / Q / align) * align) as [number, number];
  const range = extent(geoAt(vx, vy));
  if (!range.every((quanta) => quanta >= 0 && quanta < SPAN)) throw new Error("chart frame outside the integer range");
  return { z, vx, vy, range };
}

/** Reaches one texel beyond the four about every point, for the tops of shoals are looked for among their neighbours. */
function mosaicOf({ z, range }: FramePlace, zs: number, pad: number, display: boolean): MosaicLayout {
  const texel = (quanta: number) => texelBefore(quanta, z - zs);
  const span = (from: number, to: number): [start: number, size: number] => {
    const start = texel(from) - 1 - pad;
    const end = texel(to) + 2 + pad;
    if (!display) return [start, end - start + 1];
    const first = Math.floor(start / TILE) * TILE;
    return [first, Math.ceil((end + 1) / TILE) * TILE - first];
  };
  const [x0, w] = span(range[0], range[1]);
  const [y0, h] = span(range[2], range[3]);
  return { zs, x0, y0, w, h };
}

function zoomOf({ minzoom, maxzoom, baseMaxzoom, refused, regions }: BathyRegistry): PlannedFrame["zoom"] {
  return {
    minzoom,
    maxzoom,
    baseMaxzoom,
    regions: regions.map((row) => ({ bounds: row.bounds, maxzoom: row.maxzoom })),
    ...(refused && { refused }),
  };
}

function sourcesOf({ regions }: BathyRegistry): Pick<PlannedFrame, "sourceLabels" | "sourceNativeZ"> {
  const sourceLabels: string[] = [""];
  const sourceNativeZ: number[] = [0];
  for (const { enc, maxzoom } of regions) {
    if (!enc) continue;
    sourceLabels[enc.sourceIndex] = enc.label;
    sourceLabels[enc.surveyIndex] = SURVEY_LABEL;
    sourceNativeZ[enc.sourceIndex] = maxzoom;
    sourceNativeZ[enc.surveyIndex] = maxzoom;
  }
  return sourceLabels.length > 1 ? { sourceLabels, sourceNativeZ } : {};
}

/** No frame tile reads the base mosaic, and one complete area covers the whole range. */
function isBaseHidden({ tileMosaic, base, cores, official, range: [x0, x1, y0, y1] }: PlannedFrame): boolean {
  if (tileMosaic.includes(base)) return false;
  for (let r = 0; r < cores.length; r += 4) {
    const [left = 0, right = 0, top = 0, bottom = 0] = cores.subarray(r, r + 4);
    if (left <= x0 && x1 < right && top < y0 && y1 <= bottom) return true;
  }
  return official.some((area) => polysCoverBox(area, [x0, y0, x1, y1]));
}

// What a worker's land map knows of a place or a box, and what of it could not be read.

import type { PlannedFrame } from "../../src/chart/frame/framePlan.ts";
import type { CoastPlace } from "../../src/data/land/coastRings.ts";
import { discInTile, MEETS_LAND, tilesOfDisc } from "../../src/data/land/landDisc.ts";
import { DETAIL_Z, LAND, SIDE, SPLIT, WATER } from "../../src/data/land/landTile.ts";
import { TILE, type TileRange, wrapTileX } from "../../src/data/tiles/tileGrid.ts";
import { type CoastTiles, coastLevel } from "./coastTiles.ts";
import { type HeldLand, landClassRaster } from "./landRaster.ts";
import { LAND_GATE_Z, type LandTiles } from "./landTiles.ts";
import { fillCentres, type TexelBox, tilesOverBox } from "./texelBox.ts";

/** Centre and radius in the land map's cells. Null where something within it is not known. */
export function landWithin(tiles: LandTiles, cx: number, cy: number, radius: number): boolean | null {
  let isKnown = true;
  for (const { x, y, ox } of tilesOfDisc(cx, cy, radius)) {
    const code = tiles.codeAt(x, y);
    if (code === LAND) return true;
    if (code === WATER) continue;
    const detail = code === SPLIT ? tiles.detail(x, y) : undefined;
    if (!detail) isKnown = false;
    else if ((discInTile(detail, cx - ox * SIDE, cy - y * SIDE, radius) & MEETS_LAND) !== 0) return true;
  }
  return isKnown ? false : null;
}

// Missing parts

/** 1 over the texels of the tiles that a test holds for; nothing where it holds for none. */
function maskOf(box: TexelBox, level: number, test: (x: number, y: number) => boolean): Uint8Array | undefined {
  const side = TILE * 2 ** (box.zs - level);
  let mask: Uint8Array | undefined;
  eachTile(tilesOverBox(box, level), (tx, ty) => {
    if (!test(wrapTileX(tx, level), ty)) return;
    mask ??= new Uint8Array(box.w * box.h);
    const [left, top] = [tx * side - box.x0, ty * side - box.y0];
    fillCentres(mask, box, left, left + side, top, top + side, 1);
  });
  return mask;
}

function eachTile({ x0, x1, y0, y1 }: TileRange, visit: (tx: number, ty: number) => void): void {
  for (let ty = y0; ty <= y1; ty += 1) for (let tx = x0; tx <= x1; tx += 1) visit(tx, ty);
}

/** Where the land map is not known: a read failed, or a place is known to have a shore, and it is not held. */
export function missingLandMask(tiles: LandTiles, box: TexelBox): Uint8Array | undefined {
  return maskOf(
    box,
    DETAIL_Z,
    (x, y) => !tiles.detail(x, y) && (tiles.codeAt(x, y) === SPLIT || tiles.failureAt(x, y) !== undefined),
  );
}

/** Where coast tiles failed, and the land map does not answer instead. */
export function failedCoastMask(
  { tiles, coast }: HeldLand,
  frame: PlannedFrame,
  box: TexelBox,
): Uint8Array | undefined {
  if (coast.failures.size === 0) return undefined;
  const level = coastLevel(box.zs);
  const mask = maskOf(box, level, (x, y) => coast.hasFailed({ level, x, y }));
  if (!mask || frame.z < LAND_GATE_Z) return mask;
  const classes = new Uint8Array(mask.length);
  landClassRaster(tiles, box, classes);
  for (let at = 0; at < mask.length; at += 1) if (classes[at] !== 0) mask[at] = 0;
  return mask;
}

// Versions

/** Changes with every tile of the land map, and of the coast, that a box is made from, and when one fails. */
export function landAndCoastKey({ tiles, coast }: HeldLand, frame: Pick<PlannedFrame, "z">, box: TexelBox): string {
  return `${frame.z >= LAND_GATE_Z ? landKeyOf(tiles, box) : "c"}|${coastKeyOf(coast, box)}`;
}

function landKeyOf(tiles: LandTiles, box: TexelBox): string {
  let key = "";
  const indexes = new Set<number>();
  eachTile(tilesOverBox(box), (tx, ty) => {
    const x = wrapTileX(tx, DETAIL_Z);
    const index = tiles.indexVersion(x, ty) ?? -1;
    if (!indexes.has(index)) key += index < 0 ? "i-," : `i${index},`;
    indexes.add(index);
    key += `${tiles.detailVersion(x, ty) ?? tiles.failureAt(x, ty) ?? "-"},`;
  });
  return key;
}

function coastKeyOf(coast: CoastTiles, box: TexelBox): string {
  let key = "";
  eachCoastPlace(box, (place) => {
    key += `${coast.version(place) ?? "-"}${coast.hasFailed(place) ? "!" : ""},`;
  });
  return key;
}

function eachCoastPlace(box: TexelBox, visit: (place: CoastPlace) => void): void {
  const level = coastLevel(box.zs);
  eachTile(tilesOverBox(box, level), (tx, y) => visit({ level, x: wrapTileX(tx, level), y }));
}

/** Whether some tile under the box belongs to an older release: what is made from it may change. */
export function isStaleBox({ tiles, coast }: HeldLand, box: TexelBox): boolean {
  let isStale = false;
  eachTile(tilesOverBox(box), (tx, ty) => {
    isStale ||= tiles.isStale(wrapTileX(tx, DETAIL_Z), ty);
  });
  eachCoastPlace(box, (place) => {
    isStale ||= coast.isStale(place);
  });
  return isStale;
}

// The name of one tile of a source. Blocks, their index and every reader meet under it.

/** A place in the tile grid: x grows east, y south. */
export type TilePlace = readonly [z: number, x: number, y: number];

export interface TileKey {
  /** The path of the source's tiles under the data root, without release suffix, place and extension. */
  readonly source: string;
  readonly z: number;
  readonly x: number;
  readonly y: number;
}

const MAX_ZOOM = 30;
/** No data of the product lies deeper. */
const DEEPEST_DATA = 24;

export function isZoom(value: unknown, deepest = DEEPEST_DATA): value is number {
  return Number.isInteger(value) && Number(value) >= 0 && Number(value) <= deepest;
}

/** A tile's address with places to fill in. */
export function isTileTemplate(value: unknown): value is string {
  return typeof value === "string" && ["{z}", "{x}", "{y}"].every((part) => value.includes(part));
}

export function isTilePlace(value: unknown): value is TilePlace {
  if (!Array.isArray(value) || value.length !== 3 || !value.every(Number.isInteger)) return false;
  const [z, x, y]: number[] = value;
  return inGrid(Number(z), Number(x), Number(y));
}

function inGrid(z: number, x: number, y: number): boolean {
  return z >= 0 && z <= MAX_ZOOM && x >= 0 && y >= 0 && x < 2 ** z && y < 2 ** z;
}

/** "/z/x/y" with a hash or without, and one or two extensions. */
const TILE = /\/+(\d+)\/(\d+)\/(\d+)(?:-[0-9a-f]{6,64})?\.[a-z0-9]+(?:\.[a-z0-9]+)?$/i;

/** The path of an address under the data root; of an address elsewhere, its path there. */
export function sourcePath(url: string, root: string): string {
  const path = url.replace(/[?#].*$/s, "");
  if (path.startsWith(`${root}/`)) return path.slice(root.length + 1);
  return path.replace(/^[a-z][a-z0-9+.-]*:\/\/[^/]*/i, "").replace(/^\/+/, "");
}

/** An archive's name ends with its release, and each release has another. */
function sourceKey(path: string): string {
  return path.replace(/^\/+/, "").replace(/-[0-9a-f]{12}\.pmtiles$/, "");
}

/** Nothing when the address is not a tile's. */
export function tileKeyOf(url: string, root: string): TileKey | undefined {
  const path = sourcePath(url, root);
  const tile = TILE.exec(path);
  if (!tile) return undefined;
  const [z, x, y] = [Number(tile[1]), Number(tile[2]), Number(tile[3])];
  return inGrid(z, x, y) ? { source: sourceKey(path.slice(0, tile.index)), z, x, y } : undefined;
}

/** The source of a tile's address; of any other address, its whole path. */
export function sourceOf(url: string, root: string): string {
  return tileKeyOf(url, root)?.source ?? sourceKey(sourcePath(url, root));
}

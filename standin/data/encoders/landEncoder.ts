// Writes land and water as tiles: quadtrees of the areas with a shore, and the index that names them.

import { b64url } from "../../../src/bytes.ts";
import {
  CHILDREN,
  childIndex,
  DEPTH,
  DETAIL_Z,
  INDEX_Z,
  type LAND,
  SIDE,
  SPLIT,
  WATER,
} from "../../../src/data/land/landTile.ts";

/** Land or water all over a square of cells, or nothing where both may be in it; a cell alone is then water. */
export type LandIn = (x: number, y: number, side: number) => typeof LAND | typeof WATER | undefined;

type Quarters = readonly [Node, Node, Node, Node];
type Node = typeof LAND | typeof WATER | Quarters;

function nodeOf(landIn: LandIn, x: number, y: number, side: number): Node {
  const code = landIn(x, y, side);
  if (code !== undefined || side === 1) return code ?? WATER;
  const half = side / 2;
  const quarters: Quarters = [
    nodeOf(landIn, x, y, half),
    nodeOf(landIn, x + half, y, half),
    nodeOf(landIn, x, y + half, half),
    nodeOf(landIn, x + half, y + half, half),
  ];
  const [first] = quarters;
  return typeof first === "number" && quarters.every((quarter) => quarter === first) ? first : quarters;
}

/** Two-bit codes, four a byte, the first in the highest bits. */
function codeBytes(codes: readonly number[]): Uint8Array {
  const bytes = new Uint8Array(Math.ceil(codes.length / 4));
  for (const [i, code] of codes.entries()) bytes[i >> 2] = (bytes[i >> 2] ?? 0) | (code << (6 - 2 * (i & 3)));
  return bytes;
}

/** A detail tile's text, or the one code of a tile without a shore. */
export function encodeLandDetail(x: number, y: number, errM: number, landIn: LandIn): string | number {
  const root = nodeOf(landIn, x * SIDE, y * SIDE, SIDE);
  if (typeof root === "number") return root;
  const codes: number[] = [];
  for (let level: readonly Node[] = [root]; level.length > 0; ) {
    for (const node of level) codes.push(typeof node === "number" ? node : SPLIT);
    level = level.flatMap((node) => (typeof node === "number" ? [] : node));
  }
  return `${JSON.stringify({ v: 1, z: DETAIL_Z, d: DEPTH, x, y, err: errM })}\n${b64url(codeBytes(codes))}`;
}

/** What an index tile says of one of its detail tiles: its code alone, or the hash of a tile with a shore. */
export interface LandChild {
  readonly x: number;
  readonly y: number;
  readonly is: number | { readonly hash: string };
}

/** Children that are not named are water. */
export function encodeLandIndex(x: number, y: number, children: readonly LandChild[]): string {
  const codes = new Array<number>(CHILDREN * CHILDREN).fill(WATER);
  const tiles: Record<string, string> = {};
  for (const child of children) {
    const place = childIndex(child.x, child.y);
    codes[place] = typeof child.is === "number" ? child.is : SPLIT;
    if (typeof child.is !== "number") tiles[place] = child.is.hash;
  }
  return JSON.stringify({ v: 1, z: INDEX_Z, x, y, cells: b64url(codeBytes(codes)), tiles });
}

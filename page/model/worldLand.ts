// The land of small maps of the world: a few coast tiles, each read once.
import { worldRings } from "../../src/data/land/coastRings.ts";
import { COAST_SOURCE } from "../../src/data/land/coastSource.ts";
import { coverRange } from "../../src/data/tiles/tileGrid.ts";
import type { Bbox } from "../../src/geo.ts";
import { type LandPaths, tileRingsPath } from "../../src/worldMap.ts";
import { readTile } from "../../storage/blocks/blockReads.ts";
import { Listeners, type Release } from "../../storage/listeners.ts";

const AGAIN_MS = 30_000;

interface HeldTile {
  paths: LandPaths | null;
  readonly askedAtMs: number;
}

const tiles = new Map<string, HeldTile>();
const listeners = new Listeners<void>();

export const onWorldLand = (hear: () => void): Release => listeners.add(hear);

/** What is there of it; the rest is read, and told when it comes. */
export function worldLand(bounds: Bbox, z: number): readonly LandPaths[] {
  const { x0, x1, y0, y1 } = coverRange(bounds, z);
  const found: LandPaths[] = [];
  for (let x = x0; x <= x1; x += 1) {
    for (let y = y0; y <= y1; y += 1) {
      const held = tiles.get(`${z}/${x}/${y}`);
      if (held?.paths) found.push(held.paths);
      else if (!held || performance.now() - held.askedAtMs > AGAIN_MS) void read(z, x, y);
    }
  }
  return found;
}

async function read(level: number, x: number, y: number): Promise<void> {
  const held: HeldTile = { paths: null, askedAtMs: performance.now() };
  tiles.set(`${level}/${x}/${y}`, held);
  try {
    const tile = await readTile({ source: COAST_SOURCE, z: level, x, y }, "view");
    const rings = tile === "absent" ? [] : worldRings(tile.bytes, { level, x, y });
    held.paths = tileRingsPath(level, x, y, rings);
    listeners.tell();
  } catch (error) {
    // The trips show without it.
    console.warn("land of the world's map:", error);
  }
}

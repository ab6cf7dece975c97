// What a piece of land in view is called, by the shores of the chart: a name may be drawn beside its island, or not at all.
import { type Point, pointInRing, type Ring } from "../../rings.ts";

/** Its outer shore, in parts of the world. */
export interface LandPolygon {
  readonly ring: Ring;
  readonly area: number;
  /** It goes on in the next tile. */
  readonly isCut: boolean;
  /** How much of its tile it fills. */
  readonly share: number;
}

export interface IslandName {
  readonly name: string;
  readonly rank: number;
  readonly at: Point;
}

export interface Islands {
  readonly names: readonly IslandName[];
  readonly land: readonly LandPolygon[];
}

/** Land that hangs together, as cells of a grid over the view. */
export interface LandRegion {
  readonly cells: ReadonlySet<number>;
  /** Where a cell's middle lies, in parts of the world. */
  readonly placeOf: (cell: number) => Point;
  readonly cellAt: (at: Point) => number | null;
  /** How many of the cells around one belong to it. */
  readonly around: (cell: number) => number;
}

const SAMPLES = 40;
/** So much of a tile, cut at its edge, may be a mainland. */
const MAINLAND_SHARE = 0.1;
const FEW_CELLS = 8;
/** Of a name that lies in sight of the shore, but not on the land as it is drawn. */
const BESIDE = 1;

/** Null where nothing is certain. */
export function islandName(region: LandRegion, { names, land }: Islands): string | null {
  const polygon = polygonUnder(region, land);
  if (!polygon || (polygon.isCut && polygon.share >= MAINLAND_SHARE)) return null;
  const { ring, area, isCut } = polygon;
  const inset = isCut ? Math.sqrt(area) / 8 : 0;
  const middle = middleOf(ring);
  const found = names
    .filter(({ at: [x, y] }) => pointInRing(x, y, ring))
    .map(({ name, rank, at }) => {
      const inside = ring.reduce((least, to, i) => Math.min(least, distance(at, ring.at(i - 1) ?? to, to)), 1);
      return { name, rank, inside, score: scoreOf(region, at), off: Math.hypot(at[0] - middle[0], at[1] - middle[1]) };
    })
    .filter(({ inside }) => inside >= inset)
    .sort((a, b) => a.rank - b.rank || a.score - b.score || b.inside - a.inside || a.off - b.off);
  const [first, second] = found;
  if (!first || (second && first.score === BESIDE && second.rank === first.rank)) return null;
  return first.name;
}

/** The land that most of the region lies on. */
function polygonUnder({ cells, placeOf }: LandRegion, land: readonly LandPolygon[]): LandPolygon | null {
  const step = Math.max(1, Math.floor(cells.size / SAMPLES));
  const samples = [...cells].filter((_, i) => i % step === 0).map(placeOf);
  const hits = land.map(() => 0);
  for (const [x, y] of samples) {
    const i = land.findIndex(({ ring }) => pointInRing(x, y, ring));
    if (i >= 0) hits[i] = (hits[i] ?? 0) + 1;
  }
  const most = Math.max(0, ...hits);
  return most > 0 && 2 * most >= samples.length ? (land[hits.indexOf(most)] ?? null) : null;
}

/** Less is better: the deeper within the region. */
function scoreOf({ cells, cellAt, around }: LandRegion, at: Point): number {
  const cell = cellAt(at);
  if (cell === null || !cells.has(cell)) return BESIDE;
  const count = around(cell);
  return count >= 2 || cells.size <= FEW_CELLS ? -count : BESIDE;
}

function middleOf(ring: Ring): Point {
  let [west, north, east, south] = [1, 1, 0, 0];
  for (const [x, y] of ring) {
    [west, east] = [Math.min(west, x), Math.max(east, x)];
    [north, south] = [Math.min(north, y), Math.max(south, y)];
  }
  return [(west + east) / 2, (north + south) / 2];
}

function distance([x, y]: Point, [fromX, fromY]: Point, [toX, toY]: Point): number {
  const [dx, dy] = [toX - fromX, toY - fromY];
  const length = dx * dx + dy * dy;
  const along = length === 0 ? 0 : Math.min(1, Math.max(0, ((x - fromX) * dx + (y - fromY) * dy) / length));
  return Math.hypot(x - fromX - along * dx, y - fromY - along * dy);
}

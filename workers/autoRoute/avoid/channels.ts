// The channels and the recommended tracks of the official charts.
import { collectShapes } from "../../../src/compute/anchoring/areaObstacles.ts";
import type { ChartFeature } from "../../../src/data/features/feature.ts";
import type { Point, Ring } from "../../../src/rings.ts";

export interface Channels {
  /** Outer rings of fairways and dredged areas, of longitudes and latitudes. */
  readonly areas: readonly Ring[];
  /** Recommended tracks and leading lines. */
  readonly lines: readonly Ring[];
}

/** Degrees: ends of lines that lie no farther apart meet. */
const MEETS = 1e-6;

const meet = ([ax, ay]: Point, [bx, by]: Point): boolean => Math.abs(ax - bx) <= MEETS && Math.abs(ay - by) <= MEETS;

/** Lines that go on where another one ends become one. */
export function joinLines(lines: readonly Ring[]): readonly Ring[] {
  const joined = [...lines];
  for (let a = 0; a < joined.length; a++) {
    for (let b = 0; b < joined.length; b++) {
      const [line, other] = [joined[a] as Ring, joined[b] as Ring];
      const end = line.at(-1);
      const [first, last] = [other[0], other.at(-1)];
      if (a === b || !end || !first || !last) continue;
      const next = meet(end, first) ? other : meet(end, last) ? other.toReversed() : null;
      if (!next) continue;
      joined[a] = [...line, ...next.slice(1)];
      joined.splice(b, 1);
      // Others may go on from what is now one line.
      a = -1;
      break;
    }
  }
  return joined;
}

/** Null where the official charts have neither. */
export function channelsOf(features: readonly ChartFeature[]): Channels | null {
  const areas: Ring[] = [];
  const lines: Ring[] = [];
  for (const { properties, geometry } of features) {
    const { cls, cat } = properties;
    const shapes = collectShapes(geometry);
    if (cls === "fairway" || cls === "dredged") areas.push(...shapes.rings.filter(({ length }) => length >= 3));
    if (cls === "rec_track" || (cls === "nav_line" && cat === "leading")) {
      lines.push(...shapes.lines.filter(({ length }) => length >= 2));
    }
  }
  return areas.length + lines.length > 0 ? { areas, lines: joinLines(lines) } : null;
}

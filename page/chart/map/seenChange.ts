// Whether what moves with the boat would look different. What would not is not drawn anew: a chart that is left alone at
// anchor must leave the battery to the watch.
import type { Feature, GeoJSON, Position } from "geojson";
import { deltaLon, distanceM, type LatLon, metresPerDegLat, metresPerDegLon } from "../../../src/geo.ts";
import { clamp } from "../../../src/numbers.ts";
import type { ChartHost } from "./chartHost.ts";

/** Of whoever makes no way: she turns with every gust. */
export const LEAST_SEEN = { px: 1, turnDeg: 2 } as const;
/** Beyond the view, as a part of its size: there a whole boat is out of sight. */
const SIGHT_MARGIN = 0.1;

export type SeenView = Pick<ChartHost, "metresPerPx" | "viewBbox">;
type Line = readonly Position[];
type Lines = readonly Line[];
type Looks = ReadonlyMap<string, Lines>;

/** Whether any of a line, or a spot, may lie in the view. */
export function isInSight(view: SeenView, line: Line): boolean {
  const [west, south, east, north] = view.viewBbox();
  const [halfWidth, halfHeight] = [(east - west) * (0.5 + SIGHT_MARGIN), (north - south) * (0.5 + SIGHT_MARGIN)];
  const offs = line.map(([lon = 0, lat = 0]) => [deltaLon((west + east) / 2, lon), lat - (south + north) / 2] as const);
  const isBeyond = (far: (off: readonly [number, number]) => boolean) => offs.every(far);
  return !(
    isBeyond(([x]) => x < -halfWidth) ||
    isBeyond(([x]) => x > halfWidth) ||
    isBeyond(([, y]) => y < -halfHeight) ||
    isBeyond(([, y]) => y > halfHeight)
  );
}

export const isNearSeen = (view: SeenView, a: LatLon, b: LatLon): boolean =>
  distanceM(a, b) < LEAST_SEEN.px * view.metresPerPx(b.lat);

/** Lines that lie on each other are one, however many corners they have. */
export const looksSame = (view: SeenView, drawn: GeoJSON, told: GeoJSON): boolean =>
  new DrawnPicture(drawn).looksAs(view, told);

/** What a source shows, for whoever has something new for it in each second. */
export class DrawnPicture {
  private readonly drawn: Looks;
  /** What was told since and looked the same from there, so that only what is new in a long way is looked at. */
  private told: Looks = new Map();
  private from = "";

  constructor(drawn: GeoJSON) {
    this.drawn = linesOf(drawn);
  }

  looksAs(view: SeenView, data: GeoJSON): boolean {
    const bbox = view.viewBbox();
    const here = { metresPerPx: (lat?: number) => view.metresPerPx(lat), viewBbox: () => bbox };
    if (String(bbox) !== this.from) this.told = new Map();
    this.from = String(bbox);
    const told = linesOf(data);
    const isSame = [...new Set([...this.drawn.keys(), ...told.keys()])].every((look) => {
      const [was, is, before] = [this.drawn, told, this.told].map((looks) => looks.get(look) ?? []) as [
        Lines,
        Lines,
        Lines,
      ];
      return covers(here, was, is, [...was, ...before]) && covers(here, is, was, is);
    });
    if (isSame) this.told = told;
    return isSame;
  }
}

/** By all that they are drawn with. */
function linesOf(data: GeoJSON): Looks {
  const lines = new Map<string, Line[]>();
  const features = data.type === "FeatureCollection" ? data.features : data.type === "Feature" ? [data] : [];
  for (const { geometry, properties } of features) {
    const look = JSON.stringify([geometry.type, properties]);
    lines.set(look, [...(lines.get(look) ?? []), ...cornersOf(geometry)]);
  }
  return lines;
}

function cornersOf(geometry: Feature["geometry"]): Lines {
  if (geometry.type === "Point") return [[geometry.coordinates]];
  if (geometry.type === "LineString") return [geometry.coordinates];
  if (geometry.type === "Polygon") return geometry.coordinates;
  throw new Error(`${geometry.type} does not move with the boat`);
}

/** Whether each corner of `lines` that is in sight lies on one of `others`, as those of `known` do. */
function covers(view: SeenView, others: Lines, lines: Lines, known: Lines): boolean {
  const latOf = new Map(known.flatMap((line) => line.map(([lon, lat]) => [lon, lat] as const)));
  return lines.every((line) =>
    line.every((corner, i) => {
      const [lon, lat] = corner;
      if (latOf.get(lon) === lat) return true;
      return (
        !isInSight(view, line.slice(Math.max(0, i - 1), i + 2)) || others.some((other) => isOn(view, other, corner))
      );
    }),
  );
}

function isOn(view: SeenView, line: Line, [lon = 0, lat = 0]: Position): boolean {
  const [perLon, perLat] = [metresPerDegLon(lat), metresPerDegLat(lat)];
  const leastM = LEAST_SEEN.px * view.metresPerPx(lat);
  const at = ([x = 0, y = 0]: Position) => [deltaLon(lon, x) * perLon, (y - lat) * perLat] as const;
  return line.some((corner, i) => {
    const [ax, ay] = at(line[i - 1] ?? corner);
    const [bx, by] = at(corner);
    const [dx, dy] = [bx - ax, by - ay];
    const length2 = dx * dx + dy * dy;
    const along = length2 === 0 ? 0 : clamp(-(ax * dx + ay * dy) / length2, 0, 1);
    return Math.hypot(ax + along * dx, ay + along * dy) < leastM;
  });
}

// Marks that stand beside one of the same kind from another source: both charted the same thing.
import type { GeoJsonFeature, Properties } from "../../data/features/feature.ts";
import { deltaLon, metresPerDegLat, metresPerDegLon } from "../../geo.ts";
import { ROCK_AT_SURFACE } from "../../hazards/hazardRelevance.ts";
import { isFiniteNumber } from "../../numbers.ts";

/** No twin lies farther away. */
export const TWIN_REACH_M = 40;
/** The marks on both sides of an entrance stand farther apart than that; one that is charted twice does not. */
const ENTRANCE_M = 10;
/** Of one latitude at the equator, where it is shortest: no band is lower than that. */
const BAND_DEG = TWIN_REACH_M / 110_574;

/** Classes of one kind count as the same mark. */
const KINDS: ReadonlyMap<unknown, string> = new Map([
  ["buoy", "buoy"],
  ["mooring", "buoy"],
  ["beacon", "beacon"],
  ["light", "light"],
  ["landmark", "landmark"],
  ["fog_signal", "fog"],
  ["wreck", "wreck"],
  ["rock", "rock"],
  ["obstruction", "obstruction"],
  ["pile", "pile"],
  ["platform", "platform"],
  ["harbour", "harbour"],
  ["anchorage", "anchorage"],
  ["pilot", "pilot"],
  ["rescue", "rescue"],
]);

/** Two surveys of one wreck differ by so much. */
const SAME_DEPTH_M = 0.5;

interface Placed {
  readonly lon: number;
  readonly lat: number;
  /** Of the water over it, metres. */
  readonly depth: number | null;
  /** Of a channel, as its category or the colour of its light tells; empty for none. */
  readonly side: string;
}

const sideOf = ({ cls, cat, lcol }: Properties): string => {
  const [, side = ""] = (typeof cat === "string" && /_(port|starboard)$/.exec(cat)) || [];
  return cls === "light" && (lcol === "R" || lcol === "G") ? lcol : side;
};

const bandOf = (lat: number): number => Math.floor(lat / BAND_DEG);

function placeOf({ geometry, properties }: GeoJsonFeature): (Placed & { readonly kind: string }) | null {
  const kind = KINDS.get(properties.cls);
  if (kind === undefined || geometry.type !== "Point") return null;
  const [lon, lat] = geometry.coordinates;
  const { depth, cat } = properties;
  const isAtSurface = kind === "rock" && typeof cat === "string" && ROCK_AT_SURFACE.has(cat);
  const side = sideOf(properties);
  return { lon, lat, kind, side, depth: isFiniteNumber(depth) ? depth : isAtSurface ? 0 : null };
}

/** Who takes the other one for it would sail over it. */
const isShoaler = (mark: Placed, other: Placed): boolean =>
  mark.depth !== null && other.depth !== null && mark.depth < other.depth - SAME_DEPTH_M;

/**
 * Those of `marks` that have a twin among `others`. A deeper danger is none, nor is the mark across an entrance: what the
 * others do not know would be left out.
 */
export function nearDuplicateMarks<Mark extends GeoJsonFeature>(
  marks: readonly Mark[],
  others: readonly GeoJsonFeature[],
): Set<Mark> {
  const bands = new Map<string, Placed[]>();
  for (const other of others) {
    const place = placeOf(other);
    if (!place) continue;
    const key = `${place.kind}/${bandOf(place.lat)}`;
    const band = bands.get(key);
    if (band) band.push(place);
    else bands.set(key, [place]);
  }
  const hasTwin = (mark: Mark): boolean => {
    const place = placeOf(mark);
    if (!place) return false;
    const { lon, lat, kind, side } = place;
    const isTwin = (other: Placed) => {
      const east = deltaLon(lon, other.lon) * metresPerDegLon(lat);
      const isOtherSide = side !== "" && other.side !== "" && side !== other.side;
      const apartM = Math.hypot(east, (other.lat - lat) * metresPerDegLat(lat));
      return apartM < (isOtherSide ? ENTRANCE_M : TWIN_REACH_M) && !isShoaler(place, other);
    };
    return [-1, 0, 1].some((step) => bands.get(`${kind}/${bandOf(lat) + step}`)?.some(isTwin));
  };
  return new Set(marks.filter(hasTwin));
}

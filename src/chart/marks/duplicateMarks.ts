// Marks that stand beside one of the same kind from another source: both charted the same thing.
import type { GeoJsonFeature } from "../../data/features/feature.ts";
import { deltaLon, metresPerDegLat, metresPerDegLon } from "../../geo.ts";

const NEAR_M = 40;
/** Of one latitude at the equator, where it is shortest: no band is lower than that. */
const BAND_DEG = NEAR_M / 110_574;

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

interface Placed {
  readonly lon: number;
  readonly lat: number;
}

const bandOf = (lat: number): number => Math.floor(lat / BAND_DEG);

function placeOf({ geometry, properties }: GeoJsonFeature): (Placed & { readonly kind: string }) | null {
  const kind = KINDS.get(properties.cls);
  if (kind === undefined || geometry.type !== "Point") return null;
  const [lon, lat] = geometry.coordinates;
  return { lon, lat, kind };
}

/** Those of `marks` that have a twin among `others`. */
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
    const { lon, lat, kind } = place;
    const isNear = (other: Placed) =>
      Math.hypot(deltaLon(lon, other.lon) * metresPerDegLon(lat), (other.lat - lat) * metresPerDegLat(lat)) < NEAR_M;
    return [-1, 0, 1].some((step) => bands.get(`${kind}/${bandOf(lat) + step}`)?.some(isNear));
  };
  return new Set(marks.filter(hasTwin));
}

// How much of a view official charts cover.
import { type OfficialArea, officialAt, officialIn } from "../../../src/data/bathymetry/officialAreas.ts";
import type { Bbox } from "../../../src/geo.ts";

export type OfficialCover = "all" | "part" | "none";

/** Looked at so many places along each side: a gap that slips through is too narrow to anchor in. */
const PLACES = 12;

export function officialCover(areas: readonly OfficialArea[], view: Bbox): OfficialCover {
  const near = areas.filter((area) => officialIn([area], view));
  if (near.length === 0) return "none";
  const [west, south, east, north] = view;
  const parts = Array.from({ length: PLACES + 1 }, (_, i) => i / PLACES);
  const isWhole = parts.every((right) =>
    parts.every((up) => officialAt(near, west + right * (east - west), south + up * (north - south))),
  );
  return isWhole ? "all" : "part";
}

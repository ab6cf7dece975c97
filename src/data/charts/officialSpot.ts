// What an official chart says of one spot: its sheet, its depths there, and how well they were surveyed.
import { isFiniteNumber } from "../../numbers.ts";
import { areaHolds, isArea } from "../geojson.ts";
import type { ChartObject, OfficialRegion } from "./officialCharts.ts";

/** Depths in metres below the region's datum, or the level in `nonTidal`. */
export type ChartedGround =
  | { readonly kind: "dredged"; readonly d1: number; readonly name: string }
  /** `d2` null: or deeper. */
  | { readonly kind: "area"; readonly d1: number; readonly d2: number | null }
  | { readonly kind: "land" | "unsurveyed" | "none" };

export interface ChartEdition {
  readonly edition: number;
  readonly update: number;
  readonly issueDate: string;
  readonly scale: number;
  /** Empty when it is not given. */
  readonly producer: string;
}

export interface OfficialSpot {
  readonly region: OfficialRegion;
  readonly cell: string;
  readonly cellInfo: ChartEdition | null;
  readonly what: ChartedGround;
  /** The category of the zone of confidence, from 1, the best, to 6, not assessed. */
  readonly catzoc: number | null;
  readonly surveyYears: { readonly from: number | null; readonly to: number | null } | null;
  /** The sheet counts its depths from this instead of the region's datum. */
  readonly otherDatum: string | null;
  /** A level without a tide, such as a lake's, that the depths here count from. */
  readonly nonTidal: string | null;
}

const textOf = (value: unknown): string | null => (typeof value === "string" && value !== "" ? value : null);
const numberOf = (value: unknown): number | null => (isFiniteNumber(value) ? value : null);

/** Null where none of the region's sheets lies. */
export function officialSpotOf(
  region: OfficialRegion,
  objects: readonly ChartObject[],
  lon: number,
  lat: number,
): OfficialSpot | null {
  const here = objects.filter(
    ({ geometry, properties }) => properties.r === region.id && isArea(geometry) && areaHolds(geometry, lon, lat),
  );
  const cover = here.find(({ properties }) => properties.k === "cover")?.properties;
  if (!cover) return null;
  const onSheet = here.flatMap(({ properties }) => (properties.c === cover.c ? [properties] : []));
  const quality = onSheet.find(({ k }) => k === "quality");
  const [from, to] = [numberOf(quality?.ys), numberOf(quality?.ye)];
  const nonTidal = onSheet.flatMap(({ k, nt }) => (k === "area" || k === "dredged" ? (textOf(nt) ?? []) : []))[0];
  return {
    region,
    cell: textOf(cover.c) ?? "",
    cellInfo: editionOf(cover),
    what: groundOf(onSheet),
    catzoc: numberOf(quality?.q),
    surveyYears: from === null && to === null ? null : { from, to },
    otherDatum: nonTidal === undefined ? textOf(cover.sd) : null,
    nonTidal: nonTidal ?? null,
  };
}

function editionOf({ e, u, i, s, p }: ChartObject["properties"]): ChartEdition | null {
  const issueDate = textOf(i);
  if (!isFiniteNumber(e) || !isFiniteNumber(u) || !isFiniteNumber(s) || issueDate === null) return null;
  return { edition: e, update: u, issueDate, scale: s, producer: textOf(p) ?? "" };
}

/** A channel that is kept deep says more than the area that it was dug into. */
function groundOf(onSheet: readonly ChartObject["properties"][]): ChartedGround {
  const withDepth = (kind: string) => onSheet.find(({ k, d1 }) => k === kind && isFiniteNumber(d1));
  const dredged = withDepth("dredged");
  if (isFiniteNumber(dredged?.d1)) return { kind: "dredged", d1: dredged.d1, name: textOf(dredged.n) ?? "" };
  const area = withDepth("area");
  if (isFiniteNumber(area?.d1)) return { kind: "area", d1: area.d1, d2: numberOf(area.d2) };
  const kind = (["land", "unsurveyed"] as const).find((one) => onSheet.some(({ k }) => k === one));
  return { kind: kind ?? "none" };
}

// The official chart rows of a release: a document of their own that is merged into the registry.
import { isRecord, listOf } from "../../json.ts";
import { FetchFailed } from "../blocks/fetchFailed.ts";
import { type OfficialArea, officialAt } from "./officialAreas.ts";
import type { BathyRegistry } from "./registry.ts";

const OFFICIAL_DOC_VERSION = 1;

export function officialDocRows(doc: unknown): readonly unknown[] {
  if (!isRecord(doc) || typeof doc.v !== "number" || !Array.isArray(doc.regions)) {
    throw new FetchFailed("invalid", "official-chart registry: not the registry");
  }
  if (doc.v !== OFFICIAL_DOC_VERSION) {
    const why = `version ${doc.v} is not one this build reads (${OFFICIAL_DOC_VERSION})`;
    throw new FetchFailed("update", `official-chart registry: ${why}`);
  }
  return doc.regions;
}

/** The registry document with the official rows at its end, in place of rows of the same id. */
export function withOfficialRows(json: unknown, rows: readonly unknown[]): unknown {
  if (!isRecord(json)) return json;
  const ids = new Set(rows.map((row) => (isRecord(row) ? row.id : undefined)));
  const own = listOf(json.regions);
  return { ...json, regions: [...own.filter((row) => !isRecord(row) || !ids.has(row.id)), ...rows] };
}

export function officialAreasOf({ regions }: Pick<BathyRegistry, "regions">): OfficialArea[] {
  return regions
    .filter(({ enc }) => enc)
    .map(({ bounds, footprint }) => ({ bounds, ...(footprint ? { footprint } : {}) }));
}

/** The datum of the official depths at a point, if the charts there agree. */
export function officialDatumAt(
  { regions }: Pick<BathyRegistry, "regions">,
  lon: number,
  lat: number,
): string | undefined {
  let datum: string | undefined;
  for (const row of regions) {
    if (!row.enc || !officialAt([row], lon, lat)) continue;
    if (datum !== undefined && datum !== row.enc.soundingDatum) return undefined;
    datum = row.enc.soundingDatum;
  }
  return datum;
}

// The product of official charts: its regions, from which zoom each of its layers shows, and what lies on a chart.
import type { Bbox } from "../../geo.ts";
import { isRecord, type JsonRecord, recordOf } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { FetchFailed } from "../blocks/fetchFailed.ts";
import type { GeoJsonFeature, Properties } from "../features/feature.ts";
import { validGeometry } from "../geojson.ts";
import { skipRow } from "../skippedRows.ts";

/** The drawn chart from the coarsest to the finest, and areas with what is known of them at one spot. */
export const CHART_LAYERS = ["overview", "coastal", "harbour"] as const;
const LAYERS = [...CHART_LAYERS, "detail"] as const;
export type OfficialLayer = (typeof LAYERS)[number];

export interface OfficialRegion {
  readonly id: string;
  readonly name: string;
  readonly bounds: Bbox;
  readonly soundingDatum: string;
  /** The file of its tiles. */
  readonly archive: string;
}

export interface OfficialChartsMeta {
  readonly regions: readonly OfficialRegion[];
  /** The map's zoom from which a layer shows. */
  readonly shownFrom: Readonly<Record<OfficialLayer, number>>;
}

/** What lies on a chart: `k` is its kind, `r` the region, depths are in metres below the region's datum. */
export interface ChartObject extends GeoJsonFeature {
  readonly properties: Properties & { readonly k: string; readonly r: string };
}

const refusal = (why: string): FetchFailed => new FetchFailed("invalid", why);

export function parseOfficialRegions({ regions, shown_from: shownFrom }: JsonRecord): OfficialChartsMeta {
  if (!Array.isArray(regions)) throw refusal("no regions");
  if (!isRecord(shownFrom)) throw refusal("no shown_from");
  const zoomOf = (layer: OfficialLayer): number => {
    const zoom = shownFrom[layer];
    if (!isFiniteNumber(zoom)) throw refusal(`no shown_from for ${layer}`);
    return zoom;
  };
  return {
    regions: regions.flatMap((row: unknown) => regionOf(recordOf(row)) ?? []),
    shownFrom: {
      overview: zoomOf("overview"),
      coastal: zoomOf("coastal"),
      harbour: zoomOf("harbour"),
      detail: zoomOf("detail"),
    },
  };
}

function regionOf({ id, name, bounds, sounding_datum: soundingDatum, archive }: JsonRecord): OfficialRegion | null {
  const skipped = (why: string): null => {
    skipRow("charts", `region ${String(id)}`, [why]);
    return null;
  };
  if (typeof id !== "string" || typeof name !== "string" || !isBounds(bounds)) return skipped("no id, name or bounds");
  if (typeof soundingDatum !== "string" || soundingDatum === "") return skipped("no sounding datum");
  if (typeof archive !== "string" || !/^[\w./-]+\.pmtiles$/.test(archive)) return skipped("no archive");
  return { id, name, bounds, soundingDatum, archive };
}

const isBounds = (value: unknown): value is Bbox =>
  Array.isArray(value) && value.length === 4 && value.every(isFiniteNumber);

function validObject(value: unknown): value is ChartObject {
  if (!isRecord(value) || value.type !== "Feature" || !isRecord(value.properties)) return false;
  const { k, r } = value.properties;
  return typeof k === "string" && typeof r === "string" && validGeometry(value.geometry);
}

/** As its readers are told of it. */
export const OFFICIAL_CHARTS = {
  product: "charts",
  layers: LAYERS,
  optional: [],
  meta: parseOfficialRegions,
  valid: validObject,
  archives: ({ regions }: OfficialChartsMeta) => regions,
};

/** The layer that is drawn at a zoom of the map. */
export function chartLayerAt({ shownFrom }: OfficialChartsMeta, zoom: number): (typeof CHART_LAYERS)[number] {
  return CHART_LAYERS.findLast((layer) => zoom >= shownFrom[layer]) ?? "overview";
}

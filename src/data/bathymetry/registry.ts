// The bathymetry registry: where every depth tile comes from.
import type { Bbox } from "../../geo.ts";
import { isRecord, type JsonRecord, listOf, recordOf } from "../../json.ts";
import { isPositiveNumber } from "../../numbers.ts";
import { isTileTemplate, isZoom } from "../blocks/tileKey.ts";
import { skipRow } from "../skippedRows.ts";
import { type BathyRow, isText, isWorded, type LayerTemplates, readRow, templatesOf } from "./registryRow.ts";

export interface RefusedRow {
  readonly id: string;
  readonly bounds: Bbox;
}

export interface BathyRegistry {
  /** Metres of elevation a code, for rows without their own. */
  readonly interval: number;
  readonly baseInterval: number;
  readonly layers: LayerTemplates;
  readonly baseLayers: LayerTemplates;
  readonly baseVersion?: string;
  readonly minzoom: number;
  readonly maxzoom: number;
  /** The deepest zoom of the base layer. */
  readonly baseMaxzoom: number;
  readonly regions: readonly BathyRow[];
  /** Rows that this build cannot read: their areas show as unreadable, never as the base layer. */
  readonly refused?: readonly RefusedRow[];
  readonly datum: string;
  readonly attribution: string;
  /** The base layer does not cover the whole world. */
  readonly basePartial?: true;
  /** Put in by the public viewer for tiles of its own. */
  readonly public?: { readonly root: string; readonly nativeMaxzoom: number; readonly stepM: number };
}

const SHOWN_PROBLEMS = 4;

export class BathyManifestError extends Error {
  override readonly name = "BathyManifestError";

  constructor(problems: readonly string[]) {
    const more = problems.length - SHOWN_PROBLEMS;
    const shown = problems.slice(0, SHOWN_PROBLEMS).join("; ");
    super(`Bathymetry manifest invalid — ${shown}${more > 0 ? ` (+${more} more)` : ""}`);
  }
}

/**
 * The registry of a document into which the official rows are merged. Footprint addresses begin with `root`. A row that
 * this build cannot read is passed over; anything else that is wrong throws `BathyManifestError`.
 */
export function parseRegistry(json: unknown, root: string): BathyRegistry {
  const document = recordOf(json);
  const base = recordOf(document.global_base);
  const { interval, minzoom, maxzoom, datum, attribution } = document;
  const { interval: baseInterval, maxzoom: baseMaxzoom, version: baseVersion, partial } = base;
  const layers = templatesOf(document.layers);
  const baseLayers = templatesOf(base.layers);
  const problems = [...(isRecord(json) ? [] : ["not a JSON object"]), ...documentProblems(document, base)];
  // Without a base zoom no row can be judged by it; the document fails anyway.
  const { regions, refused } = readRows(document.regions, isZoom(baseMaxzoom) ? baseMaxzoom : -1, root, problems);

  const whole =
    problems.length === 0 &&
    isPositiveNumber(interval) &&
    isPositiveNumber(baseInterval) &&
    layers &&
    baseLayers &&
    isZoom(minzoom) &&
    isZoom(maxzoom) &&
    isZoom(baseMaxzoom) &&
    isWorded(datum) &&
    isWorded(attribution);
  if (!whole) throw new BathyManifestError(problems);
  // The version key is made from the fields in this order.
  return {
    interval,
    baseInterval,
    layers: plainLayers(layers),
    baseLayers: plainLayers(baseLayers),
    ...(isText(baseVersion) ? { baseVersion } : {}),
    minzoom,
    maxzoom,
    baseMaxzoom,
    regions,
    ...(refused.length > 0 ? { refused } : {}),
    datum,
    attribution,
    ...(partial === true ? { basePartial: true } : {}),
  };
}

const plainLayers = ({ depth, uncertainty }: LayerTemplates): LayerTemplates => ({ depth, uncertainty });

function documentProblems(document: JsonRecord, base: JsonRecord): string[] {
  const { minzoom, maxzoom } = document;
  const layers = recordOf(document.layers);
  const baseLayers = recordOf(base.layers);
  const problems: readonly (readonly [refused: boolean, problem: string])[] = [
    [!isPositiveNumber(document.interval), "interval missing or invalid"],
    [!isZoom(minzoom), "minzoom missing or invalid"],
    [!isZoom(maxzoom), "maxzoom missing or invalid"],
    [isZoom(minzoom) && isZoom(maxzoom) && minzoom > maxzoom, "minzoom > maxzoom"],
    [!isRecord(document.layers), "layers missing"],
    [!isTileTemplate(layers.depth), "layers.depth missing or invalid"],
    [!isTileTemplate(layers.uncertainty), "layers.uncertainty missing or invalid"],
    [!isRecord(document.global_base), "global_base missing"],
    [!isZoom(base.maxzoom), "global_base.maxzoom missing or invalid"],
    [!isPositiveNumber(base.interval), "global_base.interval missing or invalid"],
    [!isTileTemplate(baseLayers.depth), "global_base.layers.depth missing or invalid"],
    [!isTileTemplate(baseLayers.uncertainty), "global_base.layers.uncertainty missing or invalid"],
    [base.partial !== undefined && typeof base.partial !== "boolean", "global_base.partial invalid"],
    [base.version !== undefined && !isText(base.version), "global_base.version invalid"],
    [!isWorded(document.datum), "datum missing"],
    [!isWorded(document.attribution), "attribution missing"],
    [!Array.isArray(document.regions), "regions missing"],
  ];
  return problems.filter(([refused]) => refused).map(([, problem]) => problem);
}

function readRows(
  rows: unknown,
  baseMaxzoom: number,
  root: string,
  problems: string[],
): { readonly regions: readonly BathyRow[]; readonly refused: readonly RefusedRow[] } {
  const regions: BathyRow[] = [];
  const refused: RefusedRow[] = [];
  let official = 0;
  for (const [index, json] of listOf(rows).entries()) {
    if (!isRecord(json)) {
      problems.push(`regions[${index}] not an object`);
      continue;
    }
    if (json.source_type === "enc") official += 1;
    const read = readRow(json, { index, official, baseMaxzoom, root });
    if ("row" in read) {
      regions.push(read.row);
      continue;
    }
    skipRow("bathymetry manifest", read.id, read.problems);
    if (read.bounds) refused.push({ id: read.id, bounds: read.bounds });
  }
  return { regions, refused };
}

// One row of the bathymetry registry: an area with finer depths than the base layer.
import type { Bbox } from "../../geo.ts";
import { isRecord, type JsonRecord, recordOf } from "../../json.ts";
import { isFiniteNumber, isPositiveNumber } from "../../numbers.ts";
import { isTileTemplate, isZoom } from "../blocks/tileKey.ts";
import type { AreaGeometry } from "../geojson.ts";

/** The labels of an official row's two sources: the chart itself and the survey under it. */
export const ENC_LABEL = "ENC";
export const SURVEY_LABEL = "BlueTopo";
/** Their depths count from the chart's sounding datum, those of all other sources from mean water. */
export const isOfficialSource = (label: string | undefined): boolean => label === ENC_LABEL || label === SURVEY_LABEL;

const FOOTPRINT_FILE = /^footprints\/[0-9a-f]{16}\.json$/;

/** Tile addresses under the bathymetry root, with {z}, {x} and {y} for the place. */
export interface LayerTemplates {
  readonly depth: string;
  readonly uncertainty: string;
  readonly coverage?: string;
  readonly contour?: string;
}

/** What an official chart row adds. */
export interface OfficialRow {
  readonly soundingDatum: string;
  readonly label: string;
  /** Under which the depth window names the chart's own depths, and the survey under them. */
  readonly sourceIndex: number;
  readonly surveyIndex: number;
}

export interface BathyRow {
  readonly id: string;
  readonly sourceType: "sdb" | "enc";
  readonly bounds: Bbox;
  readonly maxzoom: number;
  /** Metres a code; the registry's without one. */
  readonly interval?: number;
  readonly layers?: LayerTemplates;
  /** It has a tile wherever its bounds and zooms call for one. */
  readonly complete: boolean;
  readonly name?: string;
  readonly builtAt?: string;
  readonly enc?: OfficialRow;
  readonly footprintUrl?: string;
  /** Put in by a reader that holds the footprint's document. */
  readonly footprint?: AreaGeometry;
}

// Tests that the registry's own fields share

export const isText = (value: unknown): value is string => typeof value === "string" && value !== "";
export const isWorded = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";

function isBounds(value: unknown): value is Bbox {
  if (!Array.isArray(value) || value.length !== 4 || !value.every(isFiniteNumber)) return false;
  const [west = 0, south = 0, east = 0, north = 0]: number[] = value;
  return west < east && south < north && south >= -90 && north <= 90;
}

/** What the document says about a row besides its own fields. */
export interface RowPlace {
  /** Its position among the rows. */
  readonly index: number;
  /** Its number among the official rows, from 1; those that are refused count too. */
  readonly official: number;
  readonly baseMaxzoom: number;
  /** What footprint addresses begin with. */
  readonly root: string;
}

/** A row, or why this build cannot read it; its bounds then tell where nothing else may be shown either. */
export type ReadRow =
  { readonly row: BathyRow } | { readonly id: string; readonly problems: readonly string[]; readonly bounds?: Bbox };

export function readRow(json: JsonRecord, place: RowPlace): ReadRow {
  const { id, bounds, maxzoom } = json;
  const where = `regions[${place.index}]`;
  const problems = rowProblems(json, place.baseMaxzoom);
  if (problems.length === 0 && isText(id) && isBounds(bounds) && isZoom(maxzoom)) {
    return { row: rowOf(json, { id, bounds, maxzoom }, place) };
  }
  return {
    id: isText(id) ? id : where,
    problems: problems.map((problem) => `${where}${isText(id) ? ` (${id})` : ""}${problem}`),
    ...(isBounds(bounds) ? { bounds } : {}),
  };
}

function rowProblems(json: JsonRecord, baseMaxzoom: number): string[] {
  const { source_type: type, maxzoom, interval, layers: given, complete } = json;
  const layers = recordOf(given);
  const lacks = (layer: string) => given !== undefined && !isTileTemplate(layers[layer]);
  const wrong = (layer: string) => layers[layer] !== undefined && !isTileTemplate(layers[layer]);
  const official = type === "enc";
  const problems: readonly (readonly [refused: boolean, problem: string])[] = [
    [!isText(json.id), ".id missing"],
    [type !== undefined && type !== "sdb" && !official, ".source_type invalid"],
    [!isBounds(json.bounds), ".bounds missing or invalid"],
    [!isZoom(maxzoom) || maxzoom <= baseMaxzoom, ".maxzoom missing or invalid"],
    [interval !== undefined && !isPositiveNumber(interval), ".interval missing or invalid"],
    [lacks("depth"), ".layers.depth missing or invalid"],
    [lacks("uncertainty"), ".layers.uncertainty missing or invalid"],
    [wrong("coverage"), ".layers.coverage missing or invalid"],
    [wrong("contour"), ".layers.contour missing or invalid"],
    [complete !== undefined && typeof complete !== "boolean", ".complete invalid"],
    [official && !isWorded(json.sounding_datum), ".sounding_datum missing"],
    [official && json.datum_mode !== "cd", '.datum_mode must be "cd" (depths below the sounding datum)'],
    [official && !isTileTemplate(layers.depth), ".layers.depth required for ENC"],
    [official && !isTileTemplate(layers.coverage), ".layers.coverage required for ENC"],
    [
      official && !isTileTemplate(layers.uncertainty),
      ".layers.uncertainty required for ENC (the chart's survey quality)",
    ],
    [!official && layers.coverage !== undefined, ".layers.coverage is valid only on ENC rows"],
  ];
  return problems.filter(([refused]) => refused).map(([, problem]) => problem);
}

function rowOf(
  json: JsonRecord,
  { id, bounds, maxzoom }: Pick<BathyRow, "id" | "bounds" | "maxzoom">,
  { official, root }: RowPlace,
): BathyRow {
  const { interval, name, sounding_datum: soundingDatum, footprint } = json;
  const layers = templatesOf(json.layers);
  const builtAt = builtAtOf(json);
  const enc = json.source_type === "enc" && isText(soundingDatum);
  // The version key is made from the fields in this order.
  return {
    id,
    sourceType: enc ? "enc" : "sdb",
    bounds: [...bounds],
    maxzoom,
    ...(isFiniteNumber(interval) ? { interval } : {}),
    ...(layers ? { layers } : {}),
    complete: json.complete === true,
    ...(isText(name) ? { name } : {}),
    ...(builtAt === undefined ? {} : { builtAt }),
    ...(enc
      ? { enc: { soundingDatum, label: ENC_LABEL, sourceIndex: 2 * official - 1, surveyIndex: 2 * official } }
      : {}),
    ...(enc && isText(footprint) && FOOTPRINT_FILE.test(footprint) ? { footprintUrl: `${root}/${footprint}` } : {}),
  };
}

/** Nothing without both of the layers that every set has. */
export function templatesOf(layers: unknown): LayerTemplates | undefined {
  if (!isRecord(layers)) return undefined;
  const { depth, uncertainty, coverage, contour } = layers;
  if (!isTileTemplate(depth) || !isTileTemplate(uncertainty)) return undefined;
  return {
    depth,
    uncertainty,
    ...(isTileTemplate(coverage) ? { coverage } : {}),
    ...(isTileTemplate(contour) ? { contour } : {}),
  };
}

/** The row's own date, else that of its version. */
function builtAtOf({ built_at: own, version, versions }: JsonRecord): string | undefined {
  const of: unknown = Array.isArray(versions)
    ? versions.find((entry: unknown) => isRecord(entry) && entry.version === version)
    : undefined;
  const date = own ?? (isRecord(of) ? of.built_at : undefined);
  return isText(date) && !Number.isNaN(Date.parse(date)) ? date : undefined;
}

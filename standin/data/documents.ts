// The documents of a release: where depths, features, names and tides stand, and what they are.
import { RELIEF_DOC } from "../../src/chart/hachure/reliefGate.ts";
import { BATHY_DOCS, OFFICIAL_DOC, REGISTRY_DOC } from "../../src/data/bathymetry/dataRoots.ts";
import { OFFICIAL_CHARTS } from "../../src/data/charts/officialCharts.ts";
import { FEATURES_DOC, LAYERS } from "../../src/data/features/featuresProduct.ts";
import { tileBoundsAt } from "../../src/geo.ts";
import { CURRENTS_DOC } from "../../src/tide/currents/currentStations.ts";
import { EOT20_DOC } from "../../src/tide/eot20.ts";
import { NOAA_DOC, NOAA_FORMAT } from "../../src/tide/stations/stationTiles.ts";
import { CHART_DATUM } from "./area.ts";
import { FEATURE_SOURCES } from "./charted/chartedFeature.ts";
import { FEATURES_TILE, FEATURES_ZOOM, LAYER_ZOOMS, PIECES_ZOOM, tileOver } from "./charted/featureTiles.ts";
import { officialChartsDocument } from "./charted/officialCharts.ts";
import { SHEETS } from "./charted/officialRegions.ts";
import { currentsDocument } from "./currentStations.ts";
import { BASE_INTERVAL_M, SURVEY_INTERVAL_M, SURVEYS } from "./depths.ts";
import { reliefDocument } from "./reliefArchive.ts";
import { TIDE_ZOOM } from "./tideGrid.ts";
import { archiveName, hashOf, type TileSource } from "./tileSource.ts";

/** By their path under the data root. */
export type Documents = ReadonlyMap<string, unknown>;

/**
 * Builds the whole set in memory, by path. Later entries replace earlier ones with the same path,
 * so two sheets with equal footprints share one entry. A missing depth source makes the call throw
 * before a map is returned.
 */
export function documentsOf(sources: readonly TileSource[], built: string): Documents {
  return new Map<string, unknown>([
    ...SHEETS.map(({ footprint }) => [`${BATHY_DOCS}/${footprintPath(footprint)}`, footprint] as const),
    ...depthDocuments(sources, built),
    [`${OFFICIAL_CHARTS.product}/v1/tiles.json`, officialChartsDocument(sources, built)],
    [FEATURES_DOC, { ...productDocument("features", FEATURE_FORMS, LAYER_ZOOMS, built), cuts: CUTS }],
    ["names/v1/tiles.json", productDocument("names", { names: "json" }, { names: FEATURES_ZOOM }, built)],
    [EOT20_DOC, { format: "quillomarn-eot20-tiles", schema: 1, block_zoom: TIDE_ZOOM }],
    ...reliefDocuments(sources, built),
    [CURRENTS_DOC, currentsDocument()],
    [NOAA_DOC, { format: NOAA_FORMAT, schema: 1, block_zoom: TIDE_ZOOM }],
  ]);
}

/**
 * Gives land the ending json and the other layers fbin. The endings go straight into the tile
 * paths, so they have to match the form in which the tiles are written.
 */
const FEATURE_FORMS = Object.fromEntries(LAYERS.map((layer) => [layer, layer === "land" ? "json" : "fbin"]));
/**
 * Without a source of the cadence "art" the relief document is left out of the map altogether,
 * rather than put there empty.
 */
function reliefDocuments(sources: readonly TileSource[], built: string): [string, unknown][] {
  const hills = sources.find(({ cadence }) => cadence === "art");
  return hills ? [[RELIEF_DOC, reliefDocument(hills, built)]] : [];
}

const CUTS = { official: PIECES_ZOOM, osm: PIECES_ZOOM };

/**
 * The name comes from the content, so a changed footprint gets a new path. The map key and the
 * region's footprint field both go through here and so agree. The hash is of the JSON text, in
 * which the order of the properties counts.
 */
const footprintPath = (footprint: object): string => `footprints/${hashOf(JSON.stringify(footprint))}.json`;

function depthDocuments(sources: readonly TileSource[], built: string): [string, unknown][] {
  // Looks a source up by its full key and throws if there is none, so that no depth document names
  // an archive that the release lacks.
  const archive = (name: string): string => {
    const source = sources.find(({ key }) => key === `${BATHY_DOCS}/${name}`);
    if (!source) throw new Error(`no source ${name}`);
    return `${archiveName(source)}`;
  };
  // The braces around z, x and y have no dollar sign before them, so they stay in the text as
  // places to fill in.
  const template = (name: string) => `${archive(name)}/{z}/{x}/{y}.png`;
  // One name asks for two archives: "survey/bay" needs "survey/bay-sigma" beside it, or the lookup
  // throws.
  const layers = (name: string) => ({ depth: template(name), uncertainty: template(`${name}-sigma`) });
  // The order of the fields matters: what SURVEYS says replaces the id and source_type above it,
  // while complete and built_at come after it and win.
  const survey = (id: keyof typeof SURVEYS) => ({
    id,
    source_type: "sdb",
    ...SURVEYS[id],
    complete: true,
    built_at: built,
  });
  // The version of the base is cut out of its archive's name by length, five characters in front
  // and eight behind: "base-ab12.pmtiles" gives "ab12". A change in how archives are named has to
  // be followed here. The base layers themselves have paths without a version.
  const registry = {
    interval: SURVEY_INTERVAL_M,
    minzoom: 0,
    maxzoom: SURVEYS.bay.maxzoom,
    // Those of rows without their own.
    layers: layers("survey/area"),
    global_base: {
      maxzoom: FEATURES_ZOOM,
      interval: BASE_INTERVAL_M,
      layers: { depth: "base/{z}/{x}/{y}.png", uncertainty: "base-sigma/{z}/{x}/{y}.png" },
      partial: true,
      version: archive("base").slice("base-".length, -".pmtiles".length),
    },
    datum: "Mean water",
    attribution: "Imagined survey",
    regions: [{ ...survey("bay"), layers: layers("survey/bay") }, survey("area")],
  };
  // A sheet takes three archives, all named after its depths: the depths, their "-sigma" and their
  // "-cover". Its footprint is given as a path, under which documentsOf places the footprint
  // itself.
  const official = SHEETS.map(({ id, name, bounds, footprint, depths }) => ({
    id,
    source_type: "enc",
    name,
    bounds,
    maxzoom: SURVEYS.bay.maxzoom,
    interval: SURVEY_INTERVAL_M,
    sounding_datum: CHART_DATUM,
    datum_mode: "cd",
    footprint: footprintPath(footprint),
    complete: true,
    built_at: built,
    layers: { ...layers(depths), coverage: template(`${depths}-cover`) },
  }));
  return [
    [`${BATHY_DOCS}/${REGISTRY_DOC}`, registry],
    [`${BATHY_DOCS}/${OFFICIAL_DOC}`, { v: 1, regions: official }],
  ];
}

/** A product that is published as tiles, each layer in its own form. */
function productDocument(
  product: string,
  forms: Readonly<Record<string, string>>,
  zooms: Readonly<Record<string, number>>,
  built: string,
): object {
  // Makes a record with the same layers as the forms, so that layers, tiles and content cannot
  // differ in which layers they name.
  const each = <Value>(of: (layer: string, form: string) => Value) =>
    Object.fromEntries(Object.entries(forms).map(([layer, form]) => [layer, of(layer, form)]));
  // For names with the form json, the layer path becomes "names/names/{z}/{x}/{y}.json". Under
  // tiles each layer lists a single tile without the first number of its place, so 12, 5, 7 would
  // become "5/7"; a layer missing from the zooms falls back to FEATURES_ZOOM.
  return {
    maxzoom: FEATURES_ZOOM,
    zooms,
    layers: each((layer, form) => `${product}/${layer}/{z}/{x}/{y}.${form}`),
    tiles: each((layer) => [
      tileOver(zooms[layer] ?? FEATURES_ZOOM)
        .slice(1)
        .join("/"),
    ]),
    content: each((layer, form) => `c/${layer}/{z}/{x}/{y}.${form}`),
    coverage: "regional",
    regions: [{ bounds: tileBoundsAt(...FEATURES_TILE) }],
    sources: FEATURE_SOURCES,
    built,
  };
}

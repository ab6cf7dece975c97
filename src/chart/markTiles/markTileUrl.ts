// Addresses of the map's tiles of marks, names and soundings, written by the page and read by the worker that makes them.

export const MARK_SCHEME = "qmtile";

const LAYERS = {
  features: ["official", "osm", "land", "hazard-dots"],
  names: ["names", "lettering", "mark-labels"],
  charts: ["enc", "charted", "figures"],
} as const;

export type MarkProduct = keyof typeof LAYERS;
export type MarkTileLayer = (typeof LAYERS)[MarkProduct][number];

/** Zooms of the map at which things begin to show, and to which their tiles are made. */
export const MARK_ZOOMS = {
  marks: 9,
  marksMax: 14,
  landMax: 16,
  landmarks: 11,
  churches: 13,
  structures: 12,
  /** Along leading lines. */
  bearings: 12,
  soundings: 10,
  markLabels: 13,
  /** Names keep to land or water. */
  ground: 9,
  bold: 9,
  /** By rank. */
  names: [3, 6, 8, 10, 12, 13],
} as const;

/** Which official charts count: all of them where null. */
export type ChartRegions = ReadonlySet<string> | null;

/** In pixels of the request's zoom. */
export interface TilePad {
  readonly x: number;
  readonly y: number;
}

export interface MarkTileRequest {
  readonly product: MarkProduct;
  readonly layer: MarkTileLayer;
  readonly z: number;
  readonly x: number;
  readonly y: number;
  readonly regions: ChartRegions;
  /** The depth of the boat's keel: how deep a hazard may lie and still count. */
  readonly keelM: number;
  readonly shallowM: number;
  /** No official charts. */
  readonly publicOnly: boolean;
  /** A margin of tiles that are asked for within the worker. */
  readonly pad?: TilePad;
}

/** As the map's renderer takes it. */
export interface VectorSource {
  readonly type: "vector";
  readonly tiles: string[];
  readonly minzoom: number;
  readonly maxzoom: number;
  readonly attribution?: string;
}

/** `edition`: another one makes other addresses, which the map fetches anew. */
export const servedTileUrl = (product: MarkProduct, layer: MarkTileLayer, edition: string | number): string =>
  `${MARK_SCHEME}://${product}/${layer}/{z}/{x}/{y}.mvt?e=${edition}`;

const regionList = (regions: readonly string[] | null): string =>
  regions ? regions.map(encodeURIComponent).join(",") : "*";

export const servedHazardDotUrl = (edition: string | number, keelM: number): string =>
  `${servedTileUrl("features", "hazard-dots", edition)}&k=${keelM}`;

/** What the tiles of official charts and names depend on. */
export interface ServedCharts {
  readonly edition: string | number;
  readonly regions: readonly string[] | null;
}

export const servedNamesUrl = (
  layer: (typeof LAYERS.names)[number],
  { edition, regions }: ServedCharts,
  shallowM: number,
): string => `${servedTileUrl("names", layer, edition)}&r=${regionList(regions)}&s=${shallowM}`;

export const servedChartUrl = ({ edition, regions }: ServedCharts): string =>
  `${servedTileUrl("charts", "enc", edition)}&r=${regionList(regions)}`;

export const servedChartedUrl = ({ edition, regions }: ServedCharts): string =>
  `${servedTileUrl("charts", "charted", edition)}&r=${regionList(regions)}`;

export const servedChartFigureUrl = ({ edition, regions }: ServedCharts, shallowM: number): string =>
  `${servedTileUrl("charts", "figures", edition)}&r=${regionList(regions)}&s=${shallowM}`;

const source = (url: string, minzoom: number, maxzoom: number): VectorSource => ({
  type: "vector",
  tiles: [url],
  minzoom,
  maxzoom,
});

export function servedFeatureSource(
  layer: Exclude<(typeof LAYERS.features)[number], "hazard-dots">,
  edition: string | number,
  attribution?: string,
): VectorSource {
  const maxzoom = layer === "land" ? MARK_ZOOMS.landMax : MARK_ZOOMS.marksMax;
  return {
    ...source(servedTileUrl("features", layer, edition), MARK_ZOOMS.marks, maxzoom),
    ...(attribution !== undefined && { attribution }),
  };
}

export const servedHazardDotSource = (edition: string | number, keelM: number): VectorSource =>
  source(servedHazardDotUrl(edition, keelM), 0, MARK_ZOOMS.marksMax);

export const servedNamesSource = (
  layer: (typeof LAYERS.names)[number],
  charts: ServedCharts,
  shallowM: number,
): VectorSource => source(servedNamesUrl(layer, charts, shallowM), 0, MARK_ZOOMS.landMax);

export const servedChartSource = (charts: ServedCharts): VectorSource =>
  source(servedChartUrl(charts), 0, MARK_ZOOMS.marksMax);

export const servedChartedSource = (charts: ServedCharts): VectorSource =>
  source(servedChartedUrl(charts), 0, MARK_ZOOMS.marksMax);

export const servedChartFigureSource = (charts: ServedCharts, shallowM: number): VectorSource =>
  source(servedChartFigureUrl(charts, shallowM), 0, MARK_ZOOMS.landMax);

/** The tile without anything of official charts; null where nothing is left. */
export function publicMarkUrl(url: string): string | null {
  const [, product, layer] = /^qmtile:\/\/([a-z]+)\/([a-z-]+)\//.exec(url) ?? [];
  if (product === "charts" || (product === "features" && layer === "official")) return null;
  if (product === "names") return `${url.replace(/&r=[^&]*/, "")}&p=1`;
  return layer === "osm" || layer === "hazard-dots" ? `${url}&p=1` : url;
}

const ADDRESS = /^qmtile:\/\/([a-z]+)\/([a-z-]+)\/(\d{1,2})\/(\d{1,9})\/(\d{1,9})(?:\.mvt)?(?:\?(.*))?$/;

/** Throws an error that names the address. */
export function parseMarkTileUrl(url: string): MarkTileRequest {
  const [, product = "", layer = "", z, x, y, query = ""] = ADDRESS.exec(url) ?? [];
  if (!isProduct(product)) throw new Error(`bad ${MARK_SCHEME} URL: ${url}`);
  if (!isLayerOf(product, layer)) {
    throw new Error(`bad ${product === "features" ? "feature" : product} layer: ${layer}`);
  }
  const values = new Map(query.split("&").map((pair) => cutAt(pair, "=")));
  const keelM = Number(values.get("k") ?? 0);
  const shallowM = Number(values.get("s") ?? Number.POSITIVE_INFINITY);
  return {
    product,
    layer,
    z: Number(z),
    x: Number(x),
    y: Number(y),
    regions: regionsOf(values.get("r"), product),
    keelM: Number.isFinite(keelM) ? keelM : 0,
    shallowM: Number.isNaN(shallowM) ? Number.POSITIVE_INFINITY : shallowM,
    publicOnly: values.get("p") === "1",
  };
}

function regionsOf(text: string | undefined, product: MarkProduct): ChartRegions {
  if (text === undefined) return product === "names" ? new Set() : null;
  if (text === "*") return null;
  return new Set(
    text
      .split(",")
      .filter((id) => id !== "")
      .map(decodeURIComponent),
  );
}

function cutAt(text: string, mark: string): [before: string, after: string] {
  const at = text.indexOf(mark);
  return at < 0 ? [text, ""] : [text.slice(0, at), text.slice(at + 1)];
}

const isProduct = (text: string): text is MarkProduct => Object.hasOwn(LAYERS, text);

const isLayerOf = (product: MarkProduct, layer: string): layer is MarkTileLayer =>
  (LAYERS[product] as readonly string[]).includes(layer);

// The manifest of a product that is published as tiles: its layers, which tiles exist and where they stand.
import { isRecord, type JsonRecord, recordOf } from "../../json.ts";
import { FetchFailed } from "../blocks/fetchFailed.ts";
import { isTileTemplate, isZoom } from "../blocks/tileKey.ts";

/** What sets one tiled product apart from another. */
export interface TiledProduct<Layer extends string, Meta, Item> {
  /** The first part of its paths. */
  readonly product: string;
  readonly layers: readonly Layer[];
  /** Layers that a manifest may lack. */
  readonly optional: readonly Layer[];
  /** Reads the product's own fields; may throw `FetchFailed`. */
  readonly meta: (manifest: JsonRecord) => Meta;
  readonly valid: (feature: unknown) => feature is Item;
  /** What is done to a tile's features once they are decoded. */
  readonly held: (features: readonly Item[]) => readonly Item[];
}

export interface TiledManifest<Layer extends string = string, Meta = unknown> {
  /** Tile templates; empty for a layer that the product does not have. */
  readonly layers: Readonly<Record<Layer, string>>;
  /** The tiles that exist at the layer's data zoom, written "x/y". */
  readonly index: Readonly<Record<Layer, ReadonlySet<string>>>;
  readonly zooms: Readonly<Record<Layer, number>>;
  /** The deeper zoom at which a layer is published in smaller pieces as well. */
  readonly cuts: Readonly<Partial<Record<Layer, number>>>;
  /** No layer lies deeper. */
  readonly zoom: number;
  readonly content: { readonly templates: Readonly<Record<Layer, string>> };
  readonly version?: string;
  /** The product's own fields. */
  readonly meta: Meta;
}

/** A layer that the product has. */
interface PresentLayer {
  readonly template: string;
  readonly zoom: number;
  readonly index: ReadonlySet<string>;
  /** What else the manifest says about it, checked once all layers are known. */
  content: unknown;
  cut?: number;
}

const refusal = (why: string): FetchFailed => new FetchFailed("invalid", why);
/** A path in which the tile's place follows that of its layer. */
const isPlaced = (value: unknown): value is string => typeof value === "string" && value.includes("/{z}");

/** Throws `FetchFailed` with the first fault found. */
export function parseTiledManifest<Layer extends string, Meta, Item>(
  product: TiledProduct<Layer, Meta, Item>,
  json: unknown,
): TiledManifest<Layer, Meta> {
  const manifest = recordOf(json);
  const { maxzoom, built } = manifest;
  if (!isZoom(maxzoom)) throw refusal("no data zoom");
  const present = new Map<Layer, PresentLayer>();
  for (const layer of product.layers) {
    const read = readLayer(manifest, layer, maxzoom, product.optional.includes(layer));
    if (read) present.set(layer, read);
  }
  if ([...present.values()].some(({ content }) => !isPlaced(content))) throw refusal("no content templates");
  takeBinary(present, manifest.binary);
  takeCuts(present, manifest.cuts);

  const each = <Value>(of: (layer: PresentLayer | undefined) => Value) =>
    Object.fromEntries(product.layers.map((layer) => [layer, of(present.get(layer))])) as Record<Layer, Value>;
  const cuts: Partial<Record<Layer, number>> = {};
  for (const [layer, { cut }] of present) if (cut !== undefined) cuts[layer] = cut;
  return {
    layers: each((layer) => layer?.template ?? ""),
    index: each((layer) => layer?.index ?? new Set()),
    zooms: each((layer) => layer?.zoom ?? maxzoom),
    cuts,
    zoom: maxzoom,
    content: { templates: each((layer) => (isPlaced(layer?.content) ? layer.content : "")) },
    ...(typeof built === "string" ? { version: built } : {}),
    meta: product.meta(manifest),
  };
}

/** Nothing for an optional layer that the product does not have whole. */
function readLayer(manifest: JsonRecord, layer: string, maxzoom: number, optional: boolean): PresentLayer | undefined {
  const template = recordOf(manifest.layers)[layer];
  const zoom = manifest.zooms === undefined ? maxzoom : recordOf(manifest.zooms)[layer];
  const index = tileIndex(recordOf(manifest.tiles)[layer]);
  const content = recordOf(manifest.content)[layer];
  if (isTileTemplate(template) && isZoom(zoom, maxzoom) && index && (!optional || isPlaced(content))) {
    return { template, zoom, index, content };
  }
  if (optional) return undefined;
  if (!isZoom(zoom, maxzoom)) throw refusal(`no ${layer} data zoom`);
  throw refusal(`no ${layer} tile ${isTileTemplate(template) ? "index" : "template"}`);
}

function tileIndex(value: unknown): ReadonlySet<string> | undefined {
  const valid = Array.isArray(value) && value.every((key) => typeof key === "string" && /^\d+\/\d+$/.test(key));
  return valid ? new Set(value) : undefined;
}

/** Tiles in the byte form take the place of those in text. */
function takeBinary(present: ReadonlyMap<string, PresentLayer>, binary: unknown): void {
  if (binary === undefined) return;
  if (!isRecord(binary) || !isRecord(binary.content)) throw refusal("binary is not an object");
  for (const [layer, read] of present) {
    const template = binary.content[layer];
    if (template === undefined) continue;
    if (!isPlaced(template)) throw refusal(`no ${layer} binary template`);
    read.content = template;
  }
}

function takeCuts(present: ReadonlyMap<string, PresentLayer>, cuts: unknown): void {
  if (cuts === undefined) return;
  if (!isRecord(cuts)) throw refusal("cuts is not an object");
  for (const [layer, read] of present) {
    const cut = cuts[layer];
    if (cut === undefined) continue;
    if (!isZoom(cut) || cut <= read.zoom) throw refusal(`no ${layer} cut zoom`);
    read.cut = cut;
  }
}

/** Where a layer's tiles stand, under the product's own path. */
export function placePrefix<Layer extends string>({ content }: TiledManifest<Layer>, layer: Layer): string {
  return content.templates[layer].split("/{z}", 1)[0] ?? "";
}

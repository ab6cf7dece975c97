// The manifest of a product that is published as tiles, or as archives of tiles.
import { API_ROOT } from "../../src/data/bathymetry/dataRoots.ts";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import { isTileTemplate, isZoom } from "../../src/data/blocks/tileKey.ts";
import { parseTiledManifest, type TiledManifest, type TiledProduct } from "../../src/data/features/tiledManifest.ts";
import type { Bbox } from "../../src/geo.ts";
import { type JsonRecord, recordOf } from "../../src/json.ts";
import type { BlockClient } from "../blocks/blockClient.ts";
import { readReleaseDoc } from "../blocks/blockReads.ts";

/**
 * `held` is left out of what it extends and declared again as optional, so a product that keeps
 * its features as they come need not give one. Whether `archives` is there decides how the
 * manifest is parsed.
 */
export interface ProductDescription<Layer extends string, Meta, Item>
  extends Omit<TiledProduct<Layer, Meta, Item>, "held"> {
  /** What its reader is called in the log. The words for failed reads go by it too. */
  readonly label: string;
  /** What is done to a tile's features before they are kept. */
  readonly held?: (features: readonly Item[], meta: Meta) => readonly Item[];
  /** The manifest's file, "tiles.json" unless given. */
  readonly manifest?: string;
  /** Of a product that is published as archives: their paths, and what each covers. */
  readonly archives?: (meta: Meta) => readonly { readonly bounds: Bbox; readonly archive: string }[];
}

export interface ProductArchive {
  readonly bounds: Bbox;
  /**
   * Without a slash at the end: the tile list appends `/zoom/x/y.json.gz` to it.
   */
  readonly url: string;
}

export interface ProductManifest<Layer extends string = string, Meta = unknown> extends TiledManifest<Layer, Meta> {
  /**
   * Where this is set, even to an empty list, tiles are listed from the archives' bounds and
   * `index` is not consulted.
   */
  readonly archives?: readonly ProductArchive[];
}

/** Throws a `FetchFailed`. */
export async function readProductManifest<Layer extends string, Meta, Item>(
  description: ProductDescription<Layer, Meta, Item>,
  client: BlockClient,
): Promise<ProductManifest<Layer, Meta>> {
  const path = `${description.product}/v1/${description.manifest ?? "tiles.json"}`;
  const document = await readReleaseDoc(path, "view", undefined, client);
  if (document === undefined) throw new FetchFailed("missing", `${path} is not in the block release`);
  if (description.archives) return archivedManifest(description, description.archives, document);
  // The parser needs a `held`, which a description may lack. This one hands the features back
  // unchanged, and stands after the spread so that it also replaces the description's own.
  return parseTiledManifest({ ...description, held: (features: readonly Item[]) => features }, document);
}

const refusal = (why: string): FetchFailed => new FetchFailed("invalid", why);

function archivedManifest<Layer extends string, Meta, Item>(
  { product, layers, meta }: ProductDescription<Layer, Meta, Item>,
  archivesOf: NonNullable<ProductDescription<Layer, Meta, Item>["archives"]>,
  document: unknown,
): ProductManifest<Layer, Meta> {
  const json = recordOf(document);
  const { maxzoom, built } = json;
  // Checked before the layers, because it is the zoom of each layer when the document has no
  // `zooms`, and is passed along when a layer's own zoom is checked.
  if (!isZoom(maxzoom)) throw refusal("no data zoom");
  const field = (name: string): JsonRecord => recordOf(json[name]);
  const zoomOf = (layer: Layer): number => {
    // Once the document has `zooms`, a layer left out of it is refused; it does not fall back to
    // `maxzoom`.
    const zoom = json.zooms === undefined ? maxzoom : field("zooms")[layer];
    if (!isZoom(zoom, maxzoom)) throw refusal(`no ${layer} data zoom`);
    return zoom;
  };
  const templateOf = (layer: Layer): string => {
    const template = field("layers")[layer];
    if (!isTileTemplate(template)) throw refusal(`no ${layer} tile template`);
    return template;
  };
  // Runs over the description's layers, not the document's: a layer that only the document knows
  // is ignored, and one that it lacks ends in a refusal.
  const each = <Value>(of: (layer: Layer) => Value) =>
    Object.fromEntries(layers.map((layer) => [layer, of(layer)])) as Record<Layer, Value>;
  const own = meta(json);
  // Stays empty, so layers of archives are listed at their own zoom and never in pieces.
  const cuts: Partial<Record<Layer, number>> = {};
  // The empty index sets and templates only fill the shape that tiled manifests share. They do no
  // harm because `archives` is set too; without it, a lookup in an empty index would leave out
  // every tile.
  return {
    zooms: each(zoomOf),
    layers: each(templateOf),
    index: each(() => new Set<string>()),
    content: { templates: each(() => "") },
    cuts,
    zoom: maxzoom,
    ...(typeof built === "string" && { version: built }),
    meta: own,
    archives: archivesOf(own).map(({ bounds, archive }) => ({ bounds, url: `${API_ROOT}/${product}/v1/${archive}` })),
  };
}

// What the charted hazards are read from: the features manifest, the bathymetry registry and the pieces of features.

import { b64url, fromB64url } from "../../bytes.ts";
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import type { DocAnswer } from "../../data/blocks/answers.ts";
import type { TileKey } from "../../data/blocks/tileKey.ts";
import type { ChartFeature } from "../../data/features/feature.ts";
import {
  FEATURES_DOC,
  FEATURES_PRODUCT,
  type FeaturesLayer,
  type FeaturesMeta,
  type MARK_LAYERS,
  validFeature,
} from "../../data/features/featuresProduct.ts";
import { withLightsOnMarks } from "../../data/features/lightsOnMarks.ts";
import { decodeTile } from "../../data/features/productTile.ts";
import { parseTiledManifest, type TiledManifest } from "../../data/features/tiledManifest.ts";
import { type BlockUse, type ReaderBlocks, tileName } from "../coreBlocks/blockUse.ts";
import { HeldRegistry, REGISTRY_DOCS, REGISTRY_UNREADABLE, unreadRegistry } from "../coreBlocks/heldRegistry.ts";
import { LastParsed } from "../coreBlocks/lastParsed.ts";

export type MarkLayer = (typeof MARK_LAYERS)[number];

export const SOURCES: Readonly<Record<MarkLayer, string>> = {
  official: "features/v1/c/official",
  osm: "features/v1/c/osm",
};

/** Begins the text kept for a tile in the byte form; any other begins with "j". */
const BYTE_FORM = "b";

export const HAZ_USE: BlockUse = {
  name: "haz",
  cadences: ["ground", "osm"],
  sources: Object.values(SOURCES),
  docs: [FEATURES_DOC, ...REGISTRY_DOCS],
  unread: (release) => [...unreadRegistry(release), ...(featuresOf(release.doc(FEATURES_DOC)) ? [] : [FEATURES_DOC])],
  keepBytes: 4 * 1024 * 1024,
  pins: true,
  pinZoom: 11,
  retry: { firstMs: 5_000, capMs: 30_000 },
  text: (bytes, _, kind) => `${kind === "fbin" ? BYTE_FORM : "j"}${b64url(bytes)}`,
};

export type FeaturesManifest = TiledManifest<FeaturesLayer, FeaturesMeta>;

const featuresOf = (doc: DocAnswer): FeaturesManifest | undefined =>
  typeof doc === "object" ? new LastParsed(parseFeatures).of(doc.json) : undefined;
const parseFeatures = (doc: unknown): FeaturesManifest => parseTiledManifest(FEATURES_PRODUCT, doc);

/** "none" comes with a problem that says why. */
type Known<Value> = Value | "none" | "not yet";

interface Piece {
  /** The block it was read from. */
  readonly block: string;
  readonly features: readonly ChartFeature[];
}

export class HazardPieces {
  readonly #blocks: ReaderBlocks;
  #pieces = new Map<string, Piece>();
  readonly #manifest = new LastParsed(parseFeatures);
  readonly #registry: HeldRegistry;

  constructor(blocks: ReaderBlocks) {
    this.#blocks = blocks;
    this.#registry = new HeldRegistry(blocks);
  }

  /** How many pieces are in memory. */
  get held(): number {
    return this.#pieces.size;
  }

  manifest(problems: string[]): Known<FeaturesManifest> {
    const doc = this.#blocks.doc(FEATURES_DOC);
    if (doc === "not yet") return doc;
    if (doc === "none") {
      problems.push("the release has no features manifest");
      return doc;
    }
    const manifest = this.#manifest.of(doc.json);
    if (!manifest) problems.push("the features manifest is not one this build reads");
    return manifest ?? "none";
  }

  registry(problems: string[]): Known<BathyRegistry> {
    const registry = this.#registry.read();
    if (registry === "none") problems.push(REGISTRY_UNREADABLE);
    return registry;
  }

  /** The features of a piece, none while it is not held. Throws when it does not decode, and tries again next time. */
  features(key: TileKey): readonly ChartFeature[] {
    const block = this.#blocks.locate(key);
    if (block === undefined) return [];
    const name = tileName(key);
    const known = this.#pieces.get(name);
    if (known?.block === block) return known.features;
    const text = this.#blocks.tile(key);
    // Not remembered: a damaged block is let go when it is read, and comes back under the same id.
    if (text === undefined) return [];
    const features = decoded(text);
    this.#pieces.set(name, { block, features });
    return features;
  }

  /** Drops every other piece. */
  keepOnly(keys: readonly TileKey[]): void {
    const names = new Set(keys.map(tileName));
    for (const name of this.#pieces.keys()) if (!names.has(name)) this.#pieces.delete(name);
  }
}

function decoded(text: string): readonly ChartFeature[] {
  const { features } = decodeTile(fromB64url(text.slice(1)), validFeature, text.startsWith(BYTE_FORM) ? "bin" : "json");
  return withLightsOnMarks(features);
}

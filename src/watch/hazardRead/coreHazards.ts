// The charted hazards about the boat, read out of the chart release with no page open.
import { officialDatumAt } from "../../data/bathymetry/officialRows.ts";
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import type { BathyRow } from "../../data/bathymetry/registryRow.ts";
import type { TileKey } from "../../data/blocks/tileKey.ts";
import { type ChartedHazard, featureBbox, noticeHazardPoints } from "../../data/features/chartedHazards.ts";
import type { ChartFeature } from "../../data/features/feature.ts";
import { FEATURES_DOC, MARK_LAYERS } from "../../data/features/featuresProduct.ts";
import { placePrefix } from "../../data/features/tiledManifest.ts";
import { coverRange, wrapTileX } from "../../data/tiles/tileGrid.ts";
import { errorMessage } from "../../errorMessage.ts";
import { type Bbox, bboxesCover, bboxIntersects, distanceM, type LatLon, padBbox } from "../../geo.ts";
import { hazardNoticeId } from "../../hazards/hazardParts.ts";
import type { PartContext } from "../context.ts";
import { CoreBlocks } from "../coreBlocks/coreBlocks.ts";
import { OFFICIAL_PATH, REGISTRY_PATH, withFootprints } from "../coreBlocks/heldRegistry.ts";
import type { ReleaseRead } from "../coreBlocks/releaseRead.ts";
import type { KeyValueStore } from "../coreBlocks/useStore.ts";
import type { CoreInput } from "../input.ts";
import { type FeaturesManifest, HAZ_USE, HazardPieces, type MarkLayer, SOURCES } from "./hazardPieces.ts";

/** The window reaches as far as the boat travels in so many minutes, and at least so far. */
const HAZARD_WINDOW_MIN = 10;
const HAZARD_WINDOW_MIN_M = 2_000;
/** It is laid anew once the boat has crossed this part of it, or goes so much faster. */
const CROSSED = 1 / 3;
const FASTER = 1.5;
const MAX_WHY = 400;
const MAX_LOGGED_IDS = 20;
/** Of earlier windows, while new ones stay incomplete. */
const MAX_EARLIER = 2_000;

export interface HazardsAbout {
  /** The same list until the next read. */
  readonly hazards: readonly ChartedHazard[];
  /** Nothing that the charts show there is missing. */
  readonly complete: boolean;
}

export interface MovingBoat extends LatLon {
  readonly speedMps: number | null;
}

interface LaidWindow extends LatLon {
  readonly marginM: number;
}

interface WantedPiece {
  readonly layer: MarkLayer;
  readonly key: TileKey;
}

type MarkLists = Record<MarkLayer, ChartFeature[]>;

export class CoreHazards {
  readonly #blocks: CoreBlocks;
  readonly #pieces: HazardPieces;
  #window: HazardsAbout | null = null;
  #laid: LaidWindow | null = null;
  /** What the last read was made for. */
  #readKey = "";
  #saidProblems = "";
  #saidWindow = "";

  constructor(release: ReleaseRead | string, kv?: KeyValueStore) {
    this.#blocks = new CoreBlocks(HAZ_USE, release, kv);
    this.#pieces = new HazardPieces(this.#blocks);
  }

  /** Null while no boat is given, and until the first read. */
  get window(): HazardsAbout | null {
    return this.#window;
  }

  /** How many pieces are in memory. */
  get held(): number {
    return this.#pieces.held;
  }

  /** Without a boat nothing is wanted: the notices are off, or there is no fix. */
  step(context: PartContext, input: CoreInput, boat: MovingBoat | null): void {
    const blocks = this.#blocks;
    blocks.step(context, input);
    if (boat) {
      this.#lay(boat);
    } else {
      this.#window = null;
      this.#laid = null;
      this.#pieces.keepOnly([]);
    }
    const laid = this.#laid;
    const readKey = [blocks.wantKey(context.m), laid && [laid.lon, laid.lat, laid.marginM]].join("|");
    if (readKey !== this.#readKey) {
      this.#readKey = readKey;
      if (laid) this.#read(context, padBbox([laid.lon, laid.lat, laid.lon, laid.lat], laid.marginM));
      else blocks.want(context, []);
    }
    blocks.send(context);
  }

  #lay(boat: MovingBoat): void {
    const marginM = Math.max(HAZARD_WINDOW_MIN_M, HAZARD_WINDOW_MIN * 60 * (boat.speedMps ?? 0));
    const laid = this.#laid;
    const stands = laid && distanceM(laid, boat) < laid.marginM * CROSSED && marginM < laid.marginM * FASTER;
    if (!stands) this.#laid = { lat: boat.lat, lon: boat.lon, marginM };
  }

  #read(context: PartContext, box: Bbox): void {
    const problems: string[] = [];
    const manifest = this.#pieces.manifest(problems);
    const registry = this.#pieces.registry(problems);
    const wanted = typeof manifest === "object" ? wantedPieces(manifest, box, problems) : [];
    const official = typeof registry === "object" ? chartedRows(registry, box) : [];
    const keys = wanted.map(({ key }) => key);
    const footprints = official.map(({ footprintUrl }) => footprintUrl);
    this.#blocks.want(context, keys, [FEATURES_DOC, REGISTRY_PATH, OFFICIAL_PATH, ...footprints]);

    const { marks, isWhole } = this.#marks(wanted, box, problems);
    this.#pieces.keepOnly(keys);
    if (typeof manifest === "object" && !isPublished(manifest, box)) {
      problems.push("charted hazards are not published here");
    }
    const complete = isWhole && typeof manifest === "object" && registry !== "not yet" && problems.length === 0;
    const charts = typeof registry === "object" ? withFootprints(registry, this.#footprints(official)) : undefined;
    const datumAt = charts && ((lon: number, lat: number) => officialDatumAt(charts, lon, lat));
    const found = noticeHazardPoints(marks, box, datumAt);
    // Hazards stay while their pieces are on the way.
    const hazards = complete || !this.#window ? found : joined(this.#window.hazards, found);
    this.#window = { hazards, complete };
    this.#log(context, problems);
  }

  /** The features of the wanted pieces that reach into the box, each once. */
  #marks(wanted: readonly WantedPiece[], box: Bbox, problems: string[]): { marks: MarkLists; isWhole: boolean } {
    const marks: MarkLists = { official: [], osm: [] };
    const taken = { official: new Set<unknown>(), osm: new Set<unknown>() };
    let isWhole = true;
    for (const { layer, key } of wanted) {
      const covers = this.#blocks.covers(key);
      if (covers === "no") continue;
      let features: readonly ChartFeature[] = [];
      try {
        features = this.#pieces.features(key);
      } catch (error) {
        const why = errorMessage(error);
        problems.push(`${layer} ${key.z}/${key.x}/${key.y}: ${why}`);
      }
      // Only now: a block that proves damaged when it is read is no longer held.
      if (covers === "not yet" || !this.#blocks.current(key)) isWhole = false;
      for (const feature of features) {
        if (taken[layer].has(feature.id)) continue;
        taken[layer].add(feature.id);
        if (bboxIntersects(featureBbox(feature), box)) marks[layer].push(feature);
      }
    }
    return { marks, isWhole };
  }

  /** The outlines that are in hand: a chart with one covers that alone. */
  #footprints(official: readonly ChartedRow[]): Map<string, unknown> {
    const footprints = new Map<string, unknown>();
    for (const { footprintUrl } of official) {
      const doc = this.#blocks.doc(footprintUrl);
      if (typeof doc === "object") footprints.set(footprintUrl, doc.json);
    }
    return footprints;
  }

  /** Says what is new: the problems met, and which hazards are known. */
  #log({ log }: PartContext, problems: readonly string[]): void {
    const why = problems.join("; ");
    if (why !== this.#saidProblems) {
      this.#saidProblems = why;
      if (why !== "") log("hazard-read-failed", { why: why.slice(0, MAX_WHY) });
    }
    if (!this.#window) return;
    const { hazards, complete } = this.#window;
    const ids = hazards.map(hazardNoticeId);
    const summary = [complete, ...ids].join("|");
    if (summary === this.#saidWindow) return;
    this.#saidWindow = summary;
    const action = complete ? "whole" : "incomplete";
    log("hazard-window", { action, hazards: hazards.length, ids: ids.slice(0, MAX_LOGGED_IDS) });
  }
}

/** The pieces that exist in the box, row by row from the north-west. */
function wantedPieces(manifest: FeaturesManifest, box: Bbox, problems: string[]): WantedPiece[] {
  return MARK_LAYERS.flatMap((layer) => {
    const z = manifest.cuts[layer];
    const source = SOURCES[layer];
    if (manifest.layers[layer] === "" || z === undefined) {
      problems.push(`${layer}: not published in pieces`);
      return [];
    }
    if (`features/v1/${placePrefix(manifest, layer)}` !== source) {
      problems.push(`${layer}: its tiles are not where this build reads them`);
      return [];
    }
    const dz = z - manifest.zooms[layer];
    const { x0, x1, y0, y1 } = coverRange(box, z);
    const pieces: WantedPiece[] = [];
    for (let y = y0; y <= y1; y += 1) {
      for (let column = x0; column <= x1; column += 1) {
        const x = wrapTileX(column, z);
        if (manifest.index[layer].has(`${x >> dz}/${y >> dz}`)) pieces.push({ layer, key: { source, z, x, y } });
      }
    }
    return pieces;
  });
}

type ChartedRow = BathyRow & { readonly footprintUrl: string };

/** The official charts about the box that have a footprint. */
function chartedRows({ regions }: BathyRegistry, box: Bbox): ChartedRow[] {
  return regions.filter(
    (row): row is ChartedRow =>
      row.enc !== undefined && row.footprintUrl !== undefined && bboxIntersects(row.bounds, box),
  );
}

function isPublished({ meta }: FeaturesManifest, box: Bbox): boolean {
  return meta.global || bboxesCover(meta.regions, box);
}

/** The earlier hazards, each replaced by a new one of the same identity, then the rest of the new ones. */
function joined(before: readonly ChartedHazard[], found: readonly ChartedHazard[]): ChartedHazard[] {
  return [
    ...new Map([...before.slice(-MAX_EARLIER), ...found].map((hazard) => [hazardNoticeId(hazard), hazard])).values(),
  ];
}

// The core's own tide model at the boat, resolved from the data release with no page open.

import { b64url, fromB64url, fromUtf8 } from "../../bytes.ts";
import type { DocAnswer } from "../../data/blocks/answers.ts";
import { errorMessage } from "../../errorMessage.ts";
import { haversine, type LatLon } from "../../geo.ts";
import { isRecord } from "../../json.ts";
import {
  EOT20_DOC,
  EOT20_GRID_SOURCE,
  EOT20_SOURCE,
  type Eot20Tile,
  eot20Zoom,
  parseEot20Tile,
  sampleEot20,
  tileFor,
} from "../../tide/eot20.ts";
import { globalModel } from "../../tide/globalModel.ts";
import { heldWaterAt, modelReaches } from "../../tide/heldWater.ts";
import { noaaModel, stationBlend } from "../../tide/stations/stationBlend.ts";
import { CoverWatch } from "../../tide/stations/stationCover.ts";
import {
  NOAA_DOC,
  NOAA_SOURCE,
  noaaZoom,
  parseStations,
  type StationRecord,
} from "../../tide/stations/stationTiles.ts";
import { keepFields } from "../../tide/stations/waterDistance.ts";
import type { TideModel } from "../../tide/tideModel.ts";
import type { CoreHost, PartContext } from "../context.ts";
import type { ReaderBlocks, TextUse } from "../coreBlocks/blockUse.ts";
import type { CoreInput } from "../input.ts";
import { storedJson } from "../storedJson.ts";
import { keeps, latLonOf, placeFrom, sourceFrom, type TidePlace, type TideSource } from "./tideRecords.ts";

/** How each of its documents tells the zoom of its tiles; it throws when this build does not read the document. */
const ZOOMS = new Map([
  [EOT20_DOC, eot20Zoom],
  [NOAA_DOC, noaaZoom],
]);

function isReadable(doc: DocAnswer, zoomOf: (manifest: unknown) => number): boolean {
  if (typeof doc !== "object") return false;
  try {
    zoomOf(doc.json);
    return true;
  } catch {
    return false;
  }
}

export const TIDE_USE: TextUse = {
  name: "tide",
  cadences: ["tide"],
  sources: [EOT20_SOURCE, EOT20_GRID_SOURCE, NOAA_SOURCE],
  docs: [EOT20_DOC, NOAA_DOC],
  unread: (release) =>
    [...ZOOMS].filter(([path, zoomOf]) => !isReadable(release.doc(path), zoomOf)).map(([path]) => path),
  keepBytes: 1_048_576,
  pins: true,
  retry: { firstMs: 5_000, capMs: 30_000 },
  text: (bytes, source) => (source === EOT20_GRID_SOURCE ? b64url(bytes) : fromUtf8(bytes)),
};

/** The part of the block reader that the tide needs. */
export type TideBlocks = Pick<
  ReaderBlocks,
  "step" | "wantKey" | "want" | "send" | "doc" | "covers" | "locate" | "tile" | "failed" | "failing"
>;

/** A model, and the place and block it was made from. */
export interface ResolvedTide {
  readonly place: TidePlace;
  readonly source: TideSource;
  /** Empty where no block was read; `FAILED` after a failure. */
  readonly from: string;
}

/** So long a failed read is not told: the next try may bring it. */
const FAILURE_GRACE_MS = 5_000;
const OWN_KV = "tide.own";
const FAILED = "!";
/** New water distances that a step may work out. Each is a search of some milliseconds. */
const BLEND_FIELDS = 2;
const FIELDS_KEPT = 48;
/** A boat that has moved so far works out water distances ahead of the next model. */
const WARM_M = 250;

/** Decoded tiles, named by their block and place: a block may hold several. */
type Piece =
  | { readonly id: string; readonly grid: Eot20Tile }
  | { readonly id: string; readonly stations: ReadonlyMap<string, StationRecord> };

export class OwnTide {
  /** The same object until another model replaces it. */
  held: ResolvedTide | null;
  private readonly blocks: TideBlocks;
  private readonly cover = new CoverWatch();
  private piece: Piece | null = null;
  private stepKey = "";
  /** Whether the read that the model waits for failed. */
  private hasFailed = () => false;
  private failingSinceM: number | null = null;
  private failLogged = "";
  private warmed: LatLon | null = null;

  constructor(store: Pick<CoreHost, "kvGet">, blocks: TideBlocks) {
    this.held = resolvedFrom(storedJson(store, OWN_KV));
    this.blocks = blocks;
    keepFields(FIELDS_KEPT);
  }

  /** Answers whether another model is held now. */
  step(c: PartContext, input: CoreInput, boat: LatLon | null): boolean {
    this.blocks.step(c, input);
    const place = boat && placeFrom([boat.lon, boat.lat]);
    const key = [this.blocks.wantKey(c.m), place ?? "", this.isLost(c.m)].join("|");
    let isNew = false;
    if (key !== this.stepKey) {
      this.stepKey = key;
      isNew = this.resolve(c, place);
    }
    this.blocks.send(c);
    return isNew;
  }

  /** A read that the model waits for has failed for longer than one miss. */
  private isLost(m: number): boolean {
    this.failingSinceM = this.hasFailed() ? (this.failingSinceM ?? m) : null;
    return this.failingSinceM !== null && m - this.failingSinceM >= FAILURE_GRACE_MS;
  }

  /** The model waits for a read. */
  private wait(c: PartContext, place: TidePlace): boolean {
    return this.isLost(c.m) && this.fail(c, place);
  }

  private fail(c: PartContext, place: TidePlace): boolean {
    return !this.answers(place) && this.resolved(c, place, { state: "unknown", why: "failed" }, FAILED);
  }

  private resolve(c: PartContext, place: TidePlace | null): boolean {
    this.hasFailed = () => false;
    if (!place || heldWaterAt(...place)) {
      this.blocks.want(c, []);
      return place !== null && this.resolved(c, place, { state: "none" }, "");
    }
    const hasStations = this.cover.covers(...place);
    const path = hasStations ? NOAA_DOC : EOT20_DOC;
    const doc = this.blocks.doc(path);
    if (doc === "not yet") {
      this.blocks.want(c, [], [path]);
      this.hasFailed = () => this.blocks.failing;
      return this.wait(c, place);
    }
    const manifest = doc === "none" ? null : doc.json;
    try {
      return hasStations ? this.fromStations(c, place, manifest) : this.fromGrid(c, place, manifest);
    } catch (error) {
      const why = errorMessage(error);
      if (why !== this.failLogged) c.log("tide-resolve-failed", { why });
      this.failLogged = why;
      return this.fail(c, place);
    }
  }

  private fromStations(c: PartContext, place: TidePlace, manifest: unknown): boolean {
    const tile = this.wantTile(c, place, noaaZoom(manifest), [NOAA_SOURCE], NOAA_DOC);
    if (!tile) return this.wait(c, place);
    const what = `NOAA stations ${tile.name}`;
    if (this.stands(place, tile.block)) {
      this.warm(place);
      return false;
    }
    if (tile.block === "") throw new Error(`${what}: no piece in the release under the stations' cover`);
    const blend = this.blendAt(place);
    if (blend === "not yet" || !blend) return false;
    const id = `${tile.block} ${what}`;
    if (this.piece?.id !== id || !("stations" in this.piece)) {
      const [text] = tile.texts();
      if (text === undefined) throw new Error(`${what}: not in its block`);
      this.piece = { id, stations: parseStations(what, text) };
    }
    return this.resolved(c, place, known(noaaModel(blend, this.piece.stations)), tile.block);
  }

  private fromGrid(c: PartContext, place: TidePlace, manifest: unknown): boolean {
    const tile = this.wantTile(c, place, eot20Zoom(manifest), [EOT20_SOURCE, EOT20_GRID_SOURCE], EOT20_DOC);
    if (!tile) return this.wait(c, place);
    if (this.stands(place, tile.block)) return false;
    const grid = tile.block === "" ? null : this.gridOf(tile);
    const sample = grid && sampleEot20(grid, ...place);
    if (!sample && this.answers(place)) return false;
    const model = globalModel(...place, sample);
    return this.resolved(c, place, model ? known(model) : { state: "none" }, tile.block);
  }

  private gridOf({ block, name, texts }: WantedTile): Eot20Tile {
    const id = `${block} EOT20 ${name}`;
    if (this.piece?.id !== id || !("grid" in this.piece)) {
      const [header, grid] = texts();
      if (header === undefined || grid === undefined) throw new Error(`EOT20 ${name}: half a tile in its block`);
      this.piece = { id, grid: parseEot20Tile(name, header, fromB64url(grid)) };
    }
    return this.piece.grid;
  }

  /** Wants the tile that holds the place. Null while its block is not in hand. */
  private wantTile(
    c: PartContext,
    [lon, lat]: TidePlace,
    z: number,
    sources: readonly [string, ...string[]],
    doc: string,
  ): WantedTile | null {
    const { x, y } = tileFor(lon, lat, z);
    const keys = sources.map((source) => ({ source, z, x, y }));
    this.blocks.want(c, keys, [doc]);
    const first = { source: sources[0], z, x, y };
    // While the index is not read, the block of an earlier release stands in.
    const block = this.blocks.covers(first) === "no" ? "" : this.blocks.locate(first);
    if (block === undefined) {
      this.hasFailed = () => this.blocks.failed(first);
      return null;
    }
    return { block, name: `${z}/${x}/${y}`, texts: () => keys.map((key) => this.blocks.tile(key)) };
  }

  /** Whether the model held was made from this block and still answers here. */
  private stands([lon, lat]: TidePlace, block: string): boolean {
    return this.held?.from === block && modelReaches(latLonOf(this.held.place), lon, lat);
  }

  /** Whether the model held knows the tide here. It stays then, whatever a later release lacks. */
  private answers([lon, lat]: TidePlace): boolean {
    return this.held?.source.state === "known" && modelReaches(latLonOf(this.held.place), lon, lat);
  }

  /** Works out water distances ahead, a few a step, so that the next model finds them. */
  private warm(place: TidePlace): void {
    const [lon, lat] = place;
    if (this.warmed && haversine(this.warmed.lat, this.warmed.lon, lat, lon) <= WARM_M) return;
    if (this.blendAt(place) !== "not yet") this.warmed = { lat, lon };
  }

  private blendAt([lon, lat]: TidePlace): ReturnType<typeof stationBlend> {
    const blend = stationBlend(lon, lat, undefined, { fields: BLEND_FIELDS });
    // The next step goes on where this one stopped.
    if (blend === "not yet") this.stepKey = "";
    return blend;
  }

  /** The same word keeps its first place, so that a boat which drifts off is resolved afresh in time. */
  private resolved(c: PartContext, place: TidePlace, source: TideSource, from: string): boolean {
    if (this.stands(place, from) && JSON.stringify(this.held?.source) === JSON.stringify(source)) return false;
    this.held = { place, source, from };
    if (source.state !== "unknown" && !keeps(c, OWN_KV, this.held)) c.log("tide-keep-failed");
    return true;
  }
}

interface WantedTile {
  /** The block it is read from; empty where the release has no such tile. */
  readonly block: string;
  readonly name: string;
  /** What its block holds for each source. */
  texts(): readonly (string | undefined)[];
}

const known = (model: TideModel): TideSource => ({ state: "known", model });

function resolvedFrom(value: unknown): ResolvedTide | null {
  const place = isRecord(value) ? placeFrom(value.place) : null;
  if (!isRecord(value) || !place) return null;
  return { place, source: sourceFrom(value.source), from: typeof value.from === "string" ? value.from : "" };
}

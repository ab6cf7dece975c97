// Tiles of names, of labels beside marks and of soundings: all of them are placed and chosen here.

import { boxCounter } from "../../../src/chart/labels/boxCounter.ts";
import { displaceLabels, type LabelManner } from "../../../src/chart/labels/displaceLabels.ts";
import { inTile, keepLabels } from "../../../src/chart/labels/keepLabels.ts";
import { LABEL_AIR_PX, riseOf, WIDEST_PX } from "../../../src/chart/labels/labelRoom.ts";
import { placeNames } from "../../../src/chart/labels/placeNames.ts";
import { isShallowSounding, soundingBox } from "../../../src/chart/labels/selectSoundings.ts";
import type { GlyphBank } from "../../../src/chart/lettering/glyphBank.ts";
import { wrapMarkLabel } from "../../../src/chart/lettering/labelText.ts";
import { letteringKey } from "../../../src/chart/lettering/letteringImage.ts";
import {
  type Lane,
  type LetteringKey,
  layoutNameLettering,
  layoutPlainName,
  nameZoom,
} from "../../../src/chart/lettering/nameStyles.ts";
import type { MarkFeature } from "../../../src/chart/marks/markFeature.ts";
import type { LabelCandidate } from "../../../src/chart/markTiles/labelCandidate.ts";
import type { SelectionCounts } from "../../../src/chart/markTiles/markTileMessage.ts";
import { MARK_ZOOMS, type MarkTileRequest } from "../../../src/chart/markTiles/markTileUrl.ts";
import { type PixelBox, TILE_PX, toWorldPixels } from "../../../src/chart/shapes/worldPixels.ts";
import type { GeoJsonFeature } from "../../../src/data/features/feature.ts";
import type { NameFeature } from "../../../src/data/names/namesProduct.ts";
import { whenMemoryShort } from "../../../src/data/tiles/memoryShort.ts";
import { wrapTileX } from "../../../src/data/tiles/tileGrid.ts";
import { isFiniteNumber, round } from "../../../src/numbers.ts";
import { PromiseLru } from "../../chartData/promiseLru.ts";
import type { HeldLand } from "../../land/landRaster.ts";
import { slowed } from "../../run/slowed.ts";
import type { MarkReaders } from "../markReaders.ts";
import type { BuiltTile } from "../tileBuilder.ts";
import { tileRangeAt } from "../tileRanges.ts";
import { encodePoints } from "../vectorTiles.ts";
import { groundLabels } from "./labelGround.ts";
import { LabelSources, reachOf, tilesUnder } from "./labelSources.ts";

/** So far off a name still has a say in what stands in a tile: over its neighbours, and theirs. */
const NAMES_PAD_PX = 768;
const MARK_LABELS_PAD_PX = 384;
/** Marks reach beyond their point. */
const MARK_REACH_PX = 64;
const MOST_NAME_TILES = 600;
const KEPT = 160;

interface Placed {
  readonly features: readonly GeoJsonFeature[];
  readonly counts: SelectionCounts;
  /** Something that it was placed by is not known: it is placed anew the next time. */
  readonly isPartial: boolean;
}

const NONE: Placed = { features: [], counts: { before: 0, eligible: 0, selected: 0 }, isPartial: false };

export class LabelTiles {
  private readonly readers: MarkReaders;
  private readonly sources: LabelSources;
  private readonly land: HeldLand;
  private readonly bank: () => Promise<GlyphBank>;
  private readonly placed = new PromiseLru<Placed>(KEPT, ({ isPartial }) => !isPartial);

  constructor(readers: MarkReaders, land: HeldLand, bank: () => Promise<GlyphBank>) {
    this.readers = readers;
    this.sources = new LabelSources(readers);
    this.land = land;
    this.bank = bank;
    whenMemoryShort(() => this.placed.clear());
  }

  async build(request: MarkTileRequest): Promise<BuiltTile> {
    if (request.layer === "figures") return this.figures(request);
    const { features, counts, isPartial } = await this.place(request);
    return { bytes: encodePoints({ names: features }, request), counts, incomplete: isPartial };
  }

  /** The same for everyone who asks for it: neighbours place their own labels by it. */
  private async place(request: MarkTileRequest): Promise<Placed> {
    const { layer, z, x, y, regions, publicOnly, shallowM } = request;
    const manifests = await Promise.all([
      this.readers.names.manifest(),
      this.readers.features.manifest(),
      this.readers.charts.manifest(),
    ]);
    const versions = manifests.map((manifest) => manifest?.version ?? "");
    const key = [layer, ...versions, regions ? [...regions].join() : "*", publicOnly, shallowM, z, wrapTileX(x, z), y];
    return this.placed.get(key.join("|"), () =>
      layer === "mark-labels" ? this.markLabels(request) : this.names(request),
    );
  }

  // Names

  private async names(request: MarkTileRequest): Promise<Placed> {
    const { z } = request;
    const { tiles, failures } = await this.readers.names.sweepRange(
      (zoom) => tileRangeAt(request, zoom, NAMES_PAD_PX),
      { maxTiles: MOST_NAME_TILES, capAt: (zoom) => tileRangeAt(request, zoom), cls: "own" },
    );
    const [failure] = failures;
    if (failure !== undefined) throw new Error(failure);
    const bank = request.layer === "lettering" ? await this.bank() : null;
    const names = tiles.names
      .flat()
      .filter((name) => nameZoom(name.properties.rank) <= z && isWithin(name, request, NAMES_PAD_PX));
    const wanted = slowed(() => names.flatMap((name) => nameCandidate(name, z, bank) ?? []));
    if (wanted.length === 0) return NONE;
    const areas = wanted.map((candidate) => searchArea(candidate, z));
    const [ground, marks, shallows, labels] = await Promise.all([
      groundLabels(this.land, wanted, z),
      this.sources.marksAround(request, NAMES_PAD_PX + WIDEST_PX, reachOf(areas, MARK_REACH_PX), true),
      this.sources.shallowsAround(request, areas),
      this.markLabelBoxes(request, areas),
    ]);
    return slowed(() => {
      const soft = [...this.sources.boxesOf(marks, z), ...labels];
      const { features, counts } = placeNames(ground.candidates, { fixed: shallows, soft }, request);
      const before = wanted.filter(({ point }) => inTile(request, point)).length;
      const lettered = bank ? features.map((feature) => engraved(feature, ground.laneOf(feature))) : features;
      return { features: lettered, counts: { ...counts, before }, isPartial: !ground.isWhole };
    });
  }

  /** Where labels of marks stand, in the tiles that some areas touch. */
  private async markLabelBoxes(request: MarkTileRequest, areas: readonly PixelBox[]): Promise<PixelBox[]> {
    if (request.z < MARK_ZOOMS.markLabels) return [];
    const tiles = await Promise.all(
      tilesUnder(request, areas).map(({ x, y }) => this.place({ ...request, layer: "mark-labels", x, y })),
    );
    return tiles.flatMap(({ features }) => features.flatMap((feature) => labelBox(feature, request.z) ?? []));
  }

  // Labels beside marks

  private async markLabels(request: MarkTileRequest): Promise<Placed> {
    const { z } = request;
    if (z < MARK_ZOOMS.markLabels) return NONE;
    const middle = { x: (request.x + 0.5) * TILE_PX, y: (request.y + 0.5) * TILE_PX };
    const half = TILE_PX / 2 + MARK_LABELS_PAD_PX;
    const around = [{ ...middle, hw: half, hh: half }];
    const marks = await this.sources.marksAround(request, MARK_LABELS_PAD_PX + MARK_REACH_PX, around);
    const wanted = marks.flatMap((mark) => markLabelCandidate(mark, z) ?? []);
    if (wanted.length === 0) return NONE;
    const shallows = await this.sources.shallowsAround(
      request,
      wanted.map((candidate) => searchArea(candidate, z)),
    );
    return slowed(() => {
      const placed = displaceLabels(wanted, shallows, this.sources.boxesOf(marks, z), z, BESIDE_MARKS);
      const offset = placed.map((candidate) => withOffset(candidate, z));
      const isOwn = ({ feature: { geometry } }: LabelCandidate) =>
        geometry.type === "Point" && inTile(request, geometry.coordinates);
      return { ...keepLabels(offset, request, isOwn), isPartial: false };
    });
  }

  // Soundings

  private async figures(request: MarkTileRequest): Promise<BuiltTile> {
    const { soundings, counts } = await this.sources.soundingsIn(request);
    const deep = soundings.filter((sounding) => !isShallowSounding(sounding, request.shallowM));
    const under = async (layer: "names" | "lettering"): Promise<ReadonlySet<GeoJsonFeature>> => {
      if (deep.length === 0) return new Set();
      const { hw, hh } = soundingBox(Number.POSITIVE_INFINITY);
      const half = TILE_PX / 2;
      const tile = { x: (request.x + 0.5) * TILE_PX, y: (request.y + 0.5) * TILE_PX, hw: half, hh: half };
      // Names of the next tiles reach into this one.
      const areas = reachOf([tile], half / 2);
      const named = await Promise.all(
        tilesUnder(request, areas).map(({ x, y }) =>
          this.place({ ...request, product: "names", layer, x, y }).catch(() => NONE),
        ),
      );
      const labels = named.flatMap(({ features }) => features.flatMap((name) => labelBox(name, request.z) ?? []));
      const marks = await this.sources.marksAround(request, MARK_REACH_PX, [tile]);
      const boxes = [
        ...labels,
        ...this.sources.boxesOf(marks, request.z),
        ...(await this.markLabelBoxes({ ...request, product: "names" }, areas)),
      ];
      const count = boxCounter(
        boxes.map((box) => ({ ...box, hw: box.hw + hw, hh: box.hh + hh })),
        request.z,
      );
      return new Set(deep.filter((sounding) => count({ ...placeOf(sounding, request.z), hw: 0, hh: 0 }, 1) > 0));
    };
    const [names, lettering] = await Promise.all([under("names"), under("lettering")]);
    const features = soundings.map((sounding) => ({
      ...sounding,
      properties: {
        ...sounding.properties,
        ...(names.has(sounding) && { gs: 1 }),
        ...(lettering.has(sounding) && { gt: 1 }),
      },
    }));
    return { bytes: encodePoints({ enc: features }, request), counts };
  }
}

function placeOf({ geometry }: GeoJsonFeature, zoom: number): { readonly x: number; readonly y: number } {
  const [lon, lat] = geometry.type === "Point" ? geometry.coordinates : [0, 0];
  const [x, y] = toWorldPixels(lon, lat, zoom);
  return { x, y };
}

function isWithin(feature: GeoJsonFeature, { z, x, y }: MarkTileRequest, padPx: number): boolean {
  const at = placeOf(feature, z);
  const size = TILE_PX * 2 ** z;
  const apart = Math.abs(at.x - (x + 0.5) * TILE_PX) % size;
  const half = TILE_PX / 2 + padPx;
  return Math.min(apart, size - apart) <= half && Math.abs(at.y - (y + 0.5) * TILE_PX) <= half;
}

function labelBox(feature: GeoJsonFeature, zoom: number): PixelBox | null {
  const { w, h, _dx = 0, _dy = 0, _size = 1 } = feature.properties;
  if (![w, h, _dx, _dy, _size].every(isFiniteNumber)) return null;
  const { x, y } = placeOf(feature, zoom);
  const [dx, dy] = [Number(_dx) * Number(_size), Number(_dy) * Number(_size)];
  return { x: x + dx, y: y + dy, hw: Number(w) / 2 + LABEL_AIR_PX, hh: Number(h) / 2 + LABEL_AIR_PX };
}

/** The picture's name, once it is known where the name stands. */
function engraved(feature: GeoJsonFeature, lane: Lane | null): GeoJsonFeature {
  const { _lettering, ...properties } = feature.properties;
  return { ...feature, properties: { ...properties, img: letteringKey({ ...(_lettering as LetteringKey), lane }) } };
}

/** From a mark's point to a label's edge beside, below and above it: its symbol stands on its foot. */
const SIDE_PX = 13.5;
const BELOW_PX = 13.5;
const ABOVE_PX = 21.5;

/** To the right first, as one reads. A label stays at its mark: only how far it is offset changes. */
const BESIDE_MARKS: LabelManner = {
  near: ({ width, height }) => {
    const across = 0.5 + SIDE_PX / width;
    const [below, above] = [0.5 + BELOW_PX / height, -0.5 - ABOVE_PX / height];
    const level = -6 / height;
    return [
      [across, level],
      [-across, level],
      [0, below],
      [0, above],
      [across, below],
      [-across, below],
      [across, above],
      [-across, above],
    ];
  },
  move: (feature) => feature,
};

/** In sizes of the font: on the screen it keeps that distance between two zooms as well. */
function withOffset(candidate: LabelCandidate, zoom: number): LabelCandidate {
  const { feature, point } = candidate;
  const from = placeOf(feature, zoom);
  const [x, y] = toWorldPixels(point[0], point[1], zoom);
  const size = Number(feature.properties._size);
  const world = TILE_PX * 2 ** zoom;
  const dx = x - from.x - Math.round((x - from.x) / world) * world;
  const properties = { ...feature.properties, _dx: round(dx / size, 2), _dy: round((y - from.y) / size, 2) };
  return { ...candidate, feature: { ...feature, properties } };
}

/** All that the label could come to cover. */
function searchArea({ point, width, height }: LabelCandidate, zoom: number): PixelBox {
  const [x, y] = toWorldPixels(point[0], point[1], zoom);
  return { x, y, hw: width / 2 + WIDEST_PX, hh: height / 2 + Math.max(riseOf(height), WIDEST_PX) };
}

/** Spreads names of one rank evenly, whatever order they come in. */
function placeHash(x: number, y: number): number {
  const mixed = Math.imul(Math.round(x * 8) ^ Math.imul(Math.round(y * 8), 0x9e3779b1), 0x85ebca6b);
  return (mixed ^ (mixed >>> 15)) >>> 0;
}

const withAir = (w: number, h: number) => ({ width: w + 2 * LABEL_AIR_PX, height: h + 2 * LABEL_AIR_PX });

function nameCandidate(name: NameFeature, zoom: number, bank: GlyphBank | null): LabelCandidate | null {
  const { properties, geometry } = name;
  const point = geometry.coordinates;
  const { x, y } = placeOf(name, zoom);
  const isIsland = properties.cls === "island";
  const population = isFiniteNumber(properties.pop) ? properties.pop : 0;
  const priority = [
    isIsland ? Math.min(properties.rank, 2) : properties.rank,
    isIsland ? 0 : 1,
    0,
    -population,
    placeHash(x, y),
    properties.name,
    point[0],
    point[1],
  ];
  if (!bank) {
    const { text, size, w, h } = layoutPlainName(properties);
    const feature = { ...name, properties: { ...properties, name: text, w, h, _size: size } };
    return { feature, point, ...withAir(w, h), priority };
  }
  // With the strip that most names get.
  const { w, h, isLegible, ...lettering } = layoutNameLettering(bank, properties, zoom, "water");
  if (!isLegible) return null;
  const feature = { ...name, properties: { ...properties, w, h, _lettering: lettering } };
  return { feature, point, ...withAir(w, h), priority };
}

function markLabelCandidate({ id, geometry, properties }: MarkFeature, zoom: number): LabelCandidate | null {
  const { _lbl, _lblf, _sz = 0, _ne, lch, lcol, name } = properties;
  if (geometry.type !== "Point" || !_lbl || _sz > Math.min(zoom, MARK_ZOOMS.landMax)) return null;
  const metric = wrapMarkLabel(_lbl, zoom);
  const feet = wrapMarkLabel(_lblf ?? _lbl, zoom);
  const [w, h] = [Math.max(metric.w, feet.w), Math.max(metric.h, feet.h)];
  const isLit = Boolean(lch || lcol);
  const feature: GeoJsonFeature = {
    type: "Feature",
    id,
    geometry,
    properties: {
      name: typeof name === "string" ? name : "",
      cls: "mark-label",
      rank: 0,
      w,
      h,
      _lbl: metric.text,
      _lblf: feet.text,
      _size: metric.size,
      ...(lch !== undefined && { lch }),
      ...(lcol !== undefined && { lcol }),
      ...(_ne && { _ne }),
    },
  };
  return { feature, point: geometry.coordinates, ...withAir(w, h), priority: [isLit ? 0 : 1, 0, 0, `${id}`] };
}

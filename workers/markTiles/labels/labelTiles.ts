// Tiles of names, of labels beside marks and of soundings: all of them are placed and chosen here.

import { boxCounter } from "../../../src/chart/labels/boxCounter.ts";
import { displaceLabels } from "../../../src/chart/labels/displaceLabels.ts";
import { inTile, keepLabels, liesIn } from "../../../src/chart/labels/keepLabels.ts";
import { withOffset } from "../../../src/chart/labels/labelOffset.ts";
import { LABEL_AIR_PX, WIDEST_PX } from "../../../src/chart/labels/labelRoom.ts";
import { placeNames } from "../../../src/chart/labels/placeNames.ts";
import { isShallowSounding, soundingBox } from "../../../src/chart/labels/selectSoundings.ts";
import type { GlyphBank } from "../../../src/chart/lettering/glyphBank.ts";
import { nameZoom } from "../../../src/chart/lettering/nameStyles.ts";
import type { LabelCandidate } from "../../../src/chart/markTiles/labelCandidate.ts";
import type { SelectionCounts } from "../../../src/chart/markTiles/markTileMessage.ts";
import { MARK_ZOOMS, type MarkTileRequest } from "../../../src/chart/markTiles/markTileUrl.ts";
import { type StandingSign, signBox } from "../../../src/chart/markTiles/standingSign.ts";
import { type PixelBox, TILE_PX, toWorldPixels, worldSize, xDistance } from "../../../src/chart/shapes/worldPixels.ts";
import type { GeoJsonFeature } from "../../../src/data/features/feature.ts";
import { whenMemoryShort } from "../../../src/data/tiles/memoryShort.ts";
import { wrapTileX } from "../../../src/data/tiles/tileGrid.ts";
import { lang } from "../../../src/i18n/index.ts";
import { PromiseLru } from "../../chartData/promiseLru.ts";
import type { HeldLand } from "../../land/landRaster.ts";
import { slowed } from "../../run/slowed.ts";
import { lineBoxes, markBoxes } from "../markBoxes.ts";
import type { MarkReaders } from "../markReaders.ts";
import type { BuiltTile } from "../tileBuilder.ts";
import { tileRangeAt } from "../tileRanges.ts";
import { encodePoints } from "../vectorTiles.ts";
import {
  BESIDE_MARKS,
  engraved,
  isWithin,
  labelBox,
  markLabelCandidate,
  nameCandidate,
  placeOf,
  searchArea,
  withoutName,
} from "./labelCandidates.ts";
import { coastBoxes, groundLabels } from "./labelGround.ts";
import { type LabelObstaclesAround, LabelSources, reachOf, readAround } from "./labelSources.ts";

/** So far off a name still has a say in what stands in a tile: over its neighbours, and theirs. */
const NAMES_PAD_PX = 768;
const MARK_LABELS_PAD_PX = 384;
/** Marks reach beyond their point. */
const MARK_REACH_PX = 64;
/** Further out there is no room to make. */
const SIGNS_ZOOM = 9;
/**
 * Bounds the sweep for names, whose wide margin takes in many tiles at deeper levels.
 */
const MOST_NAME_TILES = 600;
/**
 * Counted in placed tiles; names, lettering and labels beside marks share the number.
 */
const KEPT = 160;

interface Placed {
  readonly features: readonly GeoJsonFeature[];
  readonly counts: SelectionCounts;
  /** Something that it was placed by is not known: it is placed anew the next time. */
  readonly isPartial: boolean;
}

/**
 * An empty result that is whole, and so may be kept like others. It is shared between callers and
 * must not be changed.
 */
const NONE: Placed = { features: [], counts: { before: 0, eligible: 0, selected: 0 }, isPartial: false };

/** Tells the signs about a tile from others: there may be thousands. */
const hashOf = (signs: readonly PixelBox[]): number =>
  signs.reduce(
    (hash, { x, y, hw }) => [x, y, hw].reduce((mixed, px) => Math.imul(mixed ^ Math.round(px), 0x01000193), hash),
    signs.length,
  );

/**
 * Places labels in an order that has no circle in it: labels beside marks depend on marks,
 * soundings and coast, names depend on those labels too, and figures are checked against both.
 * Names and mark labels go through one cache, so that a tile built for itself and the same tile
 * read by a neighbour agree. Keep that direction: were mark labels to ask for names, two tiles
 * would wait for each other.
 */
export class LabelTiles {
  private readonly readers: MarkReaders;
  private readonly sources: LabelSources;
  private readonly land: HeldLand;
  private readonly bank: () => Promise<GlyphBank>;
  /**
   * A partial tile is not kept, so that it mends itself once what it lacked can be read.
   */
  private readonly placed = new PromiseLru<Placed>(KEPT, ({ isPartial }) => !isPartial);
  private signs: readonly StandingSign[] = [];

  constructor(readers: MarkReaders, land: HeldLand, bank: () => Promise<GlyphBank>) {
    this.readers = readers;
    this.sources = new LabelSources(readers, land);
    this.land = land;
    this.bank = bank;
    // What is dropped here can be placed again from the readers at the cost of time.
    whenMemoryShort(() => this.placed.clear());
  }

  makeRoomFor(signs: readonly StandingSign[]): void {
    // Nothing has to be cleared: the signs near a tile are part of its key, so tiles far from a
    // sign that moved keep their place in the cache.
    this.signs = signs;
  }

  async build(request: MarkTileRequest): Promise<BuiltTile> {
    // Figures are put together anew for each request, from soundings and labels that are
    // themselves kept.
    if (request.layer === "figures") return this.figures(request);
    const { features, counts, isPartial } = await this.place(request);
    return { bytes: encodePoints({ names: features }, request), counts, incomplete: isPartial };
  }

  /** The same for everyone who asks for it: neighbours place their own labels by it. */
  private async place(request: MarkTileRequest): Promise<Placed> {
    const { layer, z, x, y, regions, publicOnly, shallowM } = request;
    // The manifests come first because their versions go into the key: with a new release of
    // names, features or charts, older tiles are no longer found.
    const manifests = await Promise.all([
      this.readers.names.manifest(),
      this.readers.features.manifest(),
      this.readers.charts.manifest(),
    ]);
    const versions = manifests.map((manifest) => manifest?.version ?? "");
    // The key and the placing use this same list. Were the signs read again later, a call of
    // makeRoomFor in between could store a tile under the key of other signs.
    const signs = this.signsAbout(request);
    const key = [
      ...versions,
      regions ? [...regions].join() : "*",
      publicOnly,
      shallowM,
      hashOf(signs),
      z,
      wrapTileX(x, z),
      y,
    ];
    // The layer and the language lead the key, as plain names, engraved ones and other languages
    // differ in size and so in where they fit.
    return this.placed.get([layer, lang(), ...key].join("|"), () =>
      layer === "mark-labels" ? this.markLabels(request, signs) : this.names(request, signs),
    );
  }

  /** Wherever a label of the tile, or one that it gives way to, may come to stand. */
  signsAbout({ z, x, y }: MarkTileRequest): readonly PixelBox[] {
    if (z < SIGNS_ZOOM) return [];
    // Measured from the middle of the tile: half a tile, the margin from which names are read, and
    // three times the widest label for how far they and their neighbours may move. Across, the
    // distance goes round the world; down, it does not.
    const reach = TILE_PX / 2 + NAMES_PAD_PX + 3 * WIDEST_PX;
    return this.signs
      .map((sign) => signBox(sign, z))
      .filter(
        (box) =>
          xDistance(box.x, (x + 0.5) * TILE_PX, worldSize(z)) < reach && Math.abs(box.y - (y + 0.5) * TILE_PX) < reach,
      );
  }

  // Names

  private async names(request: MarkTileRequest, signs: readonly PixelBox[]): Promise<Placed> {
    const { z } = request;
    const { tiles, failures } = await this.readers.names.sweepRange(
      (zoom) => tileRangeAt(request, zoom, NAMES_PAD_PX),
      { maxTiles: MOST_NAME_TILES, capAt: (zoom) => tileRangeAt(request, zoom), cls: "own" },
    );
    const [failure] = failures;
    // One failed tile is enough to give up. A tile placed without some of its names would not
    // agree with its neighbours.
    if (failure !== undefined) throw new Error(failure);
    // Without a bank the candidates are measured as plain text, and nothing is engraved at the
    // end.
    const bank = request.layer === "lettering" ? await this.bank() : null;
    // The sweep brings whole tiles, which reach beyond the margin, so the names are cut to it
    // here.
    const names = tiles.names
      .flat()
      .filter((name) => nameZoom(name.properties.rank) <= z && isWithin(name, request, NAMES_PAD_PX));
    const wanted = slowed(() => names.flatMap((name) => nameCandidate(name, z, bank) ?? []));
    if (wanted.length === 0) return NONE;
    const areas = wanted.map((candidate) => searchArea(candidate, z));
    // These readings do not depend on each other. The marks are asked for around the search areas
    // and not around the points, because a name may end up anywhere within its area.
    const [ground, marks, shallows, labels] = await Promise.all([
      groundLabels(this.land, wanted, z),
      this.sources.marksAround(request, NAMES_PAD_PX + WIDEST_PX, reachOf(areas, MARK_REACH_PX), true),
      this.sources.shallowsAround(request, areas),
      this.markLabelBoxes(request, areas),
    ]);
    const placed = () => {
      const soft = [...markBoxes(marks, z), ...labels.boxes];
      const { features, counts } = placeNames(
        ground.candidates,
        { fixed: shallows.boxes, soft, lines: lineBoxes(marks, areas, z), signs },
        request,
      );
      // Names from the margin take part in the placing but are not counted: they belong to the
      // tiles next door.
      const before = wanted.filter(({ point }) => inTile(request, point)).length;
      // The lane is asked for only now, as a name may have been moved from where its candidate
      // stood.
      const lettered = bank ? features.map((feature) => engraved(feature, ground.laneOf(feature))) : features;
      const isPartial = ![ground, shallows, labels].every(({ isWhole }) => isWhole);
      return { features: lettered, counts: { ...counts, before }, isPartial };
    };
    // Only the computing takes a turn. The readings above need turns of their own, for soundings
    // and mark labels, and would be waited for in vain from inside this one.
    return this.sources.inTurn(async () => slowed(placed));
  }

  /** Where labels of marks stand, in the tiles that some areas touch. */
  private async markLabelBoxes(request: MarkTileRequest, areas: readonly PixelBox[]): Promise<LabelObstaclesAround> {
    // Further out mark labels are not placed at all, so having none is a whole answer.
    if (request.z < MARK_ZOOMS.markLabels) return { boxes: [], isWhole: true };
    // The layer is changed so that place leads to the mark labels and not back to the names that
    // are asking.
    const labels = { ...request, product: "names", layer: "mark-labels" } as const;
    const { found, isWhole } = await readAround(labels, areas, (tile) => this.place(tile));
    return {
      boxes: found.flatMap(({ features }) => features.flatMap((feature) => labelBox(feature, request.z) ?? [])),
      isWhole: isWhole && !found.some(({ isPartial }) => isPartial),
    };
  }

  // Labels beside marks

  private async markLabels(request: MarkTileRequest, signs: readonly PixelBox[]): Promise<Placed> {
    const { z } = request;
    if (z < MARK_ZOOMS.markLabels) return NONE;
    const middle = { x: (request.x + 0.5) * TILE_PX, y: (request.y + 0.5) * TILE_PX };
    // With tiles of 512 pixels this is 256 + 384 = 640 to each side of the middle.
    const half = TILE_PX / 2 + MARK_LABELS_PAD_PX;
    const around = [{ ...middle, hw: half, hh: half }];
    const marks = await this.sources.marksAround(request, MARK_LABELS_PAD_PX + MARK_REACH_PX, around);
    const wanted = marks.flatMap((mark) => markLabelCandidate(mark, z) ?? []);
    if (wanted.length === 0) return NONE;
    const areas = wanted.map((candidate) => searchArea(candidate, z));
    const [shallows, coast] = await Promise.all([
      this.sources.shallowsAround(request, areas),
      coastBoxes(this.land, wanted, z),
    ]);
    const placed = () => {
      const lines = [...lineBoxes(marks, areas, z), ...coast.boxes];
      const obstacles = { fixed: shallows.boxes, soft: markBoxes(marks, z), lines, signs };
      const lineCount = boxCounter(lines, z);
      // Air is taken off, so a label counts as crossing a line only if its words do, not the free
      // room about them.
      const isOnLine = ({ point, width, height }: LabelCandidate) => {
        const [x, y] = toWorldPixels(point[0], point[1], z);
        return lineCount({ x, y, hw: width / 2 - LABEL_AIR_PX, hh: height / 2 - LABEL_AIR_PX }, 1) > 0;
      };
      const stand = (labels: readonly LabelCandidate[]) => displaceLabels(labels, obstacles, z, BESIDE_MARKS);
      // First all labels are placed with their full words, and only those that end on a line are
      // tried again in short.
      const whole = stand(wanted);
      const onLines = new Set(whole.filter(isOnLine).map(({ feature }) => feature.id));
      // A mark whose label cannot do without its name gives nothing here and keeps the full one.
      const shorter = marks.flatMap((mark) => (onLines.has(mark.id) ? (withoutName(mark) ?? []) : []));
      const short = stand(shorter.flatMap((mark) => markLabelCandidate(mark, z) ?? []));
      const isShort = new Set(short.map(({ feature }) => feature.id));
      // A short label takes the place of the full one with the same id. If none could be made or
      // placed, the full label stays, so no mark loses its label at this step.
      const placed = [...whole.filter(({ feature }) => !isShort.has(feature.id)), ...short];
      const offset = placed.map((candidate) => withOffset(candidate, z));
      // The choice among labels comes last, over full and short ones together and with their
      // offsets set, since it is their final places that must not clash.
      return { ...keepLabels(offset, request, liesIn(request)), isPartial: !shallows.isWhole || !coast.isWhole };
    };
    return this.sources.inTurn(async () => slowed(placed));
  }

  // Soundings

  private async figures(request: MarkTileRequest): Promise<BuiltTile> {
    const { soundings, counts, isWhole } = await this.sources.soundingsIn(request);
    // Shallow soundings are never tried against labels, so they can carry no mark of being
    // covered.
    const deep = soundings.filter((sounding) => !isShallowSounding(sounding, request.shallowM));
    // Shared by both passes below, which can only set it, so the order in which they end does not
    // matter.
    let incomplete = !isWhole;
    const under = async (layer: "names" | "lettering"): Promise<ReadonlySet<GeoJsonFeature>> => {
      if (deep.length === 0) return new Set();
      // One size is used for all the deep figures, so the boxes below need to be enlarged only
      // once.
      const { hw, hh } = soundingBox(Number.POSITIVE_INFINITY);
      const half = TILE_PX / 2;
      const tile = { x: (request.x + 0.5) * TILE_PX, y: (request.y + 0.5) * TILE_PX, hw: half, hh: half };
      // Names of the next tiles reach into this one.
      const areas = reachOf([tile], half / 2);
      // A sounding may stand without the names about it.
      const placed = (named: MarkTileRequest) => this.place(named).catch(() => ({ ...NONE, isPartial: true }));
      const names = await readAround({ ...request, product: "names", layer }, areas, placed);
      const labels = await this.markLabelBoxes(request, areas);
      const marks = await this.sources.marksAround(request, MARK_REACH_PX, [tile]);
      incomplete ||= !labels.isWhole || names.found.some(({ isPartial }) => isPartial);
      const boxes = [
        ...names.found.flatMap(({ features }) => features.flatMap((name) => labelBox(name, request.z) ?? [])),
        ...markBoxes(marks, request.z),
        ...labels.boxes,
      ];
      // Enlarging the boxes by half a figure lets each sounding be tried as a mere point. A name
      // reaching 40 pixels to the side and a figure of 10 make 50, so a sounding 45 pixels off
      // counts as covered.
      const count = boxCounter(
        boxes.map((box) => ({ ...box, hw: box.hw + hw, hh: box.hh + hh })),
        request.z,
      );
      return new Set(deep.filter((sounding) => count({ ...placeOf(sounding, request.z), hw: 0, hh: 0 }, 1) > 0));
    };
    // Both kinds of lettering are tried, since a name takes different room engraved and plain, and
    // one tile of figures serves either.
    const [names, lettering] = await Promise.all([under("names"), under("lettering")]);
    // No sounding is dropped: a covered one is flagged, gs for plain names and gt for engraved
    // ones, and a free one has neither property.
    const features = soundings.map((sounding) => ({
      ...sounding,
      properties: {
        ...sounding.properties,
        ...(names.has(sounding) && { gs: 1 }),
        ...(lettering.has(sounding) && { gt: 1 }),
      },
    }));
    return { bytes: encodePoints({ enc: features }, request), counts, incomplete };
  }
}

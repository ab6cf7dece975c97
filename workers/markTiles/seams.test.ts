// Marks, names and soundings strewn over the sea by a seed: what neighbouring tiles make of them fits together.
import { readFileSync } from "node:fs";
import { VectorTile } from "@mapbox/vector-tile";
import { PbfReader } from "pbf";
import { expect, it } from "vitest";
import { boxCounter } from "../../src/chart/labels/boxCounter.ts";
import { offsetPx } from "../../src/chart/labels/labelOffset.ts";
import { soundingBox } from "../../src/chart/labels/selectSoundings.ts";
import { parseGlyphBank } from "../../src/chart/lettering/glyphBank.ts";
import { annotateMark } from "../../src/chart/marks/annotateMark.ts";
import { parseMarkTileUrl } from "../../src/chart/markTiles/markTileUrl.ts";
import {
  fromWorldPixels,
  type PixelBox,
  TILE_PX,
  toWorldPixels,
  xDistance,
} from "../../src/chart/shapes/worldPixels.ts";
import type { ChartFeature, Properties } from "../../src/data/features/feature.ts";
import { LAND, WATER } from "../../src/data/land/landTile.ts";
import { type TileRange, wrapTileX } from "../../src/data/tiles/tileGrid.ts";
import { SeededRandom } from "../../test/made/seededRandom.ts";
import type { HeldLand } from "../land/landRaster.ts";
import { markTileBuilder } from "./buildMarkTile.ts";
import { LabelTiles } from "./labels/labelTiles.ts";
import { markBoxes } from "./markBoxes.ts";
import type { MarkReaders } from "./markReaders.ts";
import type { TileBuilder } from "./tileBuilder.ts";

const ZOOM = 13;
/**
 * The world is 8192 tiles wide here, so columns 8191 to 8193 of the area are really 8191, 0 and 1.
 * Row 3008 is a multiple of 64, which makes the line above it an edge of coarser tiles too.
 */
const SIDE = 2 ** ZOOM;
/** The release's tiles are finer than the map's: what is asked for a little too narrowly is missing. */
const DATA_ZOOM = ZOOM + 3;
/**
 * Goes into each address as `s` and is also the depth down to which the tests count a sounding as
 * a danger.
 */
const SHALLOW_M = 5;
/** What is looked at, in tiles: across the 180° line, where the world closes, and across the edges of coarser tiles. */
const AREA = { x0: SIDE - 1, x1: SIDE + 1, y0: 3007, y1: 3008 };
const bank = parseGlyphBank(
  JSON.parse(readFileSync(new URL("../../storage/lettering/glyphs.json", import.meta.url), "utf8")),
);

/** As a release holds it: in tiles of the chart's own zoom, of which only those asked for are given. */
class StrewnChart {
  readonly marks: readonly ChartFeature[];
  readonly names: readonly ChartFeature[];
  readonly soundings: readonly ChartFeature[];
  readonly readers: MarkReaders;
  readonly land: HeldLand;
  /** A tile of the marks that cannot be read. */
  damaged = "";

  /**
   * Everything is drawn from one seeded sequence, so changing the order or number of draws changes
   * the whole chart for a seed.
   */
  constructor(random: SeededRandom) {
    const strewn = (count: number, name: string, properties: (i: number) => Properties) =>
      Array.from({ length: count }, (_, i): ChartFeature => {
        // Strewn one tile beyond the area on each side, so that tiles at its rim have neighbours
        // whose marks and names compete with theirs.
        const [x, y] = [random.between(AREA.x0 - 1, AREA.x1 + 2), random.between(AREA.y0 - 1, AREA.y1 + 2)];
        const coordinates = fromWorldPixels(x * TILE_PX, y * TILE_PX, ZOOM);
        const own = { cls: "", src: "made", ...properties(i) };
        return { type: "Feature", id: `${name}${i}`, geometry: { type: "Point", coordinates }, properties: own };
      });
    this.marks = strewn(200, "mark", (i) => ({
      ...{ cls: random.pick(["buoy", "light", "rock", "wreck"]), depth: random.between(0, 12) },
      ...(random.chance(0.6) && { name: `Mark ${i}`, lch: "Fl(2)", lcol: "R", lp: 10, lr: random.whole(2, 20) }),
    }));
    this.names = strewn(200, "name", (i) => ({
      cls: random.pick(["island", "bay", "strait", "town", "reef", "cape"]),
      ...{ name: `${random.pick(["Ness", "Hollin Sound", "Seven Sisters"])} ${i}`, rank: random.whole(0, 5) },
    }));
    // The empty prefix makes their ids the bare numbers "0" to "999".
    this.soundings = strewn(1000, "", () => ({ k: "sounding", r: "made", d: random.between(0, 30) }));
    const shownFrom = { overview: 0, coastal: 8, harbour: 12 };
    // Coastal and harbour hold the same soundings, so what is expected does not depend on which of
    // the two is read.
    this.readers = {
      features: this.reader({ official: this.marks, osm: [], land: [] }, { zooms: { official: 0 } }),
      names: this.reader({ names: this.names }),
      charts: this.reader(
        { overview: [], coastal: this.soundings, harbour: this.soundings },
        { version: "1", meta: { shownFrom } },
      ),
    } as unknown as MarkReaders;
    // Land and sea by turns.
    const tiles = { loadLandView: async () => {}, hasIndex: () => true };
    // A chequerboard: land where x + y is even, water where it is odd.
    const codeAt = (x: number, y: number) => ((x + y) % 2 === 0 ? LAND : WATER);
    this.land = { tiles: { ...tiles, codeAt } } as unknown as HeldLand;
  }

  /**
   * Files the features once by their tile at zoom 16, then answers like a release: a builder that
   * asks for too narrow a range simply does not get what lies outside it.
   */
  private reader(layers: Readonly<Record<string, readonly ChartFeature[]>>, more: object = {}) {
    const tiles = Object.entries(layers).map(([layer, features]) => {
      const places = new Map<string, ChartFeature[]>();
      for (const feature of features) {
        const [lon = 0, lat = 0] = feature.geometry.type === "Point" ? feature.geometry.coordinates : [];
        const place = toWorldPixels(lon, lat, DATA_ZOOM)
          .map((px) => Math.floor(px / TILE_PX))
          .join();
        places.set(place, [...(places.get(place) ?? []), feature]);
      }
      return [layer, places] as const;
    });
    const sweepRange = async (rangeAt: (zoom: number) => TileRange | readonly TileRange[]) => {
      // A set, because ranges may overlap or meet again after wrapping; a tile given twice would
      // double its features.
      const places = new Set<string>();
      for (const { x0, x1, y0, y1 } of [rangeAt(DATA_ZOOM)].flat()) {
        for (let x = x0; x <= x1; x += 1) {
          // Column 65536 at zoom 16 wraps to 0, which is how the data beyond the 180° line is
          // found.
          for (let y = y0; y <= y1; y += 1) places.add([wrapTileX(x, DATA_ZOOM), y].join());
        }
      }
      const read = tiles.map(([layer, held]) => [layer, [...places].map((place) => held.get(place) ?? [])]);
      // Only the reader of the marks can fail, and only when the damaged tile is among those asked
      // for. The empty default matches no "x,y" and so damages nothing.
      const failures = "official" in layers && places.has(this.damaged) ? ["damaged"] : [];
      return { tiles: Object.fromEntries(read), keys: { official: [], osm: [] }, failures };
    };
    return { manifest: async () => ({ version: "1", ...more }), sweepRange };
  }
}

/**
 * Middle and half sizes are in pixels of the whole world at the zoom asked for, so boxes from
 * different tiles can be compared.
 */
interface Shown extends PixelBox {
  readonly properties: Properties;
}

/** A worker that knows nothing yet. */
const builderOf = ({ readers, land }: StrewnChart): TileBuilder =>
  markTileBuilder(readers, new LabelTiles(readers, land, async () => bank));

/** All that the tiles of a layer hold, asked for in some order. */
async function shownIn(build: TileBuilder, layer: string, zoom: number, random: SeededRandom) {
  // Scales the area to another zoom: at 10, columns 8191 and 8193 become 1023 and 1024, rows 3007
  // and 3008 become 375 and 376, so the area still straddles both edges.
  const place = (at: number) => Math.floor(at * 2 ** (zoom - ZOOM));
  const places: { readonly x: number; readonly y: number; readonly turn: number }[] = [];
  for (let x = place(AREA.x0); x <= place(AREA.x1); x += 1) {
    for (let y = place(AREA.y0); y <= place(AREA.y1); y += 1) places.push({ x, y, turn: random.next() });
  }
  // Sorting by a drawn number shuffles the requests, since what a tile shows must not depend on
  // which neighbour was built first.
  places.sort((a, b) => a.turn - b.turn);
  const tiles = await Promise.all(
    places.map(async ({ x, y }) => {
      // Only the address wraps the column. `x` itself runs on past the edge, so the boxes on both
      // sides of the 180° line lie next to each other below.
      const url = `qmtile://${layer}/${zoom}/${wrapTileX(x, zoom)}/${y}.mvt?e=0&r=*&s=${SHALLOW_M}`;
      const { bytes } = await build(parseMarkTileUrl(url), new AbortController().signal);
      const { layers } = new VectorTile(new PbfReader(bytes));
      return Object.values(layers).flatMap((held) =>
        Array.from({ length: held.length }, (_, i): Shown => {
          const feature = held.feature(i);
          const { properties } = feature;
          const at = feature.loadGeometry()[0]?.[0] ?? { x: -1, y: -1 };
          // Shifting by 12 gives 0 for 0 to 4095 only; 4096 gives 1 and −1 gives −1. A feature on
          // the far edge therefore belongs to the next tile, and one without geometry fails.
          expect([at.x >> 12, at.y >> 12], `${properties.id} lies in its own tile`).toEqual([0, 0]);
          const { w, h } = { w: 0, h: 0, ...properties };
          const { dx, dy } = offsetPx(properties);
          // A tile's 4096 units are eighths of a pixel. The offset is added because a label's box
          // stands beside its anchor.
          const middle = { x: x * TILE_PX + at.x / 8 + dx, y: y * TILE_PX + at.y / 8 + dy };
          return { ...middle, hw: Number(w) / 2, hh: Number(h) / 2, properties };
        }),
      );
    }),
  );
  return tiles.flat();
}

const idsOf = (shown: readonly Shown[]) => shown.map(({ properties }) => String(properties.id)).sort();
/** Tiles hold eighths of pixels. */
const ROUNDED_PX = 0.5;

/** Those that meet more of the others than they may. */
function meeting(boxes: readonly PixelBox[], others: readonly PixelBox[], may = 0): PixelBox[] {
  // Each box is shrunk by half a pixel on every side first, so that touching after rounding is not
  // taken for an overlap. Asking for `may + 1` is enough to tell whether the limit is passed.
  const count = boxCounter(others, ZOOM);
  const within = ({ x, y, hw, hh }: PixelBox) => ({ x, y, hw: hw - ROUNDED_PX, hh: hh - ROUNDED_PX });
  return boxes.filter((box) => count(within(box), may + 1) > may);
}
/** Each meets itself. */
const crowded = (boxes: readonly PixelBox[]) => meeting(boxes, boxes, 1);

it.each([1, 2])(
  "names, labels and soundings stand once, clear of each other and of dangers (seed %i)",
  async (seed) => {
    const random = new SeededRandom(seed);
    const chart = new StrewnChart(random);
    const build = builderOf(chart);
    // By default all layers come from the same builder, so they are tested with whatever it
    // remembers of the layers before.
    const read = (layer: string, by = build) => shownIn(by, layer, ZOOM, random);
    // The boxes of the marks are worked out from the chart itself and not read from tiles, as a
    // measure independent of the labels.
    const marks = markBoxes(chart.marks.map(annotateMark), ZOOM);
    const soundings = await read("charts/figures");
    const labels = await read("names/mark-labels");
    const shallow = soundings.filter(({ properties }) => Number(properties.d) <= SHALLOW_M);
    // Soundings come out of the tiles without a size, so the shallow ones are given the box that
    // names have to keep clear of. It is spread last to replace the zero sizes.
    const dangers = [...marks, ...shallow.map((sounding) => ({ ...sounding, ...soundingBox(SHALLOW_M) }))];
    for (const [layer, hidden] of [
      ["names/names", "gs"],
      ["names/lettering", "gt"],
    ] as const) {
      const names = await read(layer);
      for (const all of [names, labels, soundings]) {
        // Empty layers would pass all the checks below, so each must hold something first.
        expect(all.length).toBeGreaterThan(5);
        // A feature drawn by two neighbouring tiles would show up here as a repeated id.
        expect(new Set(idsOf(all)).size).toBe(all.length);
      }
      expect(crowded(names)).toEqual([]);
      expect(meeting(names, [...dangers, ...labels])).toEqual([]);
      // Soundings flagged for this layer of names, by `gs` or `gt`, are hidden under it. Those
      // left must meet no name, and the next check demands that no shallow one is ever hidden.
      const figures = soundings.filter(({ properties }) => properties[hidden] !== 1);
      expect(meeting(figures, names)).toEqual([]);
      expect(figures.filter(({ properties }) => Number(properties.d) <= SHALLOW_M)).toEqual(shallow);
    }
    // A new worker and one that has already built other layers, each asked in its own order, must
    // choose the same names.
    expect(idsOf(await read("names/lettering", builderOf(chart)))).toEqual(idsOf(await read("names/lettering")));
    expect(crowded(labels)).toEqual([]);
    expect(meeting(labels, dangers)).toEqual([]);
    // With half sizes of 27 by 19, less the half pixel for rounding, two soundings must stand at
    // least 53.5 pixels apart across or 37.5 down.
    expect(crowded(soundings.map((sounding) => ({ ...sounding, hw: 27, hh: 19 })))).toEqual([]);
  },
);

it("soundings come though the labels beside them cannot be read, and are asked for again", async () => {
  const chart = new StrewnChart(new SeededRandom(1));
  const { x0, y0 } = AREA;
  const wanted = parseMarkTileUrl(`qmtile://charts/figures/${ZOOM}/${x0}/${y0}.mvt?e=0&r=*&s=${SHALLOW_M}`);
  const { signal } = new AbortController();
  // Each reading uses a new builder; a shared one could answer the second from memory and never
  // meet the damaged tile.
  const read = async () => {
    const { bytes, incomplete } = await builderOf(chart)(wanted, signal);
    return { count: new VectorTile(new PbfReader(bytes)).layers.enc?.length, incomplete };
  };
  // Counted before the damage is done, as the measure for the second reading. The damaged tile is
  // "8,24060" at zoom 16, a whole map tile away from the one wanted.
  const { count } = await read();
  // Only labels of the next tile depend on it.
  chart.damaged = [
    wrapTileX((x0 + 2) * 2 ** (DATA_ZOOM - ZOOM), DATA_ZOOM),
    (y0 + 0.5) * 2 ** (DATA_ZOOM - ZOOM),
  ].join();
  // The same number of soundings has to come, but the tile must say that it is incomplete.
  expect(await read()).toEqual({ count, incomplete: true });
});

it.each([1, 2, 3])(
  "zoomed out each danger and aid is there once, as a symbol or under a dot beside it (seed %i)",
  async (seed) => {
    const random = new SeededRandom(seed);
    const chart = new StrewnChart(random);
    const build = builderOf(chart);
    for (const zoom of [9, 10]) {
      // All strewn marks lie within the tiles read here, margin included: at zoom 10 they span
      // columns 1023.75 to 1024.375. None can be missing just for being outside.
      const shown = await shownIn(build, "features/hazard-dots", zoom, random);
      expect(new Set(idsOf(shown)).size).toBe(shown.length);
      // The width of the world in pixels, which `xDistance` needs to measure across the 180° line.
      const side = TILE_PX * 2 ** zoom;
      // Dots of aids and of dangers are checked apart, so one of each kind may stand close
      // together.
      for (const aid of [1, undefined]) {
        const dots = shown.filter(({ properties }) => properties.sz !== undefined && properties.aid === aid);
        // Within one kind, two dots less than 13.5 pixels apart count as doubled: they should have
        // been one.
        const doubled = dots.filter((dot) =>
          dots.some((other) => other !== dot && Math.hypot(xDistance(dot.x, other.x, side), dot.y - other.y) < 13.5),
        );
        expect(idsOf(doubled), `zoom ${zoom}`).toEqual([]);
      }
      // A mark is lost if neither its own id is shown nor any dot, of whichever kind, lies within
      // 14.5 pixels of it. Only dots have an `sz`, so a neighbour's symbol does not count as
      // cover.
      const lost = chart.marks.filter(({ id, geometry }) => {
        const [lon = 0, lat = 0] = geometry.type === "Point" ? geometry.coordinates : [];
        const [x, y] = toWorldPixels(lon, lat, zoom);
        return !shown.some(
          ({ properties, ...at }) =>
            properties.id === id ||
            (properties.sz !== undefined && Math.hypot(xDistance(at.x, x, side), at.y - y) < 14.5),
        );
      });
      // Compares ids and not bare counts, so a failure names the marks that vanished.
      expect(
        lost.map(({ id }) => id),
        `zoom ${zoom}`,
      ).toEqual([]);
    }
  },
);

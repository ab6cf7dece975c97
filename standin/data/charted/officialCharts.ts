// What lies on the official charts: depth areas, contours, coast and soundings for each scale, and what is known of them.
import { contours } from "d3-contour";
import { utf8 } from "../../../src/bytes.ts";
import type { TilePlace } from "../../../src/data/blocks/tileKey.ts";
import type { OfficialLayer } from "../../../src/data/charts/officialCharts.ts";
import { areaHolds, type Geometry, type Position } from "../../../src/data/geojson.ts";
import { coverRange } from "../../../src/data/tiles/tileGrid.ts";
import { type Bbox, tileBoundsAt } from "../../../src/geo.ts";
import { CHART_DATUM, depthOfHeight, heightAt, OBJECTS } from "../area.ts";
import { archiveName, type PlacedTile, type TileSource } from "../tileSource.ts";
import { areaFrom, from } from "./chartedFeature.ts";
import { type ChartSheet, SHEETS, UNSURVEYED, WEST_BAY_SHEET } from "./officialRegions.ts";

/** Readers tell the layers of an archive apart by their zoom alone. */
export const CHART_ZOOMS: Readonly<Record<OfficialLayer, number>> = {
  overview: 6,
  coastal: 9,
  harbour: 11,
  detail: 12,
};
/**
 * Handed on as shown_from, and apart from the zooms the tiles are cut at: harbour tiles are of
 * zoom 11 but carry 12 here.
 */
const SHOWN_FROM: Readonly<Record<OfficialLayer, number>> = { overview: 0, coastal: 9, harbour: 12, detail: 0 };

type Properties = Readonly<Record<string, unknown>>;
interface ChartedThing {
  readonly geometry: Geometry;
  readonly properties: Properties & { readonly k: string };
}

/** Points of the grid on which a sheet is drawn, to a side. */
const SIDES: Readonly<Record<OfficialLayer, number>> = { overview: 40, coastal: 70, harbour: 90, detail: 80 };
/** Between two depth areas, in metres below the datum. A drying one comes first. */
const DEPTHS: Readonly<Record<OfficialLayer, readonly number[]>> = {
  overview: [0, 10, 30],
  coastal: [0, 5, 10, 20, 30],
  harbour: [0, 2, 5, 10, 15, 20, 30, 40, 50],
  detail: [0, 2, 5, 10, 15, 20, 30, 40, 50],
};
/** The coast is drawn at mean water. */
const SHORE_M = depthOfHeight(0);
/** Between two soundings. */
const SOUNDINGS_M = { coastal: 800, harbour: 230 } as const;
/**
 * Metres in a degree. The figure for longitude holds only near the latitude of these sheets, about
 * 46.8° north, since meridians draw together towards the pole.
 */
const M_PER_DEG = { lon: 76_200, lat: 111_180 };

/** The sheet within a tile. */
class SheetPart {
  private readonly sheet: ChartSheet;
  private readonly box: Bbox;
  private readonly side: number;

  constructor(sheet: ChartSheet, layer: OfficialLayer, place: TilePlace) {
    const [west, south, east, north] = tileBoundsAt(...place);
    const [left, low, right, top] = sheet.bounds;
    this.sheet = sheet;
    this.side = SIDES[layer];
    this.box = [Math.max(west, left), Math.max(south, low), Math.min(east, right), Math.min(north, top)];
  }

  /** A point of the grid, or one between them. */
  private at(column: number, row: number): Position {
    const [west, south, east, north] = this.box;
    // d3-contour puts the middle of the first cell at 0.5, so 0.5 falls on the western or northern
    // edge and side - 0.5 on the opposite one: with 40 points, column 39.5 gives 39 / 39 = 1. Ring
    // points on the grid's border, at 0 or at side, fall half a step outside the box.
    const [x, y] = [(column - 0.5) / (this.side - 1), (row - 0.5) / (this.side - 1)];
    return [round(west + x * (east - west)), round(north - y * (north - south))];
  }

  /** Where the depth lies between the two, and the sheet reaches. */
  area(from: number, to: number): Geometry {
    // Zero or more inside the band and negative outside, so that the contour at 0 is its outline.
    // Between 2 and 5 m, a depth of 4 gives min(2, 1) = 1 and one of 6 gives min(4, -1) = -1.
    const inside = (lon: number, lat: number): number => {
      if (!areaHolds(this.sheet.footprint, lon, lat)) return -1;
      const depth = depthOfHeight(heightAt(lon, lat));
      // Only water is left out as unsurveyed: ground at or above mean water stays in the land
      // area.
      if (depth > SHORE_M && areaHolds(UNSURVEYED, lon, lat)) return -1;
      return Math.min(depth - from, to - depth);
    };
    const values = this.grid(inside);
    const { coordinates } = contours().size([this.side, this.side]).contour(values, 0);
    const rings = coordinates.map((polygon) => polygon.map((ring) => ring.map(([x = 0, y = 0]) => this.at(x, y))));
    return { type: "MultiPolygon", coordinates: rings };
  }

  /** The lines of one depth, without the sheet's own edges. */
  lines(depth: number): Geometry {
    // These values take no notice of the footprint: a sudden drop at its edge would draw a false
    // contour along it. Points beyond it are cut off below instead.
    const values = this.grid((lon, lat) => depthOfHeight(heightAt(lon, lat)));
    const { coordinates } = contours().size([this.side, this.side]).contour(values, depth);
    const lines: Position[][] = [];
    for (const ring of coordinates.flat()) {
      let line: Position[] = [];
      for (const [x = 0, y = 0] of ring) {
        const position = this.at(x, y);
        // Rings close along the border of the grid, and those stretches are no depth line.
        // Dropping the points there, or off the footprint, breaks a ring into open runs; a ring
        // that loses none stays closed, as its last point repeats its first.
        const isInside =
          Math.min(x, y) > 0.5 && Math.max(x, y) < this.side - 0.5 && areaHolds(this.sheet.footprint, ...position);
        if (isInside) line.push(position);
        else {
          if (line.length > 1) lines.push(line);
          line = [];
        }
      }
      if (line.length > 1) lines.push(line);
    }
    return { type: "MultiLineString", coordinates: lines };
  }

  /**
   * Row by row from the north-west corner, the order d3-contour reads: with 40 points to a side, i
   * = 85 is column 5 of row 2. The half added meets the one that at() takes off, so the outer
   * samples lie on the edges of the box.
   */
  private grid(valueAt: (lon: number, lat: number) => number): number[] {
    return Array.from({ length: this.side ** 2 }, (_, i) => {
      const [lon, lat] = this.at((i % this.side) + 0.5, Math.floor(i / this.side) + 0.5);
      return valueAt(lon, lat);
    });
  }

  /** Off a grid, each by a little of its own. Where the ground dries they stand closer. */
  soundings(apartM: number): ChartedThing[] {
    const [west, south, east, north] = this.box;
    const found: ChartedThing[] = [];
    // Three fine steps make one spacing: 230 m gives about 77 m. Every third column and row holds
    // a usual sounding; drying ones may take every other cell, as on a chessboard.
    const stepM = apartM / 3;
    const [columns, rows] = [(east - west) * M_PER_DEG.lon, (north - south) * M_PER_DEG.lat].map((m) => m / stepM);
    for (let i = 0; i < (columns ?? 0) * (rows ?? 0); i += 1) {
      const [column, row] = [i % Math.ceil(columns ?? 1), Math.floor(i / Math.ceil(columns ?? 1))];
      // Between -1 and 1, and the same on every run. Four tenths of it keep a point within its own
      // cell: column 1, row 1 gives about -0.12, so the point lies 1.45 steps east and 1.55 south
      // of the corner.
      const shift = Math.sin(12.9898 * column + 78.233 * row);
      const lon = round(west + ((column + 0.5 + 0.4 * shift) * stepM) / M_PER_DEG.lon);
      const lat = round(north - ((row + 0.5 - 0.4 * shift) * stepM) / M_PER_DEG.lat);
      if (lon >= east || lat <= south || !areaHolds(this.sheet.footprint, lon, lat)) continue;
      const depth = depthOfHeight(heightAt(lon, lat));
      const isWanted = (column % 3 === 1 && row % 3 === 1) || (depth < 0 && (column + row) % 2 === 0);
      if (isWanted && depth > SHORE_M) found.push(sounding([lon, lat], depth));
    }
    return found;
  }
}

const round = (degrees: number): number => Math.round(degrees * 1e5) / 1e5;

/** To the shoal side, and in tenths only where they matter. */
function sounding(coordinates: Position, depth: number): ChartedThing {
  // Rounding down makes water shoaler and a drying height greater: 7.38 gives 7.3, 21.9 gives 21,
  // and -0.45 gives -0.5.
  const d = depth < 21 ? Math.floor(10 * depth) / 10 : Math.floor(depth);
  return { geometry: { type: "Point", coordinates }, properties: { k: "sounding", d } };
}

/** Of West Bay alone: a dredged channel, a locked basin, water that nobody surveyed, and the rock in the entrance. */
function ownThings({ id }: ChartSheet): ChartedThing[] {
  // What follows takes no account of the tile: each West Bay tile is given these things uncut,
  // though the detail layer then drops the rock.
  if (id !== WEST_BAY_SHEET.id) return [];
  const { westBay, tarRock } = OBJECTS;
  const basin = areaFrom(from(westBay, [460, 1230]), [-90, -60], [90, -60], [90, 60], [-90, 60]);
  return [
    {
      geometry: areaFrom(westBay, [-1700, -110], [100, -110], [100, 110], [-1700, 110]),
      properties: { k: "dredged", d1: 7.5, n: "West Bay Channel", q: "11" },
    },
    { geometry: basin, properties: { k: "area", d1: 2, d2: 5, nt: "Basin level" } },
    { geometry: UNSURVEYED, properties: { k: "unsurveyed" } },
    sounding([tarRock.lon, tarRock.lat], 0),
  ];
}

/** The sheet itself, with its edition, and how well it was surveyed. */
function facts({ footprint }: ChartSheet, isFirst: boolean): ChartedThing[] {
  const edition = { e: isFirst ? 3 : 1, u: 7, i: "2025-11-04", s: isFirst ? 12_500 : 45_000, p: "Imagined Office" };
  return [
    { geometry: footprint, properties: { k: "cover", ...edition, ...(!isFirst && { sd: "MLLW" }) } },
    {
      geometry: footprint,
      properties: { k: "quality", q: isFirst ? 2 : 4, ys: isFirst ? 2018 : 1987, ye: isFirst ? 2019 : 1987 },
    },
  ];
}

function thingsOf(sheet: ChartSheet, layer: OfficialLayer, place: TilePlace): ChartedThing[] {
  const part = new SheetPart(sheet, layer, place);
  const depths = DEPTHS[layer];
  // Each limit is paired with the next: overview gives mean water to 0, 0 to 10, 10 to 30, and 30
  // with no lower end. That last one carries no d2, and 1e6 closes it for the geometry. Rounding
  // d1 touches the property alone.
  const areas = [SHORE_M, ...depths].map((d1, i): ChartedThing => {
    const d2 = depths[i];
    const properties = { k: "area", d1: Math.round(10 * d1) / 10, ...(d2 !== undefined && { d2 }) };
    return { geometry: part.area(d1, d2 ?? 1e6), properties };
  });
  const land = { geometry: part.area(-1e6, SHORE_M), properties: { k: "land" } };
  const known = [...facts(sheet, sheet.id === WEST_BAY_SHEET.id), ...areas, land, ...ownThings(sheet)];
  // The detail layer ends here, without contours, coast or soundings. That also leaves only layers
  // that have a spacing in SOUNDINGS_M for the lines below, once overview is set aside.
  if (layer === "detail") return known.filter(({ geometry }) => geometry.type !== "Point");
  const spots = layer === "overview" ? [] : part.soundings(SOUNDINGS_M[layer]);
  return [
    ...known,
    ...depths.map((v) => ({ geometry: part.lines(v), properties: { k: "contour", v } })),
    { geometry: part.lines(SHORE_M), properties: { k: "coast" } },
    ...spots,
  ];
}

const isEmpty = (geometry: Geometry): boolean =>
  geometry.type !== "GeometryCollection" && geometry.coordinates.length === 0;

function tilesOf(sheet: ChartSheet): PlacedTile[] {
  return Object.entries(CHART_ZOOMS).flatMap(([name, z]) => {
    const layer = name as OfficialLayer;
    const { x0, x1, y0, y1 } = coverRange(sheet.bounds, z);
    const tiles: PlacedTile[] = [];
    for (let y = y0; y <= y1; y += 1) {
      for (let x = x0; x <= x1; x += 1) {
        // Empty geometries go before the numbering, so i runs without gaps in a tile. Zoom and
        // place keep ids apart between tiles, where i starts again from 0.
        const features = thingsOf(sheet, layer, [z, x, y])
          .filter(({ geometry }) => !isEmpty(geometry))
          .map(({ geometry, properties }, i) => ({
            ...{ type: "Feature", id: `${sheet.id}/${z}/${x}/${y}/${i}`, geometry },
            properties: { r: sheet.id, c: `IM5${sheet.id.length}HOL`, ...properties },
          }));
        tiles.push({ place: [z, x, y], bytes: utf8(JSON.stringify({ type: "FeatureCollection", features })) });
      }
    }
    return tiles;
  });
}

/** An archive for each sheet. */
export const officialChartSources = (): TileSource[] =>
  SHEETS.map((sheet) => ({
    ...{ key: `charts/v1/${sheet.id}`, cadence: "chart", codec: "bytes", type: "json" },
    tiles: tilesOf(sheet),
  }));

export function officialChartsDocument(sources: readonly TileSource[], built: string): object {
  const archiveOf = ({ id }: ChartSheet): string => {
    // The key must match the one officialChartSources builds; a sheet whose source is not among
    // those given gets an empty archive name.
    const source = sources.find(({ key }) => key === `charts/v1/${id}`);
    return source ? archiveName(source) : "";
  };
  return {
    maxzoom: CHART_ZOOMS.detail,
    zooms: CHART_ZOOMS,
    layers: Object.fromEntries(Object.keys(CHART_ZOOMS).map((layer) => [layer, "{archive}/{z}/{x}/{y}.json.gz"])),
    regions: SHEETS.map((sheet) => {
      const { id, name, bounds } = sheet;
      return { id, name, bounds, sounding_datum: CHART_DATUM, archive: archiveOf(sheet) };
    }),
    shown_from: SHOWN_FROM,
    built,
  };
}

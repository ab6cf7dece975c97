// The labels that want to stand on the map: names of places, and what stands beside marks.
import type { LabelManner } from "../../../src/chart/labels/displaceLabels.ts";
import { offsetPx } from "../../../src/chart/labels/labelOffset.ts";
import { LABEL_AIR_PX, riseOf, roundAbout, WIDEST_PX } from "../../../src/chart/labels/labelRoom.ts";
import type { GlyphBank } from "../../../src/chart/lettering/glyphBank.ts";
import { wrapMarkLabel } from "../../../src/chart/lettering/labelText.ts";
import { letteringKey } from "../../../src/chart/lettering/letteringImage.ts";
import { isEngravable } from "../../../src/chart/lettering/letteringLayout.ts";
import {
  type LetteringKey,
  type LetteringLane,
  layoutNameLettering,
  layoutPlainName,
  standsAlong,
} from "../../../src/chart/lettering/nameStyles.ts";
import type { MarkFeature } from "../../../src/chart/marks/markFeature.ts";
import type { LabelCandidate } from "../../../src/chart/markTiles/labelCandidate.ts";
import { MARK_ZOOMS, type MarkTileRequest } from "../../../src/chart/markTiles/markTileUrl.ts";
import { type PixelBox, TILE_PX, toWorldPixels } from "../../../src/chart/shapes/worldPixels.ts";
import type { GeoJsonFeature } from "../../../src/data/features/feature.ts";
import type { NameFeature } from "../../../src/data/names/namesProduct.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";

/**
 * Pixels are counted across the whole world at this zoom, not within a tile. Whatever is no point
 * is placed at longitude and latitude 0.
 */
export function placeOf({ geometry }: GeoJsonFeature, zoom: number): { readonly x: number; readonly y: number } {
  const [lon, lat] = geometry.type === "Point" ? geometry.coordinates : [0, 0];
  const [x, y] = toWorldPixels(lon, lat, zoom);
  return { x, y };
}

/**
 * Columns are compared round the world, rows are not. At zoom 3 the world is 8 tiles wide: a point
 * 7.9 tiles across is 7.4 from the middle of column 0, but 0.6 the other way round, so a pad of a
 * tenth of a tile lets it in.
 */
export function isWithin(feature: GeoJsonFeature, { z, x, y }: MarkTileRequest, padPx: number): boolean {
  const at = placeOf(feature, z);
  const size = TILE_PX * 2 ** z;
  const apart = Math.abs(at.x - (x + 0.5) * TILE_PX) % size;
  const half = TILE_PX / 2 + padPx;
  return Math.min(apart, size - apart) <= half && Math.abs(at.y - (y + 0.5) * TILE_PX) <= half;
}

/**
 * Null until the feature has a finite size and offset. The offset leads from the feature's point
 * to the middle of the box, and the air is added to each half, which agrees with what withAir adds
 * to the whole.
 */
export function labelBox(feature: GeoJsonFeature, zoom: number): PixelBox | null {
  const { w, h } = feature.properties;
  const { dx, dy } = offsetPx(feature.properties);
  if (![w, h, dx, dy].every(isFiniteNumber)) return null;
  const { x, y } = placeOf(feature, zoom);
  return { x: x + dx, y: y + dy, hw: Number(w) / 2 + LABEL_AIR_PX, hh: Number(h) / 2 + LABEL_AIR_PX };
}

/** The picture's name, once it is known where the name stands. What no engraver can write stays as it is. */
export function engraved(feature: GeoJsonFeature, lane: LetteringLane | null): GeoJsonFeature {
  // The layout is taken off once it is spent: the picture's name now carries it together with the
  // lane, and drawPicture reads it from there.
  const { _lettering, ...properties } = feature.properties;
  if (!_lettering) return feature;
  return { ...feature, properties: { ...properties, img: letteringKey({ ...(_lettering as LetteringKey), lane }) } };
}

/** From a mark's point to a label's edge beside, below and above it: its symbol stands on its foot. */
const SIDE_PX = 13.5;
const BELOW_PX = 13.5;
const ABOVE_PX = 21.5;

/** To the right first, as one reads. A label stays at its mark: only how far it is offset changes. */
export const BESIDE_MARKS: LabelManner = {
  // Places of the label's middle, as fractions of its own size, with y growing downwards. For a
  // label 54 wide, across is 0.5 + 13.5 / 54 = 0.75, or 40.5 pixels: half the label and then the
  // gap. For one 20 high, level is -0.3, which lifts it by 6 pixels.
  near: ({ width, height }) => {
    const across = 0.5 + SIDE_PX / width;
    const [below, above] = [0.5 + BELOW_PX / height, -0.5 - ABOVE_PX / height];
    const [level, lower] = [-6 / height, 4 / height];
    return [
      [across, level],
      [-across, level],
      [across, lower],
      [-across, lower],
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

/** Whether the name may follow its water: only engraved ones do. */
export const isTurned = ({ feature: { properties } }: LabelCandidate): boolean =>
  properties._lettering !== undefined && standsAlong(String(properties.cls));

/** All that the label could come to cover. */
export function searchArea(candidate: LabelCandidate, zoom: number): PixelBox {
  const { point, width, height } = candidate;
  const [x, y] = toWorldPixels(point[0], point[1], zoom);
  const area = { x, y, hw: width / 2 + WIDEST_PX, hh: height / 2 + Math.max(riseOf(height), WIDEST_PX) };
  return isTurned(candidate) ? roundAbout(area) : area;
}

/** Spreads names of one rank evenly, whatever order they come in. */
function placeHash(x: number, y: number): number {
  // Rounding to eighths of a pixel lets tiny differences in the reckoning mostly vanish. One place
  // gets the same number at one zoom in whatever tile it is met; the last shift makes it unsigned.
  const mixed = Math.imul(Math.round(x * 8) ^ Math.imul(Math.round(y * 8), 0x9e3779b1), 0x85ebca6b);
  return (mixed ^ (mixed >>> 15)) >>> 0;
}

const withAir = (w: number, h: number) => ({ width: w + 2 * LABEL_AIR_PX, height: h + 2 * LABEL_AIR_PX });

export function nameCandidate(name: NameFeature, zoom: number, bank: GlyphBank | null): LabelCandidate | null {
  const { properties, geometry } = name;
  const point = geometry.coordinates;
  const { x, y } = placeOf(name, zoom);
  const isIsland = properties.cls === "island";
  const population = isFiniteNumber(properties.pop) ? properties.pop : 0;
  // An island of rank 5 enters as 2, 0 and a town of rank 2 as 2, 1, so they differ only in the
  // second entry. Population is negated to make more people a smaller number. Name and coordinates
  // come last, so that two names tie only if they are alike and stand at the same point.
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
  // Without _lettering such a name is never turned, and engraved hands it back as it is. Its text
  // is replaced by the laid out one, to which the width and height belong.
  if (!bank || !isEngravable(bank, properties.name)) {
    const { text, size, w, h } = layoutPlainName(properties);
    const feature = { ...name, properties: { ...properties, name: text, w, h, _size: size } };
    return { feature, point, ...withAir(w, h), priority };
  }
  // With the strip that most names get.
  const { w, h, isLegible, ...lettering } = layoutNameLettering(bank, properties, zoom, "water");
  // An engraved name that would be too small to read gets no candidate at all, rather than a plain
  // one.
  if (!isLegible) return null;
  const feature = { ...name, properties: { ...properties, w, h, _lettering: lettering } };
  return { feature, point, ...withAir(w, h), priority };
}

/** Where there is no room for both, a light's characteristic says more than its name. */
export function withoutName(mark: MarkFeature): MarkFeature | null {
  // A name "Alte Weser" over "Fl.5s" leaves "Fl.5s". Null if the label does not begin with the
  // name and a line break, which includes a label that is the name alone. The label in feet is cut
  // by the same length, so it has to begin with the same line.
  const { name, _lbl, _lblf } = mark.properties;
  const before = `${name}\n`;
  if (!_lbl?.startsWith(before)) return null;
  const properties = { ...mark.properties, _lbl: _lbl.slice(before.length) };
  return { ...mark, properties: { ...properties, ...(_lblf && { _lblf: _lblf.slice(before.length) }) } };
}

export function markLabelCandidate({ id, geometry, properties }: MarkFeature, zoom: number): LabelCandidate | null {
  const { _lbl, _lblf, _sz = 0, _ne, lch, lcol, name } = properties;
  // The zoom is capped, so a mark whose symbol comes later than landMax gets no label here however
  // far one zooms in.
  if (geometry.type !== "Point" || !_lbl || _sz > Math.min(zoom, MARK_ZOOMS.landMax)) return null;
  const metric = wrapMarkLabel(_lbl, zoom);
  // The box takes the larger width and height of both wordings, so either fits in the place that
  // is found. With 60 by 24 in metres and 66 by 24 in feet, 66 by 24 is kept free. Without a
  // wording in feet the metric one serves for both.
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

// The signs along the inner side of limits.
import { boxCounter } from "../../src/chart/labels/boxCounter.ts";
import type { MarkFeature } from "../../src/chart/marks/markFeature.ts";
import { areaLimitRuns } from "../../src/chart/shapes/areaLimits.ts";
import { LIMIT_SYMBOLS, type LimitForm, limitFormOf } from "../../src/chart/shapes/limitForms.ts";
import { placeLimitSymbols, type SymbolRuns } from "../../src/chart/shapes/limitSymbolPlaces.ts";
import { type PixelBox, toWorldPixels } from "../../src/chart/shapes/worldPixels.ts";
import type { ChartFeature, GeoJsonFeature } from "../../src/data/features/feature.ts";
import { round } from "../../src/numbers.ts";
import { markBoxes } from "./markBoxes.ts";

/** Along a limit they turn with it; what has an upper end stays upright. */
const TURNED: ReadonlySet<LimitForm> = new Set(["tee", "caret"]);

/** Cut from whole areas, they stand alike in all tiles of a zoom. None covers one of the `marks`. */
export function limitSigns(
  features: readonly ChartFeature[],
  marks: readonly MarkFeature[],
  zoom: number,
): GeoJsonFeature[] {
  // An area without a limit form, or whose cuts leave no runs, drops out here and gets no signs.
  const limits = features.flatMap(({ geometry, properties }) => {
    const form = limitFormOf(properties);
    const runs = form ? areaLimitRuns(geometry, properties.cuts).map(({ line }) => line) : [];
    return form && runs.length > 0 ? [{ form, runs, isOpen: properties._ne === 1 }] : [];
  });
  // Both calls below get the lines of all limits, not just those of their own group.
  const lines = limits.flatMap(({ runs }) => runs);
  // The order of the pair decides the names: `true` comes first, so `open` holds the limits with
  // `_ne` 1.
  const [open, official] = [true, false].map((isOpen) => limits.filter((limit) => limit.isOpen === isOpen));
  // Signs from open data carry `_ne: 1` on, while the official ones have no such key at all.
  // Official signs come first in the result.
  const signs = [...symbolsAlong(official, lines, zoom), ...symbolsAlong(open, lines, zoom, { _ne: 1 })];
  return clearOf(markBoxes(marks, zoom), signs, zoom);
}

/** A limit still reads without one of its signs; a mark under a sign does not. */
function clearOf(marks: readonly PixelBox[], signs: readonly GeoJsonFeature[], zoom: number): GeoJsonFeature[] {
  const count = boxCounter(marks, zoom);
  return signs.filter(({ geometry, properties }) => {
    if (geometry.type !== "Point") return true;
    const [lon, lat] = geometry.coordinates;
    const [x, y] = toWorldPixels(lon, lat, zoom);
    // The offset is in the sign's own axes, so it has to be rotated by the turn before it is added
    // to the place on the limit.
    const turn = (Number(properties.turn) * Math.PI) / 180;
    const [dx, dy] = [Number(properties._dx), Number(properties._dy)];
    const half = (LIMIT_SYMBOLS[properties.limit as LimitForm]?.size ?? 0) / 2;
    // Half the side of the upright box about a turned square: a half of 10 px stays 10 at 0° and
    // grows to 14.1 at 45°. It serves for width and height alike. A form without a size counts as
    // a point.
    const hw = half * (Math.abs(Math.cos(turn)) + Math.abs(Math.sin(turn)));
    const at = { x: x + dx * Math.cos(turn) - dy * Math.sin(turn), y: y + dx * Math.sin(turn) + dy * Math.cos(turn) };
    return count({ ...at, hw, hh: hw }, 1) === 0;
  });
}

function symbolsAlong(
  limits: readonly SymbolRuns[] = [],
  lines: SymbolRuns["runs"],
  zoom: number,
  source: { readonly _ne?: 1 } = {},
): GeoJsonFeature[] {
  if (limits.length === 0) return [];
  // With an offset of (3, 4) an upright sign keeps it and has turn 0. A turned one gets atan2(-3,
  // 4) = -36.9° and the offset (0, 5), which `clearOf` rotates back to (3, 4). Change the two
  // together, or signs are tested where they are not drawn.
  return placeLimitSymbols(limits, lines, zoom).map(({ at, form, off: [x, y] }) => ({
    type: "Feature",
    geometry: { type: "Point", coordinates: at },
    properties: {
      limit: form,
      ...source,
      ...(TURNED.has(form)
        ? { turn: round((Math.atan2(-x, y) * 180) / Math.PI, 1), _dx: 0, _dy: round(Math.hypot(x, y), 1) }
        : { turn: 0, _dx: round(x, 1), _dy: round(y, 1) }),
    },
  }));
}

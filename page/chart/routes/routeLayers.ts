// How routes look: the map's layers for them, bottom up, and their colours by day and night.
import type { ExpressionSpecification, FilterSpecification, LayerSpecification } from "maplibre-gl";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { kindIs } from "../map/features.ts";

/**
 * The sources and the two layers below are named here because RouteLayer writes to the former and
 * looks for taps in the latter.
 */
export const ROUTE_LINES = "route-line-src";
export const ROUTE_POINTS = "route-point-src";
export const WAYPOINTS = "route-waypoints";
export const LEG_HITS = "route-leg-hit";

interface RoutePalette {
  readonly active: string;
  readonly halo: string;
  readonly route: string;
  readonly working: string;
  readonly shallow: string;
}

const PALETTE: Readonly<Record<Theme, RoutePalette>> = {
  day: { active: "#d99a1f", halo: "#ffffff", route: "#7a2a92", working: "#0a5877", shallow: "#b21218" },
  night: { active: "#9a7430", halo: "#0a121a", route: "#b58ac6", working: "#7fb0bf", shallow: "#d8776f" },
};

/**
 * Compared with true, so that a feature without the property counts as false; "case" needs a real
 * boolean.
 */
const is = (name: string): ExpressionSpecification => ["==", ["get", name], true];

/** The first of these that the feature is; else the last value. */
const byState = (...cases: readonly (readonly [name: string, value: number])[]) => ({
  // Order is rank: with preview before alternate before done, a dragged leg gets the preview value
  // even if it is also done. The cast is needed because flatMap loses the shape of the expression.
  or: (otherwise: number) =>
    ["case", ...cases.flatMap(([name, value]) => [is(name), value]), otherwise] as unknown as ExpressionSpecification,
});

/**
 * Null asks nothing about unchecked. The three uses below split the legs without overlap: sound
 * and checked, sound and unchecked, shallow either way. A new use must keep to that, or a leg is
 * drawn twice or not at all.
 */
const legs = (unchecked: boolean | null, shallow: boolean): FilterSpecification => [
  "all",
  kindIs("leg"),
  ["==", ["get", "shallow"], shallow],
  ...(unchecked === null ? [] : [["==", ["get", "unchecked"], unchecked] as ExpressionSpecification]),
];

const LINE = { type: "line", source: ROUTE_LINES } as const;
const POINT = { type: "symbol", source: ROUTE_POINTS } as const;
/**
 * Shared by checked and unchecked legs, which differ just in their dashes and caps.
 */
const PLAIN_LEG = {
  "line-width": byState(["preview", 1.5]).or(2.6),
  "line-opacity": byState(["preview", 0.65], ["alternate", 0.3], ["done", 0.45]).or(0.95),
} as const;
const DASHES = [2, 1.5];

/**
 * Later layers lie on top. The halo must come before the legs: 6 wide under 2.6 it shows 1.7
 * pixels on either side. Names come before the discs, so a disc is not covered by a name. Line
 * colours are absent here, since RouteLayer sets them from routeColours when the look changes.
 */
export const ROUTE_LAYERS: readonly LayerSpecification[] = [
  {
    ...{ ...LINE, id: "route-active", filter: kindIs("active"), layout: { "line-join": "round", "line-cap": "round" } },
    paint: { "line-width": byState(["preview", 8]).or(14), "line-opacity": 0.55 },
  },
  {
    ...{ ...LINE, id: "route-leg-halo", filter: kindIs("leg") },
    paint: {
      "line-width": byState(["preview", 4], ["shallow", 8]).or(6),
      "line-opacity": byState(["preview", 0.65], ["alternate", 0.25], ["done", 0.4]).or(0.85),
    },
  },
  {
    ...{ ...LINE, id: "route-leg", filter: legs(false, false), layout: { "line-cap": "round" } },
    paint: PLAIN_LEG,
  },
  {
    ...{ ...LINE, id: "route-leg-unchecked", filter: legs(true, false), layout: { "line-cap": "butt" } },
    paint: { ...PLAIN_LEG, "line-dasharray": DASHES },
  },
  {
    ...{ ...LINE, id: "route-leg-shallow", filter: legs(null, true), layout: { "line-cap": "butt" } },
    paint: {
      "line-width": 5,
      "line-opacity": byState(["alternate", 0.6], ["done", 0.45]).or(1),
      "line-dasharray": DASHES,
    },
  },
  { ...LINE, id: "route-course", filter: kindIs("course"), paint: { "line-width": 2, "line-dasharray": [2, 2] } },
  // Never seen: a finger meets it more easily than the line.
  { ...LINE, id: LEG_HITS, filter: kindIs("leg"), paint: { "line-width": 26, "line-opacity": 0 } },
  {
    ...{ ...POINT, id: "route-names", filter: ["has", "nameImg"] },
    layout: {
      "icon-image": ["get", "nameImg"],
      "icon-anchor": "left",
      "icon-offset": [15, 0],
      "icon-allow-overlap": true,
      "icon-ignore-placement": true,
    },
    paint: { "icon-opacity": byState(["alternate", 0.45], ["passed", 0.55]).or(1) },
  },
  {
    ...{ ...POINT, id: WAYPOINTS, filter: kindIs("wpt") },
    layout: {
      "icon-image": ["get", "img"],
      "icon-allow-overlap": true,
      "icon-ignore-placement": true,
      "symbol-sort-key": ["get", "order"],
    },
    paint: { "icon-opacity": byState(["alternate", 0.4], ["passed", 0.5]).or(1) },
  },
];

/** The colour of each layer of lines. */
export function routeColours(theme: Theme): Readonly<Record<string, string | ExpressionSpecification>> {
  const { active, halo, route, working, shallow } = PALETTE[theme];
  // Working outranks the leg's own colour, even the one for shallow water.
  const orWorking = (colour: string): ExpressionSpecification => ["case", is("working"), working, colour];
  // The keys must be ids of layers of lines above, because RouteLayer sets "line-color" on each.
  // The layer for taps needs none, being fully transparent.
  return {
    "route-active": active,
    "route-leg-halo": halo,
    "route-leg": orWorking(route),
    "route-leg-unchecked": orWorking(route),
    "route-leg-shallow": orWorking(shallow),
    "route-course": active,
  };
}

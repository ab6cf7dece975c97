// The sources and layers that the anchor's overlay draws with.
import type { Feature } from "geojson";
import type { ExpressionSpecification, Map as MapRenderer } from "maplibre-gl";
import type { LatLon } from "../../../src/geo.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { casedLine, recolourCasedLine } from "../map/casedLine.ts";
import type { ChartHost, ChartLook } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { kindIs, lineFeature, pointFeature, polygonFeature, shapeIs } from "../map/features.ts";

/**
 * These ids tie layers to data: whoever puts features must use the same constant as the layer that
 * draws them.
 */
export const OPS = "ops-src";
export const PIN = "anchor-pin-src";
export const SOURCE_MARK = "ops-source-src";
export const SOURCE_LINE = "ops-source-line-src";
export const HEAT = "swing-heat-src";
export const MOVE = "move-src";
export const MARKS = "marks-src";
/**
 * Must equal the id that addHullLayers builds from the prefix "stern".
 */
export const STERN = "stern-src";

/** The circle while all is well, and while the boat lies outside. It is filled while the siren sounds. */
export const ALARM_COLOURS: Readonly<Record<Theme, { readonly calm: string; readonly outside: string }>> = {
  day: { calm: "#0a5877", outside: "#b21218" },
  night: { calm: "#7fb0bf", outside: "#e0574f" },
};
/** Where the boat lay longest is the strongest. */
const HEAT_COLOURS: Readonly<Record<Theme, readonly [short: string, long: string]>> = {
  day: ["#7cc4d8", "#0a3f77"],
  night: ["#1f4c5c", "#8fd0dc"],
};

/** Of the judged position: half the ring's width, with its casing. */
export const SOURCE_RING = { radius: 8, width: 2.2, casing: 2 } as const;
/** At the usual size of the page. */
const CIRCLE_PX = { core: 2.6, casing: 5.6 } as const;

/**
 * The hull and chain keep this colour in both themes, and recolourAnchor leaves them alone.
 */
const AMBER = "#f4b740";

export function addAnchorLayers(host: ChartHost): void {
  // Sources come before the layers that name them. STERN is missing from the list because
  // addHullLayers adds it, and it must not be added twice.
  for (const source of [OPS, PIN, SOURCE_MARK, SOURCE_LINE, HEAT, MOVE, MARKS]) host.addSource(source);
  // The host gets the layers in this order, which MapLibre draws from the bottom up: the heat
  // comes first so that circles and tracks can lie over it.
  addHeatLayer(host);
  addWatchLayers(host);
  addSourceLayers(host);
  addMoveLayers(host);
  addMarkLayers(host);
  addHullLayers(host, "stern");
  addSternLayers(host);
}

function addHeatLayer(host: ChartHost): void {
  // The weight `w` runs from 0 to 1 and sets the opacity as well as the colour: 0.1 gives 0.3 +
  // 0.1 × 0.55 = 0.355. Antialiasing is off because it would draw an outline round each hexagon
  // and show seams between neighbours.
  host.addLayer({
    id: "swing-heat",
    type: "fill",
    source: HEAT,
    paint: { "fill-opacity": ["interpolate", ["linear"], ["get", "w"], 0, 0.3, 1, 0.85], "fill-antialias": false },
  });
}

function addWatchLayers(host: ChartHost): void {
  const round = { "line-join": "round", "line-cap": "round" } as const;
  // No colour is given here. recolourAnchor sets it, and until then the fill would have MapLibre's
  // default black.
  host.addLayer({
    id: "ops-fill",
    type: "fill",
    source: OPS,
    filter: ["all", kindIs("alarm"), ["==", ["get", "dragging"], true]],
    paint: { "fill-opacity": 0.1 },
  });
  // Each casedLine makes a wide casing and a narrower core. With 3.4 and 1.4 the casing shows by 1
  // pixel on either side.
  const lines = [
    ...casedLine({
      id: "ops-track",
      source: OPS,
      filter: kindIs("track"),
      layout: round,
      casing: { "line-width": 3.4, "line-opacity": 0.5 },
      core: { "line-width": 1.4, "line-opacity": 0.75 },
    }),
    ...casedLine({
      id: "ops-anchor-line",
      source: OPS,
      filter: kindIs("anchor"),
      casing: { "line-width": 3.2, "line-opacity": 0.5 },
      core: { "line-width": 1.2, "line-opacity": 0.7, "line-dasharray": [2, 2] },
    }),
  ];
  // Both layers read the same circle, and its `off` property decides which of them draws it: solid
  // while the alarm is on, dashed and fainter while it is off. With the alarm off the core has an
  // opacity of 0.6 and the casing 0.8 × 0.6 = 0.48.
  for (const [id, off, dashes] of [
    ["ops-alarm", false, undefined],
    ["ops-alarm-off", true, [3, 3]],
  ] as const) {
    // Undefined dashes stay undefined and spread to nothing below, so the solid line gets no dash
    // property at all.
    const dashed = dashes && { "line-dasharray": [...dashes] };
    const opacity = off ? 0.6 : 1;
    // Widths are left out on purpose of scale: paintAlarmWidths sets them once the size of the
    // page is known.
    lines.push(
      ...casedLine({
        id,
        source: OPS,
        filter: ["all", kindIs("alarm"), ["==", ["get", "off"], off]],
        casing: { "line-opacity": 0.8 * opacity },
        core: { "line-opacity": opacity, ...dashed },
      }),
    );
  }
  for (const line of lines) host.addLayer(line);
}

function addSourceLayers(host: ChartHost): void {
  const { radius, width, casing } = SOURCE_RING;
  // Features of this source and of the mark need a boolean `silent`, which halves the opacity.
  const lines = casedLine({
    id: "ops-source-line",
    source: SOURCE_LINE,
    layout: { "line-cap": "round" },
    casing: { "line-width": 4.4, "line-opacity": 0.7 },
    core: { "line-width": 1.8, "line-opacity": ["case", ["get", "silent"], 0.5, 1] },
  });
  for (const line of lines) host.addLayer(line);
  // Rings alone: the boat's own shape stays in sight under them.
  for (const [id, strokeWidth] of [
    ["ops-source-ring-case", width + 2 * casing],
    ["ops-source-ring", width],
  ] as const) {
    // MapLibre draws a circle's stroke outside its radius. The ring has radius 8 and stroke 2.2
    // and so covers 8 to 10.2. The casing's stroke is 2.2 + 2 × 2 = 6.2, so its radius shrinks by
    // (6.2 - 2.2) / 2 to 6 and it covers 6 to 12.2, which is 2 pixels more on both sides of the
    // ring.
    host.addLayer({
      id,
      type: "circle",
      source: SOURCE_MARK,
      paint: {
        "circle-radius": radius - (strokeWidth - width) / 2,
        "circle-opacity": 0,
        "circle-stroke-width": strokeWidth,
        "circle-stroke-opacity": ["case", ["get", "silent"], 0.5, 1],
      },
    });
  }
  host.addLayer({
    id: "ops-source-dot",
    type: "circle",
    source: SOURCE_MARK,
    paint: { "circle-radius": 3.2, "circle-opacity": ["case", ["get", "silent"], 0.5, 1] },
  });
}

function addMoveLayers(host: ChartHost): void {
  // The candidate's circle is recognised by having no `kind`, so giving it one in pictureFeatures
  // would hide it. The rode's core takes its colour from the feature, because it depends on the
  // picture and not on the theme.
  const lines = [
    ...casedLine({
      id: "move-circle-line",
      source: MOVE,
      filter: ["!", ["has", "kind"]],
      casing: { "line-width": 5.6, "line-opacity": 0.85 },
      core: { "line-width": 2.4, "line-dasharray": [2, 1.4] },
    }),
    ...casedLine({
      id: "move-track",
      source: MOVE,
      filter: kindIs("track"),
      casing: { "line-width": 3.4, "line-opacity": 0.5 },
      core: { "line-width": 1.4, "line-opacity": 0.75 },
    }),
    ...casedLine({
      id: "move-rode",
      source: MOVE,
      filter: kindIs("rode"),
      casing: { "line-width": 4.6, "line-opacity": 0.8 },
      core: { "line-width": 2.2, "line-color": ["get", "color"] },
    }),
  ];
  for (const line of lines) host.addLayer(line);
  // The ids are built from the kind, and recolourAnchor names them in full, so a new kind needs an
  // entry there too.
  for (const [kind, radius] of [
    ["origin", 4],
    ["cand", 5],
  ] as const) {
    host.addLayer({
      id: `move-${kind}`,
      type: "circle",
      source: MOVE,
      filter: kindIs(kind),
      paint: { "circle-radius": radius, "circle-opacity": kind === "origin" ? 0.5 : 1, "circle-stroke-width": 2 },
    });
  }
}

function addMarkLayers(host: ChartHost): void {
  const fit = casedLine({
    id: "marks-fit",
    source: MARKS,
    filter: kindIs("fit"),
    casing: { "line-width": 4.6, "line-opacity": 0.7 },
    core: { "line-width": 1.8, "line-dasharray": [2, 1.4] },
  });
  for (const line of fit) host.addLayer(line);
  for (const [kind, radius] of [
    ["mark", 6],
    ["centre", 4],
  ] as const) {
    host.addLayer({
      id: `marks-${kind}`,
      type: "circle",
      source: MARKS,
      filter: kindIs(kind),
      paint: { "circle-radius": radius, "circle-stroke-width": 2 },
    });
  }
}

/** A boat as she would lie, with her chain: its source and its layers begin with the prefix. */
function addHullLayers(host: ChartHost, prefix: string): void {
  const source = `${prefix}-src`;
  host.addSource(source);
  // Any polygon in this source is drawn as the hull, whatever its `kind`.
  const filter = shapeIs("Polygon");
  host.addLayer({
    id: `${prefix}-hull-fill`,
    type: "fill",
    source,
    filter,
    paint: { "fill-color": AMBER, "fill-opacity": 0.28 },
  });
  host.addLayer({
    id: `${prefix}-hull-line`,
    type: "line",
    source,
    filter,
    paint: { "line-color": AMBER, "line-width": 2.2 },
  });
  host.addLayer({
    id: `${prefix}-chain`,
    type: "line",
    source,
    filter: kindIs("chain"),
    paint: { "line-color": AMBER, "line-width": 2.2, "line-dasharray": [1.2, 1.6] },
  });
}

function addSternLayers(host: ChartHost): void {
  const line = casedLine({
    id: "stern-line",
    source: STERN,
    filter: kindIs("line"),
    casing: { "line-width": 5, "line-opacity": 0.8 },
    core: { "line-width": 2.2 },
  });
  for (const layer of line) host.addLayer(layer);
  // Chosen by shape and not by kind, so the quay's taps and the planned anchor look the same.
  host.addLayer({
    id: "stern-points",
    type: "circle",
    source: STERN,
    filter: shapeIs("Point"),
    paint: { "circle-radius": 5, "circle-stroke-width": 2 },
  });
}

/** The circle's lines grow with the page. */
export function paintAlarmWidths(map: MapRenderer, scale: number): void {
  // The casing's layer bears the core's id with "-case" added. At a scale of 1.5 the core is 3.9
  // pixels wide and the casing 8.4.
  for (const id of ["ops-alarm", "ops-alarm-off"]) {
    setPaint(map, id, { "line-width": CIRCLE_PX.core * scale });
    setPaint(map, `${id}-case`, { "line-width": CIRCLE_PX.casing * scale });
  }
}

export function recolourAnchor(map: MapRenderer, { theme, vessel }: ChartLook): void {
  const { core, casing } = vessel;
  const { calm, outside } = ALARM_COLOURS[theme];
  // Chosen for each feature as it is drawn: when the boat crosses the circle, new data is enough
  // and no repaint is needed. A feature without `isOutside` counts as calm.
  const alarm: ExpressionSpecification = ["case", ["==", ["get", "isOutside"], true], outside, calm];
  for (const id of ["ops-alarm", "ops-alarm-off", "ops-source-line"]) recolourCasedLine(map, id, alarm, casing);
  // This layer shows a circle while it is dragging, so it needs no calm colour.
  setPaint(map, "ops-fill", { "fill-color": outside });
  const [short, long] = HEAT_COLOURS[theme];
  // The same weight that sets the opacity blends the two colours of the theme.
  setPaint(map, "swing-heat", { "fill-color": ["interpolate", ["linear"], ["get", "w"], 0, short, 1, long] });
  for (const id of ["ops-track", "ops-anchor-line", "move-circle-line", "move-track", "marks-fit", "stern-line"]) {
    recolourCasedLine(map, id, core, casing);
  }
  // The casing alone: the core reads `color` from each feature, and a fixed colour would hide
  // whether the boat lies beyond her rode.
  setPaint(map, "move-rode-case", { "line-color": casing });
  setPaint(map, "ops-source-ring-case", { "circle-stroke-color": casing });
  setPaint(map, "ops-source-ring", { "circle-stroke-color": core });
  setPaint(map, "ops-source-dot", { "circle-color": core, "circle-stroke-color": casing });
  for (const id of ["move-origin", "move-cand", "marks-mark", "marks-centre", "stern-points"]) {
    setPaint(map, id, { "circle-color": core, "circle-stroke-color": casing });
  }
}

/** How the boat would lie with her stern to a quay. */
export interface SternGhost {
  readonly hull: readonly LatLon[];
  readonly bow: LatLon;
  readonly anchor: LatLon;
}

/**
 * The hull and the anchor reach their layers by shape, the chain by its `kind`. The chain starts
 * at the bow, not at the hull's middle.
 */
export function sternGhostFeatures({ hull, bow, anchor }: SternGhost): Feature[] {
  return [
    polygonFeature(hull, { kind: "hull" }),
    lineFeature([bow, anchor], { kind: "chain" }),
    pointFeature(anchor, { kind: "anchor" }),
  ];
}

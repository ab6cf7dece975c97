// A chart with a boat and a few names.
import "../../../page/chart/chart.css";
import { AnchorOverlay } from "../../../page/chart/anchor/anchorOverlay.ts";
import { ChartMap } from "../../../page/chart/map/chartMap.ts";
import { pointFeature } from "../../../page/chart/map/features.ts";
import { OwnVessel } from "../../../page/chart/ownShip/ownVessel.ts";
import { NAMESPACES } from "../../../src/i18n/en/index.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { loseContext } from "../loseContext.ts";

useEnglish(Object.values(NAMESPACES));

/**
 * The start of the view and the place of the boat at once, so she lies in the middle of the chart.
 */
const BOAT = { lon: -29.99, lat: 46.83 };
const container = document.querySelector<HTMLElement>(".qm-chart");
if (!container) throw new Error("no place for the chart");
const chart = new ChartMap(container, "day", { view: { ...BOAT, zoom: 14 } });
const { map } = chart;

const ship = chart.add(new OwnVessel());
const nothing = { top: 0, right: 0, bottom: 0, left: 0 };
/**
 * The overlay asks the ship whether a point is hers, which lets the boat win where both lie.
 */
const anchor = chart.add(
  new AnchorOverlay(
    (point) => ship.isAt(point),
    () => nothing,
  ),
);
chart.add({
  name: "names",
  addLayers(host) {
    for (const id of ["names-a", "names-b", "names-c"]) host.addSource(id);
    host.addLayer({
      id: "names-r0",
      type: "symbol",
      source: "names-a",
      layout: { "text-field": ["get", "name"], "text-font": ["sans-serif"] },
    });
    for (const source of ["names-b", "names-c"]) host.addLayer({ id: `feat-${source}`, type: "circle", source });
  },
});
chart.onReady(() => {
  // At zoom 14 a hundredth of a degree of longitude is about 233 pixels, and 0.003 degrees of
  // latitude here about 102. In a window of 800 by 600 the names thus stand near (633, 198) and
  // (167, 198), clear of the pixels that are read as water.
  const at = (name: string, lon: number) => pointFeature({ lon: BOAT.lon + lon, lat: BOAT.lat + 0.003 }, { name });
  for (const id of ["names-a", "names-b", "names-c"]) {
    chart.put(id, { type: "FeatureCollection", features: [at("Hollin", 0.01), at("Skerrow", -0.01)] });
  }
  ship.setVessel({ ...BOAT, headingDeg: 0, cogDeg: null, sogMps: 0, awaDeg: null });
});

/** The colour that the map drew at a point of its container. */
function colourAt(x: number, y: number): Promise<number[]> {
  return new Promise((resolve) => {
    // Read within the render event, for WebGL need not keep the picture once the frame has been
    // shown.
    map.once("render", () => {
      const gl = map.painter.context.gl;
      // Device pixels to one CSS pixel.
      const ratio = gl.drawingBufferWidth / map.getCanvas().clientWidth;
      const pixel = new Uint8Array(4);
      // WebGL counts rows from the bottom: with a height of 600 and a ratio of 1, y = 305 is row
      // 295.
      gl.readPixels(x * ratio, gl.drawingBufferHeight - y * ratio, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, pixel);
      resolve([...pixel]);
    });
    map.triggerRepaint();
  });
}

/** All that the map has just drawn. */
function screen(): Uint8Array {
  const gl = map.painter.context.gl;
  const { drawingBufferWidth: width, drawingBufferHeight: height } = gl;
  const all = new Uint8Array(4 * width * height);
  gl.readPixels(0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, all);
  return all;
}

/** The same of its next frame. */
function pixels(): Promise<Uint8Array> {
  return new Promise((resolve) => {
    map.once("render", () => resolve(screen()));
    map.triggerRepaint();
  });
}

const chartStage = {
  ...{ chart, map, ship, anchor, boat: BOAT, colourAt, pixels, screen },
  loseContext: () => loseContext(map),
};

declare global {
  interface Window {
    chartStage: typeof chartStage;
  }
}
// The tests wait for this property, so it appears only when the first chart is finished.
map.once("idle", () => {
  window.chartStage = chartStage;
});
// The layer goes first, as the renderer does not remove a source that a layer still uses.
chart.onReady(() => {
  // The land never comes here: there is no release.
  map.removeLayer("land");
  map.removeSource("land-tiles");
});

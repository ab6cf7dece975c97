// The chart's map with the depth chart and its workers, and nothing else.
import "../../../page/chart/chart.css";
import { joinDepthChart } from "../../../page/app/chart/joinDepthChart.ts";
import { joinHachures } from "../../../page/app/chart/joinHachures.ts";
import { DepthChartLayer } from "../../../page/chart/depth/depthChartLayer.ts";
import { ChartMap } from "../../../page/chart/map/chartMap.ts";
import { noteFailure } from "../../../page/run/memorySignals.ts";
import { PageWorker } from "../../../page/run/pageWorker.ts";
import { type ChartWorkers, joinPorts } from "../../../page/start/earlyChart.ts";
import { NAMESPACES } from "../../../src/i18n/en/index.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { loseContext } from "../loseContext.ts";

useEnglish(Object.values(NAMESPACES));

function startWorkers(manifestUrl: string): ChartWorkers {
  // This worker gets the address of the manifest as its only message from here and is not kept.
  // The two below are wrapped with a function that makes them, so that a new one can be started in
  // place of an ended one.
  new Worker(new URL("../storagePage/hostWorker.ts", import.meta.url), { type: "module" }).postMessage(manifestUrl);
  const workers: ChartWorkers = {
    compute: new PageWorker(
      () => new Worker(new URL("../../../workers/compute/computeWorker.ts", import.meta.url), { type: "module" }),
    ),
    chart: new PageWorker(
      () => new Worker(new URL("../../../workers/chart/chartWorker.ts", import.meta.url), { type: "module" }),
    ),
  };
  // A restarted worker has none of the ports of the one before it. Both are joined anew whichever
  // of them was restarted, since each port has an end in the other.
  for (const worker of [workers.compute, workers.chart]) worker.onRestart(() => joinPorts(workers));
  joinPorts(workers);
  return workers;
}

const parameters = new URLSearchParams(location.search);
/**
 * The place comes as "lon,lat": "-29.98,46.83" gives the two numbers in that order. A missing
 * latitude becomes 0.
 */
const [lon = 0, lat = 0] = (parameters.get("at") ?? "").split(",").map(Number);
const container = document.querySelector<HTMLElement>(".qm-chart");
if (!container) throw new Error("no place for the chart");
const layer = new DepthChartLayer();
const chart = new ChartMap(container, "day", { depth: layer, view: { lon, lat, zoom: 14 } });
// The other values of the chart's water are kept and only cd is replaced, in metres. The test
// passes the same datum that its sample area is made with.
chart.setChartWater({ ...chart.water, cd: { m: Number(parameters.get("datum")), datum: "LAT" } });
const workers = startWorkers(parameters.get("data") ?? "");
joinDepthChart({ chart, depth: layer, workers, compute: { setChartWarning: () => {} } });
/** Traced only in the traditional look. */
const hachures = joinHachures({ chart, depth: layer, workers });
if (parameters.get("look") === "traditional") chart.setLook("traditional");
const { map } = chart;

/** Whether the picture on the map was made for just this view, and is whole. */
const isAtRest = () => !map.isMoving() && layer.shownWhole() && layer.shownCamera()?.cam.zoom === map.getZoom();

const depths = {
  map,
  layer,
  hachures,
  workers,
  noteFailure,
  loseContext: () => loseContext(map),
  async rest(): Promise<void> {
    // Looks again every 20 ms and has no limit of its own, so a picture that never comes ends only
    // with the test's timeout. It does not use "this", which lets callers take rest out of the
    // object.
    while (!isAtRest()) await new Promise((resolve) => setTimeout(resolve, 20));
  },
  /** The share of the pixels about a place that are drawn on in ink. */
  async inkAt(place: readonly [lon: number, lat: number], halfPx = 40): Promise<number> {
    // A map at rest draws nothing, so a frame is asked for after the listener is set. The pixels
    // are read right after it, because WebGL may clear its buffer once the frame has been shown.
    await new Promise((resolve) => {
      map.once("render", resolve);
      map.triggerRepaint();
    });
    const { gl } = map.painter.context;
    // Turns page pixels into buffer pixels: a map 640 wide with a buffer of 320 gives 0.5.
    const ratio = gl.drawingBufferWidth / container.clientWidth;
    const { x, y } = map.project([...place]);
    const side = Math.round(2 * halfPx * ratio);
    const pixels = new Uint8Array(4 * side * side);
    // WebGL counts rows from the bottom, so the lower edge of the square is its start. With a
    // buffer 240 high, y at 240, 40 about it and a ratio of 0.5, that is 240 - 140 = 100.
    const [left, below] = [(x - halfPx) * ratio, gl.drawingBufferHeight - (y + halfPx) * ratio];
    gl.readPixels(left, below, side, side, gl.RGBA, gl.UNSIGNED_BYTE, pixels);
    const reds = pixels.filter((_, i) => i % 4 === 0);
    // The brightest red in the square is taken as bare paper. At 250 every pixel under 220 counts
    // as ink, so the square must contain some paper.
    const paper = Math.max(...reds);
    return reds.filter((red) => red < 0.88 * paper).length / reds.length;
  },
  /** The greatest step in brightness from a pixel to the next, along the middle of the first frame after a zoom. */
  async sharpestStep(center: [lon: number, lat: number], zoom: number): Promise<number> {
    // The listener is set before the jump, so the frame caught is the first one after it, when the
    // picture for the new zoom has hardly had time to come.
    const drawn = new Promise((resolve) => map.once("render", resolve));
    map.jumpTo({ center, zoom });
    map.triggerRepaint();
    await drawn;
    const { gl } = map.painter.context;
    const row = new Uint8Array(4 * gl.drawingBufferWidth);
    gl.readPixels(0, gl.drawingBufferHeight >> 1, gl.drawingBufferWidth, 1, gl.RGBA, gl.UNSIGNED_BYTE, row);
    // Four bytes back lies the same channel of the pixel to the left, so red is compared with red.
    // The first four bytes have no such neighbour and are passed over.
    return row.reduce((most, value, i) => (i < 4 ? most : Math.max(most, Math.abs(value - (row[i - 4] ?? 0)))), 0);
  },
  /** The depth and the colour at places of the chart. */
  async look(
    places: readonly (readonly [lon: number, lat: number])[],
  ): Promise<{ cm: number | null; colour: string }[]> {
    await new Promise((resolve) => {
      map.once("render", resolve);
      map.triggerRepaint();
    });
    const { gl } = map.painter.context;
    const ratio = gl.drawingBufferWidth / container.clientWidth;
    return places.map((place) => {
      const { x, y } = map.project([...place]);
      const pixel = new Uint8Array(4);
      gl.readPixels(x * ratio, gl.drawingBufferHeight - y * ratio, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, pixel);
      // The depth comes from the layer and the colour from the screen, so a test can tell whether
      // the two agree. The colour is joined as "r,g,b", the form the palette's colours are joined
      // to.
      return { cm: layer.depthAt(x, y)?.cm ?? null, colour: pixel.slice(0, 3).join() };
    });
  },
};

/**
 * The type is taken from the object itself, so tests that call window.depths are checked against
 * what the page really offers.
 */
declare global {
  interface Window {
    depths: typeof depths;
  }
}
window.depths = depths;

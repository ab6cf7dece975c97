/*
 * Counts in how many seconds a chart left at anchor is drawn anew, with the overlays, the follow
 * logic and `OverlaySources` running over a fake renderer. `madeChart` turns source writes,
 * repaint requests and camera jumps into one flag. `picturesAtAnchor` plays ten minutes of
 * positions, one a second, and reads that flag after each. The table at the end bounds the count
 * on both sides: too many pictures are needless drawing, too few mean that a visible change was
 * missed.
 */
import type { Position } from "geojson";
import type { Map as MapRenderer } from "maplibre-gl";
import { beforeEach, expect, test, vi } from "vitest";
import { type LatLon, metresPerPx, offsetMetres } from "../../../src/geo.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { AnchorOverlay } from "../anchor/anchorOverlay.ts";
import { BoatFollow } from "../follow/boatFollow.ts";
import { OwnVessel } from "../ownShip/ownVessel.ts";
import type { ChartHost } from "./chartHost.ts";
import { LayerVisibility } from "./layerVisibility.ts";
import { OverlaySources } from "./overlaySources.ts";

const element = () => ({ style: {}, classList: { toggle() {} }, offsetWidth: 60, offsetHeight: 20 });
vi.mock("maplibre-gl", () => ({
  Marker: class {
    setLngLat = () => this;
    setOffset = () => this;
    addTo = () => this;
  },
}));
vi.mock("../overlays/drawnImage.ts", () => ({ drawnImage() {}, drawImage() {}, drawPixels() {} }));

const ANCHOR = { lat: 46.83, lon: -29.99 };
const SIZE = { width: 740, height: 360 };
const LONG_KNOWN: readonly Position[][] = [];
const NO_INSETS = { top: 0, right: 0, bottom: 0, left: 0 };

beforeEach(() => {
  vi.stubGlobal("document", { createElement: element, documentElement: { style: { getPropertyValue: () => "" } } });
  vi.stubGlobal(
    "MutationObserver",
    class {
      observe() {}
    },
  );
  vi.stubGlobal("innerWidth", SIZE.width);
  vi.stubGlobal("innerHeight", SIZE.height);
});

/** A chart that counts how often it is drawn anew. */
function madeChart(zoom: number) {
  let centre: LatLon = ANCHOR;
  let isDrawn = false;
  const draws = () => {
    isDrawn = true;
  };
  const sources = new Map<string, object>();
  const heard: (() => void)[] = [];
  const map = {
    ...{ getZoom: () => zoom, getBearing: () => 0, getPadding: () => NO_INSETS, getMaxZoom: () => 20 },
    ...{ isMoving: () => false, isEasing: () => false, isZooming: () => false, isRotating: () => false },
    ...{ isSourceLoaded: () => true, getLayersOrder: () => [], getLayer() {}, hasImage: () => true },
    on: (name: string, hear: () => void) => name === "moveend" && heard.push(hear),
    getCenter: () => ({ lng: centre.lon, lat: centre.lat }),
    getCanvas: () => ({ clientWidth: SIZE.width, clientHeight: SIZE.height }),
    getContainer: () => ({ getBoundingClientRect: () => ({ ...NO_INSETS, right: SIZE.width, bottom: SIZE.height }) }),
    getCanvasContainer: () => ({ addEventListener() {} }),
    touchZoomRotate: { enable() {} },
    transform: SIZE,
    project: () => ({ x: 0, y: 0 }),
    getSource: (id: string) => sources.get(id),
    triggerRepaint: draws,
    // The centre changes before the listeners run, since `OverlaySources` then compares what it
    // kept back with the new view.
    jumpTo: ({ center: [lon, lat] }: { center: [number, number] }) => {
      centre = { lon, lat };
      draws();
      for (const hear of heard) hear();
    },
  } as unknown as MapRenderer;
  const pixelM = () => metresPerPx(centre.lat, zoom);
  // -1 gives the south-west corner and 1 the north-east one, each half a canvas from the centre.
  const corner = (side: number) =>
    offsetMetres(centre, (side * SIZE.width * pixelM()) / 2, (side * SIZE.height * pixelM()) / 2);
  const view = {
    metresPerPx: pixelM,
    viewBbox: () => [corner(-1), corner(1)].flatMap(({ lon, lat }) => [lon, lat]) as [number, number, number, number],
  };
  const put = new OverlaySources(map, new LayerVisibility(map), view);
  const host = {
    ...{
      map,
      ...view,
      look: { theme: "day", vessel: {} },
      focus() {},
      onFocus() {},
      stand() {},
      labelObstacles: () => [],
    },
    addSource: (id: string) => void sources.set(id, { type: "geojson", setData: draws }),
    // No renderer calls `onAdd` here, so a layer that has one is given the map directly.
    addLayer: (layer: { onAdd?: unknown }) => Object.assign(layer, typeof layer.onAdd === "function" ? { map } : {}),
    put: put.put.bind(put),
  } as unknown as ChartHost;
  return {
    host,
    map,
    // Reading resets the flag, so several writes within one second count as one picture.
    hasDrawn: () => {
      const has = isDrawn;
      isDrawn = false;
      return has;
    },
  };
}

/** Pictures in five minutes at anchor, a position each second, once the chart has been there for a while. */
function picturesAtAnchor({ zoom = 15, swingM = 30, isFollowed = false, isInView = true }): number {
  const { host, map, hasDrawn } = madeChart(zoom);
  const vessel = new OwnVessel();
  const anchor = new AnchorOverlay(
    () => false,
    () => NO_INSETS,
  );
  for (const group of [vessel, anchor]) group.addLayers(host);
  const follow = new BoatFollow({ map, openChart: () => NO_INSETS, onMode() {} });
  if (isFollowed) follow.setMode("north");
  // About 15 km to the east, far beyond a view 740 pixels wide at zoom 15.
  if (!isInView) map.jumpTo({ center: [ANCHOR.lon + 0.2, ANCHOR.lat] });
  const random = new SeededRandom(1);
  const [tail, track]: [Position[], [number, number][]] = [[], []];
  let pictures = 0;
  for (let second = 0; second < 600; second++) {
    // One swing lasts 300 seconds: with 30 m it is out to one side at second 75, back at 150 and
    // out to the other side at 225. The counted second half thus repeats a path that the first
    // half has already laid down.
    const swing = Math.sin((second * 2 * Math.PI) / 300);
    // At most 0.3 m either way on both axes, so in a calm two positions lie no more than about
    // 0.85 m apart. That is less than a pixel at zoom 15 here, hence the zero expected for it.
    const noiseM = () => random.between(-0.3, 0.3);
    const at = offsetMetres(ANCHOR, swingM * swing + noiseM(), -40 + noiseM());
    tail.push([at.lon, at.lat]);
    if (second % 10 === 0) track.push([at.lon, at.lat]);
    vessel.setVessel({ ...at, headingDeg: swingM * swing, awaDeg: 0, cogDeg: null, sogMps: 0 });
    vessel.setPhoneDot(offsetMetres(at, 2, 0));
    // Copied because `tail` goes on growing: what was handed over in an earlier second must not
    // change with it.
    vessel.setVesselTrack(LONG_KNOWN, [[...tail]]);
    const circle = { anchor: ANCHOR, centre: ANCHOR, radiusM: 60, anchorRadiusM: 60 };
    anchor.setAnchorViz({ ...circle, track: [...track], isOutside: false, dragging: false, alarmOn: true });
    anchor.setSourceMark({ anchor: ANCHOR, at, label: "Plotter", silent: false, isOutside: false, device: null });
    follow.frame(at, null, null, true);
    // `hasDrawn` is asked first so that it clears the flag in the first 300 seconds too. Otherwise
    // second 300 would count a draw left over from before.
    if (hasDrawn() && second >= 300) pictures += 1;
  }
  return pictures;
}

// Each row ends with the least and the most pictures for the 300 counted seconds. At zoom 12 a
// pixel spans eight times as many metres as at 15, so the same swing crosses fewer of them.
// Following her keeps the same range, although a camera jump counts as a draw too.
test.each([
  ["her from afar", { zoom: 12 }, [1, 35]],
  ["a calm", { swingM: 0 }, [0, 0]],
  ["another place", { isInView: false }, [0, 0]],
  ["her swing, pixel by pixel", {}, [25, 75]],
  ["the same, and follows her", { isFollowed: true }, [25, 75]],
] as const)(
  "a chart left alone at anchor that shows %s is drawn no more than it looks different",
  (_, chart, [least, most]) => {
    const pictures = picturesAtAnchor(chart);
    expect(pictures).toBeGreaterThanOrEqual(least);
    expect(pictures).toBeLessThanOrEqual(most);
  },
);

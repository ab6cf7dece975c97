// Makes the map renderer on the view that the chart last came to rest at, adjusted to what the chart needs.
import { Map as MapRenderer, type StyleSpecification } from "maplibre-gl";
import "maplibre-gl/dist/maplibre-gl.css";
import { t } from "../../../src/i18n/index.ts";
import { reworded } from "../../elements/view.ts";
import { leaveOutCrowdedTiles } from "./crowdedTiles.ts";
import { continueEases } from "./easeOnResize.ts";
import { serveImagery } from "./imageryWalkUp.ts";
import { deferLabelPlacement } from "./labelPlacement.ts";
import { serveLandTiles } from "./landTiles.ts";
import { leaveOutLayerMatrices } from "./layerMatrices.ts";
import { hearFollowedSteps } from "./movingCamera.ts";
import { reloadOutdatedTiles } from "./outdatedTiles.ts";
import { forgetOvertakenTiles } from "./overtakenTiles.ts";
import { paceFrames } from "./pacedFrames.ts";
import { planFrames } from "./partialFrames.ts";
import { insideOf } from "./rendererInside.ts";
import type { SavedView } from "./savedView.ts";

const FIRST_VIEW: SavedView = { lon: -64.6177, lat: 18.3155, zoom: 14 };
const MAX_ZOOM = 19;

/** Each wraps an inner step of the renderer. Where that step is not found the renderer's own stays. */
const ADJUSTMENTS: Readonly<Record<string, (map: MapRenderer) => boolean>> = {
  labels: deferLabelPlacement,
  frames: planFrames,
  eases: continueEases,
  overtaken: forgetOvertakenTiles,
  outdated: reloadOutdatedTiles,
  matrices: leaveOutLayerMatrices,
  paced: paceFrames,
  crowded: leaveOutCrowdedTiles,
};

/** The renderer's own words for screen readers. */
const rendererWords = () => ({ "Map.Title": t("chrome.mapCanvas"), "Marker.Title": t("chrome.mapMarker") });

/** The container names in `data-adjusted` which adjustments are in force. */
export function createChartMap(container: HTMLElement, style: StyleSpecification, view: SavedView | null): MapRenderer {
  serveLandTiles();
  serveImagery();
  const { lon, lat, zoom, padding } = view ?? FIRST_VIEW;
  const map = new MapRenderer({
    container,
    style,
    center: [lon, lat],
    zoom,
    maxZoom: MAX_ZOOM,
    attributionControl: false,
    dragRotate: false,
    pitchWithRotate: false,
    touchPitch: false,
    maxPitch: 0,
    maxTileCacheSize: null,
    maxTileCacheZoomLevels: 5,
    cancelPendingTileRequestsWhileZooming: false,
    fadeDuration: 0,
    validateStyle: false,
    locale: rendererWords(),
    // The depths need it. With less the renderer would show an empty sea, and nobody be told.
    canvasContextAttributes: { contextType: "webgl2" },
  });
  if (padding) map.setPadding(padding);
  hearFollowedSteps(map);
  adjust(map, container);
  map.on("remove", reworded.add(wordAnew(map)));
  return map;
}

/** The renderer words its canvas and each pin once. */
function wordAnew(map: MapRenderer): () => void {
  let before = rendererWords();
  return () => {
    const words = rendererWords();
    Object.assign(insideOf(map)._locale ?? {}, words);
    map.getCanvas().setAttribute("aria-label", words["Map.Title"]);
    for (const pin of map.getCanvasContainer().querySelectorAll(".maplibregl-marker")) {
      if (pin.getAttribute("aria-label") === before["Marker.Title"]) {
        pin.setAttribute("aria-label", words["Marker.Title"]);
      }
    }
    before = words;
  };
}

function adjust(map: MapRenderer, { dataset }: HTMLElement): void {
  const waiting = new Map(Object.entries(ADJUSTMENTS));
  const apply = () => {
    for (const [name, wrap] of waiting) if (wrap(map)) waiting.delete(name);
    const active = Object.keys(ADJUSTMENTS).filter((name) => !waiting.has(name));
    dataset.adjusted = active.join(" ");
  };
  apply();
  // Sources come with the style.
  map.once("styledata", apply);
}

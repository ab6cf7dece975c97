// The view that the chart last came to rest at.
import type { Map as MapRenderer, PaddingOptions } from "maplibre-gl";
import { isRecord } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";

export interface SavedView {
  readonly lon: number;
  readonly lat: number;
  readonly zoom: number;
  readonly padding?: PaddingOptions;
}

declare const __QM_FIRST_VIEW__: string | undefined;

const VIEW_KEY = "quillomarn:view";
/** A following camera comes to rest many times a minute. */
const REST_MS = 1000;
/** In a build for one computer: the waters of the sample boat, before anything is heard of her. */
const FIRST_VIEW = typeof __QM_FIRST_VIEW__ === "string" ? __QM_FIRST_VIEW__ : "null";

/** Keeps where the map rests, and where it was when the page is left. */
export function keepViewOf(map: MapRenderer): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const keep = () => {
    const { lng, lat } = map.getCenter().wrap();
    write({ lon: lng, lat, zoom: map.getZoom(), padding: map.getPadding() });
  };
  map.on("moveend", () => {
    clearTimeout(timer);
    timer = setTimeout(keep, REST_MS);
  });
  const leave = () => {
    clearTimeout(timer);
    keep();
  };
  window.addEventListener("pagehide", leave);
  map.on("remove", () => {
    clearTimeout(timer);
    window.removeEventListener("pagehide", leave);
  });
}

function write(view: SavedView): void {
  try {
    localStorage.setItem(VIEW_KEY, JSON.stringify(view));
  } catch {
    // Without room the chart starts where it started last.
  }
}

export function readSavedView(): SavedView | null {
  try {
    return parseView(JSON.parse(localStorage.getItem(VIEW_KEY) ?? FIRST_VIEW));
  } catch {
    return null;
  }
}

function parseView(json: unknown): SavedView | null {
  if (!isRecord(json)) return null;
  const { lon, lat, zoom, padding } = json;
  if (!isFiniteNumber(lon) || !isFiniteNumber(lat) || !isFiniteNumber(zoom) || Math.abs(lat) > 90) return null;
  return { lon, lat, zoom, ...(isPadding(padding) && { padding }) };
}

const SIDES = ["top", "right", "bottom", "left"] as const;

function isPadding(value: unknown): value is PaddingOptions {
  return isRecord(value) && SIDES.every((side) => isFiniteNumber(value[side]) && Number(value[side]) >= 0);
}

// The view that the chart last came to rest at.
import type { PaddingOptions } from "maplibre-gl";
import { isRecord } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";

export interface SavedView {
  readonly lon: number;
  readonly lat: number;
  readonly zoom: number;
  readonly padding?: PaddingOptions;
}

const VIEW_KEY = "quillomarn:view";

export function keepView(view: SavedView): void {
  try {
    localStorage.setItem(VIEW_KEY, JSON.stringify(view));
  } catch {
    // Without room the chart starts where it started last.
  }
}

export function readSavedView(): SavedView | null {
  try {
    return parseView(JSON.parse(localStorage.getItem(VIEW_KEY) ?? "null"));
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

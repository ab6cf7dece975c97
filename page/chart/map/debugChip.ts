// What whoever looks into a running chart is given: an object for the console, and a chip with zoom and scale.
import type { Map as MapRenderer } from "maplibre-gl";
import { tilePixelM } from "../../../src/data/tiles/tileGrid.ts";
import { fixed } from "../../../src/i18n/index.ts";

const debugObject: Record<string, unknown> = {};

export function publishDebugObject(chart: { readonly map: MapRenderer }, build: string): void {
  publishForDebugging({ chart, map: chart.map, build });
  console.info(`Quillomarn build ${build}`);
}

export function publishForDebugging(parts: object): void {
  Reflect.set(globalThis, "__quillomarn", Object.assign(debugObject, parts));
}

/** Only with `debug` in the page's address. */
export function mountDebugChip(map: MapRenderer, build: string): HTMLElement | null {
  if (!new URLSearchParams(location.search).has("debug")) return null;
  const chip = document.createElement("div");
  chip.className = "qm-debugchip";
  chip.dataset.tech = "";
  const show = () => {
    const scale = tilePixelM(map.getZoom(), map.getCenter().lat);
    chip.textContent = `z${fixed(map.getZoom(), 2)} · ${fixed(scale, 1)} m/px · ${build}`;
  };
  map.on("move", show);
  show();
  map.getContainer().append(chip);
  return chip;
}

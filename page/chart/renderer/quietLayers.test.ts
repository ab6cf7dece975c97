/*
 * Counts how often the recalculate of three hidden fake layers runs once quietHiddenLayers has
 * wrapped the two of the overlay. The counts add up from step to step, so an expectation includes
 * the calls before it.
 */
import type { Map as MapRenderer } from "maplibre-gl";
import { expect, test } from "vitest";
import { quietHiddenLayers } from "./quietLayers.ts";

test("a hidden overlay is worked out once, and again with each step while anything of its source shows or changes", () => {
  const counts: Record<string, number> = {};
  const layerOf = (id: string, source: string) => ({
    ...{ id, source, visibility: "none" },
    isFading: false,
    hasTransition(): boolean {
      return this.isFading;
    },
    recalculate: () => {
      counts[id] = (counts[id] ?? 0) + 1;
    },
  });
  const [line, pins, land] = [layerOf("line", "overlay"), layerOf("pins", "overlay"), layerOf("land", "tiles")];
  const _layers = { line, pins, land };
  const map = { style: { _layers }, isSourceLoaded: () => true } as unknown as MapRenderer;
  // No ids are answered for "tiles", so land stays unwrapped and counts in every step.
  const quiet = () => quietHiddenLayers(map, (source) => (source === "overlay" ? ["line", "pins"] : []));
  quiet();
  quiet();
  const step = () => {
    for (const layer of Object.values(_layers)) layer.recalculate();
    return { ...counts };
  };
  step();
  expect(step()).toEqual({ line: 1, pins: 1, land: 2 });
  // A visible pins wakes line too, as both share the overlay source.
  pins.visibility = "visible";
  expect(step()).toEqual({ line: 2, pins: 2, land: 3 });
  pins.visibility = "none";
  // A transition wakes only its own layer.
  line.isFading = true;
  expect(step()).toEqual({ line: 3, pins: 2, land: 4 });
});

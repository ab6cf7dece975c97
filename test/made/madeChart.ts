// A chart with a survey and an official chart as small as can be, and depth tiles as they are published.

import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import type { BathyRow, LayerTemplates } from "../../src/data/bathymetry/registryRow.ts";
import { TILE } from "../../src/data/tiles/tileGrid.ts";
import { tileBoundsAt } from "../../src/geo.ts";

const templates = (name: string): LayerTemplates => ({
  depth: `${name}/{z}/{x}/{y}.png`,
  uncertainty: `${name}-sigma/{z}/{x}/{y}.png`,
});

export function surveyRow(tile: readonly [number, number, number], fields: Partial<BathyRow> = {}): BathyRow {
  const id = fields.id ?? "survey";
  return {
    id,
    sourceType: "sdb",
    bounds: tileBoundsAt(...tile),
    maxzoom: tile[0] + 2,
    layers: templates(id),
    complete: true,
    ...fields,
  };
}

/** `index` is its number among the official charts, from 1. */
export function officialRow(
  tile: readonly [number, number, number],
  index = 1,
  fields: Partial<BathyRow> = {},
): BathyRow {
  const id = fields.id ?? `enc${index}`;
  const enc = { soundingDatum: "LAT", label: "ENC", sourceIndex: 2 * index - 1, surveyIndex: 2 * index };
  const layers = { ...templates(id), coverage: `${id}-cover/{z}/{x}/{y}.png`, contour: `${id}-lines/{z}/{x}/{y}.png` };
  return surveyRow(tile, { id, sourceType: "enc", layers, enc, ...fields });
}

/** Codes of 10 cm in the rows, and of 1 m in the base layer, which reaches down to zoom 8. */
export function madeRegistry(regions: readonly BathyRow[]): BathyRegistry {
  return {
    interval: 0.1,
    baseInterval: 1,
    layers: templates("survey"),
    baseLayers: templates("base"),
    minzoom: 0,
    maxzoom: 14,
    baseMaxzoom: 8,
    regions,
    datum: "mean water",
    attribution: "made up",
  };
}

type TexelValue = (i: number, j: number) => number | undefined;

/** Elevations in centimetres, in codes of so many; nothing: a transparent texel. */
export function depthTile(cm: TexelValue, k = 10): Uint8Array {
  return colourTile((i, j) => {
    const value = cm(i, j);
    return value === undefined ? undefined : Math.round((value + 1_000_000) / k);
  });
}

/** Red is 1 where the chart covers the ground. */
export const coverTile = (covers: (i: number, j: number) => boolean): Uint8Array =>
  colourTile((i, j) => (covers(i, j) ? 0x01_00_00 : undefined));

/** Red, green and blue of each texel as one number. */
export function colourTile(colour: TexelValue): Uint8Array {
  const bytes = new Uint8Array(TILE * TILE * 4);
  for (let at = 0; at < TILE * TILE; at += 1) {
    const value = colour(at % TILE, at >> 8);
    if (value !== undefined) bytes.set([value >> 16, (value >> 8) & 255, value & 255, 255], 4 * at);
  }
  return bytes;
}

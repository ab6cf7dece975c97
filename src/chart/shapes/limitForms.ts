// How the limit of each kind of area is drawn.
import type { Properties } from "../../data/features/feature.ts";

/** The first six carry symbols on their inner side. */
export const LIMIT_FORMS = ["tee", "caret", "ring", "wave", "anchor", "noanchor", "plain", "danger"] as const;
export type LimitForm = (typeof LIMIT_FORMS)[number];

const FORMS: ReadonlyMap<unknown, LimitForm> = new Map([
  ["restricted", "tee"],
  ["mpa", "ring"],
  ["military", "caret"],
  ["cable_area", "wave"],
  ["pipeline_area", "wave"],
  ["anchorage", "anchor"],
  ["marine_farm", "ring"],
  ["fishing_facility", "ring"],
  ["dump_ground", "plain"],
  ["offshore_area", "plain"],
  ["caution", "plain"],
  ["fairway", "plain"],
  ["tss_lane", "plain"],
  ["tss_zone", "plain"],
  ["foul_ground", "danger"],
  ["wreck", "danger"],
  ["rock", "danger"],
  ["obstruction", "danger"],
  ["reef", "danger"],
  ["submerged_structure", "danger"],
]);

/** Charted lines that the map draws. */
export const LINE_CLASSES: readonly string[] = [
  ...["cable", "pipeline", "pipeline_overhead", "nav_line", "rec_track", "ferry", "tss_boundary"],
];

/** Null for an area without a limit line. */
export function limitFormOf({ cls, noAnchor }: Properties): LimitForm | null {
  const form = FORMS.get(cls);
  if (form === undefined) return null;
  return noAnchor && form === "tee" ? "noanchor" : form;
}

/** CSS pixels: how large a form's symbols are, and how far apart. */
export const LIMIT_SYMBOLS: Readonly<Partial<Record<LimitForm, { readonly size: number; readonly every: number }>>> = {
  tee: { size: 7, every: 44 },
  caret: { size: 8, every: 44 },
  ring: { size: 8, every: 52 },
  wave: { size: 12, every: 64 },
  anchor: { size: 14, every: 96 },
  noanchor: { size: 14, every: 96 },
};

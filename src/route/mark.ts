// A mark: the user's own point on the chart, by itself or as part of a plan.
import { type LatLon, validLatLon } from "../geo.ts";
import { isRecord } from "../json.ts";
import { isFiniteNumber } from "../numbers.ts";

export const MARK_ID_MAX = 64;
export const MARK_NAME_MAX = 1000;
export const MARK_NOTE_MAX = 100_000;

/** Their names are the words under "marks.icon". */
export const MARK_ICONS = [
  "pin",
  "anchorage",
  "mooringBuoy",
  "pontoonQuay",
  "dinghyLanding",
  "fuel",
  "water",
  "taverna",
  "shop",
  "beachSwim",
  "rockDanger",
  "caution",
  "star",
  "flag",
] as const;

export type MarkIcon = (typeof MARK_ICONS)[number];

export interface Mark extends LatLon {
  readonly id: string;
  readonly name: string;
  readonly note: string;
  readonly icon: MarkIcon;
  readonly planId: string | null;
  /** Wall ms. */
  readonly createdAt: number;
  readonly updatedAt: number;
}

/** Other programs name their symbols as they like: a pin for those that are none of ours. */
export const markIconOf = (value: unknown): MarkIcon => MARK_ICONS.find((icon) => icon === value) ?? "pin";

const isText = (value: unknown, least: number, most: number): value is string =>
  typeof value === "string" && value.length >= least && value.length <= most;

export function parseMark(value: unknown): Mark | undefined {
  if (!isRecord(value)) return undefined;
  const { id, name, note, lat, lon, planId = null, createdAt, updatedAt } = value;
  if (!isText(id, 1, MARK_ID_MAX) || !isText(name, 0, MARK_NAME_MAX) || !isText(note, 0, MARK_NOTE_MAX))
    return undefined;
  if (planId !== null && !isText(planId, 1, MARK_ID_MAX)) return undefined;
  if (!isFiniteNumber(lat) || !isFiniteNumber(lon) || !validLatLon(lat, lon)) return undefined;
  if (!isFiniteNumber(createdAt) || !isFiniteNumber(updatedAt)) return undefined;
  return { id, name, note, lat, lon, icon: markIconOf(value.icon), planId, createdAt, updatedAt };
}

// What a device tells its crew of the boat's readings: what it has, what it needs and whose it takes.
import { isRecord } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import type { AdvertBody } from "../wire/crewItem.ts";

/** Masks of `relayGroups.ts`, with its flags. */
export interface RelayAdvert {
  readonly have: number;
  readonly need: number;
  /** How many members it hears itself. */
  readonly reach: number;
  /** What it takes from each member, by member id. */
  readonly use: ReadonlyMap<string, number>;
}

/** What a member wants of this device. One that has not said wants everything. */
export interface MemberWants {
  /** Its screen is on. */
  readonly live: boolean;
  readonly groups: number;
  /** It takes this device's own GPS at the full rate. */
  readonly fix: boolean;
}

const USES_MAX = 64;
const MASK_MAX = 65_535;

/** Null for a body that is no advert. */
export function parseAdvert(body: unknown): RelayAdvert | null {
  if (!isRecord(body)) return null;
  const { have, need, reach, use } = body;
  if (!isMask(have) || !isMask(need) || !isFiniteNumber(reach) || !Array.isArray(use)) return null;
  return { have, need, reach, use: new Map(use.slice(0, USES_MAX).filter(isUse)) };
}

const isMask = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 0 && Number(value) <= MASK_MAX;

const isUse = (entry: unknown): entry is [member: string, groups: number] =>
  Array.isArray(entry) && typeof entry[0] === "string" && isMask(entry[1]);

/** The same advert always gives the same text. */
export const advertBody = ({ have, need, reach, use }: RelayAdvert): AdvertBody => ({
  ...{ have, need, reach },
  use: [...use].sort(([a], [b]) => (a < b ? -1 : 1)),
});

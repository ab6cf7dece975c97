// Boats that others share with an account, as the backend tells of them, and whether they are live.
import { wrapLon } from "../geo.ts";
import { durationText } from "../i18n/dateWords.ts";
import { t } from "../i18n/index.ts";
import { asText, isRecord, listOf, recordsOf } from "../json.ts";
import { finiteOrNull, isFiniteNumber } from "../numbers.ts";
import { SHARING } from "./sharingRules.ts";

/** Longitude, latitude and wall ms; more may follow. */
export type TrackPoint = readonly [lon: number, lat: number, timeMs: number, ...more: unknown[]];

/** Put somewhere by hand. `by`: the name of who did it. */
export interface Placed {
  readonly by: string | null;
}

export interface LiveBoat {
  readonly id: string;
  readonly name: string;
  readonly lon: number;
  readonly lat: number;
  /** Degrees true. */
  readonly heading: number | null;
  /** Metres per second. */
  readonly speed: number | null;
  /** When she was there, wall ms. */
  readonly fixedAt: number;
  /** The oldest point first. */
  readonly track: readonly TrackPoint[];
  /** Rings her; only while she is live. */
  readonly callToken: string | null;
  /** Who publishes her. `mine`: this device. */
  readonly lease: { readonly mine: boolean; readonly tier: number; readonly at: number | null };
  /** Why this account sees her. */
  readonly flotillaIds: readonly string[];
  readonly friendIds: readonly string[];
  /** The names of the people on her. */
  readonly crew: readonly string[];
  /** This account has a seat on her. */
  readonly mine: boolean;
  /** 2: her own GPS; 1: a device aboard. */
  readonly fixedTier: 1 | 2 | null;
  readonly placed: Placed | null;
}

/** Wall ms of a number or of a date in text. */
export function timeOf(value: unknown): number | null {
  return typeof value === "string" ? finiteOrNull(Date.parse(value)) : finiteOrNull(value);
}

export function boatLiveness(
  { fixedAt, placed }: Pick<LiveBoat, "fixedAt" | "placed">,
  now: number,
): { readonly live: boolean; readonly text: string } {
  const ageMs = Math.max(0, now - fixedAt);
  const live = placed === null && ageMs < SHARING.liveMs;
  if (live) return { live, text: t("social.boat.live") };
  const age = t("format.ago", { time: durationText(ageMs / 1000) });
  return { live, text: placed ? t("social.boat.placed", { age }) : t("social.boat.lastSeen", { age }) };
}

/** Null for what tells no place. `track`: what was read of her way. */
export function parseLiveBoatRow(row: unknown, now: number, track: unknown = []): LiveBoat | null {
  if (!isRecord(row)) return null;
  const { vessel_id: id, lon, lat, heading, speed, fixed_tier: tier } = row;
  const fixedAt = timeOf(row.fixed_at);
  if (typeof id !== "string" || fixedAt === null || !isFiniteNumber(lon) || !isFiniteNumber(lat)) return null;
  const placed = row.placed === true ? { by: asText(row.placed_by)?.trim() || null } : null;
  const { live } = boatLiveness({ fixedAt, placed }, now);
  return {
    ...{ id, lon, lat, fixedAt, placed },
    name: asText(row.name)?.trim() || t("social.boat.unnamed"),
    heading: finiteOrNull(heading),
    speed: finiteOrNull(speed),
    track: trackTo(listOf(track).filter(isTrackPoint), placed === null ? [lon, lat, fixedAt] : null),
    callToken: live ? asText(row.call_token) : null,
    lease: {
      mine: row.publisher_mine === true,
      tier: finiteOrNull(row.publisher_tier) ?? 0,
      at: timeOf(row.lease_at),
    },
    flotillaIds: textsOf(row.flotilla_ids),
    friendIds: textsOf(row.friend_ids),
    crew: textsOf(row.crew),
    mine: row.mine === true,
    fixedTier: tier === 1 || tier === 2 ? tier : null,
  };
}

const textsOf = (value: unknown): string[] => listOf(value).filter((item) => typeof item === "string");

export const isTrackPoint = (point: unknown): point is TrackPoint =>
  Array.isArray(point) && point.length >= 3 && point.slice(0, 3).every(isFiniteNumber);

/** The way ends where she is now; one that is not known begins nowhere. */
function trackTo(track: readonly TrackPoint[], here: TrackPoint | null): readonly TrackPoint[] {
  const last = track.at(-1);
  if (!last || !here || last[2] >= here[2] || (last[0] === here[0] && last[1] === here[1])) return track;
  return [...track, here];
}

/** She was put there by hand just now. */
export const placedByHand = (boat: LiveBoat, lon: number, lat: number, now: number): LiveBoat => ({
  ...boat,
  ...{ lon: wrapLon(lon), lat, heading: null, speed: null, fixedAt: now, callToken: null, fixedTier: null },
  lease: { mine: false, tier: 0, at: null },
  placed: { by: boat.placed?.by ?? null },
});

/** A boat that shows herself to all sailors, or to the followers of who is aboard. */
export interface PublicBoat {
  readonly id: string;
  readonly name: string;
  /** The id of her first photo. */
  readonly cover: string | null;
  readonly lat: number;
  readonly lon: number;
  readonly live: boolean;
  readonly fixedAt: number;
  readonly speed: number | null;
  readonly heading: number | null;
  /** She shows herself to boats nearby, not to all sailors. */
  readonly isNearby: boolean;
  readonly aboard: readonly { readonly id: string; readonly name: string; readonly photo: string | null }[];
}

export function parsePublicBoat(row: unknown): PublicBoat | null {
  if (!isRecord(row)) return null;
  const { vessel_id: id, lon, lat } = row;
  const fixedAt = timeOf(row.fixed_at);
  if (typeof id !== "string" || fixedAt === null || !isFiniteNumber(lon) || !isFiniteNumber(lat)) return null;
  const aboard = recordsOf(row.aboard).flatMap((person) =>
    typeof person.id === "string"
      ? [{ id: person.id, name: asText(person.name) ?? "", photo: asText(person.photo) }]
      : [],
  );
  // A plain literal: a view may hold a thousand of them, and spreading costs more than all the rest.
  return {
    id,
    name: asText(row.name)?.trim() || t("social.boat.unnamed"),
    cover: asText(row.cover),
    lat,
    lon,
    live: row.live === true,
    fixedAt,
    speed: finiteOrNull(row.speed),
    heading: finiteOrNull(row.heading),
    isNearby: row.nearby === true,
    aboard,
  };
}

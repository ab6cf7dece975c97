// Friends, requests to become one, links that make friends, and people whom the account follows: read from the backend.

import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { compareNames } from "../../../src/i18n/nameOrder.ts";
import { asText, isRecord, type JsonRecord, recordsOf } from "../../../src/json.ts";
import { finiteOrNull, isFiniteNumber } from "../../../src/numbers.ts";
import { timeOf } from "../../../src/social/liveBoat.ts";

export interface Friend {
  readonly userId: string;
  readonly name: string;
  /** Empty when none is set. */
  readonly username: string;
}

export interface FriendRequest {
  readonly userId: string;
  readonly name: string;
  /** The face's id. */
  readonly photo: string | null;
  /**
   * 0 when the time could not be read.
   */
  readonly atMs: number;
  /** This account asked. */
  readonly isOwn: boolean;
}

export interface FriendInvite {
  readonly token: string;
  readonly createdMs: number;
  readonly expiresMs: number;
}

export interface FollowedPerson {
  readonly id: string;
  readonly name: string;
  /** The face's id. */
  readonly photo: string | null;
  /**
   * Null when the answer names no boat.
   */
  readonly aboard: FollowedBoat | null;
}

export interface FollowedBoat {
  readonly name: string;
  /** She shows herself to this account now. */
  readonly isShown: boolean;
  readonly live: boolean;
  /**
   * Null unless both coordinates are finite numbers.
   */
  readonly at: LatLon | null;
  readonly fixedAtMs: number | null;
}

/**
 * The first name that has text after trimming, else a general word for a sailor: "  " and "ann"
 * give "ann".
 */
const nameOf = (...names: readonly unknown[]): string =>
  names.map((name) => asText(name)?.trim()).find((name) => name) ?? t("social.news.aSailor");

/** By name. `rows`: profiles. */
export function parseFriends(rows: unknown): readonly Friend[] {
  // A row without a text id is dropped, since nothing could refer to that person. With no display
  // name, the username serves as the name and is sorted by it.
  return recordsOf(rows)
    .flatMap(({ id, display_name, username }) =>
      typeof id === "string"
        ? [{ userId: id, name: nameOf(display_name, username), username: asText(username)?.trim() ?? "" }]
        : [],
    )
    .sort((a, b) => compareNames(a.name, b.name));
}

/**
 * Requests to this account come first, then its own, each group in the order of the answer.
 */
export function parseRequests(answer: unknown): readonly FriendRequest[] {
  if (!isRecord(answer)) return [];
  const read = (rows: unknown, isOwn: boolean) =>
    recordsOf(rows).flatMap(({ user_id: userId, name, photo, at }): FriendRequest[] =>
      typeof userId === "string"
        ? [{ userId, isOwn, name: nameOf(name), photo: asText(photo), atMs: timeOf(at) ?? 0 }]
        : [],
    );
  return [...read(answer.in, false), ...read(answer.out, true)];
}

/**
 * Null unless the token has text and both times can be read. `FriendLinks` skips such a row when
 * it reads the list, but treats it as a failure when it has just made a link.
 */
export function parseInvite(row: unknown): FriendInvite | null {
  if (!isRecord(row)) return null;
  const { token, created_at, expires_at } = row;
  const [createdMs, expiresMs] = [timeOf(created_at), timeOf(expires_at)];
  return typeof token === "string" && token !== "" && createdMs !== null && expiresMs !== null
    ? { token, createdMs, expiresMs }
    : null;
}

/**
 * Keeps the order of the answer, whereas `parseFriends` sorts.
 */
export function parseFollowed(rows: unknown): readonly FollowedPerson[] {
  return recordsOf(rows).flatMap(({ id, name, photo, aboard }) =>
    typeof id === "string" ? [{ id, name: nameOf(name), photo: asText(photo), aboard: boatOf(aboard) }] : [],
  );
}

/**
 * The vessel id decides whether there is a boat at all, though it is not passed on. `isShown` and
 * `live` need a literal true, so 1 or "true" reads as false.
 */
function boatOf(row: unknown): FollowedBoat | null {
  if (!isRecord(row) || typeof row.vessel_id !== "string") return null;
  return {
    name: asText(row.name)?.trim() || t("social.boat.unnamed"),
    isShown: row.shown === true,
    live: row.live === true,
    at: placeOf(row),
    fixedAtMs: finiteOrNull(timeOf(row.fixed_at)),
  };
}

/**
 * Tests for a number and not for truth, because 0 is a valid latitude and longitude. Half a
 * position gives null.
 */
const placeOf = ({ lat, lon }: JsonRecord): LatLon | null =>
  isFiniteNumber(lat) && isFiniteNumber(lon) ? { lat, lon } : null;

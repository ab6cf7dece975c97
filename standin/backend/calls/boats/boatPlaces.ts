// Boats as other sailors see them: name, place, and who is aboard.
import { SHARING, type Share } from "../../../../src/social/sharingRules.ts";
import type { Asked } from "../../asked.ts";
import { ABOARD_SEEN, BOATS_CREWED, BOATS_PUBLIC, faceOf, PHOTOS_OF_CREWS, placeSeen } from "../../rights.ts";
import type { SqlValues } from "../../store/database.ts";

export interface PublishedPlace {
  readonly vessel_id: string;
  readonly name: string;
  /** Her first photo. */
  readonly cover: string | null;
  readonly lon: number;
  readonly lat: number;
  /** Wall ms. A boat that lies still and is heard counts as seen now. */
  readonly fixed_at: number;
  readonly live: boolean;
  readonly speed: number | null;
  readonly heading: number | null;
  /** Boats nearby alone see her, not all sailors. */
  readonly nearby: boolean;
  readonly aboard: readonly object[];
}

export const COVER = `(SELECT photos.id FROM photos WHERE photos.vessel = boats.vessel AND photos.kind = 'boat'
  AND photos.is_done AND ${PHOTOS_OF_CREWS} AND NOT EXISTS (SELECT 1 FROM hidden WHERE hidden.kind = 'photo' AND hidden.id = photos.id)
  ORDER BY photos.position, photos.at LIMIT 1)`;

const LAST_AT = "max(fixed_at, coalesce(seen_at, 0))";

/** `where`: a condition of `rights/`. */
export const boatPlaces = (asked: Asked, where: string, values: SqlValues = {}, limit = 300): PublishedPlace[] =>
  placesOf(asked, `${where} AND ${placeSeen(LAST_AT)}`, values, limit);

/** `where`: also a condition of where they are. */
export const publicBoatPlaces = (asked: Asked, where: string, values: SqlValues): PublishedPlace[] =>
  placesOf(asked, `${where} AND ${LAST_AT} >= shared_at AND ${BOATS_PUBLIC}`, values, 300);

/** Of silent boats only those that were heard within four weeks. */
function placesOf(asked: Asked, where: string, values: SqlValues, limit: number): PublishedPlace[] {
  const { db, me, nowMs } = asked;
  const rows = db.all<Omit<PublishedPlace, "live" | "nearby" | "aboard"> & { seen_at: number | null; share: Share }>(
    `SELECT boats.vessel AS vessel_id, boats.name, ${COVER} AS cover, lon, lat, speed, heading,
      ${LAST_AT} AS fixed_at, seen_at, share
    FROM boat_live CROSS JOIN boats ON boats.vessel = boat_live.vessel
    WHERE lat IS NOT NULL AND (believed_at <= :clock OR ${BOATS_CREWED}) AND ${LAST_AT} > :clock - ${SHARING.staysMs} AND ${where}
    LIMIT ${limit}`,
    { ...values, me },
  );
  const aboard = peopleAboard(
    asked,
    rows.map((row) => row.vessel_id),
  );
  return rows.map(({ seen_at, share, ...row }) => ({
    ...row,
    nearby: share === "nearby",
    live: seen_at !== null && seen_at > nowMs - SHARING.liveMs,
    aboard: aboard.get(row.vessel_id) ?? [],
  }));
}

/** By vessel. One question for all: each costs as much as reading a hundred rows. */
function peopleAboard({ db, me }: Asked, vessels: readonly string[]): ReadonlyMap<string, readonly object[]> {
  const people = db.all<{ vessel: string }>(
    `SELECT DISTINCT vessel, account AS id, display_name AS name, ${faceOf("account")} AS photo FROM seats
    JOIN profiles ON profiles.id = account
    WHERE vessel IN (SELECT value FROM json_each(:vessels)) AND ${ABOARD_SEEN}`,
    { me, vessels: JSON.stringify(vessels) },
  );
  const aboard = new Map<string, object[]>();
  for (const { vessel, ...person } of people) {
    const known = aboard.get(vessel);
    if (known) known.push(person);
    else aboard.set(vessel, [person]);
  }
  return aboard;
}

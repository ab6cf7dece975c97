// Who sees which voyages of a person. Nobody reads off a line where the boat lies now.
import { distanceM } from "../../../src/geo.ts";
import { listOf, parseJson } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import type { Asked } from "../asked.ts";
import { BOATS_SEEN } from "./boats.ts";
import { nameKnownTo } from "./crews.ts";

/** Nearer than this to an end of the line she lies where it ends. */
const BERTH_M = 500;

/** Of rows of `trips`: whether their owner keeps a thing off the own page. */
export const keptOff = (what: "trip" | "boat", id: string): string =>
  `EXISTS (SELECT 1 FROM profile_hidden WHERE profile_hidden.account = trips.user_id AND what = '${what}' AND thing = ${id})`;

/**
 * Rows of `trips`, which say something about a boat only if their owner was aboard as they ended: anybody can name one. A new
 * guest's phone has the crew's track from its beginning. Whoever was heard aboard first may have sailed her before.
 */
export const SAILED_HER = `EXISTS (SELECT 1 FROM crew_stays WHERE crew_stays.vessel = trips.vessel_id
  AND crew_stays.account = trips.user_id AND (trips.end_ms >= from_at
    OR from_at = (SELECT min(heard.from_at) FROM crew_stays AS heard WHERE heard.vessel = trips.vessel_id))
  AND (until_at IS NULL OR trips.end_ms <= until_at))`;
/** Her name on them, also once she is gone. */
export const SAILED_NAME = `iif(${SAILED_HER}, ${nameKnownTo("trips.user_id", "trips.vessel_id")}, NULL)`;

/**
 * Rows of `trips`. The choice who sees the boat holds for her voyages too, whoever was aboard; but it is her owner's, and
 * shows none from before she was sold.
 */
const TRIPS_SHOWN = `NOT trips.deleted AND trips.hidden_at IS NULL AND end_ms IS NOT NULL
  AND (trips.user_id IS :me OR (NOT ${keptOff("trip", "trips.id")} AND NOT ${keptOff("boat", "trips.vessel_id")}
    AND (trips.vessel_id IS NULL OR (${SAILED_HER}
      AND trips.vessel_id IN (SELECT vessel FROM boats WHERE trips.start_ms >= sold_at AND ${BOATS_SEEN})))))`;

interface Voyage {
  readonly id: string;
  readonly vessel: string | null;
  readonly end_ms: number;
  readonly sketch: string | null;
}

interface Place {
  readonly lon: number;
  readonly lat: number;
}

function endsOf(sketch: string | null): readonly Place[] {
  const points = listOf(parseJson(sketch)).map(listOf);
  return [points[0], points.at(-1)].flatMap((point) => {
    const [lon, lat] = point ?? [];
    return isFiniteNumber(lon) && isFiniteNumber(lat) ? [{ lon, lat }] : [];
  });
}

interface LastKnown {
  readonly at: number;
  readonly place: Place;
}

/**
 * Where a boat was last, and when; who only hears of her learns no place. Of voyages without a boat, whoever made them.
 * Undefined: nobody can tell. A voyage that has only begun takes her nowhere yet.
 */
function lastKnown({ db }: Asked<string | null>, user: string, vessel: string | null): LastKnown | undefined {
  const heard = db.get<Place & { at: number; isDoubted: number }>(
    `SELECT lon, lat, fixed_at AS at, believed_at > :clock AS isDoubted FROM boat_live
    WHERE vessel = :vessel AND lat IS NOT NULL`,
    { vessel },
  );
  const sailed = db.get<{ at: number; sketch: string | null }>(
    `SELECT end_ms AS at, sketch FROM trips WHERE NOT deleted AND end_ms IS NOT NULL
      AND iif(:vessel IS NULL, user_id = :user AND vessel_id IS NULL, vessel_id = :vessel AND ${SAILED_HER})
    ORDER BY end_ms DESC LIMIT 1`,
    { user, vessel },
  );
  if (heard?.isDoubted) return undefined;
  if (heard && heard.at > (sailed?.at ?? 0)) return { at: heard.at, place: heard };
  const place = sailed && endsOf(sailed.sketch).at(-1);
  return place && { at: sailed.at, place };
}

/** The ids of a person's voyages that the caller sees: of others those from whose ends the boat has sailed on. */
export function voyagesSeen(user: string, asked: Asked<string | null>): readonly string[] {
  const { db, me } = asked;
  const voyages = db.all<Voyage>(
    `SELECT id, vessel_id AS vessel, end_ms, sketch FROM trips WHERE user_id = :user AND ${TRIPS_SHOWN}`,
    { user, me },
  );
  if (user === me) return voyages.map(({ id }) => id);
  const known = new Map(
    [...new Set(voyages.map(({ vessel }) => vessel))].map((vessel) => [vessel, lastKnown(asked, user, vessel)]),
  );
  return voyages.flatMap(({ id, vessel, end_ms, sketch }) => {
    const last = known.get(vessel);
    if (!last || last.at <= end_ms) return [];
    return endsOf(sketch).some((end) => distanceM(end, last.place) < BERTH_M) ? [] : [id];
  });
}

// Where the boats are that an account may see: its own, its friends' and flotillas', and those of other sailors.
import { parseJson } from "../../../../src/json.ts";
import { list, number, optional, text } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import {
  ABOARD_SEEN,
  BOATS_AROUND,
  BOATS_CREWED,
  BOATS_OF_FLOTILLAS,
  BOATS_OF_FRIENDS,
  BOATS_SEEN,
  FLEETS,
  MY_FLOTILLAS,
  MY_FRIENDS,
  NO_BLOCK_ABOARD,
  notBlocked,
  signedIn,
} from "../../rights.ts";
import { call, type Subject } from "../../subject.ts";
import { boatPlaces, type PublishedPlace, publicBoatPlaces } from "./boatPlaces.ts";
import { LATEST_SAMPLE } from "./boatSamples.ts";
import { noteBoatsHeard } from "./live.ts";

/**
 * This cap goes to boatPlaces for the shared list alone. The boats of followed people are asked
 * for without it.
 */
const SHARED_MAX = 500;

/** West, south, east, north. West may lie beyond east, across the date line. */
const box = optional(list(number(-360, 360), 4));
/**
 * Both edges count as inside. With west 170 and east -170 the box crosses the date line, so the
 * ELSE branch applies: longitude 175 passes as >= 170, -175 passes as <= -170, and 0 fails both.
 */
const IN_BOX = `lat BETWEEN :south AND :north
  AND (CASE WHEN :west <= :east THEN lon BETWEEN :west AND :east ELSE lon >= :west OR lon <= :east END)`;

/**
 * An absent box gives an empty list without a query. The corners are compared with undefined and
 * not tested for truth, because 0 is a valid edge.
 */
function inBox(asked: Asked, given: readonly number[] | null): readonly PublishedPlace[] {
  const [west, south, east, north] = given ?? [];
  if (west === undefined || south === undefined || east === undefined || north === undefined) return [];
  return publicBoatPlaces(asked, IN_BOX, { west, south, east, north });
}

/**
 * A row as SQLite gives it: mine and is_placed are the results of conditions and come as 0 or 1,
 * so they are compared with 1 further down.
 */
interface SharedRow {
  readonly vessel: string;
  readonly mine: number;
  readonly device: string | null;
  readonly call_token: string | null;
  readonly lease_at: number | null;
  readonly tier: number;
  readonly is_placed: number;
  readonly placed_by: string | null;
  readonly track_at: string | null;
  readonly sample: string | null;
}

/** With what only crew, friends and flotillas learn. There may be hundreds: each question is asked once for all. */
function shared(asked: Asked, places: readonly PublishedPlace[], own: string): readonly object[] {
  const { db, me } = asked;
  // The ids travel as one JSON array in one parameter, which json_each unfolds, so the SQL stays
  // the same for one boat or for hundreds.
  const values = { me, vessels: JSON.stringify(places.map((place) => place.vessel_id)) };
  const these = "IN (SELECT value FROM json_each(:vessels))";
  // The block test stands in the ON clause of the outer join. If it fails, the name of who placed
  // the boat is null but the boat keeps its row; in WHERE it would drop the boat.
  const rows = db.all<SharedRow>(
    `SELECT boats.vessel, ${BOATS_CREWED} AS mine, device, call_token, lease_at, tier, seen_at IS NULL AS is_placed,
      display_name AS placed_by, updated_at AS track_at, ${LATEST_SAMPLE} AS sample
    FROM boats JOIN boat_live ON boat_live.vessel = boats.vessel LEFT JOIN profiles
      ON profiles.id = placed_by AND (${BOATS_CREWED} OR ${notBlocked("boat_live.placed_by")})
    LEFT JOIN boat_tracks ON vessel_id = boats.vessel WHERE boats.vessel ${these}`,
    values,
  );
  const known = new Map(rows.map((row) => [row.vessel, row]));
  // Runs the query at once and groups its rows by vessel. The function it returns only looks up,
  // and gives an empty list for a vessel without rows.
  const listed = (sql: string) => {
    const lists = new Map<string, string[]>();
    for (const { vessel, item } of db.all<{ vessel: string; item: string }>(sql, values)) {
      lists.set(vessel, [...(lists.get(vessel) ?? []), item]);
    }
    return (vessel: string): readonly string[] => lists.get(vessel) ?? [];
  };
  const flotillas = listed(
    `SELECT vessel, flotilla AS item FROM ${FLEETS} WHERE vessel ${these} AND flotilla IN ${MY_FLOTILLAS}`,
  );
  // An account with several matching seats in one boat is listed once, through DISTINCT.
  const friends = listed(
    `SELECT DISTINCT vessel, account AS item FROM seats WHERE vessel ${these} AND account IN ${MY_FRIENDS}`,
  );
  const crew = listed(
    `SELECT DISTINCT vessel, display_name AS item FROM seats JOIN profiles ON profiles.id = account
    WHERE vessel ${these} AND account <> :me AND ${ABOARD_SEEN}`,
  );
  // The order of the places is kept. A place without a row still comes out, with false, null or 0
  // in the fields read from it.
  return places.map((place) => {
    const { vessel_id: vessel } = place;
    const row = known.get(vessel);
    const isPlaced = row?.is_placed === 1;
    // Setting aboard to undefined after the spread keeps it out of the JSON. A tier of 0 gives
    // publisher_tier 0 but fixed_tier null, while 2 gives 2 in both.
    return {
      ...place,
      aboard: undefined,
      mine: row?.mine === 1,
      call_token: row?.call_token ?? null,
      publisher_mine: row?.mine === 1 && row.device === own,
      publisher_tier: row?.tier ?? 0,
      lease_at: row?.lease_at == null ? null : new Date(row.lease_at).toISOString(),
      fixed_tier: row?.tier || null,
      placed: isPlaced,
      placed_by: isPlaced ? row.placed_by : null,
      track_at: row?.track_at ?? null,
      ...{ flotilla_ids: flotillas(vessel), friend_ids: friends(vessel), crew: crew(vessel) },
      sample: parseJson(row?.sample ?? null) ?? null,
    };
  });
}

export const socialSync: Subject = {
  calls: {
    /** `chart` and `near` are the public boats of two boxes; `follow` those with people aboard whom one follows. */
    social_sync: call(
      { p_device: text(100, 0), p_run: optional(text(100, 0)), p_chart: box, p_near: box },
      signedIn,
      ({ p_device, p_chart, p_near }, asked) => {
        const { db, me } = asked;
        noteBoatsHeard(asked);
        // One's own boats pass whoever is aboard. Those of friends and flotillas pass only without
        // a block aboard, and the brackets keep that condition off the first half.
        const near = `${BOATS_CREWED} OR (${NO_BLOCK_ABOARD} AND (${BOATS_OF_FRIENDS} OR ${BOATS_OF_FLOTILLAS}))`;
        // Used twice below, to find the boats and to list the people, so somebody hidden by a
        // block is missing from both.
        const people = `SELECT person FROM follows WHERE account = :me AND ${notBlocked("follows.person")}`;
        return {
          shared: shared(
            asked,
            boatPlaces(asked, `boat_live.vessel IN ${BOATS_AROUND} AND (${near})`, {}, SHARED_MAX),
            p_device,
          ),
          chart: inBox(asked, p_chart),
          near: inBox(asked, p_near),
          follow: boatPlaces(
            asked,
            `boat_live.vessel IN (SELECT vessel FROM seats WHERE seats.account IN (${people})) AND ${BOATS_SEEN}`,
          ),
          follows: db.all<{ person: string }>(people, { me }).map(({ person }) => person),
        };
      },
    ),
  },
};

// Who sees a boat: the choice of her owner, what it means now, and her track for those who do.
import { isSeenBy, SHARES, SHARING, type Share } from "../../../../src/social/sharingRules.ts";
import { oneOf, text } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { countOne, VainTry } from "../../limits.ts";
import { refused } from "../../refusal.ts";
import {
  BOATS_PUBLIC,
  beginStay,
  endTies,
  FLEETS,
  faceOf,
  isAboard,
  MY_FLOTILLAS,
  mayEditBoat,
  maySell,
  SHOWN_TO,
  signedIn,
  standingTo,
} from "../../rights.ts";
import { call, type Subject } from "../../subject.ts";
import { addNotice } from "../people/notices.ts";
import { flotillasOf, tellBoats } from "./flotillas.ts";
import { noteBoatsHeard } from "./live.ts";
import { boatChanged } from "./projection.ts";
import { vessel } from "./seats.ts";
import { listVessel, tellSettings } from "./settings.ts";
import { trackOf, trackPage, trackRequest } from "./trackPages.ts";

/**
 * Failed tries count too: after ten unknown addresses in a day, a right one is refused as well.
 */
const HAND_OVERS_PER_DAY = 10;

/**
 * Times are milliseconds, and a null one is read as 0 further down. Owner name and photo may be
 * null even with an owner, as the profile is joined loosely.
 */
interface BoatRow {
  readonly share: Share;
  readonly owner: string | null;
  readonly owner_name: string | null;
  readonly owner_photo: string | null;
  readonly fixed_at: number | null;
  readonly seen_at: number | null;
  readonly believed_at: number | null;
  /** Since when those are shown where she is who are shown it last. */
  readonly since: number;
  readonly is_hidden: number;
}

/**
 * What somebody aboard is told of the boat's sharing. Null stands both for a caller who is not
 * aboard and for a boat without a row, so the two look alike. `set_boat_sharing` answers with it
 * too, after its writes.
 */
function statusOf(asked: Asked, id: string): object | null {
  if (!isAboard(id, asked)) return null;
  const { db, me, nowMs } = asked;
  noteBoatsHeard(asked);
  const boat = db.get<BoatRow>(
    `SELECT share, owner, display_name AS owner_name, ${faceOf("owner")} AS owner_photo, fixed_at, seen_at, believed_at,
      CASE share WHEN 'friends' THEN friends_at ELSE shared_at END AS since,
      EXISTS (SELECT 1 FROM hidden WHERE hidden.kind = 'boat' AND hidden.id = boats.vessel) AS is_hidden
    FROM boats LEFT JOIN profiles ON profiles.id = owner LEFT JOIN boat_live ON boat_live.vessel = boats.vessel
    WHERE boats.vessel = :id`,
    { id },
  );
  if (!boat) return null;
  const values = { id, me };
  // An account has a seat for each device, so without DISTINCT a person with two devices would
  // count twice.
  const crew = db.all<{ id: string; name: string }>(
    `SELECT DISTINCT account AS id, display_name AS name FROM seats JOIN profiles ON profiles.id = account
    WHERE vessel = :id`,
    values,
  );
  const others = crew.filter((person) => person.id !== me);
  const isShown = isSeenBy("friends", boat.share);
  // Counts people ashore with an accepted friend aboard, each once. With Ann and Ben aboard, Cara
  // counts as 1 though she is a friend of both, and as 0 if there is a block between her and
  // either of them, whoever made it.
  const friends = db.get<{ n: number }>(
    `SELECT count(DISTINCT person.id) AS n FROM profiles AS person JOIN friendships ON status = 'accepted'
      AND person.id IN (requester_id, addressee_id)
    JOIN seats ON seats.vessel = :id AND seats.account IN (requester_id, addressee_id) AND seats.account <> person.id
    WHERE person.id NOT IN (SELECT account FROM seats WHERE vessel = :id) AND NOT EXISTS (SELECT 1 FROM blocks
      JOIN seats AS aboard ON aboard.vessel = :id
      WHERE (blocks.account, blocks.person) IN ((person.id, aboard.account), (aboard.account, person.id)))`,
    { id },
  );
  // Only flotillas of the caller are named. The boat herself is taken off the count, so a fleet of
  // three gives 2.
  const flotillas = db.all(
    `SELECT flotillas.id, name, (SELECT count(*) - 1 FROM ${FLEETS} WHERE flotilla = flotillas.id) AS boats
    FROM flotillas JOIN ${FLEETS} ON flotilla = flotillas.id AND vessel = :id WHERE flotillas.id IN ${MY_FLOTILLAS}`,
    values,
  );
  const heardMs = Math.max(boat.fixed_at ?? 0, boat.seen_at ?? 0);
  // A place that is not believed is shown to nobody else.
  const isBelieved = (boat.believed_at ?? 0) <= nowMs;
  // A sign of life from before the present audience could see her counts as none: heard at 900
  // with `since` at 1000 gives 0.
  const seenMs = heardMs < boat.since ? 0 : heardMs;
  // Tests `seenMs`, not the time passed in. Otherwise `until` would be a date shortly after 1970
  // for a boat that was not seen.
  const textOf = (ms: number) => (seenMs === 0 ? null : new Date(ms).toISOString());
  // `audience.crew` leaves the caller out, while `by` lists everybody aboard including the caller.
  // The one name is given only if there is exactly one other person.
  return {
    share: boat.share,
    audience: {
      crew: others.length,
      crew_name: others.length === 1 ? (others[0]?.name ?? null) : null,
      friends: isShown ? (friends?.n ?? 0) : 0,
      flotillas: isShown ? flotillas : [],
    },
    owner: boat.owner === null ? null : { id: boat.owner, name: boat.owner_name, photo: boat.owner_photo },
    by: crew,
    hidden: boat.is_hidden === 1,
    live: isBelieved && boat.seen_at !== null && boat.seen_at > nowMs - SHARING.liveMs,
    seen_at: textOf(seenMs),
    until: textOf(seenMs + SHARING.staysMs),
    editor: mayEditBoat(id, asked),
  };
}

export const sharing: Subject = {
  calls: {
    boat_sharing: call({ p_vessel: vessel }, signedIn, ({ p_vessel }, asked) => statusOf(asked, p_vessel)),
    /** Nobody new learns where she was before. */
    set_boat_sharing: call(
      { p_vessel: vessel, p_share: oneOf(...SHARES) },
      ({ p_vessel }, asked) => isAboard(p_vessel, asked) && mayEditBoat(p_vessel, asked),
      ({ p_vessel, p_share }, asked) => {
        const { db, nowMs } = asked;
        // Has to be read before the update, as the comparison needs the old choice.
        const before = db.get<{ share: Share }>("SELECT share FROM boats WHERE vessel = :p_vessel", { p_vessel });
        // Wider means that the audience now chosen did not see her under the old choice, as when
        // "crew" becomes "friends".
        const isWider = before !== undefined && !isSeenBy(p_share, before.share);
        db.run("UPDATE boats SET share = :p_share WHERE vessel = :p_vessel", { p_vessel, p_share });
        // A narrower choice leaves the time alone, as it shows her to nobody new.
        if (isWider) db.run("UPDATE boats SET shared_at = :nowMs WHERE vessel = :p_vessel", { p_vessel, nowMs });
        // Only leaving "crew" moves the friends' time. After "friends", "everyone" and "friends"
        // again it is still the first one, so friends lose nothing that they could see all along.
        if (isWider && before.share === "crew") {
          db.run("UPDATE boats SET friends_at = :nowMs WHERE vessel = :p_vessel", { p_vessel, nowMs });
          db.run("DELETE FROM boat_tracks WHERE vessel_id = :p_vessel", { p_vessel });
        }
        if (before?.share !== p_share) tellSettings(asked, p_vessel);
        return statusOf(asked, p_vessel);
      },
    ),
    /** Of a boat that all sailors see, since they do. No `start`: there is none for the caller. */
    public_boat_track: call(
      { p_vessel: vessel, p_request: trackRequest },
      signedIn,
      ({ p_vessel, p_request }, asked) => {
        const { db, me, nowMs } = asked;
        // Counted before the boat is looked up, so asking for boats that are not public uses up
        // the limit as well.
        countOne(asked, "track page", { perMinute: 120 });
        const boat = db.get<{ shared_at: number }>(
          `SELECT shared_at FROM boats WHERE vessel = :p_vessel AND ${SHOWN_TO("everyone")} AND ${BOATS_PUBLIC}`,
          { p_vessel, me },
        );
        if (!boat) return {};
        // The later of two times: when she was opened to this audience, and the beginning of the
        // window that ends now.
        const start = Math.max(boat.shared_at, nowMs - SHARING.staysMs);
        const points = trackOf(asked, p_vessel, start, nowMs);
        // The beginning moves on with the window; a track that is read piece by piece must not.
        const first = boat.shared_at > nowMs - SHARING.staysMs ? boat.shared_at : (points[0]?.[2] ?? start);
        return trackPage(points, first, p_request);
      },
    ),
    /** `p_to`: the email or the id of the account that owns her from now on. */
    vessel_hand_over: call({ p_vessel: vessel, p_to: text(200) }, signedIn, ({ p_vessel, p_to }, asked) => {
      const { db, me, accounts } = asked;
      // Comes before the count, so that a caller who may not sell uses up none of the day's tries.
      if (!maySell(p_vessel, asked)) throw refused("not_owner");
      countOne(asked, "hand over", { perDay: HAND_OVERS_PER_DAY });
      const to = p_to.trim().toLowerCase();
      const account =
        accounts.find(to)?.id ?? db.get<{ id: string }>("SELECT id FROM accounts WHERE id = :to", { to })?.id;
      // Nobody learns of a block, nor by it whose address that is.
      if (account === undefined || standingTo(asked, account) === "blocked")
        throw new VainTry("hand over", refused("no_account"));
      // Going on would take her off the caller's list and put her back on it in one sale.
      if (account === me) throw refused("owns_already");
      // Or whoever came aboard first would own her, and be the seller.
      if (!db.get("SELECT 1 FROM boats WHERE vessel = :p_vessel", { p_vessel })) {
        endTies(asked, "begunAnew", { vessel: p_vessel, proof: "" });
        // The boat is known by her settings alone. This makes their account the owner first, and
        // the steps below then work on a row as for any other boat.
        db.run(
          "INSERT INTO boats (vessel, name, owner) SELECT vessel, name, account FROM boat_settings WHERE vessel = :p_vessel",
          { p_vessel },
        );
      }
      // Whoever loses a seat or a flotilla by it hears so too.
      tellSettings(asked, p_vessel);
      // These are told before the ties end, since afterwards the list of her flotillas may no
      // longer have them.
      for (const flotilla of flotillasOf(asked, p_vessel)) tellBoats(asked, flotilla);
      // Ending the old ties comes before the buyer's stay begins. Seats are read again only after
      // both, further down.
      endTies(asked, "sold", { vessel: p_vessel, buyer: account });
      beginStay(p_vessel, account, asked);
      // The settings go when their account is deleted. Left with the seller, they would be lost to
      // the buyer as soon as the seller's account went.
      db.run("UPDATE boat_settings SET account = :account WHERE vessel = :p_vessel", { account, p_vessel });
      // Marked as removed rather than deleted, with a time later than the last one, so that the
      // seller's other devices follow.
      listVessel(asked, me, { id: p_vessel, removed: true });
      // Nobody uses a boat that they did not choose; who is aboard has.
      const seat = db.get("SELECT 1 FROM seats WHERE vessel = :p_vessel AND account = :account", { p_vessel, account });
      // A buyer who was aboard gets her in use, one without a seat gets her archived until they
      // choose otherwise.
      listVessel(asked, account, { id: p_vessel, removed: false, archived: seat === undefined });
      const { name } = db.get<{ name: string }>("SELECT name FROM boats WHERE vessel = :p_vessel", { p_vessel }) ?? {};
      addNotice(asked, account, { kind: "boat_transferred", subject: { boat: { id: p_vessel, name } } });
      // Stands last, when owner, settings and lists are all as they will be after the sale.
      boatChanged(asked, p_vessel);
    }),
  },
};

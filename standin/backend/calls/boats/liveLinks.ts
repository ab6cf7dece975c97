// Links by which anybody sees where a boat is now, without an account. Each one works until a week after her last word.
import { createHash, randomBytes, randomUUID } from "node:crypto";
import { SHARING } from "../../../../src/social/sharingRules.ts";
import { number, oneOf, optional, text, uuid } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { refused } from "../../refusal.ts";
import {
  anybody,
  endTies,
  isAboard,
  LINKS_LIVE,
  mayEditBoat,
  mayEditLink,
  nameKnownTo,
  SHOWN_SINCE,
  sharedSince,
} from "../../rights.ts";
import { call, openCall, type Subject } from "../../subject.ts";
import { COVER } from "./boatPlaces.ts";
import { noteBoatsHeard } from "./live.ts";
import { boatChanged } from "./projection.ts";
import { vessel } from "./seats.ts";
import { trackOf, trackPage, trackRequest } from "./trackPages.ts";

/** Whoever watches asks every 15 s. */
const VIEWED_MS = 60_000;
/** A trip begins after the last stop of this length. */
const STOP_MS = 3 * 86_400_000;
/**
 * This bounds how far back the track is searched for points, for "trip" as well as for "all".
 */
const ALL_MS = 90 * 86_400_000;

/**
 * "trip" and "all" are worked out from the boat's track, while "since" takes the moment that the
 * caller sends.
 */
const from = oneOf("trip", "since", "all");
/**
 * Times are in milliseconds, as they are compared with nowMs. One in the future is refused only as
 * p_since; a p_start ahead of the clock is cut back to now.
 */
const moment = optional(number(0));

interface LinkRow {
  /** Not cancelled, and by somebody who is aboard. */
  readonly is_live: number;
  readonly id: string;
  readonly vessel: string;
  /** Of the boat. */
  readonly name: string | null;
  /** Who made it. */
  readonly account: string;
  readonly token: string;
  readonly created_at: number;
  /**
   * Null as long as nobody cancelled the link. The list leaves cancelled ones out.
   */
  readonly revoked_at: number | null;
  readonly track_from: string;
  /**
   * The choice in track_from is worked out once, as the link is made or changed. A long stop after
   * that does not move the start of a "trip".
   */
  readonly track_start: number;
  /**
   * Until when somebody counts as watching by this link. projectionOf tells the devices aboard of
   * links where this is still ahead.
   */
  readonly viewed_until: number;
  /**
   * Where it is set, it decides the link's end alone, whatever the boat sends later.
   */
  readonly ended_at: number | null;
  /** When the boat last sent, or the link was made. */
  readonly heard_at: number;
}

/**
 * The left join keeps links of boats that have no row in boat_live yet. Both coalesce calls are
 * needed, because SQLite's max of several values is null as soon as one of them is, and the link
 * would then have no end.
 */
const LINKS = `SELECT live_links.*, ${LINKS_LIVE} AS is_live,
    ${nameKnownTo("live_links.account", "live_links.vessel")} AS name, max(live_links.created_at, coalesce(fixed_at, 0), coalesce(seen_at, 0)) AS heard_at
  FROM live_links LEFT JOIN boat_live ON boat_live.vessel = live_links.vessel`;

/**
 * The end is worked out at each reading and not stored, so every newer heard_at moves it on. It
 * may also bring back a link that had run out, unless ended_at is set.
 */
const endOf = ({ heard_at, ended_at }: LinkRow): number => ended_at ?? heard_at + SHARING.liveLinkMs;

/**
 * The query reads more columns than callers should get, such as the hash and the maker's account,
 * so the fields that go out are picked one by one.
 */
const shown = (link: LinkRow) => ({
  ...{ id: link.id, token: link.token, track_from: link.track_from, track_start: link.track_start },
  created_at: new Date(link.created_at).toISOString(),
  expires_at: new Date(endOf(link)).toISOString(),
});

/** Nobody shows others more of a boat's track than they see. */
function startOf(asked: Asked, id: string, where: string, since: number | null, start: number | null): number {
  // With a wanted start of 100, a share since 150 and the clock at 200, the track starts at 150.
  // Had the share begun at 250, it would start at 200, never after now.
  return Math.min(asked.nowMs, Math.max(wantedStart(asked, id, where, since, start), sharedSince(id, asked)));
}

function wantedStart(asked: Asked, id: string, where: string, since: number | null, start: number | null): number {
  const { nowMs } = asked;
  if (where === "since") {
    // "since" without a moment, or with one still ahead, is refused and not quietly replaced by
    // another start.
    if (since === null || since > nowMs) throw refused("fields");
    return Math.round(since);
  }
  const points = trackOf(asked, id, Math.max(sharedSince(id, asked), nowMs - ALL_MS), nowMs);
  // The caller's own start counts if it is earlier than the first point known here: points from
  // 800 and a start of 500 give 500. With neither, the track starts now.
  const first = Math.round(Math.min(points[0]?.[2] ?? nowMs, start ?? nowMs));
  if (where === "all") return first;
  // The search runs from the newest point back and takes the first one that came at least three
  // days after the point before it. Points on days 0, 1, 5 and 6 give day 5, after a gap of four
  // days. Without such a gap the trip is all there is.
  const afterStop = points.findLast(([, , at], i) => i > 0 && at - (points[i - 1]?.[2] ?? at) >= STOP_MS);
  return afterStop?.[2] ?? first;
}

const mayShare = ({ p_vessel }: { readonly p_vessel: string }, asked: Asked): boolean =>
  isAboard(p_vessel, asked) && mayEditBoat(p_vessel, asked);

/**
 * Those aboard make, list, change and cancel links, each call behind a check of rights. live_view
 * asks for no account: the token alone finds the link, and what it shows is measured by the rights
 * of whoever made it.
 */
export const liveLinks: Subject = {
  calls: {
    live_share_list: call({ p_vessel: vessel }, mayShare, ({ p_vessel }, { db, nowMs }) =>
      db
        .all<LinkRow>(`${LINKS} WHERE live_links.vessel = :p_vessel AND revoked_at IS NULL ORDER BY created_at DESC`, {
          p_vessel,
        })
        .filter((link) => endOf(link) > nowMs)
        .map(shown),
    ),
    live_share_create: call(
      { p_vessel: vessel, p_start: moment, p_from: from, p_since: moment },
      mayShare,
      ({ p_vessel, p_start, p_from, p_since }, asked) => {
        const { db, me, nowMs } = asked;
        // The id names the link to those who manage it, the token opens it to those who watch. 32
        // bytes make 43 characters, well within the 100 that live_view accepts.
        const [id, token] = [randomUUID(), randomBytes(32).toString("base64url")];
        // The relay's topic is the hash, so that the relay never learns a link.
        const hash = createHash("sha256").update(token).digest("hex");
        const start = startOf(asked, p_vessel, p_from, p_since, p_start);
        // The values go in by position, without column names, so their order has to follow the
        // table's.
        db.run(
          "INSERT INTO live_links VALUES (:id, :p_vessel, :me, :token, :hash, :nowMs, NULL, :p_from, :start, 0, NULL)",
          {
            ...{ id, p_vessel, me, token, hash, nowMs, p_from, start },
          },
        );
        // Read back through LINKS, since the end that shown gives needs heard_at, which is joined
        // in and not a column of the link.
        const link = db.get<LinkRow>(`${LINKS} WHERE live_links.id = :id`, { id });
        return link && shown(link);
      },
    ),
    live_share_set_from: call(
      { p_link: uuid, p_from: from, p_since: moment },
      ({ p_link }, asked) => mayEditLink(p_link, asked),
      ({ p_link, p_from, p_since }, asked) => {
        const link = asked.db.get<LinkRow>(`${LINKS} WHERE live_links.id = :p_link`, { p_link });
        if (!link) throw refused("gone");
        // The link's present start takes the place of p_start, so that "all" does not lose an
        // earlier start that the backend has no points for.
        const start = startOf(asked, link.vessel, p_from, p_since, link.track_start);
        asked.db.run("UPDATE live_links SET track_from = :p_from, track_start = :start WHERE id = :p_link", {
          ...{ p_link, p_from, start },
        });
        // The start that really applies, which may be later than the p_since asked for.
        return start;
      },
    ),
    live_share_revoke: call(
      { p_id: uuid },
      ({ p_id }, asked) => mayEditLink(p_id, asked),
      ({ p_id }, asked) => {
        endTies(asked, "linkCancelled", { link: p_id });
        return true;
      },
    ),
    /** `track` answers `p_request`. Who is aboard is never told. */
    live_view: openCall(
      { p_token: text(100), p_request: optional(trackRequest) },
      anybody,
      ({ p_token, p_request }, asked) => {
        const { db, nowMs } = asked;
        const link = db.get<LinkRow>(`${LINKS} WHERE token = :p_token`, { p_token });
        if (!link) return { state: "invalid" };
        // Checked before anything of the boat is read into an answer: a cancelled link does not
        // even tell her name.
        if (link.revoked_at !== null) return { state: "revoked" };
        noteBoatsHeard(asked);
        const name = link.name ?? "";
        if (endOf(link) <= nowMs) return { state: "expired", boat: { name } };
        // Whose seat ended shows her to nobody, until they are aboard again.
        if (link.is_live === 0) {
          // This returns before viewed_until is touched, so looking at such a link does not make
          // the devices aboard believe that she is watched.
          return { state: "not_sharing", boat: { name, about: "", cover: null }, fix: null, track: null };
        }
        const boat = db.get<{ about: string; cover: string | null }>(
          `SELECT about, ${COVER} AS cover FROM boats WHERE vessel = :vessel`,
          { vessel: link.vessel },
        );
        // Renewed only when less than half the time is left. Asked every 15 s from 0, the link is
        // written at 0 and at 45 s, not at 15 or 30. Each renewal sends a new projection to every
        // seat, so doing it at each request would be costly.
        if (link.viewed_until < nowMs + VIEWED_MS / 2) {
          db.run("UPDATE live_links SET viewed_until = :until WHERE id = :id", {
            id: link.id,
            until: nowMs + VIEWED_MS,
          });
          // It has to follow the update, because the projection reads viewed_until from the table.
          boatChanged(asked, link.vessel);
        }
        // Who made it may have been taken off the crew meanwhile, and be aboard again.
        const start = Math.max(link.track_start, sharedSince(link.vessel, { ...asked, me: link.account }));
        // The rights are those of the link's maker, passed as :me, since whoever asks may have no
        // account.
        const fix = db.get<{ fixed_at: number; seen_at: number | null }>(
          `SELECT lon, lat, heading, speed, fixed_at, seen_at FROM boat_live JOIN boats ON boats.vessel = boat_live.vessel
          WHERE boats.vessel = :vessel AND lat IS NOT NULL AND believed_at <= :clock
            AND max(fixed_at, coalesce(seen_at, 0)) >= ${SHOWN_SINCE}`,
          { vessel: link.vessel, me: link.account },
        );
        // Only seen_at makes her live. A recent fixed_at without it does not, and no fix at all
        // gives false too.
        const isLive = fix?.seen_at != null && fix.seen_at > nowMs - SHARING.liveMs;
        // "not_sharing" may still come with her last fix and her track here, unlike in the earlier
        // answer of that name. The fix is dated by the later of its two times: fixed at 1000 and
        // seen at 1600 gives 1600.
        return {
          state: isLive ? "valid" : "not_sharing",
          boat: { name, about: boat?.about ?? "", cover: coverAddress(asked, boat?.cover ?? null) },
          fix: fix ? { ...fix, fixed_at: Math.max(fix.fixed_at, fix.seen_at ?? 0) } : null,
          track: p_request && trackPage(trackOf(asked, link.vessel, start, nowMs), start, p_request),
        };
      },
    ),
  },
};

/** On the backend's own address, for who cannot ask for one. */
export function coverAddress({ files }: Asked<string | null>, photo: string | null): string | null {
  if (photo === null) return null;
  const path = `${photo}/f.jpg`;
  // The token is made for the same bucket and path that the address names, so the two have to
  // change together.
  return `/storage/v1/object/sign/social/${path}?token=${files.tokenFor("social", path, 3600)}`;
}

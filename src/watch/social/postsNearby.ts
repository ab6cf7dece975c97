// Says once that a post on the map lies near the boat.
import { distanceM, type LatLon, metresPerDegLat, wrapLon } from "../../geo.ts";
import { t } from "../../i18n/index.ts";
import { asText, isRecord, listOf, parseJson, recordOf } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { fmtRange } from "../../units.ts";
import type { PartContext } from "../context.ts";
import type { PostsNearbyPart } from "../core/partContracts.ts";
import { liveToken, rpcRequest } from "../crew/account/rpcRequest.ts";
import { sessionAccount } from "../crew/account/session.ts";
import type { CoreCommand, CoreInput } from "../input.ts";
import { storedJson } from "../storedJson.ts";
import { isQuietHour } from "./quietHours.ts";

const NEAR_M = 1000;
const NOTICE_GAP_MS = 600_000;
/** Half a side of the box that is read. */
const BOX_HALF_M = 2000;
/** So far from where it was read, posts near the boat may lie outside of it. */
const READ_MOVE_M = BOX_HALF_M - NEAR_M;
const READ_EVERY_MS = 120_000;
const READ_RETRY_MS = 120_000;
const ANSWER_WAIT_MS = 30_000;
const TOLD_KEEP_MS = 31 * 86_400_000;
const STORE_KEY = "posts.near.told";
/** Near a pole the box would go round the Earth. */
const BOX_HALF_MAX_DEG = 0.99;
/**
 * Lies before every clock value: as nextReadM it lets the first read go at once, and in due() it
 * can never count as a time to come.
 */
const NEVER = Number.NEGATIVE_INFINITY;

type KindKey = `socialCore.kind.${"question" | "warning" | "event" | "crewWanted" | "crewAvailable"}`;
const KINDS: ReadonlyMap<unknown, KindKey> = new Map<unknown, KindKey>([
  ["question", "socialCore.kind.question"],
  ["warning", "socialCore.kind.warning"],
  ["event", "socialCore.kind.event"],
  ["crew_wanted", "socialCore.kind.crewWanted"],
  ["crew_available", "socialCore.kind.crewAvailable"],
]);

/** The card of a post was opened here. */
export interface PostsCommand {
  readonly type: "posts.seen";
  readonly id: string;
}

interface Post extends LatLon {
  readonly id: string;
  readonly kind: KindKey;
  readonly createdAt: number;
  /** It is never said. */
  readonly skip: boolean;
}

type Facts = Parameters<PostsNearbyPart["step"]>[1];

/** What is known of one account's posts. */
interface AccountPosts {
  readonly account: string;
  /** By post: when it was said, wall ms. */
  readonly told: Map<string, number>;
  lastToldAt: number | null;
  readonly opened: Set<string>;
  posts: readonly Post[];
  readAt: (LatLon & { readonly m: number }) | null;
  nextReadM: number;
  call: { readonly id: string; readonly untilM: number } | null;
}

const newPosts = (account: string): AccountPosts => ({
  ...{ account, told: new Map(), lastToldAt: null, opened: new Set() },
  ...{ posts: [], readAt: null, nextReadM: NEVER, call: null },
});

export class PostsNearby implements PostsNearbyPart {
  private own = newPosts("");
  private aboardSince: number | null = null;
  private isOn = true;
  private stepM = NEVER;
  private requests = 0;

  /**
   * The id is kept as well as marked, because the next answer replaces the posts and parsePost
   * must skip it again. Opened ids live in memory only and are dropped when the account changes.
   */
  command({ type, id }: CoreCommand): void {
    if (type !== "posts.seen" || typeof id !== "string") return;
    this.own.opened.add(id);
    this.own.posts = this.own.posts.map((post) => (post.id === id ? { ...post, skip: true } : post));
  }

  /**
   * The account is settled before the answer is heard, so a reply to the former account's call
   * finds no call to match. Answers, timeouts and the time of boarding are handled before the
   * early return, hence also at night or while switched off. A post that arrives in this step's
   * answer can be told in the same step.
   */
  step(c: PartContext, facts: Facts, fetched: CoreInput | null): void {
    this.isOn = facts.on;
    this.stepM = c.m;
    const account = sessionAccount(facts.session);
    if (account !== this.own.account) this.own = keptPosts(c, account);
    this.hear(c, fetched);
    const isAboard = facts.onVessel && !facts.ashore;
    // Holds the wall time of the first step aboard; one step ashore clears it, and the next
    // boarding starts a new count of what is new.
    this.aboardSince = isAboard ? (this.aboardSince ?? c.t) : null;
    const { boat } = facts;
    if (!facts.on || account === "" || !isAboard || !boat?.live || isQuietHour(c)) return;
    this.read(c, facts, boat);
    this.tell(c, facts, boat, !boat.stopped);
  }

  /**
   * The time on the c.m clock at which a step is next needed: the end of the wait for a call, or
   * else the next read. After a read sent at 5000 and answered well, that is 125000. A time
   * already reached gives null, since something other than time then holds the read back.
   */
  due(): number | null {
    const { call, account, nextReadM, readAt } = this.own;
    if (!call && (this.aboardSince === null || !this.isOn || account === "")) return null;
    const due = call ? call.untilM : Math.max(nextReadM, readAt ? readAt.m + READ_EVERY_MS : NEVER);
    return due > this.stepM ? due : null;
  }

  private hear(c: PartContext, fetched: CoreInput | null): void {
    const { own } = this;
    // The call is cleared whether the answer is good or bad. An empty list is a good answer and
    // empties the posts; a failed one leaves the earlier posts in place.
    if (own.call && fetched?.id === own.call.id) {
      own.call = null;
      const posts = fetched.ok === true ? parsePosts(fetched.body, own.opened) : null;
      if (posts) own.posts = posts;
      else {
        this.readAgain(c);
        c.log("posts-near", { action: "read-failed" });
      }
    }
    // An answer in this very step has already cleared the call, so it wins over the timeout. One
    // that comes later matches no call and is ignored.
    if (own.call && c.m >= own.call.untilM) {
      own.call = null;
      this.readAgain(c);
    }
  }

  private readAgain({ m }: PartContext): void {
    this.own.readAt = null;
    this.own.nextReadM = m + READ_RETRY_MS;
  }

  private read(c: PartContext, { backend, session, online }: Facts, boat: LatLon): void {
    const { own } = this;
    const token = liveToken(session, c.t);
    if (own.call || c.m < own.nextReadM || !backend || token === null || online === false) return;
    const { readAt } = own;
    // A new read needs either age or distance: two minutes since the last one was sent, or 1000 m
    // from where it was sent.
    if (readAt && c.m - readAt.m < READ_EVERY_MS && distanceM(readAt, boat) < READ_MOVE_M) return;
    const { lat, lon } = boat;
    const halfLat = BOX_HALF_M / metresPerDegLat(lat);
    // Degrees of longitude shrink with the cosine of the latitude: at 60° a halfLat of about 0.018
    // becomes about 0.036. The floor of 0.01 keeps the division finite at the poles.
    const halfLon = Math.min(BOX_HALF_MAX_DEG, halfLat / Math.max(0.01, Math.cos((lat * Math.PI) / 180)));
    this.requests += 1;
    const id = `posts-near-${this.requests}`;
    own.call = { id, untilM: c.m + ANSWER_WAIT_MS };
    // Set on sending, not on the answer, so the interval runs from the request; readAgain clears
    // it if the read fails.
    own.readAt = { lat, lon, m: c.m };
    c.request(
      rpcRequest({ backend, token }, id, "map_posts", {
        p_w: wrapLon(lon - halfLon),
        p_s: Math.max(-90, lat - halfLat),
        p_e: wrapLon(lon + halfLon),
        p_n: Math.min(90, lat + halfLat),
      }),
    );
  }

  /** At rest only what is new since one came aboard; under way every post that comes near. */
  private tell(c: PartContext, { backend, session }: Facts, boat: LatLon, underWay: boolean): void {
    const { own, aboardSince } = this;
    const { told, lastToldAt } = own;
    // If the wall clock was set back to before the last notice, the gap is ignored; otherwise
    // notices would stay silent until the clock caught up.
    if (lastToldAt !== null && c.t >= lastToldAt && c.t - lastToldAt < NOTICE_GAP_MS) return;
    let nearest: Post | null = null;
    let awayM = NEAR_M;
    for (const post of own.posts) {
      if (post.skip || told.has(post.id) || !(underWay || post.createdAt >= (aboardSince ?? c.t))) continue;
      const postM = distanceM(boat, post);
      // awayM begins as the limit and shrinks to the nearest distance found. A post at exactly
      // 1000 m still counts while there is no other, and of two equally near the first in the list
      // stays.
      if (postM > awayM || (nearest && postM === awayM)) continue;
      nearest = post;
      awayM = postM;
    }
    if (!nearest) return;
    const { id, kind } = nearest;
    // Remembered and stored before the notice is requested, so neither the next step nor a restart
    // says the post again. The store has one key for all accounts, so this replaces what another
    // account had kept.
    told.set(id, c.t);
    own.lastToldAt = c.t;
    const kept = { account: own.account, ids: Object.fromEntries(told), last: c.t };
    c.kvPut(STORE_KEY, JSON.stringify(kept));
    const title = t("crewCore.post.nearby", { kind: t(kind), distance: fmtRange(awayM) });
    const words = { title, body: t("crewCore.post.nearbyBody") };
    // The start of this key is what notifyKind looks up to find the postsNearby switch.
    c.request({ kind: "notify", key: `post-near:${id}`, ...words, thread: `post:${id}` });
    c.log("posts-near", { action: "told", post: id, m: Math.round(awayM), why: underWay ? "under-way" : "new" });
    if (!backend || !session) return;
    this.requests += 1;
    const access = { backend, token: session.accessToken };
    // No answer is awaited: the id differs from that of a read, so hear passes over the reply.
    c.request(rpcRequest(access, `posts-near-told-${this.requests}`, "map_post_told", { p_id: id }));
  }
}

/**
 * Another account's record counts as none. Entries of 31 days or more are left out here, at
 * loading, and not while running. The time of the last notice is restored too, so the ten-minute
 * gap outlasts a restart.
 */
function keptPosts(c: PartContext, account: string): AccountPosts {
  const own = newPosts(account);
  const kept = recordOf(storedJson(c, STORE_KEY));
  if (kept.account !== account || !isRecord(kept.ids)) return own;
  for (const [id, at] of Object.entries(kept.ids)) {
    if (isFiniteNumber(at) && c.t - at < TOLD_KEEP_MS) own.told.set(id, at);
  }
  if (isFiniteNumber(kept.last)) own.lastToldAt = kept.last;
  return own;
}

/** Null: the answer is none. */
function parsePosts(body: unknown, opened: ReadonlySet<string>): Post[] | null {
  const rows = parseJson(asText(body));
  // Only an answer that is no list fails the read; a single unusable row is dropped and the others
  // stay.
  return Array.isArray(rows) ? listOf(rows).flatMap((row) => parsePost(row, opened) ?? []) : null;
}

function parsePost(row: unknown, opened: ReadonlySet<string>): Post | null {
  const { id, kind, title, lat, lon, created_at: createdAt, mine, seen, told, live } = recordOf(row);
  const known = KINDS.get(kind);
  if (typeof id !== "string" || typeof title !== "string" || title === "" || !known) return null;
  if (!isFiniteNumber(lat) || !isFiniteNumber(lon) || !isFiniteNumber(createdAt)) return null;
  // The first three flags count only when exactly true, but a post without live set to true is
  // skipped.
  const skip = mine === true || seen === true || told === true || live !== true || opened.has(id);
  return { id, kind: known, lat, lon, createdAt, skip };
}

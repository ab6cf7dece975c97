// What lies around this device: boats, posts on the chart and log entries, the nearest first.
import { type LatLon, padBbox } from "../../../src/geo.ts";
import { listOf } from "../../../src/json.ts";
import { parsePublicBoat } from "../../../src/social/liveBoat.ts";
import { type LogEntry, parseLogEntry } from "../../../src/social/logbookEntry.ts";
import { isUp, type MapPost, postFromRow } from "../../../src/social/mapPost.ts";
import { type NearbyEntry, nearbyBoatList, type SharedBoatNearby } from "../../../src/social/nearbyBoats.ts";
import { M_PER_NM } from "../../../src/units.ts";
import { answeredRows, type CallBackend, callBackend } from "../../backend/backendCall.ts";
import { accountCopy } from "../../platform/accountCopy.ts";
import type { LiveBoatsOnChart } from "../boats/liveBoatsOnChart.ts";
import { type SocialCache, sentBox } from "../boats/socialCache.ts";
import type { FeedItem } from "./feedItem.ts";
import { mergeNearbyFeed } from "./feedOrder.ts";
import { NearbyReader } from "./nearbyReader.ts";

/**
 * Given to the posts' reader as its oldMs: rows held for two minutes or longer are read again, but
 * only when state() asks for them. No timer runs here.
 */
const POSTS_OLD_MS = 120_000;
/** Others see where an entry was written a day later: none of them is urgent. */
const ENTRIES_OLD_MS = 600_000;

/**
 * account, here and rangeNm are functions because their answers change while the feed lives. here
 * and rangeNm are asked again on each state() call.
 */
export interface NearbyFeedParts {
  readonly account: () => string | null;
  /** This device; null while nobody knows. */
  readonly here: () => LatLon | null;
  readonly rangeNm: () => number;
  readonly social: Pick<SocialCache, "select" | "hasFailed">;
  readonly publicBoats: Pick<LiveBoatsOnChart, "list" | "near" | "followed" | "nearAnswered">;
  readonly isOwnBoat: (id: string) => boolean;
  readonly changed: () => void;
  readonly call?: CallBackend;
}

export interface NearbyState {
  readonly items: readonly FeedItem[];
  /**
   * True when at least one of boats, posts and entries failed and has nothing for this place and
   * range. The items may still hold what the others gave.
   */
  readonly failed: boolean;
  /** Nobody knows where this device is. */
  readonly noFix: boolean;
  /**
   * False until boats, posts and entries have all answered here, so an empty list with false does
   * not yet mean that nothing is near.
   */
  readonly answered: boolean;
}

const NO_FIX: NearbyState = { items: [], failed: false, noFix: true, answered: false };

/**
 * A box without size at the point, padded on each side by the range in metres: 5 nm gives 5 × 1852
 * = 9260 m. Its corners therefore lie farther away than nm.
 */
export const boxAround = ({ lon, lat }: LatLon, nm: number) => padBbox([lon, lat, lon, lat], nm * M_PER_NM);

export class NearbyFeed {
  private readonly parts: NearbyFeedParts;
  private readonly posts: NearbyReader<MapPost>;
  private readonly entries: NearbyReader<LogEntry>;

  constructor(parts: NearbyFeedParts) {
    this.parts = parts;
    const { account, changed, call = callBackend } = parts;
    // A problem has to be thrown: NearbyReader turns a rejected ask into null, which it counts as
    // a failure, and keeps the rows it had. Returning an empty list instead would overwrite them.
    const rows = async (name: string, args: object) => {
      const { data, problem } = await call(name, args);
      if (problem) throw problem;
      return answeredRows(data);
    };
    this.posts = new NearbyReader({
      ask: (at, nm) => {
        const [p_w, p_s, p_e, p_n] = sentBox(boxAround(at, nm));
        return rows("map_posts", { p_w, p_s, p_e, p_n });
      },
      // No set of opened posts goes along, as it does in MapPosts.
      parse: (row) => postFromRow(row),
      ...{ changed, copy: accountCopy("quillomarn:posts-nearby", account), oldMs: POSTS_OLD_MS },
    });
    this.entries = new NearbyReader({
      // Unlike the posts, entries are asked for by a point and a range, so no box is made.
      ask: ({ lon, lat }, nm) => rows("log_near", { p_lon: lon, p_lat: lat, p_nm: nm }),
      parse: parseLogEntry,
      ...{ changed, copy: accountCopy("quillomarn:log-nearby", account), oldMs: ENTRIES_OLD_MS },
    });
  }

  /** Reads what is due: to be asked while somebody looks at it. */
  state(nowMs: number): NearbyState {
    const { here: hereNow, rangeNm, publicBoats, social } = this.parts;
    const here = hereNow();
    // Returns before the readers are asked, so without a position no read starts.
    if (!here) return NO_FIX;
    const nm = rangeNm();
    // get() hands back what is held and may start a read beside it. That answer arrives later
    // through changed, after which state() has to be asked again. Null means that nothing is known
    // here, an empty list that nothing was found.
    const posts = this.posts.get(here, nm);
    const entries = this.entries.get(here, nm);
    const items = mergeNearbyFeed(here, nm * M_PER_NM, {
      boats: this.boats(here, nm),
      posts: (posts ?? []).filter((post) => isUp(post, nowMs)),
      entries: entries ?? [],
    });
    // Takes the same box as the other sources' range. A failure of the social cache counts only
    // while the boats near here are unanswered; once they are, it is not shown as a failure.
    const areBoatsRead = publicBoats.nearAnswered(boxAround(here, nm));
    const haveBoatsFailed = !areBoatsRead && social.hasFailed;
    return {
      items,
      noFix: false,
      failed: haveBoatsFailed || this.posts.failed(here, nm) || this.entries.failed(here, nm),
      answered: posts !== null && entries !== null && areBoatsRead,
    };
  }

  /** The next drawing reads again. */
  stale(): void {
    // The held rows stay visible. Only their read time is reset, which makes them both old and
    // past the reader's gap of 20 seconds between reads.
    this.posts.stale();
    this.entries.stale();
  }

  /**
   * For a change of account: held rows go, and the answer of a read still under way is ignored.
   * The next state() loads the stored copy again. Nobody is told through changed here.
   */
  forget(): void {
    this.posts.forget();
    this.entries.forget();
  }

  private boats(here: LatLon, nm: number): readonly NearbyEntry[] {
    const { social, publicBoats, isOwnBoat } = this.parts;
    const isOther = ({ id }: { readonly id: string }) => !isOwnBoat(id);
    // Rows marked as the account's own, and rows that do not parse, drop out. The flags tell only
    // whether a list has an id: friend_ids ["ben"] with an empty flotilla_ids gives friend true
    // and flotilla false.
    const shared = social.select("shared").flatMap((row): SharedBoatNearby[] => {
      const boat = row.mine === true ? null : parsePublicBoat(row);
      const has = (ids: unknown) => listOf(ids).length > 0;
      return boat ? [{ ...boat, friend: has(row.friend_ids), flotilla: has(row.flotilla_ids) }] : [];
    });
    return nearbyBoatList(here, nm, {
      // Those on the chart are known before anybody is asked, and also without a connection.
      public: [...publicBoats.list, ...publicBoats.near].filter(isOther),
      followed: publicBoats.followed.filter(isOther),
      shared: shared.filter(isOther),
    });
  }
}

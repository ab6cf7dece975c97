// What friends, crew and followed people wrote, newest first, and where their boats are.
import { optional, text } from "../../arguments.ts";
import { BOATS_SEEN, MY_BOATS, MY_FRIENDS, signedIn } from "../../rights.ts";
import { call, type Subject } from "../../subject.ts";
import { boatPlaces } from "../boats/boatPlaces.ts";
import { entryRows } from "./logEntries.ts";
import { postRows } from "./posts.ts";

/**
 * Both queries below ask for one more than this, and the surplus is how the feed knows that
 * another page follows.
 */
const PAGE = 30;
const BOATS_MAX = 20;
/**
 * UNION drops duplicates, so a friend who is also crew and followed appears once. The first SELECT
 * names the column `person`, which the query for `people` relies on. Statements that contain this
 * need `:me` bound.
 */
const PEOPLE = `(SELECT person FROM follows WHERE account = :me UNION SELECT * FROM ${MY_FRIENDS}
  UNION SELECT account FROM seats WHERE vessel IN ${MY_BOATS} AND account <> :me)`;

interface Item {
  readonly id: string;
  readonly post_kind: "map" | "log" | "boat";
  readonly at: number;
}

export const followingFeed: Subject = {
  calls: {
    /** `p_before` and `p_before_id` are those of the page before. Boats stand on the first page alone. */
    following_page: call(
      { p_before: optional(text(20)), p_before_id: optional(text(100)) },
      signedIn,
      ({ p_before, p_before_id }, asked) => {
        // The first page has no cursor, so it starts from a time later than any entry can have.
        const before = p_before === null ? Number.MAX_SAFE_INTEGER : Number(p_before);
        const values = { before, id: p_before_id ?? "" };
        // Compares time and id as a pair, so entries of the same moment are neither repeated nor
        // skipped between pages. After the cursor (500, "k") comes (500, "c"), but (500, "p") was
        // on the page before.
        const older = (time: string, id: string) =>
          `(${time}, ${id}) < (:before, :id) ORDER BY ${time} DESC, ${id} DESC`;
        // Each source has to fetch a full page and one more, as the whole page may come from it
        // alone.
        const posts = postRows(
          asked,
          `map_posts.author IN ${PEOPLE} AND NOT closed AND expires_at > :clock
          AND ${older("created_at", "map_posts.id")} LIMIT ${PAGE + 1}`,
          values,
        ).map((row) => ({
          ...(row as Item),
          post_kind: "map" as const,
          at: (row as { created_at: number }).created_at,
        }));
        const entries = entryRows(
          asked,
          `log_entries.author IN ${PEOPLE} AND ${older("posted_at", "log_entries.id")} LIMIT ${PAGE + 1}`,
          values,
        ).map((row) => ({ ...(row as Item), post_kind: "log" as const, at: (row as { posted_at: number }).posted_at }));
        const people = asked.db.all<{ person: string }>(`SELECT person FROM ${PEOPLE}`, { me: asked.me });
        // Narrows those aboard a boat to the people this reader has in the feed.
        const isOne = (one: object) => people.some(({ person }) => person === (one as { id: string }).id);
        const boats =
          p_before !== null
            ? []
            : boatPlaces(
                asked,
                `boat_live.vessel IN (SELECT vessel FROM seats WHERE account IN ${PEOPLE}) AND boats.vessel NOT IN ${MY_BOATS}
                AND ${BOATS_SEEN}`,
                {},
                BOATS_MAX,
              ).map(({ aboard, ...boat }) => ({
                ...{
                  ...boat,
                  people: aboard.filter(isOne),
                  id: boat.vessel_id,
                  post_kind: "boat" as const,
                  at: boat.fixed_at,
                },
              }));
        // Equal times are ordered by id downwards, as in the SQL. With another order here the
        // cursor would not fit the next query.
        const written: Item[] = [...posts, ...entries].sort((a, b) => b.at - a.at || (a.id < b.id ? 1 : -1));
        // Boats are added after the cut and take no place on the page. The cursor comes from the
        // last written item, never from a boat. With 31 posts and 5 entries, 30 are shown and
        // `more` is true.
        const page = written.slice(0, PAGE);
        const last = page.at(-1);
        return {
          items: [...page, ...boats].sort((a, b) => b.at - a.at),
          before: last ? String(last.at) : null,
          before_id: last?.id ?? null,
          more: written.length > PAGE,
          anyone: people.length > 0,
        };
      },
    ),
  },
};

// The rows of "Nearby" and "Following" in their order, with how far away each is.
import { bearing, distanceM, type LatLon } from "../../../src/geo.ts";
import type { LogEntry } from "../../../src/social/logbookEntry.ts";
import type { MapPost } from "../../../src/social/mapPost.ts";
import type { NearbyEntry } from "../../../src/social/nearbyBoats.ts";
import type { Away, FeedItem } from "./feedItem.ts";
import type { FollowingRow } from "./followingFeed.ts";

/**
 * The bearing leads from the first place to the second, so swapping the arguments would turn it
 * round.
 */
export const awayFrom = (here: LatLon, { lat, lon }: LatLon): Away => ({
  distM: distanceM(here, { lat, lon }),
  bearing: bearing(here.lat, here.lon, lat, lon),
});

export interface NearbyThings {
  readonly boats: readonly NearbyEntry[];
  readonly posts: readonly MapPost[];
  readonly entries: readonly LogEntry[];
}

/** Within the range, the nearest first. */
export function mergeNearbyFeed(
  here: LatLon,
  rangeM: number,
  { boats, posts, entries }: NearbyThings,
): readonly FeedItem[] {
  // Entries without a place are dropped here, so each item has a distance to filter and sort by.
  const items: (FeedItem & { readonly away: Away })[] = [
    ...boats.map((boat) => {
      // Boats bring their distance and bearing along, so they are not measured again from here.
      // The new name keeps the imported function from being shadowed.
      const { id, distM, bearing: towards } = boat;
      return { kind: "boat", id, boat, away: { distM, bearing: towards } } as const;
    }),
    ...posts.map((post) => ({ kind: "post", id: post.id, post, away: awayFrom(here, post) }) as const),
    ...entries.flatMap((entry) =>
      entry.at ? [{ kind: "entry", id: entry.id, entry, away: awayFrom(here, entry.at) } as const] : [],
    ),
  ];
  // A thing exactly at the range still counts. Equal distances are ordered by id, so such rows do
  // not depend on the order of the input.
  return items
    .filter(({ away }) => away.distM <= rangeM)
    .sort((a, b) => a.away.distM - b.away.distM || a.id.localeCompare(b.id));
}

/** In the order in which they were given. */
export function placeFollowingRows(rows: readonly FollowingRow[], here: LatLon | null): readonly FeedItem[] {
  // Null as soon as either place is missing; the row itself stays in the list.
  const away = (at: LatLon | null) => here && at && awayFrom(here, at);
  return rows.map((row) => {
    if (row.kind === "post") return { ...row, id: row.post.id, away: away(row.post) };
    if (row.kind === "entry") return { ...row, id: row.entry.id, away: away(row.entry.at) };
    // Whatever is neither a post nor an entry is taken as a row about a boat.
    return { ...row, id: row.boat.id, away: away(row.boat) };
  });
}

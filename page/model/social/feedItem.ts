// Rows of the lists "Nearby" and "Following".
import type { LatLon } from "../../../src/geo.ts";
import type { MapPost } from "../../../src/social/mapPost.ts";

/** From here to what the row is about. */
export interface Away {
  readonly distM: number;
  /** Degrees true. */
  readonly bearing: number;
}

/** A boat around here. */
export interface FeedBoat extends Away {
  readonly id: string;
  readonly name: string;
  /** The id of her first photo. */
  readonly cover: string | null;
  readonly mark: "following" | "friend" | "flotilla" | null;
  /** When she was last there, wall ms; null while she is live. */
  readonly seenAt: number | null;
}

/** What the lists show of a log entry. */
export interface FeedEntry {
  readonly id: string;
  readonly title: string | null;
  readonly body: string | null;
  readonly photos: readonly string[];
  readonly author: { readonly id: string; readonly name: string | null };
  /** The name of the boat that it was written aboard. */
  readonly boat: string | null;
  readonly postedAt: number;
  readonly comments: number;
  /** Null: it has no spot, or others may not see it yet. */
  readonly at: LatLon | null;
}

/** A boat with people aboard whom the account follows, or who are its friends. */
export interface AboardBoat extends LatLon {
  readonly id: string;
  readonly name: string | null;
  readonly people: readonly { readonly id: string; readonly name: string | null }[];
  readonly fixedAt: number;
  readonly live: boolean;
  readonly cover: string | null;
}

/** `away` is null while this device, or the thing, has no position. */
export type FeedItem =
  | { readonly kind: "boat"; readonly id: string; readonly boat: FeedBoat; readonly away: Away }
  | { readonly kind: "post"; readonly id: string; readonly post: MapPost; readonly away: Away | null }
  | { readonly kind: "entry"; readonly id: string; readonly entry: FeedEntry; readonly away: Away | null }
  | { readonly kind: "aboard"; readonly id: string; readonly boat: AboardBoat; readonly away: Away | null };

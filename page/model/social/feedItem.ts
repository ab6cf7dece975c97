// Rows of the lists "Nearby" and "Following".
import type { LatLon } from "../../../src/geo.ts";
import type { LogEntry } from "../../../src/social/logbookEntry.ts";
import type { MapPost } from "../../../src/social/mapPost.ts";
import type { NearbyEntry } from "../../../src/social/nearbyBoats.ts";

/** From here to what the row is about. */
export interface Away {
  readonly distM: number;
  /** Degrees true. */
  readonly bearing: number;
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
  | { readonly kind: "boat"; readonly id: string; readonly boat: NearbyEntry; readonly away: Away }
  | { readonly kind: "post"; readonly id: string; readonly post: MapPost; readonly away: Away | null }
  | { readonly kind: "entry"; readonly id: string; readonly entry: LogEntry; readonly away: Away | null }
  | { readonly kind: "aboard"; readonly id: string; readonly boat: AboardBoat; readonly away: Away | null };

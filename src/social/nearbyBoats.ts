// The boats around a place, the nearest first, each with what makes her more than a stranger's.
import { bearing, distanceM, type LatLon } from "../geo.ts";
import { compareNames } from "../i18n/nameOrder.ts";
import { M_PER_NM } from "../units.ts";
import type { PublicBoat } from "./liveBoat.ts";

export type BoatNearby = Pick<PublicBoat, "id" | "name" | "cover" | "lat" | "lon" | "live" | "fixedAt">;

/** Shared with the account. */
export interface SharedBoatNearby extends BoatNearby {
  /** A friend is aboard. */
  readonly friend: boolean;
  /** She is of one of the account's flotillas. */
  readonly flotilla: boolean;
}

export type NearbyMark = "friend" | "following" | "flotilla";

export interface NearbyEntry extends Pick<BoatNearby, "id" | "name" | "cover"> {
  readonly distM: number;
  /** From the place to her, degrees true. */
  readonly bearing: number;
  readonly mark: NearbyMark | null;
  /** Wall ms; null while she is live. */
  readonly seenAt: number | null;
}

export interface BoatsAround {
  readonly public: readonly BoatNearby[];
  readonly shared: readonly SharedBoatNearby[];
  /** Somebody aboard is followed. */
  readonly followed?: readonly BoatNearby[];
}

export function nearbyBoatList(centre: LatLon, radiusNm: number, boats: BoatsAround): readonly NearbyEntry[] {
  const { followed = [] } = boats;
  const isFollowed = new Set(followed.map(({ id }) => id));
  const found = new Map<string, NearbyEntry>();
  const take = (boat: BoatNearby, mark: NearbyMark | null) => {
    const { id, name, cover, lat, lon, live, fixedAt } = boat;
    const distM = distanceM(centre, boat);
    if (distM > radiusNm * M_PER_NM) return;
    const at = { distM, bearing: bearing(centre.lat, centre.lon, lat, lon) };
    found.set(id, { ...{ id, name, cover, mark }, ...at, seenAt: live ? null : fixedAt });
  };
  const followMark = ({ id }: BoatNearby) => (isFollowed.has(id) ? "following" : null);
  for (const boat of followed) take(boat, "following");
  for (const boat of boats.public) take(boat, followMark(boat));
  for (const boat of boats.shared) {
    take(boat, boat.friend ? "friend" : (followMark(boat) ?? (boat.flotilla ? "flotilla" : null)));
  }
  return [...found.values()].sort((a, b) => a.distM - b.distM || compareNames(a.name, b.name));
}

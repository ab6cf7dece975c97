// Friends and followed sailors who are aboard boats that are live now.
import type { LatLon } from "../../../src/geo.ts";
import { boatLiveness, type LiveBoat, type PublicBoat } from "../../../src/social/liveBoat.ts";

export interface PersonAfloat extends LatLon {
  readonly id: string;
  readonly name: string;
  readonly boat: string;
}

export interface AfloatFacts {
  readonly account: string;
  readonly isOwnBoat: (id: string) => boolean;
  /** Boats with followed people aboard; empty where those do not count. */
  readonly followed: readonly PublicBoat[];
  readonly isFollowed: (person: string) => boolean;
  /** Boats that are shared with the account. */
  readonly shared: readonly LiveBoat[];
  /** The names of the friends by their ids; empty where those do not count. */
  readonly friends: ReadonlyMap<string, string>;
}

/** Each once, with the first boat that they are found on. */
export function peopleAfloat(facts: AfloatFacts, nowMs: number): readonly PersonAfloat[] {
  const { account, isOwnBoat, followed, isFollowed, shared, friends } = facts;
  const found = new Map<string, PersonAfloat>();
  const take = (id: string, name: string, { name: boat, lat, lon }: PublicBoat | LiveBoat) => {
    if (id !== account && !found.has(id)) found.set(id, { id, name, boat, lat, lon });
  };
  for (const boat of followed) {
    if (!boat.live || isOwnBoat(boat.id)) continue;
    for (const { id, name } of boat.aboard) if (isFollowed(id)) take(id, name, boat);
  }
  for (const boat of shared) {
    if (boat.mine || isOwnBoat(boat.id) || !boatLiveness(boat, nowMs).live) continue;
    for (const id of boat.friendIds) {
      const name = friends.get(id);
      if (name !== undefined) take(id, name, boat);
    }
  }
  return [...found.values()];
}

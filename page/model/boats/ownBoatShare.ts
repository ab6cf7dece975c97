// The boats whose place the account can show to others, and how the one in use is shown.

import { asText } from "../../../src/json.ts";
import type { VesselStore } from "../../../src/settings/vessels/vesselStore.ts";
import type { ShareLine } from "../../../src/social/sharingStatus.ts";
import type { BoatRegistry } from "./boatRegistry.ts";
import type { BoatSharingState } from "./boatSharingState.ts";
import type { SocialCache } from "./socialCache.ts";

export interface OwnBoat {
  readonly id: string;
  /** Empty where nobody named her. */
  readonly name: string;
}

export interface OwnBoatsParts {
  readonly boats: Pick<BoatRegistry, "list" | "vesselId">;
  readonly vessels: Pick<VesselStore, "get" | "active">;
}

/** Those that the backend knows: the one that this device is aboard, and the account's others. */
export function ownBoats({ boats, vessels }: OwnBoatsParts): readonly OwnBoat[] {
  const aboard = boats.vesselId === null ? [] : [{ id: boats.vesselId, name: "" }];
  const found = new Map<string, OwnBoat>();
  for (const { id, name } of [...boats.list.filter(({ mine }) => mine), ...aboard]) {
    const vessel = vessels.get(id);
    if (vessel?.archived) continue;
    found.set(id, { id, name: (vessel?.name ?? found.get(id)?.name ?? name).trim() });
  }
  return [...found.values()];
}

/** The one that this device is on, else the one in use, else any. */
export function boatToShare(parts: OwnBoatsParts): OwnBoat | null {
  const own = ownBoats(parts);
  const is = (id: string | null | undefined) => own.find((boat) => boat.id === id);
  return is(parts.boats.vesselId) ?? is(parts.vessels.active?.id) ?? own[0] ?? null;
}

/** The one that the chart draws as the boat herself. `hearsHer`: her own GPS tells this device where she is. */
export function boatHere({ boats, vessels }: OwnBoatsParts, hearsHer: boolean): string | null {
  return boats.vesselId ?? (hearsHer ? (vessels.active?.id ?? null) : null);
}

/** For the rows that lead to the choice. Null: there is no boat to show. */
export function ownBoatShare(
  parts: OwnBoatsParts & {
    readonly boatSharing: Pick<BoatSharingState, "lineOf">;
    readonly social: Pick<SocialCache, "select">;
  },
): (OwnBoat & { readonly cover: string | null; readonly state: ShareLine }) | null {
  const boat = boatToShare(parts);
  if (!boat) return null;
  const row = parts.social.select("shared").find(({ vessel_id: id }) => id === boat.id);
  return { ...boat, cover: asText(row?.cover), state: parts.boatSharing.lineOf(boat.id) };
}

// What somebody shows of themselves to anybody who has their profile link.
import type { LatLon } from "../../../src/geo.ts";
import { asText, isRecord, listOf, recordsOf } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { timeOf } from "../../../src/social/liveBoat.ts";

export interface PublicProfile {
  readonly id: string;
  readonly name: string;
  readonly about: string;
  /** An address on the backend's own host. */
  readonly photo: string | null;
  /** `to`: null while the person is aboard. Wall ms. */
  readonly boats: readonly { readonly name: string; readonly from: number | null; readonly to: number | null }[];
  readonly trips: readonly (readonly LatLon[])[];
  readonly log: readonly PublicEntry[];
}

interface PublicEntry {
  readonly title: string;
  readonly body: string;
  readonly at: number | null;
  /** Addresses like that of the person's. */
  readonly photos: readonly string[];
}

const wordsOf = (value: unknown): string => asText(value)?.trim() ?? "";

/** Null: there is none at that address, or it is not for everybody. */
export function readPublicProfile(data: unknown): PublicProfile | null {
  if (!isRecord(data) || typeof data.id !== "string") return null;
  return {
    ...{ id: data.id, name: wordsOf(data.name), about: wordsOf(data.about), photo: asText(data.photo) },
    boats: recordsOf(data.boats).map(({ name, from_ms, to_ms }) => ({
      ...{ name: wordsOf(name), from: timeOf(from_ms), to: timeOf(to_ms) },
    })),
    trips: recordsOf(data.trips).map(({ sketch }) =>
      listOf(sketch).flatMap((point) => {
        const [lon, lat] = listOf(point);
        return isFiniteNumber(lon) && isFiniteNumber(lat) ? [{ lon, lat }] : [];
      }),
    ),
    log: recordsOf(data.entries).map(({ title, body, posted_at, photos }) => ({
      ...{ title: wordsOf(title), body: wordsOf(body), at: timeOf(posted_at) },
      photos: listOf(photos).flatMap((photo) => asText(photo) ?? []),
    })),
  };
}

// What somebody shows of themselves to anybody who has their profile link.
import type { LatLon } from "../../../src/geo.ts";
import { asText, isRecord, type JsonRecord, listOf, recordsOf } from "../../../src/json.ts";
import { finiteOrNull } from "../../../src/numbers.ts";
import { timeOf } from "../../../src/social/liveBoat.ts";
import { tripSketch } from "../../../src/social/pastTrip.ts";
import { type CallBackend, callBackend } from "../../backend/backendCall.ts";

const AGAIN_MS = 10_000;

export interface PublicProfile {
  readonly id: string;
  readonly name: string;
  readonly about: string;
  /** An address on the backend's own host. */
  readonly photo: string | null;
  /** `to`: null while the person is aboard. Wall ms. */
  readonly boats: readonly { readonly name: string; readonly from: number | null; readonly to: number | null }[];
  readonly trips: readonly PublicTrip[];
  readonly log: readonly PublicEntry[];
  /** Addresses of photos with the person in them, which others took. */
  readonly tagged: readonly string[];
}

export interface PublicTrip {
  readonly id: string;
  readonly boat: string;
  readonly start: number;
  readonly end: number;
  readonly metres: number | null;
  readonly line: readonly (readonly LatLon[])[];
}

interface PublicEntry {
  readonly title: string;
  readonly body: string;
  readonly at: number | null;
  /** Addresses like that of the person's photo. */
  readonly photos: readonly string[];
}

const wordsOf = (value: unknown): string => asText(value)?.trim() ?? "";

const addressesOf = (photos: unknown): readonly string[] => listOf(photos).flatMap((photo) => asText(photo) ?? []);

/** Null: there is none at that address, or it is not for everybody. Asks until an answer comes; `failed`: none came yet. */
export async function publicProfileOf(
  handle: string,
  failed: () => void,
  call: CallBackend = callBackend,
): Promise<PublicProfile | null> {
  for (;;) {
    const { data, problem } = await call("public_profile", { p_handle: handle });
    if (!problem) return readPublicProfile(data);
    failed();
    await new Promise((resolve) => setTimeout(resolve, AGAIN_MS));
  }
}

export function readPublicProfile(data: unknown): PublicProfile | null {
  if (!isRecord(data) || typeof data.id !== "string") return null;
  return {
    ...{ id: data.id, name: wordsOf(data.name), about: wordsOf(data.about), photo: asText(data.photo) },
    boats: recordsOf(data.boats).map(({ name, from_ms, to_ms }) => ({
      ...{ name: wordsOf(name), from: timeOf(from_ms), to: timeOf(to_ms) },
    })),
    trips: recordsOf(data.trips).flatMap(tripOf),
    log: recordsOf(data.entries).map(({ title, body, posted_at, photos }) => ({
      ...{ title: wordsOf(title), body: wordsOf(body), at: timeOf(posted_at) },
      photos: addressesOf(photos),
    })),
    tagged: addressesOf(data.tagged),
  };
}

function tripOf({ id, boat, start_ms, end_ms, metres, sketch }: JsonRecord): PublicTrip[] {
  const [start, end] = [timeOf(start_ms), timeOf(end_ms)];
  if (typeof id !== "string" || start === null || end === null) return [];
  const line = tripSketch(sketch).map((stretch) => stretch.map(([lon, lat]) => ({ lon, lat })));
  return [{ ...{ id, start, end, line }, boat: wordsOf(boat), metres: finiteOrNull(metres) }];
}

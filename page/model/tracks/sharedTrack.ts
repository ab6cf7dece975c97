// One track as whoever has its link may see it.
import { type LatLon, parsePlace } from "../../../src/geo.ts";
import { asText, isRecord, listOf } from "../../../src/json.ts";

export interface SharedTrack {
  /** "gone": it is no longer shared. "preparing": its device is still sending it. */
  readonly state: "ready" | "preparing" | "gone";
  readonly boat: string;
  readonly name: string;
  readonly lines: readonly (readonly LatLon[])[];
}

const placeOf = (point: unknown): LatLon | undefined =>
  Array.isArray(point) ? parsePlace({ lat: point[0], lon: point[1] }) : undefined;

/** Null for an answer that says nothing of a track. */
export function readSharedTrack(data: unknown): SharedTrack | null {
  if (!isRecord(data)) return null;
  const { state, boat, name, lines } = data;
  if (state !== "ready" && state !== "preparing" && state !== "gone") return null;
  return {
    ...{ state, boat: asText(boat)?.trim() ?? "", name: asText(name)?.trim() ?? "" },
    lines: listOf(lines)
      .map((line) => listOf(line).flatMap((point) => placeOf(point) ?? []))
      .filter(({ length }) => length > 0),
  };
}

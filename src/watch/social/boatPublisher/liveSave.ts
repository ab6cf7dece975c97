// When the boat's place is worth a save on the server, and what goes there.
import { distanceM, type LatLon, wrapLon } from "../../../geo.ts";
import type { PublishedDevice } from "../../crew/boatLive/publishedCrew.ts";
import type { PublishFix, TrailPoint } from "./publishPlan.ts";

/** Beyond this she moved. */
const SAVE_MOVE_M = 100;
/** Then she lies still. */
const SETTLE_MS = 180_000;
const REST_KEEPALIVE_MS = 2 * 3_600_000;

/** The place that was saved last. */
export interface SavedPlace extends LatLon {
  readonly settled: boolean;
  readonly atM: number;
}

/** When the same place is saved again. */
export const restDueM = ({ atM, settled }: SavedPlace): number => atM + (settled ? REST_KEEPALIVE_MS : SETTLE_MS);

/** Null: the place needs no save. Else whether she lies still there. */
export function placeToSave(fix: LatLon, saved: SavedPlace | null, m: number): { readonly settled: boolean } | null {
  if (saved === null || distanceM(saved, fix) > SAVE_MOVE_M) return { settled: false };
  return m >= restDueM(saved) ? { settled: true } : null;
}

/** What a device tells of itself and of the crew. */
export interface SaveMeta {
  readonly consent: boolean;
  /** Null: it knows no crew. */
  readonly crew: readonly PublishedDevice[] | null;
  readonly opted_out: readonly string[];
  /** Wall ms. */
  readonly start: number | null;
}

export interface PublishedFix {
  readonly tier: 1 | 2;
  readonly fix: PublishFix;
  readonly track: readonly TrailPoint[] | null;
  readonly settled: boolean;
  /** No other device was heard that publishes: the holder that the server remembers is gone. */
  readonly takeover: boolean;
}

export function publishBody({ tier, fix, track, settled, takeover }: PublishedFix): object {
  const { lon, lat, heading, speed, time } = fix;
  const place = { lon: wrapLon(lon), lat, heading, speed, fixed_at: new Date(time).toISOString() };
  return { tier, ...place, track, settled, takeover };
}

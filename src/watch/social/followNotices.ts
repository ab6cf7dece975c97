// Says once that the boat of a friend, or of a sailor who is followed, came near.
import { distanceM, type LatLon } from "../../geo.ts";
import { t } from "../../i18n/index.ts";
import { asText, isRecord, recordOf, recordsOf } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { fmtRange } from "../../units.ts";
import type { PartContext } from "../context.ts";
import type { FollowNoticesPart } from "../core/partContracts.ts";
import type { CoreCommand } from "../input.ts";
import { storedJson } from "../storedJson.ts";
import { isQuietHour } from "./quietHours.ts";

/** 50 nautical miles. */
const NEAR_M = 50 * 1852;
/** Who left and comes back is said again after so long. */
const AGAIN_MS = 12 * 3_600_000;
/**
 * A JSON object under this key maps a person's id to the wall ms of the last notice, so the 12
 * hours also hold across a restart.
 */
const STORE_KEY = "near.told";

/** Who is under way now, as the page knows it. */
export interface FollowsCommand {
  readonly type: "follows.live";
  readonly at: LatLon | null;
  readonly people: readonly (LatLon & { readonly id: string; readonly name: string; readonly boat: string })[];
}

export class FollowNotices implements FollowNoticesPart {
  /**
   * Ids in range at the last step that had a place. It is lost with the instance: then everybody
   * near counts as new, and the stored times hold back the repeats.
   */
  private near: ReadonlySet<string> = new Set();

  step(c: PartContext & { readonly on: boolean }, { at, people }: CoreCommand): void {
    const here = placeIn(at);
    if (!here || !c.on) return;
    const near = recordsOf(people).flatMap((person) => nearPerson(person, here) ?? []);
    const came = near.filter(({ id }) => !this.near.has(id));
    // Set before the quiet-hour check, so whoever comes near in a quiet hour is not announced when
    // it ends, unless they leave the range and come back.
    this.near = new Set(near.map(({ id }) => id));
    if (came.length === 0 || isQuietHour(c)) return;
    const told = new Map(
      Object.entries(recordOf(storedJson(c, STORE_KEY))).filter(([, ms]) => isFiniteNumber(ms) && c.t - ms < AGAIN_MS),
    );
    const news = came.filter(({ id }) => !told.has(id));
    for (const { id, name, boat, awayM } of news) {
      told.set(id, c.t);
      const title = t("crewCore.follow.title", { name });
      const body = t("crewCore.follow.body", { boat, distance: fmtRange(awayM) });
      c.request({ kind: "notify", key: `near:${id}`, title, body, thread: `follow:${id}` });
    }
    // Entries older than 12 hours were filtered out above, so a write also prunes the record.
    if (news.length > 0) c.kvPut(STORE_KEY, JSON.stringify(Object.fromEntries(told)));
  }
}

function placeIn(value: unknown): LatLon | null {
  if (!isRecord(value)) return null;
  const { lat, lon } = value;
  return isFiniteNumber(lat) && isFiniteNumber(lon) ? { lat, lon } : null;
}

/**
 * The limit itself still counts as near: 92,600 m gives a person, 92,601 m gives null. A record
 * without a string id or a finite place is dropped.
 */
function nearPerson(person: unknown, here: LatLon) {
  const { id, name, boat } = recordOf(person);
  const place = placeIn(person);
  if (typeof id !== "string" || !place) return null;
  const awayM = distanceM(here, place);
  if (awayM > NEAR_M) return null;
  return {
    id,
    name: asText(name)?.trim() || t("crewCore.follow.aSailor"),
    boat: asText(boat)?.trim() || t("crewCore.follow.aBoat"),
    awayM,
  };
}

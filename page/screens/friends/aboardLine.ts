// Where a friend or a followed sailor is, in a line.
import { bearing, distanceM, type LatLon } from "../../../src/geo.ts";
import { durationText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { boatLiveness, type LiveBoat } from "../../../src/social/liveBoat.ts";
import { compassPoint, fmtRange } from "../../../src/units.ts";
import type { FollowedPerson } from "../../model/friends/friend.ts";

/**
 * An age below zero, as from a boat whose clock runs ahead, counts as zero. `durationText` gets
 * seconds: 90000 ms become 90.
 */
const seenLine = (boat: string, ageMs: number): string =>
  t("social.friends.aboardSeen", {
    boat,
    age: t("format.ago", { time: durationText(Math.max(0, ageMs) / 1000) }),
  });

/** `boats`: those that the account sees. */
export function friendLine(friend: string, boats: readonly LiveBoat[], now: number): string {
  // A friend can be listed on several boats; the one with the latest fix wins. `filter` makes a
  // new array, so the sorting leaves the caller's `boats` as they were.
  const [boat] = boats.filter(({ friendIds }) => friendIds.includes(friend)).sort((a, b) => b.fixedAt - a.fixedAt);
  if (!boat) return t("social.friends.notAboard");
  const { name, fixedAt } = boat;
  return boatLiveness(boat, now).live ? t("social.friends.aboardLive", { boat: name }) : seenLine(name, now - fixedAt);
}

/** `here`: this device. */
export function followedLine({ aboard }: FollowedPerson, here: LatLon | null, now: number): string {
  // The tests go from knowing least to most: no boat, a boat that is not shown, one seen earlier,
  // one live without a distance, and one live with it.
  if (!aboard) return t("social.following.notAboard");
  const { name: boat, isShown, live, at, fixedAtMs } = aboard;
  if (!isShown) return t("social.following.notShown", { boat });
  // Without a time of the fix the age becomes now - now = 0.
  if (!live) return seenLine(boat, now - (fixedAtMs ?? now));
  if (!here || !at) return t("social.friends.aboardLive", { boat });
  // The direction is from this device towards the boat, in one of eight points.
  const way = compassPoint(bearing(here.lat, here.lon, at.lat, at.lon), 8);
  return t("social.following.liveAway", { boat, away: `${fmtRange(distanceM(here, at))} ${way}` });
}

// Sends the boat's readings that this device relays, and tells those who take nothing of it where the boat is.
import { groupOf, groupsIn, type RelayedKey, type RelayGroup } from "../../../../crew/relayGroups.ts";
import { distanceM, type LatLon } from "../../../../geo.ts";
import type { AttitudeReading } from "../../../../nmea/reading.ts";
import { isFiniteNumber } from "../../../../numbers.ts";
import { GRID_MS, QUIET_POS_MOVE_M } from "../../../../position/quietFix.ts";
import { ATTITUDE_HISTORY_LIMIT, ATTITUDE_HISTORY_MS } from "../../../../time/freshness.ts";
import type { CrewStepContext } from "../../../context.ts";
import { isAshore } from "../../document/crewRoles.ts";
import { InstrumentsSent, instrumentsToShare, isYounger, onGpsTime } from "../../instruments/instrumentsToShare.ts";
import type { Shared, SharedReadings } from "../../wire/crewItem.ts";
import { crewOf, type Link, type WantingMember } from "../linkState.ts";
import { boatAwayFrom, type FixFields, PACE_SLACK_MS, POS_EVERY_MS } from "./fixSharing.ts";
import type { DecisionFields } from "./relayDecision.ts";

export interface ReadingFields {
  readingsSentM: number;
  /** What went to each set of members, by their ids. */
  readonly readingsSent: Map<string, InstrumentsSent>;
  /** The boat's position that those with dark screens were last told, and when. */
  boatToldSlowly: { readonly at: LatLon; readonly m: number } | null;
}

export const newReadingFields = (): ReadingFields => ({
  readingsSentM: Number.NEGATIVE_INFINITY,
  readingsSent: new Map(),
  boatToldSlowly: null,
});

type ReadingLink = Link & ReadingFields & DecisionFields & FixFields;

/** Sets of members of which it is known what they were sent. Who falls out is sent a reading once more. */
const SETS_MAX = 64;

export function shareReadings(link: ReadingLink, c: CrewStepContext): void {
  link.owesReadings = false;
  link.readingsSentM = c.m;
  const readings = instrumentsToShare(link.ownReadings, c, link.clock) ?? {};
  for (const [to, groups] of takersOf(link, groupsIn(link.relayNow?.send ?? 0), link.wanting(c))) {
    const theirs = ofGroups(readings, groups);
    if (Object.keys(theirs).length === 0) continue;
    const history = groups.includes("attitude") ? attitudeHistory(link, c) : [];
    const body = sentTo(link, to).take(theirs, history, c.m);
    if (body) link.send(c, "inst", body, { to: to.split(" ") });
  }
  shareBoatToQuiet(link, c, false);
}

/** Groups that the same members want go together. The members' ids are joined by a space. */
function takersOf(
  { relayNow }: ReadingLink,
  groups: readonly RelayGroup[],
  members: readonly WantingMember[],
): ReadonlyMap<string, readonly RelayGroup[]> {
  const takers = new Map<string, RelayGroup[]>();
  for (const group of relayNow ? groups : []) {
    const to = members.filter(({ wants }) => groupsIn(wants.groups).includes(group)).map(({ id }) => id);
    if (to.length > 0) takers.set(to.join(" "), [...(takers.get(to.join(" ")) ?? []), group]);
  }
  return takers;
}

const ofGroups = (readings: SharedReadings, groups: readonly RelayGroup[]): SharedReadings =>
  Object.fromEntries(Object.entries(readings).filter(([key]) => groups.includes(groupOf(key as RelayedKey))));

function sentTo({ readingsSent }: ReadingLink, to: string): InstrumentsSent {
  const known = readingsSent.get(to);
  if (known) return known;
  if (readingsSent.size >= SETS_MAX) readingsSent.clear();
  const sent = new InstrumentsSent();
  readingsSent.set(to, sent);
  return sent;
}

/** How the boat heeled and pitched lately: a single reading says little of a roll. */
function attitudeHistory({ ownReadings, clock }: ReadingLink, c: CrewStepContext): readonly Shared<AttitudeReading>[] {
  return (ownReadings._attitudeHistory ?? [])
    .filter((reading) => isYounger(reading, ATTITUDE_HISTORY_MS, c, clock))
    .slice(-ATTITUDE_HISTORY_LIMIT)
    .flatMap((reading) => onGpsTime(reading, c, clock) ?? []);
}

/** `tick`: into the grid's frame. Between two ticks they are told only when she has moved. */
export function shareBoatToQuiet(link: ReadingLink, c: CrewStepContext, tick: boolean): void {
  const boat = boatReadings(link, c);
  if (boat) shareBoatAway(link, c, boat);
  const doc = crewOf(link)?.doc;
  if (!boat || !doc || !link.relayNow?.positionToQuiet) return;
  const to = link
    .wanting(c)
    .filter(({ id, wants }) => !wants.live && !groupsIn(wants.groups).includes("position") && !isAshore(doc, id))
    .map(({ id }) => id);
  if (to.length === 0) return;
  const before = link.boatToldSlowly;
  const hasMoved = !before || distanceM(before.at, boat.position) >= QUIET_POS_MOVE_M;
  const sinceMs = before ? c.m - before.m : Number.POSITIVE_INFINITY;
  const isPaced = sinceMs >= POS_EVERY_MS - PACE_SLACK_MS;
  // The last tick found no position that was young enough.
  const isOwed = sinceMs >= GRID_MS + POS_EVERY_MS;
  if (!tick && !isOwed && !(hasMoved && isPaced)) return;
  link.boatToldSlowly = { at: boat.position, m: c.m };
  link.send(c, "inst", { readings: boat, attitudeHistory: [] }, { to, ...(tick && { grid: true }) });
}

type BoatReadings = Pick<SharedReadings, "motion"> & Required<Pick<SharedReadings, "position">>;

/** Her position with her speed, while the crew has them from this device. */
function boatReadings({ ownReadings, clock, relayNow }: ReadingLink, c: CrewStepContext): BoatReadings | null {
  if (!relayNow || !(relayNow.positionToQuiet || groupsIn(relayNow.send).includes("position"))) return null;
  const { position, motion } = instrumentsToShare(ownReadings, c, clock) ?? {};
  if (!position || !isFiniteNumber(position.lat) || !isFiniteNumber(position.lon)) return null;
  return { position, ...(motion && { motion }) };
}

function shareBoatAway(link: ReadingLink, c: CrewStepContext, { position }: BoatReadings): void {
  const to = boatAwayFrom(link, link.wanting(c), position);
  if (to.length === 0) return;
  for (const id of to) link.boatTold.set(id, position);
  link.send(c, "inst", { readings: { position }, attitudeHistory: [] }, { to });
}

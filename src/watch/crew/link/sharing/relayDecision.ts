// Feeds the decision about who relays what of the boat's readings, and carries it out.
import { INSTRUMENT_KEYS } from "../../../../crew/relayedReadings.ts";
import { bit, groupOf, groupsIn, type RelayedKey } from "../../../../crew/relayGroups.ts";
import type { InstrumentSnapshot } from "../../../../nmea/reading.ts";
import { earliest } from "../../../../numbers.ts";
import { freshMsOf } from "../../../../time/freshness.ts";
import type { CrewStepContext } from "../../../context.ts";
import { STANDBY_FRACTION } from "../../instruments/crewDemand.ts";
import { instrumentsToShare, isYounger } from "../../instruments/instrumentsToShare.ts";
import type { MemberRelayFacts, RelayDecision } from "../../instruments/relayFacts.ts";
import type { SharedReadings } from "../../wire/crewItem.ts";
import { type Link, others } from "../linkState.ts";

/** A reading is recent for so many times as long as it is fresh. */
const RECENT = 2;
/** The source of a phone's own barometer. */
const OWN_BAROMETER = "BARO";

/**
 * What the link remembers from one decision to the next. `ownReadings` goes into each decision,
 * `decideM` says when time alone calls for another, and `owesReadings` is raised here and cleared
 * by `shareReadings`.
 */
export interface DecisionFields {
  /** What this device's own instruments give. */
  ownReadings: InstrumentSnapshot;
  /**
   * Monotonic ms of the last decision. It starts at negative infinity, so the time since then is
   * infinite until the first one.
   */
  decidedM: number;
  /** When it is decided next without anything new; null: not by itself. */
  decideM: number | null;
  /** Readings wait to be sent. */
  owesReadings: boolean;
}

/**
 * Readings already there at the start count as waiting, since no change of the snapshot would
 * announce them.
 */
export const newDecisionFields = (ownReadings: InstrumentSnapshot): DecisionFields => ({
  ...{ ownReadings, decidedM: Number.NEGATIVE_INFINITY, decideM: null },
  owesReadings: Object.keys(ownReadings).length > 0,
});

type DecisionLink = Link & DecisionFields;

/** Masks of groups. Each time at which one of them changes by itself goes to `ends`, monotonic ms. */
interface OwnGroups {
  /**
   * Younger than STANDBY_FRACTION of the time for which a reading is fresh; it feeds only the
   * standby step.
   */
  readonly steady: number;
  /**
   * Still fresh.
   */
  readonly local: number;
  /**
   * Younger than RECENT times that limit.
   */
  readonly localRecent: number;
  /** Recent, and the crew can be told when it was observed. */
  readonly shareableRecent: number;
}

/**
 * Gathers the facts, lets the relay decide, carries the decision out and sets the next time.
 * `ends` is filled along the way by the helpers, so it may be read only after all of them have
 * run.
 */
export function decide(link: DecisionLink, c: CrewStepContext): void {
  const { instRelay, transport, clock, vault, demand, ownReadings } = link;
  const ends: (number | null)[] = [];
  const own = ownGroups(link, c, ends);
  // What could be sent at this moment. It is also merged into `haveRecent` below, so a group in
  // `have` is never absent there.
  const have = groupsOf(instrumentsToShare(ownReadings, c, clock) ?? {});
  const members = others(link).map((id) => memberFacts(link, c, id, ends));
  const standby = link.standbyStep(c, own.steady);
  const { pressure } = ownReadings;
  // A phone's own barometer still counts in the masks, but not as the boat's pressure.
  const decision = instRelay.step(
    {
      selfId: vault.selfId,
      have,
      boatPressure: pressure !== undefined && pressure.source !== OWN_BAROMETER,
      local: own.local,
      haveRecent: own.shareableRecent | have,
      localRecent: own.localRecent | own.local,
      reach: transport.reach(c, others(link)),
      judges: clock.now(c.m) !== undefined,
      members,
      live: demand.live,
      alarmGroups: demand.groups | standby.groups,
      fixFrom: standby.fixFrom,
      standby: standby.groups,
    },
    c.m,
  );
  adopt(link, c, decision);
  ends.push(standby.dueM, instRelay.due(), link.advertise(c, decision.advert));
  link.decidedM = c.m;
  // Only times after now are kept: one that has passed would ask for the same decision again. With
  // none left, only something new brings the next one.
  link.decideM = earliest(...ends.filter((m) => m !== null && m > c.m)) ?? null;
}

/**
 * Only a group that was not sent before makes readings wait. From mask 011 to 110, 110 & ~011 =
 * 100, so they are owed; from 110 to 010 nothing is gained, and the change is just logged.
 */
function adopt(link: DecisionLink, c: CrewStepContext, decision: RelayDecision): void {
  const before = link.relayNow;
  link.relayNow = decision;
  const sentBefore = before?.send ?? 0;
  if (decision.send !== sentBefore) c.log("crew-instruments-sent", { groups: groupsIn(decision.send) });
  if ((decision.send & ~sentBefore) !== 0) link.owesReadings = true;
  if (!before || !isSameChoice(before.chosen, decision.chosen)) link.viewDirty = true;
  link.tellQuiet();
}

/**
 * With equal sizes, one direction is enough: a key missing from `b` gives undefined and fails the
 * comparison.
 */
const isSameChoice = (a: RelayDecision["chosen"], b: RelayDecision["chosen"]): boolean =>
  a.size === b.size && [...a].every(([group, member]) => b.get(group) === member);

/**
 * Keys of the same group set the same bit, so the mask says that a group has something, not how
 * much.
 */
const groupsOf = (readings: SharedReadings): number =>
  (Object.keys(readings) as RelayedKey[]).reduce((mask, key) => mask | bit(groupOf(key)), 0);

function ownGroups({ ownReadings, clock }: DecisionLink, c: CrewStepContext, ends: (number | null)[]): OwnGroups {
  const now = clock.now(c.m);
  const groups = { steady: 0, local: 0, localRecent: 0, shareableRecent: 0 };
  for (const key of INSTRUMENT_KEYS) {
    const reading = ownReadings[key];
    if (!reading) continue;
    const limitMs = freshMsOf(key, reading);
    const group = bit(groupOf(key));
    // Turns a wall time into a monotonic one by way of the reading's age. At c.m = 10000, a
    // reading 3000 ms old with a limit of 5000 ends at 12000.
    const endM = (ms: number) => c.m + reading.time + ms - c.t;
    if (isYounger(reading, STANDBY_FRACTION * limitMs, c, clock)) groups.steady |= group;
    if (isYounger(reading, limitMs, c, clock)) {
      groups.local |= group;
      ends.push(endM(limitMs));
    }
    if (isYounger(reading, RECENT * limitMs, c, clock)) {
      groups.localRecent |= group;
      // Either GPS time is known now, or the reading already carries the time at which it was
      // observed.
      if (now || reading.observedAt !== undefined) groups.shareableRecent |= group;
      ends.push(endM(RECENT * limitMs));
    }
  }
  return groups;
}

/** What the member relayed to this device. */
function memberFacts(
  { peers, clock, transport }: DecisionLink,
  c: CrewStepContext,
  id: string,
  ends: (number | null)[],
): MemberRelayFacts {
  const readings = peers.get(id)?.inst?.readings ?? {};
  const groups = { fresh: 0, recent: 0 };
  for (const key of INSTRUMENT_KEYS) {
    const reading = readings[key];
    // An age that cannot be told leaves the reading out, as if the member had not sent it.
    const ageMs = reading && clock.age(reading, c.m);
    if (!reading || ageMs === undefined) continue;
    const limitMs = freshMsOf(key, { source: reading.source });
    // The comparison is strict, so the end pushed here is later than now, and at that very moment
    // the reading no longer counts as fresh.
    if (ageMs < limitMs) {
      groups.fresh |= bit(groupOf(key));
      ends.push(c.m + limitMs - ageMs);
    }
    if (ageMs < RECENT * limitMs) {
      groups.recent |= bit(groupOf(key));
      ends.push(c.m + RECENT * limitMs - ageMs);
    }
  }
  // Null means that the member is not heard; `decide` drops it from `ends`.
  const heardUntilM = transport.heardUntil(c, id);
  ends.push(heardUntilM);
  return { id, heard: heardUntilM !== null, ...groups };
}

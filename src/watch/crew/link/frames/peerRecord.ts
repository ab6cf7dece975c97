// What each member last sent of itself: its position, its instruments and the ships that it hears.
import { attitudeReading, INSTRUMENT_KEYS } from "../../../../crew/relayedReadings.ts";
import type { RelayedKey } from "../../../../crew/relayGroups.ts";
import type { LatLon } from "../../../../geo.ts";
import { isRecord, type JsonRecord, listOf, recordOf } from "../../../../json.ts";
import { keepRecent } from "../../../../keepRecent.ts";
import type { AttitudeReading } from "../../../../nmea/reading.ts";
import { finiteOrNull, isFiniteNumber } from "../../../../numbers.ts";
import { ATTITUDE_HISTORY_LIMIT, FRESHNESS_MS } from "../../../../time/freshness.ts";
import { AisHeard } from "../../../ais/aisHeard.ts";
import type { CrewStepContext } from "../../../context.ts";
import { memberOf } from "../../document/crewRoles.ts";
import type { HeardItem } from "../../wire/crewItem.ts";
import { guard } from "../guard.ts";
import type { HeardReading, Link, PeerFix, PeerRecord } from "../linkState.ts";
import type { FrameLateness } from "./frameLateness.ts";

/**
 * Limit handed to keepRecent when a record is added. A member whose record has gone starts again
 * with an empty one.
 */
const PEERS_KEPT = 64;
/** Positions come once a second, now and then a little early. */
const FACT_EVERY_MS = 900;
/**
 * A fix time further than this from the wall clock here is not written to the history as it
 * stands.
 */
const DAY_MS = 86_400_000;
/**
 * Lets the first comparison pass: `c.m - NEVER` is infinite, and no finite `observedAt` lies below
 * it.
 */
const NEVER = Number.NEGATIVE_INFINITY;

type PeerLink = Pick<Link, "peers" | "clock" | "replica" | "hist" | "keepBoat">;

/**
 * Finds the member's record or adds an empty one. Callers change the returned object in place, so
 * it is the shared state of all the take functions here.
 */
export function peer({ peers }: Pick<Link, "peers">, member: string): PeerRecord {
  const known = peers.get(member);
  if (known) return known;
  const sent = { fix: null, inst: null, ais: null, told: null };
  const record: PeerRecord = { ...sent, skewMs: null, lastFixOut: NEVER, lastBoatOut: NEVER, lastPosFx: NEVER };
  keepRecent(peers, member, record, PEERS_KEPT);
  return record;
}

export function forgetMembers(
  link: Pick<Link, "peers" | "transport" | "instRelay"> & { readonly lateness: FrameLateness },
  member?: string,
): void {
  // With no member named everybody is forgotten, and transport and lateness then get undefined
  // too.
  if (member === undefined) {
    link.peers.clear();
    link.instRelay.clear();
  } else {
    link.peers.delete(member);
    link.instRelay.forget(member);
  }
  link.transport.forget(member);
  link.lateness.forget(member);
}

/** The member's own GPS. */
export function takePosition(link: PeerLink, c: CrewStepContext, { sender, body }: HeardItem): void {
  const sent = recordOf(body);
  if (!isPlace(sent)) return;
  const ageMs = link.clock.age(sent, c.m);
  const record = peer(link, sender);
  const { lat, lon, observedAt, uncertaintyMs } = sent as LatLon & HeardReading;
  // A fix older than the kept one came late and is dropped; one with the same time is taken again.
  if (ageMs === undefined || observedAt < (record.fix?.observedAt ?? NEVER)) return;
  // These are optional: a value that is not finite becomes null and does not cost the position.
  const moved = { acc: finiteOrNull(sent.acc), sog: finiteOrNull(sent.sog), cog: finiteOrNull(sent.cog) };
  record.fix = { observedAt, uncertaintyMs, lat, lon, ...moved };
  // The history comes before the tests for freshness and pace, so it also gets fixes that give no
  // fact.
  keepFix(link, c, sender, record.fix, ageMs);
  if (ageMs >= FRESHNESS_MS.position || c.m - record.lastFixOut < FACT_EVERY_MS) return;
  // Set only when a fact goes out. Fresh fixes at 1000, 1500 and 1950 ms give facts at 1000 and
  // 1950: the second is 500 ms after the last fact, the third 950.
  record.lastFixOut = c.m;
  c.crewFact({ kind: "crew-fix", from: sender, source: "device", lat, lon, ...moved, hdg: null, observedAt, ageMs });
}

const isPlace = ({ lat, lon }: JsonRecord): boolean =>
  isFiniteNumber(lat) && isFiniteNumber(lon) && Math.abs(lat) <= 90 && Math.abs(lon) <= 180;

/** For the crew's track history, unless the member shares no track. */
function keepFix(link: PeerLink, c: CrewStepContext, member: string, fix: PeerFix, ageMs: number): void {
  const doc = link.replica?.doc;
  // Only an explicit false stops it: a member who is not in the document, or has no such cell, is
  // kept.
  if (!doc || memberOf(doc, member)?.trackShare?.v === false) return;
  const record = peer(link, member);
  // A sender whose clock is two days off gets a time from its age instead: with `c.t` at
  // 900,000,000 and an age of 4000 ms, that is 899,996,000.
  const fixTime = Math.abs(fix.observedAt - c.t) < DAY_MS ? fix.observedAt : Math.round(c.t - ageMs);
  if (fixTime === record.lastPosFx) return;
  // Noted before the write, so a fix whose write throws is not tried again when it is repeated.
  record.lastPosFx = fixTime;
  const { lat, lon, acc: accM, sog: sogMps, cog: cogDeg } = fix;
  guard(c, "crew-history-error", () =>
    link.hist.addFix(c, { kind: 0, member, fixTime, lat, lon, accM, sogMps, cogDeg, headingDeg: null }),
  );
}

/** The boat's instruments, as the member relays them. */
export function takeInstruments(link: PeerLink, c: CrewStepContext, { sender, body }: HeardItem): void {
  const sent = recordOf(body);
  if (!isRecord(sent.readings)) return;
  const record = peer(link, sender);
  // Starts from a copy of what is kept, so a key that this item lacks keeps its earlier reading.
  const readings: { [Key in RelayedKey]?: HeardReading } = { ...record.inst?.readings };
  for (const key of INSTRUMENT_KEYS) {
    const reading = sent.readings[key];
    // Judged key by key: with 5000 kept, a reading of 4000 is passed over, while 5000 or 6000
    // replaces it.
    if (isStamped(reading) && reading.observedAt >= (readings[key]?.observedAt ?? NEVER)) readings[key] = reading;
  }
  const attitudeHistory = joinedAttitudes(record.inst?.attitudeHistory ?? [], sent.attitudeHistory);
  record.inst = { readings, attitudeHistory };
  // Taken from the merged readings, so the position may be from an earlier item than the heading.
  const { position, heading } = readings;
  if (position && isPlace(position)) takeBoat(link, c, sender, position as LatLon & HeardReading, heading);
}

const isStamped = (reading: unknown): reading is HeardReading =>
  isRecord(reading) &&
  isFiniteNumber(reading.observedAt) &&
  isFiniteNumber(reading.uncertaintyMs) &&
  reading.uncertaintyMs >= 0;

/**
 * Adds the sent attitudes whose times are not kept yet. With nothing new it returns the kept list
 * itself.
 */
function joinedAttitudes(kept: readonly AttitudeReading[], sent: unknown): readonly AttitudeReading[] {
  const known = new Set(kept.map(({ observedAt }) => observedAt));
  const read = listOf(sent).slice(-ATTITUDE_HISTORY_LIMIT).map(attitudeReading);
  const added = read.filter((reading) => reading !== undefined && !known.has(reading.observedAt));
  if (added.length === 0) return kept;
  // A new array, because the sort below works in place and `kept` belongs to the record. Cutting
  // from the end after sorting drops the oldest.
  const all = [...kept, ...(added as AttitudeReading[])];
  return all.sort((a, b) => (a.observedAt ?? 0) - (b.observedAt ?? 0)).slice(-ATTITUDE_HISTORY_LIMIT);
}

function takeBoat(
  link: PeerLink,
  c: CrewStepContext,
  from: string,
  position: LatLon & HeardReading,
  heading: HeardReading | undefined,
): void {
  const ageMs = link.clock.age(position, c.m);
  if (ageMs === undefined) return;
  const record = peer(link, from);
  // The boat has its own pace mark, so her facts and those of the member's device do not hold each
  // other up. Age and pace decide on the fact alone; keepBoat below runs either way.
  if (ageMs < FRESHNESS_MS.position && c.m - record.lastBoatOut >= FACT_EVERY_MS) {
    record.lastBoatOut = c.m;
    const { lat, lon, observedAt } = position;
    const moved = { acc: null, sog: null, cog: null, hdg: finiteOrNull(heading?.trueDeg) };
    c.crewFact({ kind: "crew-fix", from, source: "boat", lat, lon, ...moved, observedAt, ageMs });
  }
  guard(c, "crew-history-error", () => link.keepBoat(c, from, position, ageMs));
}

/** What the member's receiver hears of ships. */
export function takeAis(link: Pick<Link, "peers">, { sender, body }: HeardItem): void {
  const record = peer(link, sender);
  // Made with the member's first such item and kept, so later items add to the same object.
  record.ais ??= new AisHeard();
  record.ais.take(body);
}

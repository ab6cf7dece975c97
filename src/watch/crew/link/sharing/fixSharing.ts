// Sends this device's own position: every second to who watches by it, on the move to the others, seldom to who is ashore.
import { distanceM, type LatLon } from "../../../../geo.ts";
import { finiteOrNull } from "../../../../numbers.ts";
import { OwnGpsTrack } from "../../../../position/gpsTrust.ts";
import { QUIET_POS_MOVE_M } from "../../../../position/quietFix.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { CoreInput } from "../../../input.ts";
import { isAshore } from "../../document/crewRoles.ts";
import type { PositionBody } from "../../wire/crewItem.ts";
import { crewOf, type Link, type OwnFixInput, type WantingMember } from "../linkState.ts";

export const POS_EVERY_MS = 1000;
/** Steps come a little early or late. */
export const PACE_SLACK_MS = 50;
const FIX_MAX_AGE_MS = 3000;
/** Who is ashore is told where the boat is when she has moved this far. */
const BOAT_AWAY_M = 50;
const NEVER = Number.NEGATIVE_INFINITY;

export interface FixFields {
  /** When the fix last went to those who take every one, and to those who take it on the move. */
  fixSentM: number;
  slowFixSentM: number;
  /** Where the latter were told that this device is. */
  slowFixAt: LatLon | null;
  /** A tick of the grid found no fix fit to send. */
  owesTickFix: boolean;
  /** Where each member ashore was told that the boat is. */
  readonly boatTold: Map<string, LatLon>;
  readonly gpsTrack: OwnGpsTrack;
}

export const newFixFields = (): FixFields => ({
  ...{ fixSentM: NEVER, slowFixSentM: NEVER, slowFixAt: null, owesTickFix: false },
  boatTold: new Map(),
  gpsTrack: new OwnGpsTrack(),
});

type FixLink = Link & FixFields;

export function ownFix(link: FixLink, c: CrewStepContext, input: CoreInput): void {
  const [lat, lon, fixTime] = [input.lat, input.lon, input.fixTime].map(finiteOrNull);
  if (!crewOf(link) || lat == null || lon == null || fixTime == null) return;
  const [acc = null, sog = null, cog = null] = [input.acc, input.sog, input.cog].map(finiteOrNull);
  // Whoever watches by it must learn that it is blind.
  const { sAcc, sats, cn0 } = input;
  if (link.gpsTrack.see({ lat, lon, time: fixTime }, { acc, sAcc, sats, cn0 })?.isDead) return;
  const fix: OwnFixInput = { lat, lon, fixTime, acc, sog, cog, atM: c.m };
  link.lastOwnFix = fix;
  if (link.owesTickFix) sendOwedFix(link, c, fix);
  emitFix(link, c, fix);
}

/** Null for a fix that is too old, or while no GPS time is known to tell when it was. */
function positionBody({ clock }: Link, { t, m }: CrewStepContext, fix: OwnFixInput): PositionBody | null {
  const { lat, lon, acc, sog, cog, fixTime } = fix;
  if (t - fixTime > FIX_MAX_AGE_MS) return null;
  const { observedAt, uncertaintyMs } = clock.stamp({ time: fixTime, wall: t, m });
  if (observedAt === undefined || uncertaintyMs === undefined) return null;
  return { lat, lon, acc, sog, cog, observedAt, uncertaintyMs };
}

export function emitFix(link: FixLink, c: CrewStepContext, fix: OwnFixInput): void {
  const members = link.wanting(c);
  const isDue = (sentM: number) => c.m - sentM >= POS_EVERY_MS - PACE_SLACK_MS;
  const hasMoved = !link.slowFixAt || distanceM(link.slowFixAt, fix) >= QUIET_POS_MOVE_M;
  const full = isDue(link.fixSentM) ? idsOf(members.filter(({ wants }) => link.takesFull(wants))) : [];
  const slow = hasMoved && isDue(link.slowFixSentM) ? slowTakers(link, members) : [];
  const away = boatAwayFrom(link, members, fix);
  const to = [...full, ...slow, ...away];
  const body = to.length > 0 ? positionBody(link, c, fix) : null;
  if (!body) return;
  if (full.length > 0) link.fixSentM = c.m;
  if (slow.length > 0) toldSlowly(link, c, fix);
  for (const id of away) link.boatTold.set(id, fix);
  link.send(c, "pos", body, { to });
}

const idsOf = (members: readonly WantingMember[]): readonly string[] => members.map(({ id }) => id);

const slowTakers = (link: FixLink, members: readonly WantingMember[]): readonly string[] =>
  idsOf(members.filter(({ id, wants }) => !link.takesFull(wants) && link.wantsPos(id, wants)));

function toldSlowly(link: FixLink, { m }: CrewStepContext, fix: OwnFixInput): void {
  link.slowFixSentM = m;
  link.slowFixAt = fix;
}

/**
 * The members ashore that take nothing else of this device, and do not know yet that the boat has moved. Only a device
 * aboard speaks for her.
 */
export function boatAwayFrom(link: FixLink, members: readonly WantingMember[], boat: LatLon): readonly string[] {
  const doc = crewOf(link)?.doc;
  if (!doc || isAshore(doc, link.vault.selfId)) return [];
  return idsOf(
    members.filter(({ id, wants }) => {
      if (!isAshore(doc, id) || link.takesFull(wants) || link.wantsPos(id, wants)) return false;
      const told = link.boatTold.get(id);
      return !told || distanceM(told, boat) >= BOAT_AWAY_M;
    }),
  );
}

/** For the grid's frame. */
export function gridFix(link: FixLink, c: CrewStepContext, takers: readonly string[]): (() => void) | null {
  const fix = link.lastOwnFix;
  const body = fix && positionBody(link, c, fix);
  link.owesTickFix = body === null;
  if (!fix || !body) return null;
  return () => {
    toldSlowly(link, c, fix);
    link.send(c, "pos", body, { to: takers, grid: true });
  };
}

/** The next fix after a tick that had none. */
function sendOwedFix(link: FixLink, c: CrewStepContext, fix: OwnFixInput): void {
  const body = positionBody(link, c, fix);
  if (!body) return;
  link.owesTickFix = false;
  const to = slowTakers(link, link.wanting(c));
  if (to.length === 0) return;
  toldSlowly(link, c, fix);
  link.send(c, "pos", body, { to, grid: true });
}

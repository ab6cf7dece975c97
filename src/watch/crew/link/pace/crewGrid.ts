// One common moment for all devices of a crew, at which those with dark screens speak: a radio wakes once for all of it.
import { GRID_MS } from "../../../../position/quietFix.ts";
import type { CrewStepContext } from "../../../context.ts";
import { type Link, others } from "../linkState.ts";
import { type AdvertFields, sendAdvert } from "./adverts.ts";
import { goneFed, gridMembers, hasSlowTaker, onGrid, slowTakers, type WantsLink } from "./memberWants.ts";

/** The GPS time is asked for and the document compared in each second tick. */
const HEAVY_EVERY = 2;
/** A member off the grid hears something of this device at least so often. */
const HEARTBEAT_MS = 2000;

export interface GridFields {
  /** The number of the last tick that was done, and when. */
  gridDone: number;
  gridDoneM: number;
  /** How far the grid's time is ahead of the monotonic clock. */
  gridOffsetMs: number;
  /** Members that are not spoken to until they are heard. */
  goneFed: ReadonlySet<string>;
}

export const newGrid = (): GridFields => ({
  gridDone: Number.NEGATIVE_INFINITY,
  gridDoneM: Number.NEGATIVE_INFINITY,
  gridOffsetMs: 0,
  goneFed: new Set(),
});

type ClockedLink = Pick<Link, "clock" | "replica">;
type GridLink = Link & WantsLink & GridFields & AdvertFields;

/** Each crew has a moment of its own, or all devices in the world would speak at once. It is the FNV-1a hash of its id. */
export function gridPhase(crewId: string): number {
  let hash = 2_166_136_261;
  for (let i = 0; i < crewId.length; i += 1) hash = Math.imul(hash ^ crewId.charCodeAt(i), 16_777_619);
  return (hash >>> 0) % GRID_MS;
}

/** By GPS time, which is the same on every device; without it the wall clock has to do. */
const gridTime = ({ clock, replica }: ClockedLink, { t, m }: CrewStepContext): number =>
  (clock.now(m)?.gpsTime ?? t) + (replica ? gridPhase(replica.crewId) : 0);

/** The number of the tick that was last. */
export const gridIndex = (link: ClockedLink, c: CrewStepContext): number => Math.floor(gridTime(link, c) / GRID_MS);

export function alignGrid(link: ClockedLink & GridFields, c: CrewStepContext): void {
  link.gridOffsetMs = gridTime(link, c) - c.m;
}

/** Always after `m`, also when that is a tick. */
export function gridTickAfter({ gridOffsetMs }: GridFields, m: number): number {
  const sinceTickMs = (m + gridOffsetMs) % GRID_MS;
  return m + GRID_MS - (sinceTickMs < 0 ? sinceTickMs + GRID_MS : sinceTickMs);
}

export function gridStep(link: GridLink, c: CrewStepContext): void {
  const index = gridIndex(link, c);
  // Set back by a little, the clock comes to the same tick again.
  if (index === link.gridDone || (index < link.gridDone && c.m - link.gridDoneM < GRID_MS / 2)) return;
  link.gridDone = index;
  link.gridDoneM = c.m;

  const slow = slowTakers(link, c);
  const sendFix = slow.length > 0 ? link.gridFix(c, slow) : null;
  const members = gridMembers(link);
  if (!sendFix && members.length === 0 && !link.relayNow?.positionToQuiet) return;
  link.inGridFrame(c, () => {
    sendFix?.();
    if (members.length > 0) speak(link, c, index, members);
    link.shareBoatToQuiet(c, true);
  });
}

function speak(link: GridLink, c: CrewStepContext, index: number, members: readonly string[]): void {
  if (index % HEAVY_EVERY === 0) {
    link.askClock(c, { grid: true });
    link.gridDigest(c);
  }
  sendAdvert(link, c, { grid: true });
  if (members.some((id) => link.lastToGrid.get(id) !== index)) link.send(c, "hb", null, { grid: true });
}

/** Any frame counts as a heartbeat: one goes to whom nothing else went. */
export function beat(link: GridLink, c: CrewStepContext): void {
  link.goneFed = goneFed(link, c);
  const due = beaten(link).filter((id) => c.m - (link.lastToM.get(id) ?? Number.NEGATIVE_INFINITY) >= HEARTBEAT_MS);
  if (due.length > 0) link.send(c, "hb", null, { to: due });
}

const beaten = (link: GridLink): readonly string[] =>
  others(link).filter((id) => !link.goneFed.has(id) && !onGrid(link, id));

export function gridDue(link: GridLink): readonly (number | null)[] {
  if (!link.replica) return [];
  const beats = beaten(link).map((id) => (link.lastToM.get(id) ?? link.lastM) + HEARTBEAT_MS);
  const isKept = gridMembers(link).length > 0 || hasSlowTaker(link);
  return [...beats, isKept ? gridTickAfter(link, link.lastM) : null];
}

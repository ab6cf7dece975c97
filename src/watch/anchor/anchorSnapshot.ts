// The anchor watch's part of the core's restart record.
import { isRecord, type JsonRecord, listOf, recordOf } from "../../json.ts";
import { isFiniteNumber, isPositiveNumber } from "../../numbers.ts";
import type { PositionRun, SavedOwnRun } from "../../position/gpsTrust.ts";
import type { Units } from "../../units.ts";
import { type AnchorSettings, readAnchorSettings } from "./anchorState.ts";
import type { DragSnapshot } from "./dragSnapshot.ts";
import type { AntennaPlace } from "./hullStations.ts";
import { type AnchorMark, type LeftOutMarks, parseSharedAnchor, type SharedAnchor } from "./sharedAnchor.ts";
import { parseRun, parseSourceMemory, type SourceMemory } from "./sourceMemory.ts";
import { parseWatchSpans, type WatchSpan } from "./watchSpans.ts";

/** This device's GPS holds its position. */
export interface OwnHold extends SavedOwnRun {
  readonly live: boolean;
}

/** A crew device's GPS holds its position. */
export interface CrewHold extends PositionRun {
  readonly id: string;
}

/** A Raise that this device heard, wall ms, and the crew it was in then. */
export interface RaiseRecord {
  readonly at: number;
  readonly boat: string | null;
}

export const RAISES_KEPT = 32;

export interface AnchorSnapshot {
  readonly drag: DragSnapshot;
  readonly hullM: number;
  readonly units: Units;
  readonly volume: number;
  readonly antenna: AntennaPlace;
  /** Oldest first. */
  readonly marks: readonly AnchorMark[];
  readonly shared: SharedAnchor | null;
  readonly followsAnchor: boolean;
  readonly radiusCustomized: boolean;
  /** A change made here has not reached the crew. */
  readonly sharedPending: boolean;
  /** The crew whose anchor this is. */
  readonly boat: string | null;
  readonly ownHold: OwnHold | null;
  /** The crew's name for the anchor; absent while she has not had it. */
  readonly sharedName?: string | null;
  readonly crewHolds?: readonly CrewHold[];
  readonly sources?: SourceMemory | null;
  readonly watch?: readonly WatchSpan[];
  readonly raises?: readonly RaiseRecord[];
  readonly leftOut?: LeftOutMarks | null;
}

export interface RestoredAnchor extends Required<Omit<AnchorSnapshot, "drag" | keyof AnchorSettings>> {
  /** The drag judge reads its own record. */
  readonly drag: unknown;
  readonly settings: AnchorSettings;
}

/** Each field that is malformed takes its default alone. */
export function readAnchorSnapshot(value: unknown): RestoredAnchor {
  const saved = recordOf(value);
  const { ownHold, boat } = saved;
  return {
    drag: saved.drag,
    settings: readAnchorSettings(saved),
    marks: readAll(saved.marks, readMark),
    shared: parseSharedAnchor(saved.shared) ?? null,
    followsAnchor: saved.followsAnchor !== false,
    radiusCustomized: saved.radiusCustomized === true,
    sharedName: typeof saved.sharedName === "string" ? saved.sharedName : null,
    sharedPending: saved.sharedPending === true,
    boat: typeof boat === "string" ? boat : null,
    ownHold: readOwnHold(ownHold),
    crewHolds: readAll(saved.crewHolds, readCrewHold),
    sources: parseSourceMemory(saved.sources),
    watch: parseWatchSpans(saved.watch) ?? [],
    raises: readAll(saved.raises, readRaise).slice(-RAISES_KEPT),
    leftOut: readLeftOut(recordOf(saved.leftOut)),
  };
}

/** The entries that can be read. */
function readAll<Entry>(value: unknown, read: (entry: JsonRecord) => Entry | null): Entry[] {
  return listOf(value)
    .filter(isRecord)
    .map(read)
    .filter((entry) => entry !== null);
}

function readMark({ anchor: saved, raisedAt }: JsonRecord): AnchorMark | null {
  const anchor = parseSharedAnchor(saved);
  if (!anchor) return null;
  return { anchor, ...(isFiniteNumber(raisedAt) && raisedAt >= anchor.setAt && { raisedAt }) };
}

function readLeftOut({ count, from, to }: JsonRecord): LeftOutMarks | null {
  return isPositiveNumber(count) && isFiniteNumber(from) && isFiniteNumber(to) ? { count, from, to } : null;
}

function readRaise({ at, boat }: JsonRecord): RaiseRecord | null {
  return isFiniteNumber(at) && (typeof boat === "string" || boat === null) ? { at, boat } : null;
}

function readOwnHold(value: unknown): OwnHold | null {
  const run = isRecord(value) ? parseRun(value) : null;
  if (!isRecord(value) || run === null) return null;
  const { signal, signalAt, live } = value;
  return typeof signal === "string" && isFiniteNumber(signalAt)
    ? { ...run, signal, signalAt, live: live === true }
    : null;
}

function readCrewHold(value: JsonRecord): CrewHold | null {
  const run = parseRun(value);
  return run && typeof value.id === "string" ? { id: value.id, ...run } : null;
}

// What the drag judge tells: events for the log, and numbered rows that are kept until the page has seen them.
import type { LatLon } from "../../geo.ts";
import { isRecord, type JsonRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { AnchorSource } from "./anchorSource.ts";

/** The centre of an armed circle, with the wall time at which it was armed. */
export interface DragAnchor extends LatLon {
  readonly time: number;
}

/** The armed circle as it goes with an anchor event, so that it can be restored. */
export interface CircleSnapshot {
  readonly anchor: DragAnchor;
  readonly radius: number;
  readonly source: AnchorSource;
  readonly alarmOff?: true;
  readonly savedAt: number;
}

/** Why a watch ended: here, on a crew device, or because this device left the crew whose anchor it held. */
export type RaiseReason = "watch-stopped" | "crew-raise" | "left-crew";

export type AnchorEvent = {
  readonly type: "anchor";
  readonly action: "drop" | "restore" | "move" | "raise" | "radius" | "source" | "alarm";
  readonly reason:
    | RaiseReason
    | "new-anchor"
    | "previous-anchor"
    | "adopted"
    | "anchor-rebased"
    | "radius-set"
    | "source-set"
    | "alarm-on"
    | "alarm-off";
  readonly radius?: number;
  readonly source?: AnchorSource;
  readonly snapshot?: CircleSnapshot;
  readonly by?: string;
};

/** Distances and radii are the judge's at that moment, metres. */
type Judged = { readonly distance: number; readonly radius: number };
type Measured = Judged & { readonly accuracy: number | null };

export type AlarmEvent = Judged & {
  readonly type: "alarm";
  readonly action: "start" | "stop" | "stand-down";
  readonly reason:
    | "outside-confirmed"
    | "drifted-further"
    | "back-inside"
    | "silenced"
    | "source-changed"
    | "alarm-off"
    | "sounded-2-min";
  readonly holdDistance?: number;
  readonly crewDistance?: number;
};

type SideEvent = Measured & {
  readonly type: "judge";
  readonly action: "inside" | "outside";
  readonly confirmMs?: number;
};

type GapEvent =
  | { readonly type: "gap"; readonly action: "pause"; readonly from: number }
  | { readonly type: "gap"; readonly action: "resume"; readonly from: number; readonly to: number }
  | { readonly type: "gap"; readonly action: "close"; readonly from: number; readonly fixTime: number };

type RejectedFix = {
  readonly type: "fix-rejected";
  readonly reason: "invalid" | "stale" | "future";
  readonly source?: string;
  readonly fixTime: number;
  readonly receiveTime: number;
  readonly ageMs: number;
  readonly accuracy: number | null;
};

type RejectedRadius = {
  readonly type: "radius-rejected";
  readonly reason: "invalid";
  readonly radius: unknown;
  readonly maxRadius: number;
};

/** An alarm that ended so soon that the boat may not have dragged at all. */
type BriefExcursionEvent = Measured & {
  readonly type: "brief-excursion";
  readonly alarmAt: number;
  readonly backInsideAt: number;
  readonly backInsideMs: number;
  readonly insideDistance: number;
  readonly insideAccuracy: number | null;
};

export type DragEvent =
  AnchorEvent | AlarmEvent | SideEvent | GapEvent | RejectedFix | RejectedRadius | BriefExcursionEvent;

/** An event as it is stored, logged and shown: only its type is known. */
export type ToldEvent = JsonRecord & { readonly type: string };

export interface DragEventRow {
  /** The first monotonic time that the judge saw in the run of the core that told the event. */
  readonly start: number;
  /** Rises by one with each row, across restarts too. */
  readonly seq: number;
  readonly at: number;
  readonly event: ToldEvent;
}

const ROWS_KEPT = 8;

export class DragEvents {
  /** The number of the last row. */
  lastSeq = 0;
  /** Those that the page has not yet acknowledged, oldest first. */
  rows: readonly DragEventRow[] = [];
  private untaken: DragEvent[] = [];

  tell(event: DragEvent, start: number, at: number): void {
    this.untaken.push(event);
    const isForPage =
      event.type === "anchor" || event.type === "alarm" || (event.type === "gap" && event.action === "resume");
    if (!isForPage) return;
    this.lastSeq += 1;
    this.rows = [...this.rows, { start, seq: this.lastSeq, at, event }].slice(-ROWS_KEPT);
  }

  /** The events since the last call. */
  take(): readonly DragEvent[] {
    const taken = this.untaken;
    this.untaken = [];
    return taken;
  }

  /** Drops the rows up to the cursors {`start`, `seq`} that the page names. Answers whether there were any. */
  acknowledge(seen: unknown): boolean {
    if (!Array.isArray(seen)) return false;
    const cursors = new Map<number, number>();
    for (const cursor of seen) {
      if (!isRecord(cursor) || !isFiniteNumber(cursor.start) || !isFiniteNumber(cursor.seq)) continue;
      const start = Math.floor(cursor.start);
      cursors.set(start, Math.max(cursors.get(start) ?? 0, Math.floor(cursor.seq)));
    }
    const left = this.rows.filter(({ start, seq }) => seq > (cursors.get(start) ?? 0));
    if (left.length === this.rows.length) return false;
    this.rows = left;
    return true;
  }
}

export function readEventRows(value: unknown): DragEventRow[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap(readEventRow).slice(-ROWS_KEPT);
}

function readEventRow(value: unknown): DragEventRow[] {
  if (!isRecord(value) || !isRecord(value.event)) return [];
  const { start, seq, at, event } = value;
  const { type } = event;
  if (!isFiniteNumber(start) || !isFiniteNumber(seq) || !isFiniteNumber(at) || typeof type !== "string") return [];
  return [{ start: Math.floor(start), seq: Math.floor(seq), at, event: { ...event, type } }];
}

// Carries positions and history texts between the crew and the page, which acknowledges them by number.
import type { CrewStepContext } from "../../context.ts";
import type { HistoryRow, HistoryScope } from "./ownHistoryPages.ts";

/** The same object until something in it changes. */
export interface HistoryInbox {
  /** By rising number. */
  readonly fixes: readonly HistoryRow[];
  /** The oldest first. */
  readonly msgs: readonly HistoryMessage[];
  /** How many were dropped for want of room; absent for none. */
  readonly lost?: number;
}

export interface HistoryMessage {
  readonly n: number;
  readonly from: string;
  readonly b: string;
}

/** A row before it has its number. What the source does not tell is null. */
export interface NewHistoryRow {
  /** 0: a device's own GPS; 1: the boat's, as a member relays it. */
  readonly kind: 0 | 1;
  readonly member: string;
  /** Wall ms. */
  readonly fixTime: number;
  readonly lat: number;
  readonly lon: number;
  readonly accM: number | null;
  readonly sogMps: number | null;
  readonly cogDeg: number | null;
  readonly headingDeg: number | null;
  /** Given for this device's own: it is stored until the page has it. */
  readonly scope?: HistoryScope;
}

export interface HistoryRelay {
  /** Throws when an own position cannot be stored. */
  addFix(c: CrewStepContext, fix: NewHistoryRow): void;
  addMsg(m: number, from: string, text: unknown): void;
  /** The page has everything up to these numbers. */
  seen(c: CrewStepContext, fixes: number, msgs: number): void;
  /** Whether a text may go out now; if so, it counts as sent. */
  mayAfford(m: number): boolean;
  tick(m: number): void;
  due(): number | null;
  readonly view: HistoryInbox;
}

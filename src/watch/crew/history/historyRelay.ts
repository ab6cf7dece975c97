// Carries positions and history texts between the crew and the page, which acknowledges them by number.
import { isFiniteNumber } from "../../../numbers.ts";
import { underWay } from "../../../position/quietFix.ts";
import type { CrewStepContext } from "../../context.ts";
import { fitsEveryPath } from "../transport/lanLine.ts";
import { type HistoryRow, type HistoryScope, OwnHistoryPages } from "./ownHistoryPages.ts";

const FIXES_KEPT = 400;
const TEXTS_KEPT = 48;
/** The page hears of a fix, and of a text, within these. */
const FIX_WAIT_MS = 5000;
const TEXT_WAIT_MS = 250;
/** While the page keeps up, it hears of its own boat under way at once. */
const PROMPT_SHOWN_MAX = 16;
/** Texts that may go out at once, and how soon another may. */
const BURST = 4;
const REFILL_MS = 1000;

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

/** Whether a history text fits the narrowest way to a member. */
export const historyTextFits = (text: string): boolean => fitsEveryPath(JSON.stringify({ b: text }));

export class HistoryRelay {
  private readonly own: OwnHistoryPages;
  private relayed: readonly HistoryRow[] = [];
  private texts: readonly HistoryMessage[] = [];
  private lost = 0;
  private lastFix: number;
  private lastText = 0;
  private lastOwn: HistoryRow | null = null;
  private inbox: HistoryInbox = { fixes: [], msgs: [] };
  /** Null: the page knows all. */
  private showM: number | null;
  private allowance = BURST;
  private refilledM = 0;

  constructor(c: CrewStepContext) {
    this.own = new OwnHistoryPages(c);
    this.lastFix = this.own.lastNumber;
    this.showM = this.own.shown.length > 0 ? c.m : null;
  }

  get view(): HistoryInbox {
    return this.inbox;
  }

  due(): number | null {
    return this.showM;
  }

  /** Throws when an own position cannot be stored. */
  addFix(c: CrewStepContext, fix: NewHistoryRow): void {
    const { kind, member, fixTime, lat, lon, accM, sogMps, cogDeg, headingDeg, scope } = fix;
    this.lastFix += 1;
    const at = [Math.round(fixTime), lat, lon] as const;
    const row = [this.lastFix, kind, member, ...at, accM, sogMps, cogDeg, headingDeg] as const;
    if (scope) {
      if (this.addOwn(c, [...row, scope])) return;
    } else {
      this.relayed = this.bounded([...this.relayed, row], FIXES_KEPT);
    }
    this.showM ??= c.m + FIX_WAIT_MS;
  }

  /** Answers whether the page knows of it already. */
  private addOwn(c: CrewStepContext, row: HistoryRow): boolean {
    const before = this.lastOwn;
    const isNew = this.own.add(c, row);
    if (!isNew) return true;
    this.lastOwn = row;
    const [, , , , , , , speedMps] = row;
    const isPrompt =
      this.inbox.fixes.length < PROMPT_SHOWN_MAX && underWay(speedMps, pointOf(row), before && pointOf(before));
    if (isPrompt) this.show();
    return isPrompt;
  }

  /** What is no text, or too long to have come that way, is passed over. */
  addMsg(m: number, from: string, text: unknown): void {
    if (typeof text !== "string" || !historyTextFits(text)) return;
    this.lastText += 1;
    this.texts = this.bounded([...this.texts, { n: this.lastText, from, b: text }], TEXTS_KEPT);
    this.showM = Math.min(this.showM ?? Number.POSITIVE_INFINITY, m + TEXT_WAIT_MS);
  }

  private bounded<T>(list: readonly T[], max: number): readonly T[] {
    this.lost += Math.max(0, list.length - max);
    return list.slice(-max);
  }

  /** The page has everything up to these numbers. */
  seen(c: CrewStepContext, fixes: number, msgs: number): void {
    const { inbox } = this;
    // It cannot have what it was not shown.
    const fixTo = Math.min(isFiniteNumber(fixes) ? fixes : 0, inbox.fixes.at(-1)?.[0] ?? 0);
    const textTo = isFiniteNumber(msgs) ? msgs : 0;
    this.own.acknowledge(c, fixTo);
    this.relayed = this.relayed.filter(([n]) => n > fixTo);
    if (this.texts.some(({ n }) => n <= textTo)) this.texts = this.texts.filter(({ n }) => n > textTo);
    if (inbox.fixes.some(([n]) => n <= fixTo) || inbox.msgs.some(({ n }) => n <= textTo)) this.show();
  }

  /** Whether a text may go out now; if so, it counts as sent. */
  mayAfford(m: number): boolean {
    const refills = Math.max(0, Math.floor((m - this.refilledM) / REFILL_MS));
    this.refilledM += refills * REFILL_MS;
    this.allowance = Math.min(BURST, this.allowance + refills);
    if (this.allowance === 0) return false;
    this.allowance -= 1;
    return true;
  }

  tick(m: number): void {
    if (this.showM !== null && m >= this.showM) this.show();
  }

  /** Page for page: an acknowledged number must leave nothing behind that was not shown. */
  private show(): void {
    this.showM = null;
    const { shown, shownTo } = this.own;
    const fixes = [...shown, ...this.relayed.filter(([n]) => n <= shownTo)]
      .sort(([a], [b]) => a - b)
      .slice(0, FIXES_KEPT);
    const { texts: msgs, lost } = this;
    const before = this.inbox;
    const isSame = fixes.length === before.fixes.length && fixes.every((row, i) => row === before.fixes[i]);
    if (isSame && msgs === before.msgs && lost === (before.lost ?? 0)) return;
    this.inbox = { fixes, msgs, ...(lost > 0 && { lost }) };
  }
}

const pointOf = ([, , , t, lat, lon]: HistoryRow) => ({ t, lat, lon });

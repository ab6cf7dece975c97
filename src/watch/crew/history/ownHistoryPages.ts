// This device's own positions, stored until the page has taken them into its history.
import { isRecord, listOf, parseJson } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import type { CrewStepContext } from "../../context.ts";
import { isCount } from "../document/hlc.ts";
import { Seen } from "../seen.ts";
import { CREW_KV, historyPageKey } from "../storeKeys.ts";

export type HistoryRow = readonly [
  /** Own and heard rows share one rising sequence. */
  n: number,
  /** 0: a device's own GPS; 1: the boat's, as a member relays it. */
  kind: 0 | 1,
  /** Whose it is, or who relayed it. */
  member: string,
  /** Wall ms of the sender. */
  fixTime: number,
  lat: number,
  lon: number,
  accM: number | null,
  sogMps: number | null,
  cogDeg: number | null,
  headingDeg: number | null,
  /** Only on this device's own rows. */
  scope?: HistoryScope,
];

export interface HistoryScope {
  /** The vessel that the fix is kept for. */
  readonly vesselId: string;
  /** Absent where nobody could tell. */
  readonly aboard?: boolean;
}

const PAGE_ROWS = 40;
const KEYS_KEPT = 400;
const ROW_FIELDS = 10;

/** Rows go to the newest page, and are taken from the oldest. A page between them is never touched. */
export class OwnHistoryPages {
  private first = 0;
  private last = 0;
  /** The rows of the oldest page, and of the newest: the same list when there is one page. */
  private oldest: readonly HistoryRow[];
  private newest: readonly HistoryRow[];
  /** A fix may be told twice. */
  private readonly known = new Seen(KEYS_KEPT);
  /** Of the last row that was stored; 0 for none. */
  readonly lastNumber: number;

  constructor(c: CrewStepContext) {
    const index = parseJson(c.kvGet(CREW_KV.history));
    if (isRecord(index) && isCount(index.first) && isCount(index.last) && index.first <= index.last) {
      this.first = index.first;
      this.last = index.last;
    }
    // A page may have been written, and its index not.
    while (readPage(c, this.last + 1).length > 0) this.last += 1;
    this.newest = readPage(c, this.last);
    this.oldest = this.newest;
    this.openOldest(c);
    this.lastNumber = (this.newest.length > 0 ? this.newest : lastRows(c, this.first, this.last)).at(-1)?.[0] ?? 0;
    for (const row of [...this.oldest, ...this.newest]) this.known.fresh(keyOf(row));
    // An acknowledged page may still be there.
    if (this.first > 0) c.kvPut(historyPageKey(this.first - 1), null);
  }

  /** What the page takes next. */
  get shown(): readonly HistoryRow[] {
    return this.oldest;
  }

  /** Rows numbered above this wait behind a row that is on a later page. */
  get shownTo(): number {
    return this.first === this.last ? Number.POSITIVE_INFINITY : (this.oldest.at(-1)?.[0] ?? 0);
  }

  /** False: the same fix is stored already. Throws when the store refuses it. */
  add(c: CrewStepContext, row: HistoryRow): boolean {
    const key = keyOf(row);
    if (this.known.has(key)) return false;
    const isNewPage = this.newest.length >= PAGE_ROWS;
    const page = this.last + Number(isNewPage);
    const rows = isNewPage ? [row] : [...this.newest, row];
    keep(c, historyPageKey(page), rows);
    this.last = page;
    this.newest = rows;
    if (this.first === page) this.oldest = rows;
    if (isNewPage) keep(c, CREW_KV.history, { first: this.first, last: page });
    this.known.fresh(key);
    return true;
  }

  /** The page has all rows up to that number. Throws when the store refuses that. */
  acknowledge(c: CrewStepContext, n: number): void {
    const left = this.oldest.filter(([row]) => row > n);
    if (left.length === this.oldest.length) return;
    if (left.length > 0 || this.first === this.last) {
      keep(c, historyPageKey(this.first), left);
      if (this.first === this.last) this.newest = left;
      this.oldest = left;
      return;
    }
    keep(c, CREW_KV.history, { first: this.first + 1, last: this.last });
    c.kvPut(historyPageKey(this.first), null);
    this.first += 1;
    this.openOldest(c);
  }

  /** A page that cannot be read is passed over: those behind it would wait for ever. */
  private openOldest(c: CrewStepContext): void {
    for (; this.first < this.last; this.first += 1) {
      this.oldest = readPage(c, this.first);
      if (this.oldest.length > 0) return;
    }
    this.oldest = this.newest;
  }
}

function keep(c: CrewStepContext, key: string, value: object): void {
  if (!c.kvPut(key, JSON.stringify(value))) throw new Error("Could not keep own track verdicts");
}

const readPage = (c: CrewStepContext, page: number): readonly HistoryRow[] =>
  listOf(parseJson(c.kvGet(historyPageKey(page)))).filter(isRow);

const isRow = (value: unknown): value is HistoryRow =>
  Array.isArray(value) && value.length >= ROW_FIELDS && isCount(value[0]) && value.slice(3, 6).every(isFiniteNumber);

/** Of the last page that has any. */
function lastRows(c: CrewStepContext, first: number, last: number): readonly HistoryRow[] {
  for (let page = last; page >= first; page -= 1) {
    const rows = readPage(c, page);
    if (rows.length > 0) return rows;
  }
  return [];
}

/** All but the number. */
const keyOf = ([, ...fields]: HistoryRow): string => JSON.stringify(fields);

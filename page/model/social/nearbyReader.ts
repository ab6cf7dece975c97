// Things around this device: one answer is kept for each square of the chart, and read again when it is old.
import type { LatLon } from "../../../src/geo.ts";
import { listOf, recordOf } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import type { AccountCopy } from "../../platform/accountCopy.ts";

/** Squares of a tenth of a degree. */
const SQUARES_PER_DEG = 10;
/** From the middle of a square, in squares, what was read for it serves so far: a boat may swing over its edge. */
const SERVES = 0.6;
const GAP_MS = 20_000;
const KEPT_ROWS = 50;
const NEVER = Number.NEGATIVE_INFINITY;

export interface NearbyReaderParts<Row> {
  /** Within a range in nautical miles. Fails when no answer came. */
  readonly ask: (at: LatLon, nm: number) => Promise<readonly unknown[]>;
  readonly parse: (row: unknown) => Row | null;
  readonly copy: AccountCopy;
  readonly changed: () => void;
  /** How old an answer may get while somebody looks at it. */
  readonly oldMs: number;
  readonly monotonicMs?: () => number;
}

interface Held<Row> {
  readonly square: string;
  readonly nm: number;
  readonly rows: readonly Row[];
}

export class NearbyReader<Row> {
  private readonly parts: NearbyReaderParts<Row>;
  private readonly monotonicMs: () => number;
  private held: Held<Row> | null = null;
  private lastNm: number | null = null;
  private readMs = NEVER;
  private reading: object | null = null;
  private hasFailed = false;
  private isLoaded = false;

  constructor(parts: NearbyReaderParts<Row>) {
    this.parts = parts;
    this.monotonicMs = parts.monotonicMs ?? (() => performance.now());
  }

  /** Null: nothing is known there. Reads when that is due. */
  get(at: LatLon, nm: number): readonly Row[] | null {
    this.loadCopy();
    const hasRangeChanged = nm !== this.lastNm;
    this.lastNm = nm;
    const covered = this.covers(at, nm);
    const ageMs = this.monotonicMs() - this.readMs;
    const isDue = covered === null || this.hasFailed || ageMs >= this.parts.oldMs;
    if (isDue && this.reading === null && (hasRangeChanged || ageMs >= GAP_MS)) void this.read(at, nm);
    return covered?.rows ?? null;
  }

  failed(at: LatLon, nm: number): boolean {
    return this.hasFailed && this.covers(at, nm) === null;
  }

  /** The next question may read at once. */
  stale(): void {
    this.readMs = NEVER;
  }

  /** It was another account's to see. */
  forget(): void {
    this.held = null;
    this.reading = null;
    this.hasFailed = false;
    this.isLoaded = false;
    this.stale();
  }

  private covers({ lon, lat }: LatLon, nm: number): Held<Row> | null {
    const { held } = this;
    if (!held || held.nm < nm) return null;
    const [x = Number.NaN, y = Number.NaN] = held.square.split(",").map(Number);
    const isServed = Math.max(Math.abs(lon * SQUARES_PER_DEG - x), Math.abs(lat * SQUARES_PER_DEG - y)) <= SERVES;
    return isServed ? held : null;
  }

  private async read(at: LatLon, nm: number): Promise<void> {
    const { ask, changed, copy } = this.parts;
    const square = squareOf(at);
    const run = {};
    this.reading = run;
    this.readMs = this.monotonicMs();
    const rows = await ask(at, nm).catch(() => null);
    if (run !== this.reading) return;
    this.reading = null;
    this.hasFailed = rows === null;
    if (rows) {
      this.held = { square, nm, rows: this.parsed(rows) };
      copy.save({ square, nm, rows: rows.slice(0, KEPT_ROWS) });
    }
    changed();
  }

  private parsed(rows: readonly unknown[]): readonly Row[] {
    return rows.flatMap((row) => this.parts.parse(row) ?? []);
  }

  private loadCopy(): void {
    if (this.isLoaded) return;
    this.isLoaded = true;
    const { square, nm, rows } = recordOf(this.parts.copy.load());
    if (this.held || typeof square !== "string" || !isFiniteNumber(nm) || !Array.isArray(rows)) return;
    this.held = { square, nm, rows: this.parsed(listOf(rows)) };
  }
}

const squareOf = ({ lon, lat }: LatLon): string =>
  `${Math.round(lon * SQUARES_PER_DEG)},${Math.round(lat * SQUARES_PER_DEG)}`;

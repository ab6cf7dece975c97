// Copies this device's recorded positions into the position history, from where the account and the crew get them.
import { isRecord, parseJson } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { DAY_MS } from "../../../src/track/historyDay.ts";
import { type HistoryFix, sourceKey } from "../../../src/track/sourceHistory.ts";
import { CHUNK_MS, type TrackMeta, tenMinuteSlotStart } from "../../../src/track/trackFix.ts";
import type { SourceHistoryStore } from "../../../storage/history/sourceHistoryStore.ts";
import type { TextCell } from "./trackUploader.ts";

/** How many positions each of a track's last chunks had when it was copied; `all`: their sum, once nobody looks again. */
interface BackfilledRow {
  chunks?: Record<string, number>;
  all?: number;
}

interface BackfillLedger {
  readonly v: number;
  /** The first vessel that this device was on. */
  boat: string | null;
  readonly rows: Record<string, BackfilledRow>;
}

export interface OwnFixBackfillHost {
  readonly account: () => string | null;
  readonly device: () => string | null;
  readonly online: () => boolean;
  readonly boat: () => string | null;
  readonly rows: () => readonly TrackMeta[];
  /** How many positions each chunk has that reaches into the time. */
  readonly counts: (from: number, to: number) => Promise<ReadonlyMap<number, number>>;
  readonly fixes: (from: number, to: number) => Promise<readonly HistoryFix[]>;
  readonly history: Pick<SourceHistoryStore, "between">;
  /** Adds them to the history as this device's own. Answers whether they stand. */
  readonly keep: (fixes: readonly HistoryFix[]) => Promise<boolean>;
  readonly settled: () => Promise<unknown>;
  readonly now?: () => number;
}

const VERSION = 1;
export const BACKFILL_SOON_MS = 1000;
export const BACKFILL_IDLE_MS = 300_000;
/** Copied in one step: an hour, so that nobody waits for the page meanwhile. */
const CHUNKS_MAX = 6;
/** What was copied is counted again for so long: some positions come late. */
const LOOK_BACK_MS = 7 * DAY_MS;
/** Devices said nothing of being aboard before: whatever was recorded on a track was. */
const TAGGED_SINCE = Date.UTC(2027, 0, 1);

interface Pending {
  readonly start: number;
  readonly from: number;
  readonly to: number;
  readonly count: number;
}

export class OwnFixBackfill {
  private readonly host: OwnFixBackfillHost;
  private readonly cell: TextCell;
  private readonly ledger: BackfillLedger;
  private running = false;
  /** Tracks that were found whole since the page began, with their ends: one may go on after all. */
  private readonly done = new Map<string, number>();
  /** Until where each track was counted, and since when. */
  private readonly counted = new Map<string, { readonly to: number; readonly since: number }>();

  constructor(host: OwnFixBackfillHost, cell: TextCell) {
    this.host = host;
    this.cell = cell;
    this.ledger = readBackfillLedger(cell.get());
  }

  private now(): number {
    return this.host.now?.() ?? Date.now();
  }

  /** Answers after how many milliseconds the next step is due: under a minute while there is more to copy. */
  async step(): Promise<number> {
    if (this.running) return BACKFILL_SOON_MS;
    const { account, device, online } = this.host;
    const deviceId = device();
    if (account() === null || deviceId === null || !online()) return BACKFILL_IDLE_MS;
    this.running = true;
    try {
      return (await this.copyNext(deviceId)) ? BACKFILL_SOON_MS : BACKFILL_IDLE_MS;
    } catch (error) {
      console.warn("tracks: own positions not copied", error);
      return BACKFILL_IDLE_MS;
    } finally {
      this.running = false;
    }
  }

  /** Answers whether there was anything to do. */
  private async copyNext(deviceId: string): Promise<boolean> {
    const { ledger, host } = this;
    ledger.boat ??= host.boat();
    const limit = tenMinuteSlotStart(this.now()) - 1;
    for (const row of host.rows().toSorted((a, b) => a.start - b.start)) {
      const pending = await this.pendingOf(row, row.end ?? limit);
      if (pending.length > 0) return this.copy(row, pending, deviceId);
    }
    return false;
  }

  /** A day is counted at once: whoever writes positions waits no longer. */
  private async pendingOf({ id, start, end }: TrackMeta, to: number): Promise<readonly Pending[]> {
    const { ledger, host, done, counted } = this;
    const { chunks = {}, all } = ledger.rows[id] ?? {};
    const now = this.now();
    const isOld = end !== null && end < now - LOOK_BACK_MS;
    const isDone = end !== null && done.get(id) === end;
    if (to < start || isDone || (isOld && all !== undefined)) return [];
    const last = counted.get(id);
    const { to: first, since } =
      last && Math.abs(now - last.since) < BACKFILL_IDLE_MS
        ? last
        : { to: newestOf(chunks) - LOOK_BACK_MS, since: now };
    for (let from = Math.max(start, first); from <= to; from += DAY_MS) {
      const counts = await host.counts(from, Math.min(to, from + DAY_MS - 1));
      const news = [...counts].filter(([at, count]) => chunks[at] !== count).slice(0, CHUNKS_MAX);
      const [next] = news;
      if (!next) continue;
      counted.set(id, { to: next[0], since });
      return news.map(([at, count]) => ({
        ...{ start: at, count, from: Math.max(at, start), to: Math.min(at + CHUNK_MS - 1, to) },
      }));
    }
    counted.set(id, { to: tenMinuteSlotStart(to), since });
    if (end !== null) done.set(id, end);
    if (isOld) {
      ledger.rows[id] = { all: Object.values(chunks).reduce((sum, count) => sum + count, 0) };
      this.save();
    }
    return [];
  }

  private async copy(row: TrackMeta, pending: readonly Pending[], deviceId: string): Promise<boolean> {
    const { host, ledger } = this;
    const owner = row.vessel ?? ledger.boat;
    await host.settled();
    const [from, to] = [pending[0]?.from ?? 0, pending.at(-1)?.to ?? 0];
    const [own] = await host.history.between(from, to, sourceKey({ kind: "device", id: deviceId }));
    const known = new Map((own?.fixes ?? []).map((fix) => [fix.t, fix]));
    const copied: HistoryFix[] = [];
    for (const part of pending) {
      for (const fix of await host.fixes(part.from, part.to)) {
        const tagged = tagOwner(fix, owner);
        if (isNews(tagged, known.get(fix.t), owner)) copied.push(tagged);
      }
    }
    if (copied.length > 0 && !(await host.keep(copied))) {
      console.warn("tracks: the history refused own positions of", row.id);
      return false;
    }
    const copies = pending.map(({ start, count }) => [start, count]);
    const chunks: Record<string, number> = { ...ledger.rows[row.id]?.chunks, ...Object.fromEntries(copies) };
    const since = newestOf(chunks) - LOOK_BACK_MS;
    ledger.rows[row.id] = { chunks: Object.fromEntries(Object.entries(chunks).filter(([at]) => Number(at) >= since)) };
    this.save();
    return true;
  }

  private save(): void {
    this.cell.set(JSON.stringify(this.ledger));
  }
}

const newestOf = (chunks: Readonly<Record<string, number>>): number =>
  Object.keys(chunks).reduce((newest, at) => Math.max(newest, Number(at)), Number.NEGATIVE_INFINITY);

function tagOwner(fix: HistoryFix, owner: string | null): HistoryFix {
  if (owner === null || (fix.vesselId !== undefined && fix.vesselId !== owner)) return fix;
  const isOld = fix.aboard === undefined && fix.t < TAGGED_SINCE;
  return { ...fix, vesselId: owner, ...(isOld && { aboard: true }) };
}

/** Whether the history would know more with it. */
function isNews(fix: HistoryFix, known: HistoryFix | undefined, owner: string | null): boolean {
  if (!known) return true;
  if (owner === null || fix.vesselId !== owner) return false;
  return known.vesselId !== owner || (known.aboard === undefined && fix.aboard !== undefined);
}

function readBackfillLedger(text: string | null): BackfillLedger {
  const stored = parseJson(text);
  const rows = isRecord(stored) && isRecord(stored.rows) ? Object.entries(stored.rows) : null;
  if (!isRecord(stored) || !rows?.every(([, row]) => isRecord(row))) return { v: VERSION, boat: null, rows: {} };
  const isSameVersion = stored.v === VERSION;
  const readRow = (row: unknown): BackfilledRow => {
    const { all, chunks } = isRecord(row) ? row : {};
    const counts = isSameVersion && isRecord(chunks) ? Object.entries(chunks) : [];
    const valid = counts.filter((entry): entry is [string, number] => isFiniteNumber(entry[1]));
    return { ...(isFiniteNumber(all) && { all }), ...(valid.length > 0 && { chunks: Object.fromEntries(valid) }) };
  };
  return {
    ...{ v: VERSION, boat: typeof stored.boat === "string" ? stored.boat : null },
    rows: Object.fromEntries(rows.map(([id, row]) => [id, readRow(row)])),
  };
}

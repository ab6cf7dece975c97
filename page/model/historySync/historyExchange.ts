// Makes the position histories of two devices the same: they compare days, then chunks, and send what the other lacks.
// What a device recorded of itself counts: others take it as it is, and it takes nothing of itself from them.
import { b64url, parseB64url } from "../../../src/bytes.ts";
import { inflate } from "../../../src/inflate.ts";
import { keepRecent } from "../../../src/keepRecent.ts";
import { packChunk } from "../../../src/track/packedChunk.ts";
import { historyFixes } from "../../../src/track/sourceHistory.ts";
import { CHUNK_MS, tenMinuteSlotStart } from "../../../src/track/trackFix.ts";
import type { SourceHistoryStore } from "../../../storage/history/sourceHistoryStore.ts";
import { chunkRows, dayKey, dayOf, dayRows, isInPart, sortRows } from "./historyDays.ts";
import {
  type ChunkRow,
  type DayRow,
  frameFits,
  type HistoryFrame,
  type HistoryPart,
  historyDigest,
  readFrame,
  splitToFit,
} from "./historyFrames.ts";
import {
  type HistoryInventory,
  type Inventory,
  isSameParts,
  keepInventory,
  readInventory,
} from "./historyInventory.ts";

/**
 * Compares two devices in steps, each set off by a frame. `startSync` sends a summary by days; the
 * receiver answers with inventories of the chunks in days that differ. Whoever gets an inventory
 * sends its own differing chunks and asks for the other's. Replies say whether an inventory was
 * taken, and one that was can be the base for sending just the changes later. These inventories,
 * and the day from which repair is due, are stored per member. The scope is checked again after
 * waits, since the crew may have changed meanwhile.
 */
export const FULL_DAYS = 30;
const DAY_MS = 86_400_000;
const CHUNK_MAX_BYTES = 262_144;
/** The other one asks for what it is being sent: it goes once. */
const SENT_AGAIN_MS = 300_000;
/**
 * Passed to `keepRecent` as the limit for `sentAt`. A forgotten entry costs little: that chunk may
 * just go again sooner.
 */
const SENT_KEPT = 4000;
/** What a device recorded of itself goes before what it heard of others, who send that themselves. */
const OWN_FIRST_MS = FULL_DAYS * DAY_MS;

type FrameOf<Kind extends HistoryFrame["t"]> = Extract<HistoryFrame, { readonly t: Kind }>;

export interface ExchangeHost {
  readonly store: Pick<SourceHistoryStore, "append" | "digests" | "inventory" | "putInventory" | "replace" | "stored">;
  /** The crew whose devices compare; null in none. */
  readonly scope: () => string | null;
  readonly selfId: () => string;
  /** Whether the crew shares the positions of that source. */
  readonly isShared: (source: string) => boolean;
  readonly queue: (to: string, frame: HistoryFrame, rank?: number) => void;
  /** This device's store failed: something of that member's is still missing. */
  readonly failed: (member: string) => void;
  readonly now: () => number;
}

/**
 * One summary being put together. Parts are kept by their index, so they may come in any order,
 * and one that comes twice counts once.
 */
interface Incoming {
  readonly r: string;
  readonly n: number;
  readonly w: number;
  readonly parts: Map<number, readonly DayRow[]>;
}

/** Sources are named by what they are and whose they are. */
const ownerOf = (source: string): string => source.slice(source.indexOf(":") + 1);

export class HistoryExchange {
  private readonly host: ExchangeHost;
  private readonly summarising = new Set<string>();
  private readonly incoming = new Map<string, Incoming>();
  private readonly sentAt = new Map<string, number>();

  constructor(host: ExchangeHost) {
    this.host = host;
  }

  /** Tells a member what days this device has. */
  async startSync(to: string, days = FULL_DAYS): Promise<void> {
    const scope = this.host.scope();
    // A second start for the same member is dropped while the first still reads.
    if (scope === null || this.summarising.has(to)) return;
    this.summarising.add(to);
    try {
      const inventory = await this.inventory(to, scope);
      const today = dayOf(this.host.now());
      // Reaches back to where repair is due, but no further than `FULL_DAYS`. With today 20000 and
      // `days` 3, the start is 19998; a repair day of 19990 moves it to 19990, and one of 19950
      // only to 19971.
      const short = Math.min(today - days + 1, inventory.repairFromDay ?? Number.POSITIVE_INFINITY);
      const w = Math.max(today - FULL_DAYS + 1, short);
      // Kept before anything is sent: if the comparison never comes about, the next sync begins at
      // this day again. `compareSummary` moves or clears it.
      await this.keep(to, { ...inventory, repairFromDay: w });
      const rows = dayRows(await this.chunks(w));
      if (scope !== this.host.scope()) return;
      // The receiver computes this from its own scope and the joined rows, so the value must cover
      // exactly what arrives, in the same order.
      const r = historyDigest([scope, w, rows]);
      // How many parts there will be is not known yet, so the size is measured with 64, the most
      // that `readFrame` accepts. No rows still give one empty part, which tells the other that
      // this device has nothing.
      const parts = splitToFit(rows, (d) => ({ t: "S", r, i: 0, n: 64, w, d }));
      for (const [i, d] of parts.entries()) this.host.queue(to, { t: "S", r, i, n: parts.length, w, d });
    } catch (error) {
      console.warn("source history: summary failed", error);
      this.host.failed(to);
    } finally {
      this.summarising.delete(to);
    }
  }

  /** `scope`: in which the text came. */
  async handle(from: string, text: string, scope: string): Promise<void> {
    const frame = scope === this.host.scope() ? readFrame(text) : null;
    if (frame?.t === "S") await this.takeSummary(from, frame, scope);
    else if (frame?.t === "C") await this.takeInventory(from, frame, scope);
    else if (frame?.t === "R") for (const [source, start] of frame.w) await this.sendChunk(from, source, start);
    else if (frame?.t === "D") await this.takeChunk(from, frame);
    else if (frame) await this.answered(from, frame.r, frame.t === "A", scope);
  }

  // ---- days

  private async takeSummary(from: string, { r, i, n, w, d }: FrameOf<"S">, scope: string): Promise<void> {
    let parts = this.incoming.get(from);
    if (parts?.r !== r) {
      parts = { r, n, w, parts: new Map() };
      this.incoming.set(from, parts);
    }
    if (parts.n !== n || parts.w !== w) return;
    parts.parts.set(i, d);
    if (parts.parts.size < n) return;
    // Forgotten before the digest is checked, so a summary that fails the check can be sent anew
    // from its first part.
    this.incoming.delete(from);
    const rows = Array.from({ length: n }, (_, part) => parts.parts.get(part) ?? []).flat();
    if (historyDigest([scope, w, rows]) === r) await this.compareSummary(from, w, rows, scope);
  }

  private async compareSummary(from: string, w: number, theirs: readonly DayRow[], scope: string): Promise<void> {
    const chunks = await this.chunks(w);
    const own = new Map(dayRows(chunks).map((row) => [dayKey(row[0], row[1]), row]));
    const named = new Map(theirs.map((row) => [dayKey(row[0], row[1]), row]));
    const differing: HistoryPart[] = [];
    for (const [key, [source, day]] of new Map([...own, ...named])) {
      const [mine, other] = [own.get(key), named.get(key)];
      // Count and digest must both agree. A day that just one side has compares a number with
      // undefined, and so differs.
      if (!this.host.isShared(source) || (mine?.[2] === other?.[2] && mine?.[3] === other?.[3])) continue;
      // Whose positions these are has nothing to learn of them.
      const owner = ownerOf(source);
      // Skips days that would move nothing: this device takes no positions of itself from others,
      // and neither does the sender.
      if ((owner === this.host.selfId() && !mine) || (owner === from && !other)) continue;
      differing.push([source, day]);
    }
    const inventory = await this.inventory(from, scope);
    if (scope !== this.host.scope()) return;
    const earliest = differing.length > 0 ? Math.min(...differing.map(([, day]) => day)) : null;
    const { repairFromDay: before } = inventory;
    const isCovered = before === null || w <= before;
    // A summary settles only the days it covers. With 100 due and a summary from 105, days 100 to
    // 104 are still open and 100 stays. One from 95 covers them: the mark becomes the earliest
    // differing day, or null if none differs.
    const repairFromDay = isCovered ? earliest : Math.min(before, earliest ?? before);
    await this.keep(from, { ...inventory, repairFromDay });
    differing.sort((a, b) => b[1] - a[1]);
    await this.sendInventories(from, differing, chunks, scope);
  }

  // ---- chunks

  /** As many days at a time as fit a frame. */
  private async sendInventories(
    to: string,
    days: readonly HistoryPart[],
    chunks: readonly ChunkRow[],
    scope: string,
  ): Promise<void> {
    const rowsOf = (parts: readonly HistoryPart[]) => chunks.filter((row) => parts.some((part) => isInPart(row, part)));
    // The zeros are as long as a real digest, so the measured frame is as long as the whole one
    // that gets queued.
    const whole = (p: readonly HistoryPart[]): HistoryFrame => ({ t: "C", b: "", r: "0".repeat(32), p, c: rowsOf(p) });
    for (const p of splitToFit(days, whole)) {
      if (p.length > 0 && frameFits(whole(p))) await this.queueInventory(to, p, rowsOf(p), scope);
    }
  }

  private async queueInventory(
    to: string,
    p: readonly HistoryPart[],
    c: readonly ChunkRow[],
    scope: string,
  ): Promise<void> {
    // Read anew for each frame, because the frame before it has already changed what is stored.
    const inventory = await this.inventory(to, scope);
    if (scope !== this.host.scope()) return;
    const r = historyDigest([scope, p, c]);
    const base = inventory.sent.find((one) => one.acked === true && isSameParts(one.p, p));
    const isKept = await this.keep(to, { ...inventory, sent: keepInventory(inventory.sent, { r, p, c }) });
    // Changes alone go only if the record was kept: should the other lack the base, its "N" is
    // answered from that record. An inventory equal to its base goes whole.
    const delta = isKept && base && base.r !== r ? newRows(base, c) : null;
    this.host.queue(to, delta && base ? { t: "C", b: base.r, r, p, c: delta } : { t: "C", b: "", r, p, c });
  }

  private async takeInventory(from: string, { b, r, p, c }: FrameOf<"C">, scope: string): Promise<void> {
    const inventory = await this.inventory(from, scope);
    if (scope !== this.host.scope()) return;
    // Null means that the frame is whole; undefined means that it builds on a base this device
    // doesn't hold.
    const base = b === "" ? null : inventory.received.find((one) => one.r === b && isSameParts(one.p, p));
    // The end of the newest day plus the lead of own positions, so that the reply outranks the
    // chunks of those days.
    const rank = Math.max(0, ...p.map(([, day]) => (day + 1) * DAY_MS)) + OWN_FIRST_MS;
    const rows = base === undefined ? [] : laidOver(base?.c ?? [], c);
    if (base === undefined || historyDigest([scope, p, rows]) !== r) {
      // Asks for the whole only after a failed delta. A whole one that fails its digest gets no
      // reply, as the same frame would just come back.
      if (b !== "") this.host.queue(from, { t: "N", r }, rank);
      return;
    }
    const received = keepInventory(inventory.received, { r, p, c: rows });
    // Says "taken" only once it is stored, since the other will then build on it. The chunks are
    // compared either way.
    if (await this.keep(from, { ...inventory, received })) this.host.queue(from, { t: "A", r }, rank);
    await this.compareChunks(from, p, rows);
  }

  /** Taken, it is what later ones build on. Not taken, the whole of it goes once more. */
  private async answered(from: string, r: string, isTaken: boolean, scope: string): Promise<void> {
    const inventory = await this.inventory(from, scope);
    const sent = inventory.sent.find((one) => one.r === r);
    if (!sent) return;
    const others = inventory.sent.filter((one) => !isSameParts(one.p, sent.p));
    // Replaces every record for the same parts, so one base at most is left for them. After an "N"
    // there is none, and the next inventory goes whole.
    await this.keep(from, { ...inventory, sent: [{ ...sent, acked: isTaken }, ...others] });
    if (!isTaken) this.host.queue(from, { t: "C", b: "", r, p: sent.p, c: sent.c });
  }

  private async compareChunks(from: string, parts: readonly HistoryPart[], theirs: readonly ChunkRow[]): Promise<void> {
    const shared = parts.filter(([source]) => this.host.isShared(source));
    const inParts = (row: ChunkRow) => shared.some((part) => isInPart(row, part));
    const first = Math.min(...shared.map(([, day]) => day));
    const keyed = (rows: readonly ChunkRow[]) => new Map(rows.filter(inParts).map((row) => [rowKey(row), row]));
    // With nothing shared `first` is infinite, so the store isn't asked at all.
    const [own, other] = [keyed(shared.length > 0 ? await this.chunks(first) : []), keyed(theirs)];
    const differing = [...new Map([...own, ...other])]
      .filter(([key]) => own.get(key)?.[3] !== other.get(key)?.[3] || own.get(key)?.[2] !== other.get(key)?.[2])
      .sort(([, a], [, b]) => b[1] - a[1]);
    const wanted: (readonly [string, number])[] = [];
    for (const [key, [source, start]] of differing) {
      // A chunk that both have but differently goes both ways: each side may hold fixes that the
      // other lacks.
      if (own.has(key)) await this.sendChunk(from, source, start);
      if (other.has(key) && ownerOf(source) !== this.host.selfId()) wanted.push([source, start]);
    }
    const frameOf = (w: typeof wanted): HistoryFrame => ({ t: "R", w });
    for (const w of splitToFit(wanted, (rows) => frameOf([...rows]))) {
      if (w.length > 0) this.host.queue(from, frameOf([...w]));
    }
  }

  private async sendChunk(to: string, source: string, start: number): Promise<void> {
    if (!this.host.isShared(source) || ownerOf(source) === to) return;
    const chunk = await this.host.store.stored(source, start);
    if (!chunk) return;
    // The digest is part of the key, so a chunk that has gained fixes goes at once, while the
    // unchanged one waits five minutes.
    const key = [to, source, start, chunk.h].join(" ");
    const now = this.host.now();
    if (now - (this.sentAt.get(key) ?? Number.NEGATIVE_INFINITY) < SENT_AGAIN_MS) return;
    keepRecent(this.sentAt, key, now, SENT_KEPT);
    // An own chunk from ten days ago ranks as if it were twenty days ahead, and so above what was
    // heard of others today.
    const rank = start + (ownerOf(source) === this.host.selfId() ? OWN_FIRST_MS : 0);
    this.host.queue(to, { t: "D", s: source, nm: chunk.name, c: start, x: b64url(packChunk(chunk.bytes)) }, rank);
  }

  private async takeChunk(from: string, { s: source, nm: name, c: start, x }: FrameOf<"D">): Promise<void> {
    // Called without the host, so `selfId`, `isShared` and `now` must not rely on `this`.
    const { selfId, isShared, now, store } = this.host;
    const owner = ownerOf(source);
    if (owner === selfId() || !isShared(source) || start !== tenMinuteSlotStart(start) || start > now() + DAY_MS)
      return;
    const packed = parseB64url(x);
    if (!packed) return;
    const fixes = historyFixes({ bytes: inflate(packed, CHUNK_MAX_BYTES) });
    // One fix outside the chunk's span rejects all of it: a chunk may not write into its
    // neighbours.
    if (fixes.some(({ t }) => t < start || t >= start + CHUNK_MS)) return;
    const ref = { kind: source.slice(0, source.indexOf(":")), id: owner, name: name.slice(0, 80) };
    // The owner's word replaces what is stored for that chunk. From anyone else the fixes are only
    // added, so a member with gaps can't erase another's positions.
    const kept = owner === from ? store.replace(ref, start, fixes) : store.append(ref, fixes);
    await kept.catch((error: unknown) => {
      this.host.failed(from);
      // Thrown on after the host is told, so `handle` rejects too.
      throw error;
    });
  }

  // ---- what is stored

  private async chunks(fromDay: number): Promise<ChunkRow[]> {
    const { store, isShared, now } = this.host;
    const digests = await store.digests(fromDay * DAY_MS);
    return chunkRows(digests, isShared, now()).filter(([, start]) => dayOf(start) >= fromDay);
  }

  private async inventory(member: string, scope: string): Promise<HistoryInventory> {
    return readInventory(await this.host.store.inventory(member), scope);
  }

  /** Answers whether it stands. A device whose disk is full still gives others what it has. */
  private async keep(member: string, inventory: HistoryInventory): Promise<boolean> {
    return this.host.store.putInventory(member, inventory).then(
      () => true,
      (error: unknown) => {
        console.warn("source history: inventory not kept", error);
        return false;
      },
    );
  }
}

const rowKey = ([source, start]: ChunkRow): string => `${source} ${start}`;

/** What is new since the base; null where that would tell too little or nothing. */
function newRows({ c }: Inventory, rows: readonly ChunkRow[]): readonly ChunkRow[] | null {
  const before = new Map(c.map((row) => [rowKey(row), row]));
  const now = new Set(rows.map(rowKey));
  // Laying rows over a base can add and replace but not remove. If a chunk of the base is gone,
  // only the whole inventory tells so.
  if (before.size === 0 || [...before.keys()].some((key) => !now.has(key))) return null;
  return rows.filter((row) => {
    const old = before.get(rowKey(row));
    return old?.[2] !== row[2] || old[3] !== row[3];
  });
}

function laidOver(base: readonly ChunkRow[], rows: readonly ChunkRow[]): ChunkRow[] {
  // For equal keys the later row wins, so new rows replace those of the base. Sorting restores the
  // order over which the sender took its digest.
  return sortRows([...new Map([...base, ...rows].map((row) => [rowKey(row), row])).values()]);
}

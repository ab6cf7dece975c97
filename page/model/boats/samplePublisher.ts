// Sends what the boat's instruments read, a row for each minute, for her crew, friends and flotillas to see.
import { isFinalRefusal } from "../../../src/account/refusals.ts";
import { backoffMs } from "../../../src/backoff.ts";
import { isRecord } from "../../../src/json.ts";
import type { InstrumentSnapshot } from "../../../src/nmea/reading.ts";
import { BUCKET_MS, type InstrumentSampleRow, SampleBucket } from "../../../src/social/sampleBucket.ts";
import { TrueWindHeadingPairing } from "../../../src/wind/trueWindNow.ts";
import type { KvStore } from "../../../storage/database.ts";
import type { CallBackend } from "../../backend/backendCall.ts";

const BATCH_MAX = 100;
/** While nobody looks at the page it sends no more often than that. */
const HIDDEN_MS = 300_000;
const RETRY = { firstMs: 10_000, capMs: 600_000 } as const;
const KEPT_MS = 30 * 86_400_000;
const ROWS_MAX = 10_000;

export interface SamplesHost {
  /** Who is signed in. */
  account(): string | null;
  /** The boat that this device is aboard, where the backend gave it its seat. */
  vesselId(): string | null;
  deviceId(): string;
  /** The boat's place goes out from this device. */
  isPublisher(): boolean;
  readonly call: CallBackend;
  readonly queue: KvStore;
}

type QueuedRow = InstrumentSampleRow & { readonly owner: string };

const isQueued = (value: unknown): value is QueuedRow =>
  isRecord(value) && [value.vessel_id, value.sample_at, value.owner].every((text) => typeof text === "string");

interface Wait {
  readonly failures: number;
  readonly untilMs: number;
}

export class SamplePublisher {
  private readonly host: SamplesHost;
  private readonly monotonicMs: () => number;
  private readonly pairing = new TrueWindHeadingPairing();
  private bucket: SampleBucket | null = null;
  /** By vessel: what one crew refuses holds up nobody else's. */
  private readonly waits = new Map<string, Wait>();
  private timer: ReturnType<typeof setTimeout> | undefined;
  private isSending = false;
  private sentMs = -Infinity;
  /** The queue's operations, one after the other. */
  private last: Promise<unknown> = Promise.resolve();

  constructor(host: SamplesHost, monotonicMs = () => performance.now()) {
    this.host = host;
    this.monotonicMs = monotonicMs;
  }

  /** What the instruments say now. */
  observe(instruments: InstrumentSnapshot, now = Date.now()): void {
    const { host, bucket } = this;
    const start = Math.floor(now / BUCKET_MS) * BUCKET_MS;
    const vessel = host.vesselId();
    // A clock that was set back by less than a minute goes on in the same bucket.
    const isOver = bucket !== null && (bucket.start < start || bucket.start > start + BUCKET_MS);
    if (bucket && (isOver || bucket.vesselId !== vessel)) this.close(bucket);
    if (vessel === null || host.deviceId() === "" || !host.isPublisher()) return;
    this.bucket ??= new SampleBucket(vessel, start);
    this.bucket.add(instruments, now, this.pairing);
  }

  /** Sends what waits, after a while. */
  kick(delayMs: number): void {
    clearTimeout(this.timer);
    const leastMs = document.visibilityState === "hidden" ? this.sentMs + HIDDEN_MS - this.monotonicMs() : 0;
    this.timer = setTimeout(() => void this.flush(), Math.max(0, leastMs, delayMs));
  }

  async flush(): Promise<void> {
    const account = this.host.account();
    if (this.isSending || account === null || !navigator.onLine) return;
    this.isSending = true;
    this.sentMs = this.monotonicMs();
    const waitMs = await this.sendAll(account).catch(() => RETRY.firstMs);
    this.isSending = false;
    if (waitMs !== null) this.kick(waitMs);
  }

  /** The account was left: its rows are nobody's any more. */
  async dropQueue(): Promise<void> {
    this.bucket = null;
    this.waits.clear();
    await this.inTurn(async () => this.host.queue.delete(...(await this.host.queue.keys())));
  }

  private close(bucket: SampleBucket): void {
    this.bucket = null;
    const row = bucket.row();
    const owner = this.host.account();
    if (!row || owner === null) return;
    // By time, so that the queue is in order.
    const key = `${row.sample_at} ${row.vessel_id} ${owner}`;
    void this.inTurn(() => this.host.queue.put(key, { ...row, owner })).then((isKept) =>
      this.kick(isKept ? 0 : RETRY.firstMs),
    );
  }

  /** Answers when to try again; null: nothing waits. */
  private async sendAll(account: string): Promise<number | null> {
    const { host, waits } = this;
    for (;;) {
      const waiting = await this.waiting(account);
      // Whoever signed in meanwhile has other ones.
      if (account !== host.account()) return null;
      const now = this.monotonicMs();
      const untilOf = (vessel: string) => waits.get(vessel)?.untilMs ?? 0;
      const vessel = waiting.find(([, row]) => untilOf(row.vessel_id) <= now)?.[1].vessel_id;
      if (vessel === undefined) {
        return waiting.length === 0 ? null : Math.min(...waiting.map(([, row]) => untilOf(row.vessel_id))) - now;
      }
      const batch = waiting.filter(([, row]) => row.vessel_id === vessel).slice(0, BATCH_MAX);
      const { data, problem } = await host.call("publish_boat_instrument_samples", {
        ...{ p_vessel: vessel, p_device: host.deviceId() },
        p_samples: batch.map(([, { vessel_id: _vessel, owner: _owner, ...sample }]) => sample),
      });
      if (account !== host.account()) return null;
      const isTaken = !problem && typeof data === "number" && data > 0;
      // A full disk may keep what has gone: it goes once more, but not all the time.
      if (isTaken && (await this.inTurn(() => host.queue.delete(...batch.map(([key]) => key))))) {
        waits.delete(vessel);
        continue;
      }
      const failures = (waits.get(vessel)?.failures ?? 0) + 1;
      const waitMs = backoffMs(failures, RETRY.firstMs, RETRY.capMs);
      waits.set(vessel, { failures, untilMs: now + waitMs });
      // With no connection the next boat's would fare no better.
      if (problem && !isFinalRefusal(problem)) return waitMs;
    }
  }

  /** The account's rows that are still worth sending, the oldest first. */
  private async waiting(account: string): Promise<readonly (readonly [key: string, row: QueuedRow])[]> {
    return this.inTurn(async () => {
      const entries = await this.host.queue.entries();
      const own = entries.flatMap(([key, row]) =>
        isQueued(row) && row.owner === account ? [[key, row] as const] : [],
      );
      const oldest = Date.now() - KEPT_MS;
      const kept = own.filter(([, row]) => Date.parse(row.sample_at) >= oldest).slice(-ROWS_MAX);
      const known = new Set(kept.map(([key]) => key));
      const gone = own.flatMap(([key]) => (known.has(key) ? [] : [key]));
      if (gone.length > 0) await this.host.queue.delete(...gone);
      return kept;
    });
  }

  private inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const done = this.last.then(work);
    this.last = done.catch(() => {});
    return done;
  }
}

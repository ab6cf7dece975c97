// Names and sizes of vessels: kept on this device, asked for where they are missing, and told to others where heard.
import { aisStaticOf, mergeAisStatic, parseAisStaticRecord } from "../../../src/data/ais/aisStatic.ts";
import type { AisStaticRecord, AisTarget } from "../../../src/data/ais/aisTarget.ts";
import { listOf, recordOf } from "../../../src/json.ts";
import { keepRecent } from "../../../src/keepRecent.ts";
import { mmsiOf } from "../../../src/nmea/aisRecord.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";

const DAY_MS = 86_400_000;
const KEPT_MAX = 4096;
/**
 * Bounds one question; vessels beyond it stay due and come up in a later one.
 */
const ASKED_MAX = 64;
const KNOWN_AGAIN_MS = 30 * DAY_MS;
const UNKNOWN_AGAIN_MS = DAY_MS;
const READ_EVERY_MS = 60_000;
const READ_RETRY_MS = 300_000;
/** What has not changed is told to others again after that. */
const REFRESH_MS = DAY_MS;
const SEND_EVERY_MS = 60_000;
const SENT_MAX = 100;
const SAVE_MS = 5000;

export interface AisStaticsOptions {
  /** What `save` kept last. */
  readonly load: () => Promise<unknown>;
  readonly save: (kept: KeptStatics) => Promise<unknown>;
  /** Null: no answer. */
  readonly read: (mmsis: readonly number[]) => Promise<readonly AisStaticRecord[] | null>;
  /** Answers whether the service has them. */
  readonly send: (records: readonly AisStaticRecord[]) => Promise<boolean>;
  /**
   * While false, nothing is read or sent, but what is heard is still collected.
   */
  readonly account: () => boolean;
  readonly now?: () => number;
}

/**
 * What outlives a restart. `owed` holds what the service has not confirmed, and `asked` is ordered
 * oldest first, as `loaded` keeps the end of it when there is too much.
 */
export interface KeptStatics {
  readonly vessels: readonly AisStaticRecord[];
  readonly owed: readonly AisStaticRecord[];
  readonly asked: readonly (readonly [mmsi: number, atMs: number])[];
}

/**
 * Records come in by two ways: `heard` takes them from the air and also owes them to the service,
 * `accept` takes the service's answers and owes nothing. Both merge into `known`, tell the
 * listeners and plan a save. Sending has no timer of its own: it is tried at each call of `heard`.
 */
export class AisStaticsStore {
  private readonly options: AisStaticsOptions;
  private readonly known = new Map<number, AisStaticRecord>();
  /** When each was last asked for, the oldest first. */
  private readonly askedAt = new Map<number, number>();
  private readonly owed = new Map<number, AisStaticRecord>();
  private readonly listeners = new Listeners<void>();
  private isReading = false;
  private isSending = false;
  private nextReadAt = 0;
  private sentAt = Number.NEGATIVE_INFINITY;
  private saveTimer: ReturnType<typeof setTimeout> | undefined;

  /**
   * The store can be used before loading ends; `loaded` then merges what was kept with what has
   * come in meanwhile.
   */
  constructor(options: AisStaticsOptions) {
    this.options = options;
    options.load().then(
      (kept) => this.loaded(kept),
      () => {
        // What was kept is lost: it comes again from the air and from the service.
      },
    );
  }

  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  readonly get = (mmsi: number): AisStaticRecord | undefined => this.known.get(mmsi);

  /** Of these, whom to ask for. */
  needed(mmsis: Iterable<number>): readonly number[] {
    const { now } = this;
    // A vessel asked for two days ago is due again if she is still unknown, but not if she is
    // known: that takes 30 days. One never asked for is due at once.
    const isDue = (mmsi: number) => {
      const againMs = this.known.has(mmsi) ? KNOWN_AGAIN_MS : UNKNOWN_AGAIN_MS;
      return now - (this.askedAt.get(mmsi) ?? Number.NEGATIVE_INFINITY) >= againMs;
    };
    return [...new Set(mmsis)].filter(isDue).slice(0, ASKED_MAX);
  }

  /**
   * Marks all that were checked, even those without a record, so that an unknown vessel is not
   * asked for again before a day has passed. Records nobody asked for are ignored.
   */
  accept(checked: readonly number[], identities: readonly AisStaticRecord[]): void {
    if (checked.length === 0) return;
    for (const mmsi of checked) keepRecent(this.askedAt, mmsi, this.now, KEPT_MAX);
    let hasChanged = false;
    for (const record of identities) {
      if (!checked.includes(record.mmsi)) continue;
      const before = this.known.get(record.mmsi);
      const merged = mergeAisStatic(before, this.dated(record));
      if (before && before.time === merged.time && saysSame(before, merged)) continue;
      this.known.set(record.mmsi, merged);
      hasChanged = true;
    }
    // Saved even when no record changed, because the times of asking did.
    this.saveSoon();
    if (hasChanged) this.listeners.tell();
  }

  /** Asks the service for those that are missing, now and then. */
  async read(wanted: () => Iterable<number>): Promise<void> {
    if (this.isReading || this.now < this.nextReadAt || !this.options.account()) return;
    const mmsis = this.needed(wanted());
    if (mmsis.length === 0) return;
    // Set before the wait, so the minute counts from the question. A failure moves it to five
    // minutes after the failure and marks nobody as asked, so the same vessels stay due.
    this.nextReadAt = this.now + READ_EVERY_MS;
    this.isReading = true;
    try {
      const records = await this.options.read(mmsis);
      if (records) this.accept(mmsis, records);
      else this.nextReadAt = this.now + READ_RETRY_MS;
    } catch {
      this.nextReadAt = this.now + READ_RETRY_MS;
    } finally {
      this.isReading = false;
    }
  }

  /** Takes what vessels told the receivers aboard. */
  heard(targets: readonly AisTarget[]): void {
    let hasChanged = false;
    for (const target of targets) {
      if (target.source !== "local" || target.staticAt === undefined) continue;
      const record = this.dated(aisStaticOf(target));
      const before = this.known.get(target.mmsi);
      const merged = mergeAisStatic(before, record);
      // A repeat is dropped while the known record is less than a day old: the same words one hour
      // later change nothing, 24 hours later they are owed again. This also keeps what the service
      // has just handed out from being sent straight back.
      if (before && saysSame(before, merged) && record.time - before.time < REFRESH_MS) continue;
      this.known.set(target.mmsi, merged);
      this.owed.set(target.mmsi, mergeAisStatic(this.owed.get(target.mmsi), record));
      hasChanged = true;
    }
    if (hasChanged) {
      this.saveSoon();
      this.listeners.tell();
    }
    // Called even when nothing changed, so that leftovers of an earlier batch get their turn.
    void this.send();
  }

  private async send(): Promise<void> {
    const { owed, options } = this;
    if (this.isSending || owed.size === 0 || this.now - this.sentAt < SEND_EVERY_MS || !options.account()) return;
    this.isSending = true;
    // Counts the attempt, not the success: a failed batch waits a minute too.
    this.sentAt = this.now;
    // With 250 vessels owed, three rounds are needed, at least a minute apart.
    const batch = [...owed.values()].slice(0, SENT_MAX);
    // Taken out before the wait, so that a report heard meanwhile makes an entry of its own and is
    // not lost when the batch succeeds.
    for (const { mmsi } of batch) owed.delete(mmsi);
    const isSent = await options.send(batch).catch(() => false);
    // What was heard since is newer.
    if (!isSent) for (const record of batch) owed.set(record.mmsi, mergeAisStatic(record, owed.get(record.mmsi)));
    this.isSending = false;
    // Otherwise the batch would be owed again after a restart.
    if (isSent) this.saveSoon();
  }

  /** What was said tomorrow would count as the newest for ever: somebody's clock was ahead. */
  private dated(record: AisStaticRecord): AisStaticRecord {
    return { ...record, time: Math.min(record.time, this.now) };
  }

  private get now(): number {
    return (this.options.now ?? Date.now)();
  }

  private loaded(kept: unknown): void {
    const { vessels, owed, asked } = recordOf(kept);
    for (const [map, records] of [
      [this.known, vessels],
      [this.owed, owed],
    ] as const) {
      for (const value of listOf(records)) {
        const record = parseAisStaticRecord(value);
        if (record) map.set(record.mmsi, mergeAisStatic(this.dated(record), map.get(record.mmsi)));
      }
    }
    // Set aside and put back after the kept times, so that the map stays ordered from oldest to
    // newest, which `trim` relies on.
    const since = [...this.askedAt];
    this.askedAt.clear();
    for (const pair of listOf(asked).slice(-KEPT_MAX)) {
      const [mmsi, at] = listOf(pair);
      // A clock that was ahead must not keep a vessel nameless.
      if (mmsiOf(mmsi) && isFiniteNumber(at) && at <= this.now) this.askedAt.set(mmsi, at);
    }
    for (const [mmsi, at] of since) keepRecent(this.askedAt, mmsi, at, KEPT_MAX);
    this.trim();
    if (this.known.size > 0) this.listeners.tell();
  }

  private trim(): void {
    const { known, owed, askedAt } = this;
    // Setting a known vessel again does not move her within the map, so age has to come from the
    // records' times: of 4100, the four oldest go. The other two maps are cut from the front.
    if (known.size > KEPT_MAX) {
      const oldest = [...known.values()].sort((a, b) => a.time - b.time).slice(0, known.size - KEPT_MAX);
      for (const { mmsi } of oldest) known.delete(mmsi);
    }
    for (const map of [owed, askedAt]) {
      for (const mmsi of [...map.keys()].slice(0, Math.max(0, map.size - KEPT_MAX))) map.delete(mmsi);
    }
  }

  private saveSoon(): void {
    // The first change starts the timer and later ones join it, so a steady stream of reports
    // cannot put off the save. What is saved is gathered when the timer fires.
    this.saveTimer ??= setTimeout(() => {
      this.saveTimer = undefined;
      this.trim();
      const { known, owed, askedAt } = this;
      const kept = { vessels: [...known.values()], owed: [...owed.values()], asked: [...askedAt] };
      this.options.save(kept).catch(() => {
        // A full disk costs only what can be heard again.
      });
    }, SAVE_MS);
  }
}

/**
 * The time is left out, as a mere repeat differs in it; `dim` is compared by its text, not by
 * identity.
 */
const saysSame = (a: AisStaticRecord, b: AisStaticRecord): boolean =>
  a.name === b.name && a.callsign === b.callsign && a.type === b.type && String(a.dim) === String(b.dim);

// The photos that sailors show of vessels: asked when another one is heard, and now and then for all of them.
import { isRecord } from "../../../src/json.ts";
import { mmsiOf } from "../../../src/nmea/aisRecord.ts";
import type { BackendAnswer } from "../../backend/backendClient.ts";

const GAP_MS = 60_000;
/** Of vessels that were asked for before. */
const AGAIN_MS = 600_000;
const ASKED_MAX = 200;
const SHOWN_MAX = 12;

export interface VesselPhotosOptions {
  readonly rpc: (procedure: "ais_photos", args: { readonly p_mmsis: readonly number[] }) => Promise<BackendAnswer>;
  readonly account: () => string | null;
  readonly now?: () => number;
}

export interface VesselPhoto {
  readonly id: string;
  readonly isMine: boolean;
}

export class VesselPhotos {
  private readonly options: VesselPhotosOptions;
  private known = new Map<number, readonly VesselPhoto[]>();
  private isLoading = false;
  private lookedAt = Number.NEGATIVE_INFINITY;
  private askedAt = Number.NEGATIVE_INFINITY;
  /** Those that the held answer is about. */
  private answered: ReadonlySet<number> = new Set();
  /** For whom they were asked last, and whose those are that are held. */
  private asker: string | null = null;
  private reader: string | null = null;
  /** Those that the user has reported: the backend may still list them for a while. */
  private readonly hidden = new Set<string>();
  /** The last answer was none: there may be photos that nobody knows of. */
  hasFailed = false;

  constructor(options: VesselPhotosOptions) {
    this.options = options;
  }

  /** None for another account than the one that was told. */
  of(mmsi: number): readonly VesselPhoto[] {
    if (this.reader !== this.options.account()) return [];
    return (this.known.get(mmsi) ?? []).filter(({ id }) => !this.hidden.has(id));
  }

  hide(id: string): void {
    this.hidden.add(id);
  }

  /** They are asked for with the next `load`. */
  retry(): void {
    this.hasFailed = false;
    this.lookedAt = Number.NEGATIVE_INFINITY;
  }

  /** Somebody looks at her: others may have added photos since. They are asked for with the next `load`. */
  lookAt(mmsi: number): void {
    const { now = Date.now } = this.options;
    this.answered = new Set([...this.answered].filter((one) => one !== mmsi));
    if (now() - this.askedAt >= GAP_MS) this.lookedAt = Number.NEGATIVE_INFINITY;
  }

  async load(mmsis: () => Iterable<number>): Promise<void> {
    const { rpc, account, now = Date.now } = this.options;
    const reader = account();
    const isOther = reader !== this.asker;
    if (reader === null || this.isLoading || (now() - this.lookedAt < GAP_MS && !isOther)) return;
    const asked = [...new Set(mmsis())].slice(0, ASKED_MAX);
    if (asked.length === 0) return;
    this.lookedAt = now();
    const isKnown = !isOther && asked.every((mmsi) => this.answered.has(mmsi));
    if (isKnown && now() - this.askedAt < AGAIN_MS) return;
    this.isLoading = true;
    this.answered = new Set();
    this.askedAt = now();
    this.asker = reader;
    const { data, error } = await rpc("ais_photos", { p_mmsis: asked });
    this.isLoading = false;
    // What another account may see is nothing to this one.
    if (account() !== reader) return;
    this.hasFailed = error !== null || !Array.isArray(data);
    if (error || !Array.isArray(data)) return;
    const known = new Map<number, VesselPhoto[]>();
    for (const row of data) {
      if (!isRecord(row) || !mmsiOf(row.mmsi) || typeof row.photo_id !== "string") continue;
      const photos = known.get(row.mmsi) ?? [];
      if (photos.length < SHOWN_MAX) photos.push({ id: row.photo_id, isMine: row.mine === true });
      known.set(row.mmsi, photos);
    }
    this.known = known;
    this.answered = new Set(asked);
    this.reader = reader;
  }
}

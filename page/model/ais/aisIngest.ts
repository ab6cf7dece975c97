// Shares what the receivers aboard hear with those who have none, while the user allows it.
import type { AisSnapshot, AisTarget } from "../../../src/data/ais/aisTarget.ts";
import { isRecord, parseJson } from "../../../src/json.ts";
import { keepRecent } from "../../../src/keepRecent.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import type { DeviceTexts } from "../../platform/deviceTexts.ts";

export const AIS_SHARING_KEY = "quillomarn:ais-sharing";
const SPENT_KEY = "quillomarn:ais-sharing-spent";

/** By Wi-Fi or cable vessels are shared often; other ways may cost the user money. */
const EVERY_MS = { free: 30_000, metered: 120_000 } as const;
const METERED_DAY_BYTES = 1_000_000;
const FREE_WAYS: ReadonlySet<string | null> = new Set(["wifi", "ethernet"]);
const BATCH_MAX = 512;
const TOLD_MAX = 2048;
const DAY_MS = 86_400_000;

export interface AisIngestOptions {
  readonly texts: DeviceTexts;
  readonly now?: () => number;
  /** Who is signed in; null: nobody, and nothing is sent. */
  readonly account: () => string | null;
  /** How this device reaches the internet: "none" when it does not, null when nobody can tell. */
  readonly way: () => string | null;
  /** Answers whether the service took it. */
  readonly send: (body: Uint8Array<ArrayBuffer>) => Promise<boolean>;
}

export class AisIngest {
  private readonly options: AisIngestOptions;
  private readonly changes = new Listeners<void>();
  /** The vessels with a report that nobody was told yet. */
  private readonly waiting = new Map<number, AisTarget>();
  /** The time of the last report that was sent, by vessel. */
  private readonly told = new Map<number, number>();
  private isOn: boolean;
  private isSending = false;
  private triedAt = Number.NEGATIVE_INFINITY;

  constructor(options: AisIngestOptions) {
    this.options = options;
    this.isOn = options.texts.getItem(AIS_SHARING_KEY) !== "0";
  }

  get enabled(): boolean {
    return this.isOn;
  }

  setEnabled(on: boolean): void {
    if (on === this.isOn) return;
    this.isOn = on;
    if (!on) this.waiting.clear();
    this.options.texts.setItem(AIS_SHARING_KEY, on ? "1" : "0");
    this.changes.tell();
  }

  onChange(hear: () => void): Release {
    return this.changes.add(hear);
  }

  /** Another account tells for itself. */
  accountChanged(): void {
    this.waiting.clear();
    this.told.clear();
  }

  /** What receivers aboard hear. The own boat and what came over the internet are never told. */
  heard(picture: AisSnapshot | null): void {
    if (!picture || !this.isOn || this.options.account() === null) return;
    const own = new Set(picture.own.map(({ mmsi }) => mmsi));
    for (const target of picture.targets) {
      const { mmsi, source, t } = target;
      if (source !== "local" || own.has(mmsi) || t <= (this.told.get(mmsi) ?? 0)) continue;
      keepRecent(this.waiting, mmsi, target, BATCH_MAX);
    }
    // Her number may have become known since.
    for (const mmsi of own) this.waiting.delete(mmsi);
  }

  async tick(): Promise<void> {
    const { options, waiting } = this;
    const account = options.account();
    const way = options.way();
    if (!this.isOn || this.isSending || waiting.size === 0 || account === null || way === "none") return;
    const isFree = FREE_WAYS.has(way);
    const now = (options.now ?? Date.now)();
    if (now - this.triedAt < (isFree ? EVERY_MS.free : EVERY_MS.metered)) return;
    this.triedAt = now;
    this.isSending = true;
    const batch = [...waiting.values()];
    waiting.clear();
    try {
      const body = await gzip(JSON.stringify({ targets: batch.map(sharedVessel) }));
      const day = Math.floor(now / DAY_MS);
      const spent = this.spentOn(day);
      const mayGo = this.isOn && options.account() === account && (isFree || spent + body.length <= METERED_DAY_BYTES);
      if (!mayGo) return;
      // Counted first: a request whose answer is lost has cost as much.
      if (!isFree) options.texts.setItem(SPENT_KEY, JSON.stringify({ day, bytes: spent + body.length }));
      if (!(await options.send(body))) return;
      for (const { mmsi, t } of batch) keepRecent(this.told, mmsi, t, TOLD_MAX);
    } catch (error) {
      console.warn("vessels heard here: not shared", error);
    } finally {
      this.isSending = false;
    }
  }

  private spentOn(day: number): number {
    const kept = parseJson(this.options.texts.getItem(SPENT_KEY));
    return isRecord(kept) && kept.day === day && isFiniteNumber(kept.bytes) ? kept.bytes : 0;
  }
}

/** Through whom aboard she was heard is nobody else's business. */
function sharedVessel(target: AisTarget): object {
  const { mmsi, lat, lon, t, cls, sog, cog, hdg, rot, status, accurate, name, callsign, type, dim, staticAt } = target;
  const st = staticAt === undefined ? {} : { name, callsign, type, dim, st: Math.floor(staticAt / 1000) };
  return { mmsi, lat, lon, t, cls, sog, cog, hdg, rot, nav: status, acc: accurate, ...st };
}

async function gzip(text: string): Promise<Uint8Array<ArrayBuffer>> {
  const packed = new Blob([text]).stream().pipeThrough(new CompressionStream("gzip"));
  return new Uint8Array(await new Response(packed).arrayBuffer());
}

// Whose wind was last heard.
import { t } from "../i18n/index.ts";
import { type InstrumentSnapshot, LOCAL_INSTRUMENTS, WIND_KEYS } from "../nmea/reading.ts";
import { freshMsOf, observationFresh } from "../time/freshness.ts";

export interface ReadingSource {
  readonly deviceId: string;
  readonly name: string;
}

/** The crew devices that relayed readings, by the readings' names. */
export type ReadingSources = { readonly [key: string]: ReadingSource | undefined };

interface HeardWind extends ReadingSource {
  /** When its newest reading was observed, monotonic ms. */
  readonly m: number;
}

const FORGOTTEN_MS = 600_000;

/** Remembers whose wind was last heard: a wind that falls silent is explained, and does not just vanish. */
export class ChosenInstrumentSource {
  private last: HeardWind | null = null;
  private readonly excluded = new Set<string>();

  /** `visible`: wind is shown. `why`: what stands in place of figures that are missing. */
  update(
    snapshot: InstrumentSnapshot,
    sources: ReadingSources,
    now: number,
    m: number,
  ): { readonly visible: boolean; readonly why: string } {
    let isHeard = false;
    for (const key of WIND_KEYS) {
      const reading = snapshot[key];
      if (!reading) continue;
      const deviceId = reading.deviceId ?? LOCAL_INSTRUMENTS;
      if (this.excluded.has(deviceId) || !observationFresh(reading, now, freshMsOf(key, reading))) continue;
      isHeard = true;
      const observedM = m - Math.max(0, now - reading.time);
      const { last } = this;
      if (last && observedM <= last.m) continue;
      const name = sources[key]?.name ?? (last?.deviceId === deviceId ? last.name : "");
      this.last = { deviceId, name, m: observedM };
    }
    if (this.last && m - this.last.m >= FORGOTTEN_MS) this.last = null;
    const { last } = this;
    if (isHeard || !last) return { visible: last !== null, why: "" };
    const s = Math.floor((m - last.m) / 1000);
    const why = last.name
      ? t("instruments.windNoneFrom", { name: last.name, s })
      : t("instruments.windNoneFromInstruments", { s });
    return { visible: true, why };
  }

  /** Its wind counts again. */
  include(deviceId: string): void {
    this.excluded.delete(deviceId);
  }

  /** Its wind counts no more; without an id only the memory goes. */
  forget(deviceId?: string): void {
    if (deviceId !== undefined) this.excluded.add(deviceId);
    if (deviceId === undefined || this.last?.deviceId === deviceId) this.last = null;
  }

  forgetCrew(): void {
    if (this.last && this.last.deviceId !== LOCAL_INSTRUMENTS) this.forget(this.last.deviceId);
  }
}

// The user's theme, followed through the day.
import { themeFlips } from "../../src/settings/themeFlips.ts";
import type { ChartLookName, Theme, ThemeChoice, ThemeRecord } from "../../src/settings/themeRecord.ts";
import { Listeners, type Release } from "../../storage/listeners.ts";
import { keepThemeRecord, readChartLook, readThemeRecord, showTheme, themeNow } from "./themeStorage.ts";

/** What each tap on the theme button leads to. */
const NEXT: Readonly<Record<ThemeChoice, ThemeChoice>> = { day: "night", night: "auto", auto: "day" };

/** Where the sun neither rises nor sets it is asked again after a day. */
const LOOK_DAYS = 1;
const DAY_MS = 86_400_000;

/** Daylight changes by a minute over this distance: nearer positions are not worth keeping. */
const MOVED_DEG = 0.25;

export class ThemeMode {
  private record = readThemeRecord();
  private look = readChartLook();
  private shown = themeNow(this.record);
  private flip: ReturnType<typeof setTimeout> | undefined;
  private readonly changes = new Listeners<Theme>();
  private readonly kept: (record: ThemeRecord) => void;

  /** `kept` hears the record now and whenever it changes: a desktop's window takes its first colour from it. */
  constructor(kept: (record: ThemeRecord) => void = () => {}) {
    this.kept = kept;
    showTheme(this.shown, this.look);
    kept(this.record);
    this.awaitFlip();
    // Timers sleep with the device.
    document.addEventListener("visibilitychange", () => this.follow());
  }

  get mode(): ThemeChoice {
    return this.record.mode;
  }

  get theme(): Theme {
    return this.shown;
  }

  /** Hears each change between day and night, and of the mode. */
  onChange(hear: (theme: Theme) => void): Release {
    return this.changes.add(hear);
  }

  setMode(mode: ThemeChoice): void {
    if (mode === this.record.mode) return;
    this.keep({ ...this.record, mode });
    this.show();
  }

  step(): void {
    this.setMode(NEXT[this.record.mode]);
  }

  /** Whose daylight the automatic mode follows. */
  setFix(lat: number, lon: number): void {
    const { at } = this.record;
    const isNear = at && Math.abs(at.lat - lat) < MOVED_DEG && Math.abs(at.lon - lon) < MOVED_DEG;
    if (!isNear) this.keep({ ...this.record, at: { lat, lon } });
    // Also where the device slept through a sunset with the page in view: its timer did too.
    if (themeNow(this.record) !== this.shown) this.follow();
  }

  setLook(look: ChartLookName): void {
    this.look = look;
    showTheme(this.shown, look);
  }

  private keep(record: ThemeRecord): void {
    this.record = record;
    this.awaitFlip();
    keepThemeRecord(record);
    this.kept(record);
  }

  private follow(): void {
    if (themeNow(this.record) !== this.shown) this.show();
    this.awaitFlip();
  }

  private awaitFlip(): void {
    clearTimeout(this.flip);
    const now = Date.now();
    const [next = now + LOOK_DAYS * DAY_MS] = themeFlips(this.record, now, LOOK_DAYS).flips;
    this.flip = setTimeout(() => this.follow(), next - now);
  }

  private show(): void {
    this.shown = themeNow(this.record);
    showTheme(this.shown, this.look);
    this.changes.tell(this.shown);
  }
}

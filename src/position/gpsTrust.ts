// Tells a measured position from one that a receiver holds or repeats: a frozen GPS never shows that the boat drags.
import { deltaLon } from "../geo.ts";
import { t } from "../i18n/index.ts";
import { isFiniteNumber } from "../numbers.ts";
import { FRESHNESS_MS } from "../time/freshness.ts";

export interface TimedPosition {
  readonly lat: number;
  readonly lon: number;
  readonly time: number;
}

/** Positions that repeat the first one, which began at `since`. */
export interface PositionRun {
  readonly lat: number;
  readonly lon: number;
  readonly since: number;
}

/** The receiver's own figures beside a fix: accuracy of position and speed, satellites used, carrier to noise. */
export interface ReceiverFigures {
  readonly acc?: unknown;
  readonly sAcc?: unknown;
  readonly sats?: unknown;
  readonly cn0?: unknown;
}

export interface SavedOwnRun extends PositionRun {
  readonly signal: string;
  /** When the figures last changed; -1 when they have not since the run began. */
  readonly signalAt: number;
}

export interface GpsHold {
  readonly since: number;
  /** The receiver works but pins its position; otherwise nothing in it moves at all. */
  readonly live: boolean;
  /** How strongly it hears its satellites, which is never the same for minutes, stands still as well. */
  readonly isDead?: true;
}

/** About a centimetre. */
const SAME_POSITION_DEG = 1e-7;
const OWN_GPS_FROZEN_MS = 60_000;
const OWN_GPS_SIGNAL_MS = 180_000;
const BOAT_FROZEN_MS = 10_000;
const BOAT_FROZEN_MIN_SOG_MPS = 0.5;

/** How long a stream of positions has repeated one. */
export class HeldPosition {
  run: PositionRun | null;

  constructor(run: PositionRun | null = null) {
    this.run = run;
  }

  /** Milliseconds since the first position of the run, 0 when this one begins a new run. */
  see({ lat, lon, time }: TimedPosition): number {
    // Compared with the first position of the run, never the last one, or a slow drift would look frozen.
    const { run } = this;
    const repeats =
      run !== null &&
      Math.abs(lat - run.lat) <= SAME_POSITION_DEG &&
      Math.abs(deltaLon(run.lon, lon)) <= SAME_POSITION_DEG &&
      time >= run.since;
    if (repeats) return time - run.since;
    this.run = { lat, lon, since: time };
    return 0;
  }

  reset(): void {
    this.run = null;
  }
}

const signalKey = ({ acc, sAcc, sats, cn0 }: ReceiverFigures) =>
  [acc, sAcc, sats, cn0].map((figure) => (isFiniteNumber(figure) ? String(figure) : "")).join("|");

/** This device's own GPS, whose receiver also says whether it is alive. */
export class OwnGpsTrack {
  private readonly held: HeldPosition;
  private signal = "";
  private signalAt = Number.NEGATIVE_INFINITY;

  constructor(saved: SavedOwnRun | null = null) {
    this.held = new HeldPosition(saved && { lat: saved.lat, lon: saved.lon, since: saved.since });
    if (!saved) return;
    this.signal = saved.signal;
    if (saved.signalAt !== -1) this.signalAt = saved.signalAt;
  }

  /** Null while the positions change, or have repeated for less than a minute. */
  see(position: TimedPosition, figures: ReceiverFigures): GpsHold | null {
    const heldMs = this.held.see(position);
    const key = signalKey(figures);
    if (heldMs === 0) this.signalAt = Number.NEGATIVE_INFINITY;
    else if (key !== this.signal) this.signalAt = position.time;
    this.signal = key;
    if (heldMs < OWN_GPS_FROZEN_MS) return null;
    const live = position.time - this.signalAt < OWN_GPS_SIGNAL_MS;
    const isDead = !live && heldMs >= OWN_GPS_SIGNAL_MS && isFiniteNumber(figures.cn0);
    return { since: position.time - heldMs, live, ...(isDead && { isDead }) };
  }

  get run(): SavedOwnRun | null {
    const { run } = this.held;
    return run && { ...run, signal: this.signal, signalAt: Number.isFinite(this.signalAt) ? this.signalAt : -1 };
  }
}

/** A GPS by its source's name as the user reads it. */
export function gpsName(whose: string): string {
  if (whose === t("core.source.self")) return t("core.gpsOfSelf");
  return whose === t("core.source.boat") ? whose : t("core.gpsOn", { whose });
}

/** The watch line about a GPS that holds its position. `whose` is the source's name as the user reads it. */
export function gpsHoldLine(hold: GpsHold, now: number, whose = t("core.source.self")): string {
  const min = Math.max(1, Math.floor((now - hold.since) / 60_000));
  return t(hold.live ? "core.gpsStuck" : "core.gpsStill", { gps: gpsName(whose), min });
}

/** Refuses a boat position that repeats although the boat makes way. */
export class BoatGpsTrust {
  private readonly held: HeldPosition;
  private readonly coarseM: number;
  private heldMs = 0;
  /** What she made good while the position repeated, by the receiver's own speed. */
  private ranM = 0;
  private told = { mps: 0, time: Number.NEGATIVE_INFINITY };

  /** `coarseM`: how far she may run before a good receiver tells another position. */
  constructor(coarseM = 0, run: PositionRun | null = null) {
    this.coarseM = coarseM;
    this.held = new HeldPosition(run);
  }

  accept(position: TimedPosition, speedMps?: number | null): boolean {
    const heldMs = this.held.see(position);
    // A speed that comes a moment after its position says no less.
    if (isFiniteNumber(speedMps)) this.told = { mps: speedMps, time: position.time };
    const speed = Math.abs(position.time - this.told.time) < FRESHNESS_MS.motion ? this.told.mps : 0;
    this.ranM = heldMs === 0 ? 0 : this.ranM + (speed * (heldMs - this.heldMs)) / 1000;
    this.heldMs = heldMs;
    return !(speed >= BOAT_FROZEN_MIN_SOG_MPS && heldMs >= BOAT_FROZEN_MS && this.ranM >= this.coarseM);
  }

  reset(): void {
    this.held.reset();
  }
}

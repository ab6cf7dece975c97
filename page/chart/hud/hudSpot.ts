// The charted depth at the boat while something else than this device's own GPS says where she is.
import type { AnchoringParams } from "../../../src/compute/anchoring/anchoringGeometry.ts";
import type { ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import { distanceM, type LatLon } from "../../../src/geo.ts";
import type { TideLookup } from "../../model/tide/tideLookup.ts";
import type { TideTime } from "../../model/tide/tideTime.ts";
import { tideStateOf } from "../compute/boatTide.ts";
import type { DepthProbes } from "../compute/depthProbes.ts";
import { depthStateOf } from "./depthReadout.ts";

const HUD_BOAT = "hud";
/** An answer for a place so far off is none for the boat. */
const REACH_M = 30;
const EVERY_MS = 1000;
/** A boat that rests is asked for again: the tide goes on. */
const AGED_MS = 10_000;
const MOVED_M = 3;

interface HudSpotParts {
  readonly probes: DepthProbes;
  readonly tide: TideLookup;
  readonly tideMs: TideTime;
  readonly params: () => AnchoringParams;
  /** Null: nothing is known of the place yet, or there is no place. */
  readonly show: (answer: ProbeAnswer | null) => void;
  /** An answer came, and with it another `nextAt`: a page at rest would not look at it again. */
  readonly wake: () => void;
}

export class HudSpot {
  private readonly parts: HudSpotParts;
  private spot: LatLon | null = null;
  private isInFlight = false;
  private askedAt = Number.NEGATIVE_INFINITY;
  private last: { readonly at: LatLon; readonly time: number; readonly isSettled: boolean } | null = null;

  constructor(parts: HudSpotParts) {
    this.parts = parts;
  }

  setHudSpot(spot: LatLon | null, now: number): void {
    const before = this.spot;
    this.spot = spot;
    if (!spot) {
      if (before) this.reset();
      return;
    }
    if (!before || distanceM(before, spot) > REACH_M) this.reset();
    else if (this.last && distanceM(this.last.at, spot) > REACH_M) {
      // She has left the depth that is shown behind while the next one is still being read.
      this.last = null;
      this.parts.show(null);
    }
    // The clock was set back.
    if (this.askedAt > now) this.askedAt = Number.NEGATIVE_INFINITY;
    if (!this.isInFlight && now - this.askedAt >= EVERY_MS && this.isDue(spot, now)) this.probeHudSpot();
  }

  /** The earliest time at which it must be asked again though nothing else happens; wall ms. */
  get nextAt(): number {
    if (!this.spot || this.isInFlight) return Number.POSITIVE_INFINITY;
    return Math.max(this.askedAt + EVERY_MS, this.last?.isSettled ? this.last.time + AGED_MS : 0);
  }

  private isDue(spot: LatLon, now: number): boolean {
    const { last } = this;
    return !last?.isSettled || last.time > now || now - last.time >= AGED_MS || distanceM(last.at, spot) > MOVED_M;
  }

  private reset(): void {
    this.parts.probes.drop("hud");
    this.isInFlight = false;
    this.askedAt = Number.NEGATIVE_INFINITY;
    this.last = null;
    this.parts.show(null);
  }

  readonly probeHudSpot = (): void => {
    const { spot, parts } = this;
    if (!spot) return;
    const { lon, lat } = spot;
    const now = Date.now();
    this.askedAt = now;
    this.isInFlight = true;
    const tide = tideStateOf(parts.tide.at(lon, lat), parts.tideMs(now));
    const fields = { lon, lat, boat: HUD_BOAT, params: parts.params(), tide };
    parts.probes.ask("hud", fields, (answer) => this.take(answer), this.probeHudSpot);
  };

  private take(answer: ProbeAnswer): void {
    this.isInFlight = false;
    this.parts.wake();
    if (!this.spot || distanceM(this.spot, answer) > REACH_M) return;
    const state = depthStateOf(answer);
    const isSettled = state !== "loading" && state !== "tide-pending";
    this.last = { at: { lon: answer.lon, lat: answer.lat }, time: Date.now(), isSettled };
    this.parts.show(answer);
  }
}

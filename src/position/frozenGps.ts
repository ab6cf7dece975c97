// Finds a frozen GPS of a boat under way: by the speed that it tells itself, and by this device's own GPS.
import { distanceM, type LatLon } from "../geo.ts";
import { BoatGpsTrust, HeldPosition } from "./gpsTrust.ts";

/** A receiver that tells two decimals of a minute repeats a position over 18 m each way. */
const COARSE_M = 27;
const REPEATS_MS = 60_000;

interface Fix extends LatLon {
  readonly time: number;
  readonly accuracy: number;
  readonly speed: number | null;
}

export class FrozenGps {
  /** The boat's GPS, and this device's, say that she makes way, and where she is not. */
  isBoatFrozen = false;
  isOwnFrozen = false;
  /** The boat's GPS has repeated one position for a minute, while this device went clearly away from where it was then. */
  isOutrun = false;
  private readonly boatTrust = new BoatGpsTrust(COARSE_M);
  private readonly ownTrust = new BoatGpsTrust(COARSE_M);
  private readonly boatRun = new HeldPosition();
  /** This device when the boat's GPS began to repeat. */
  private ownFrom: Fix | null = null;

  step(boat: Fix | null, own: Fix | null, loaM: number): void {
    this.isOwnFrozen = own !== null && !this.ownTrust.accept(own, own.speed);
    this.isBoatFrozen = boat !== null && !this.boatTrust.accept(boat, boat.speed);
    const heldMs = boat ? this.boatRun.see(boat) : 0;
    if (heldMs === 0) this.ownFrom = own;
    this.ownFrom ??= own;
    this.isOutrun = boat !== null && heldMs >= REPEATS_MS && this.hasOutrun(boat, own, loaM);
  }

  private hasOutrun(boat: Fix, own: Fix | null, loaM: number): boolean {
    const { ownFrom } = this;
    if (!own || !ownFrom || this.isOwnFrozen) return false;
    return distanceM(ownFrom, own) > loaM + boat.accuracy + Math.max(own.accuracy, ownFrom.accuracy);
  }
}

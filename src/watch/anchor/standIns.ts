// Whose the addresses of the network are that speak in place of the boat's own GPS.
import { distanceM, type LatLon } from "../../geo.ts";
import { RECEIVERS_MAX } from "../../nmea/receivers.ts";

/** This device's own GPS, aboard and good enough to say whether she lies in her circle. */
export interface OwnSighting extends LatLon {
  readonly accuracyM: number;
  readonly isInside: boolean;
  /** Monotonic. */
  readonly m: number;
}

/** Known to whoever dropped the anchor, surely another boat's, or a guess: hers with a new address, perhaps. */
export type Whose = "known" | "another boat's" | "guess";

/** Beyond what both may err, and the length of the boat. */
const APART_M = 30;

export class StandIns {
  /** Stood in already when the anchor was dropped: whoever did that saw its place. Empty for none. */
  known = "";
  private others: ReadonlySet<string> = new Set();
  /** Its place woke the crew, who hear of it from then on. */
  private told = "";

  whose(address: string): Whose {
    if (address === "" || address === this.known) return "known";
    return this.others.has(address) ? "another boat's" : "guess";
  }

  /**
   * One that lies well away from this device, which has the boat in her circle, is another boat's until the two agree.
   * Outside the circle this device may have gone ashore. Answers whether that is news.
   */
  compare(address: string, place: LatLon, own: OwnSighting, hullM: number): boolean {
    const apartM = distanceM(place, own) - 2 * own.accuracyM - hullM;
    const isOther = this.others.has(address);
    if (isOther ? apartM > 0 : apartM <= APART_M || !own.isInside) return false;
    const others = [...this.others].filter((other) => other !== address);
    this.others = new Set(isOther ? others : [...others, address].slice(-RECEIVERS_MAX));
    return true;
  }

  /** Whether the crew is told a guess: once it has woken them, also from inside the circle. */
  tells(address: string, wakes: boolean): boolean {
    if (wakes) this.told = address;
    return this.told === address;
  }

  anchorDropped(known: string): void {
    this.goOn(known, []);
    this.told = "";
  }

  /** After a restart. */
  goOn(known: string, others: readonly string[]): void {
    this.known = known;
    this.others = new Set(others);
  }

  get otherBoats(): readonly string[] {
    return [...this.others];
  }
}

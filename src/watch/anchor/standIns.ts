// Whose GPS it is that speaks in place of the boat's own.
import { distanceM, type LatLon } from "../../geo.ts";
import { RECEIVERS_MAX } from "../../nmea/receivers.ts";

/** Known to whoever dropped the anchor, surely another boat's, or a guess: hers with a new address, perhaps. */
export type Whose = "known" | "another boat's" | "guess";

/** This device's own GPS, aboard, and the circle that she lies in. */
export interface OwnSighting extends LatLon {
  readonly accuracyM: number;
  readonly hullM: number;
  readonly anchor: LatLon;
  readonly radiusM: number;
}

/** Two GPS of one boat differ by no more than her length and this, however coarse one of them is. */
const ERR_MAX_M = 30;

export class StandIns {
  /** Stood in already when the anchor was dropped: whoever did that saw its place. Empty for none. */
  known = "";
  /** Where the other boats lie that speak, by their addresses. */
  otherBoats: ReadonlyMap<string, LatLon> = new Map();

  /** A boat at anchor stays where she was told apart. One that has left that place may be this one, which drags. */
  whose(address: string, place: LatLon | undefined, radiusM: number): Whose {
    if (address === "" || address === this.known) return "known";
    const there = this.otherBoats.get(address);
    return there && place && distanceM(there, place) <= radiusM ? "another boat's" : "guess";
  }

  /**
   * While this device has the boat in her circle, whoever speaks from outside it is another boat. A place in the circle
   * may be hers: this device may be in the dinghy. Answers whether that is news.
   */
  compare(address: string, { lat, lon }: LatLon, own: OwnSighting): boolean {
    const { anchor, radiusM, hullM, accuracyM } = own;
    const place = { lat, lon };
    const isAboard = distanceM(place, own) <= hullM + Math.min(2 * accuracyM, ERR_MAX_M);
    const isOther = distanceM(anchor, own) <= radiusM && distanceM(anchor, place) > radiusM;
    if (!isAboard && !isOther) return false;
    const before = this.whose(address, place, radiusM);
    const others = [...this.otherBoats].filter(([other]) => other !== address);
    this.otherBoats = new Map(isAboard ? others : [...others, [address, place] as const].slice(-RECEIVERS_MAX));
    return this.whose(address, place, radiusM) !== before;
  }

  /** Also after a restart. */
  begin(known: string, otherBoats: StandIns["otherBoats"] = new Map()): void {
    this.known = known;
    this.otherBoats = otherBoats;
  }
}

// Whose GPS it is that speaks in place of the boat's own.
import { distanceM, type LatLon } from "../../geo.ts";
import { GUESSED, RECEIVERS_MAX } from "../../nmea/receivers.ts";

/** Known to whoever dropped the anchor, surely another boat's, or a guess: hers with a new address, perhaps. */
export type Whose = "known" | "another boat's" | "guess";

/** What this device's own GPS told aboard, when (monotonic), and the circle that she lies in. */
export interface OwnSighting extends LatLon {
  readonly m: number;
  readonly accuracyM: number;
  readonly hullM: number;
  readonly anchor: LatLon;
  readonly radiusM: number;
}

/** Where another boat lies. */
export interface OtherBoat extends LatLon {
  /** She is another boat wherever she goes. */
  readonly isForGood: boolean;
}

/** However coarse one of them is. */
const ERR_MAX_M = 30;
const FOR_GOOD_MS = 600_000;
const GAP_MS = 60_000;
/** A boat that swings by less lies where she lay. */
const SWING_M = 10;

/** Two GPS of one boat differ by no more than her length and their error. */
export const aboardM = (hullM: number, accuracyM: number): number => hullM + Math.min(2 * accuracyM, ERR_MAX_M);

/**
 * While the boat's own GPS is silent at anchor, an address that was never heard beside it may be hers, a new one. What it
 * tells is a guess: the source still counts as lost, and this device's own GPS overrules it while it has her in her circle
 * or finds that she drags. Whoever tells another place than this device is another boat: from outside the circle as long
 * as it stays there, and wherever it goes after ten minutes. One that tells the same place is a guess again.
 */
export class StandIns {
  /** Stood in already when the anchor was dropped: whoever did that saw its place. Empty for none. */
  known = "";
  /** The other boats that speak, by their addresses. */
  otherBoats = new Map<string, OtherBoat>();
  /** Since when and until when each was told apart from this one. Monotonic. */
  private readonly apart = new Map<string, { readonly sinceM: number; readonly lastM: number }>();

  /** A boat at anchor stays where she was told apart. One that has left that place may be this one, which drags. */
  whose(address: string, place: LatLon | undefined, radiusM: number): Whose {
    if (address === "" || address === this.known) return "known";
    const other = this.otherBoats.get(address);
    if (!other || !place) return "guess";
    return other.isForGood || distanceM(other, place) <= radiusM ? "another boat's" : "guess";
  }

  /**
   * While this device has the boat in her circle, whoever speaks from more than her length outside it is another boat.
   * One from nearer may be she, as this device may be in the dinghy, until they were apart for ten minutes. Answers
   * whether that is news.
   */
  compare(address: string, { lat, lon }: LatLon, own: OwnSighting): boolean {
    const { m, anchor, radiusM, hullM, accuracyM } = own;
    const place = { lat, lon };
    if (distanceM(place, own) <= aboardM(hullM, accuracyM)) return this.forget(address);
    if (distanceM(anchor, own) > radiusM) return false;
    const before = this.otherBoats.get(address);
    // One that was told apart for so long and never agreed is not hers. All the crew's guesses share one address.
    const isForGood = before?.isForGood || (address !== GUESSED && this.apartMs(address, m) >= FOR_GOOD_MS);
    if (!isForGood && distanceM(anchor, place) <= radiusM + hullM) return false;
    if (before?.isForGood === isForGood && distanceM(before, place) <= SWING_M) return false;
    this.otherBoats.delete(address);
    this.otherBoats.set(address, { ...place, isForGood });
    const [oldest = ""] = this.otherBoats.keys();
    if (this.otherBoats.size > RECEIVERS_MAX) this.forget(oldest);
    return true;
  }

  /** For how long it has been told apart, just now too. Two moments far from each other say nothing of the time between. */
  private apartMs(address: string, m: number): number {
    const before = this.apart.get(address);
    const sinceM = before && m - before.lastM <= GAP_MS ? before.sinceM : m;
    this.apart.set(address, { sinceM, lastM: m });
    return m - sinceM;
  }

  /** Answers whether it was taken for another boat's. */
  forget(address: string): boolean {
    this.apart.delete(address);
    return this.otherBoats.delete(address);
  }

  /** Also after a restart. */
  begin(known: string, otherBoats: StandIns["otherBoats"] = new Map()): void {
    this.known = known;
    this.otherBoats = otherBoats;
    this.apart.clear();
  }
}

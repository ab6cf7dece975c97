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
  /** Yet it last told the same place as this device. */
  readonly isNear?: true;
}

/** Since when and until when one told another place than this device, or the same. Monotonic. */
interface Spell {
  readonly isApart: boolean;
  readonly sinceM: number;
  readonly lastM: number;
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
 * as it stays there, and wherever it goes after ten minutes. One that tells the same place is a guess again: after those
 * ten minutes only once it did so for as long, as two boats at anchor swing near each other, or this device falls silent.
 */
export class StandIns {
  /** Stood in already when the anchor was dropped: whoever did that saw its place. Empty for none. */
  known = "";
  /** The other boats that speak, by their addresses. */
  otherBoats = new Map<string, OtherBoat>();
  private readonly spells = new Map<string, Spell>();

  /**
   * A boat at anchor stays where she was told apart. One that has left that place may be this one, which drags. `isSeen`:
   * this device has her in her circle now, and nothing depends on a guess.
   */
  whose(address: string, place: LatLon | undefined, radiusM: number, isSeen = false): Whose {
    if (address === "" || address === this.known) return "known";
    const other = this.otherBoats.get(address);
    if (!other || !place || (other.isNear && !isSeen)) return "guess";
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
    const before = this.otherBoats.get(address);
    const isApart = distanceM(place, own) > aboardM(hullM, accuracyM);
    if (isApart && distanceM(anchor, own) > radiusM) return false;
    const isLong = this.spellMs(address, isApart, m) >= FOR_GOOD_MS;
    if (!isApart) {
      if (isLong || !before?.isForGood) return this.forget(address);
      this.otherBoats.set(address, { ...before, isNear: true });
      return !before.isNear;
    }
    // All the crew's guesses share one address.
    const isForGood = before?.isForGood || (address !== GUESSED && isLong);
    if (!isForGood && distanceM(anchor, place) <= radiusM + hullM) return false;
    if (before?.isForGood === isForGood && !before.isNear && distanceM(before, place) <= SWING_M) return false;
    this.otherBoats.delete(address);
    this.otherBoats.set(address, { ...place, isForGood });
    const [oldest = ""] = this.otherBoats.keys();
    if (this.otherBoats.size > RECEIVERS_MAX) this.forget(oldest);
    return true;
  }

  /** For how long it has been so, just now too. What was not seen for a while was not apart meanwhile. */
  private spellMs(address: string, isApart: boolean, m: number): number {
    const before = this.spells.get(address);
    const goesOn = before?.isApart === isApart && (!isApart || m - before.lastM <= GAP_MS);
    const sinceM = goesOn ? before.sinceM : m;
    this.spells.set(address, { isApart, sinceM, lastM: m });
    return m - sinceM;
  }

  /** Answers whether it was taken for another boat's. */
  forget(address: string): boolean {
    this.spells.delete(address);
    return this.otherBoats.delete(address);
  }

  /** Also after a restart. */
  begin(known: string, otherBoats: StandIns["otherBoats"] = new Map()): void {
    this.known = known;
    this.otherBoats = otherBoats;
    this.spells.clear();
  }
}

// What one crew member's receiver hears, built again from the messages that came.
import { aisShown, isOwnCurrent } from "../../data/ais/aisShown.ts";
import type { AisOwnIdentity, AisSnapshot, AisTarget } from "../../data/ais/aisTarget.ts";
import { LocalAisTargetStore } from "../../data/ais/aisTargetStore.ts";
import { isRecord, listOf } from "../../json.ts";
import { sixBitBits } from "../../nmea/ais/sixBit.ts";
import { mmsiOf } from "../../nmea/aisRecord.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { ObservationClock } from "../../time/observationClock.ts";
import { Seen } from "../crew/seen.ts";
import { AIS_SEEN_MAX, type AisWireMessage, type AisWireOwn, messageKey, ownKey } from "./aisItem.ts";

/**
 * Bodies go in through take, which checks each entry, drops repeats and feeds the store; view and
 * identities read the store back at a given moment. Nothing is worked out between calls, so both
 * follow the clock they are given.
 */
export class AisHeard {
  private readonly store = new LocalAisTargetStore();
  private readonly seen = new Seen(AIS_SEEN_MAX);

  /** Takes a received body. A bad entry is passed over. */
  take(body: unknown): void {
    if (!isRecord(body)) return;
    for (const entry of listOf(body.o)) {
      const own = parseOwn(entry);
      // The key holds time, uncertainty and number, so an entry that comes again, as in a table
      // sent to late members, is not ingested twice. Parsing comes first, so a bad entry never
      // takes up a place among the seen ones.
      if (own && this.seen.fresh(ownKey(own))) this.store.ingestOwn(own.i, own.t, own.u);
    }
    for (const entry of listOf(body.m)) {
      const message = parseMessage(entry);
      if (!message || !this.seen.fresh(messageKey(message))) continue;
      const { t, u, o, c, f, p } = message;
      this.store.ingestRaw({ payload: p, fill: f, channel: c }, o, t, u);
    }
  }

  /** The vessels that the member hears; none before GPS time is known. `m`: monotonic ms. */
  view(m: number, clock: ObservationClock): Omit<AisTarget, "source">[] {
    const picture = this.picture(m, clock);
    // The source is stripped from each target, which is why the result type omits it.
    return picture ? aisShown(picture, m).map(({ target: { source: _, ...target } }) => target) : [];
  }

  /** The own boat's numbers that the member's receiver tells. */
  identities(m: number, clock: ObservationClock): AisOwnIdentity[] {
    const picture = this.picture(m, clock);
    return picture ? picture.own.filter((own) => isOwnCurrent(picture, own, m)) : [];
  }

  /**
   * Joins the stored targets with the clock's reading at m. Without a reading there is no picture,
   * and both callers answer with an empty list. GPS time is in ms, and `now` is the same moment in
   * seconds.
   */
  private picture(m: number, clock: ObservationClock): AisSnapshot | undefined {
    const now = clock.now(m);
    if (!now) return undefined;
    const { gpsTime, uncertaintyMs } = now;
    return {
      clock: { gpsTime, uncertaintyMs, at: m },
      now: gpsTime / 1000,
      receivedAt: m,
      ...this.store.current(gpsTime),
    };
  }
}

/**
 * A missing, negative or non-numeric uncertainty counts as 0 and does not cost the entry.
 */
const uncertaintyOf = (u: unknown): number => (isFiniteNumber(u) && u >= 0 ? u : 0);

function parseOwn(entry: unknown): AisWireOwn | undefined {
  if (!isRecord(entry) || !isFiniteNumber(entry.t) || !mmsiOf(entry.i)) return undefined;
  return { t: entry.t, u: uncertaintyOf(entry.u), i: entry.i };
}

/**
 * Time, fill bits and payload must hold, or the entry is dropped; the other fields have fallbacks.
 * Fill bits are checked before the payload because sixBitBits needs them to unpack it.
 */
function parseMessage(entry: unknown): AisWireMessage | undefined {
  if (!isRecord(entry)) return undefined;
  const { t, u, o, c, f, p } = entry;
  if (!isFiniteNumber(t) || !isFillBits(f) || typeof p !== "string" || !sixBitBits(p, f)) return undefined;
  return { t, u: uncertaintyOf(u), o: o === true, c: typeof c === "string" ? c : "", f, p };
}

/**
 * A payload character carries six bits, so at most five of them can be filling.
 */
const isFillBits = (f: unknown): f is number => Number.isInteger(f) && (f as number) >= 0 && (f as number) <= 5;

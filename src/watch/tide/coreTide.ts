// The tide at the boat: the page's word where it has one, else the core's own model.
import type { LatLon } from "../../geo.ts";
import { modelReaches } from "../../tide/heldWater.ts";
import { tideForStay } from "../../tide/tideFacts.ts";
import type { TideState } from "../../tide/tideModel.ts";
import type { ObservationClock } from "../../time/observationClock.ts";
import { hoursAhead } from "../../time/receiverUtc.ts";
import type { CoreHost, PartContext } from "../context.ts";
import type { CoreInput } from "../input.ts";
import type { CoreLogRow } from "../request.ts";
import { storedJson } from "../storedJson.ts";
import { OwnTide, type ResolvedTide, type TideBlocks } from "./ownTide.ts";
import { keeps, latLonOf, STAY_DEFAULT_H, type TideFact, type TideSource, tideFactFrom } from "./tideRecords.ts";

const TIDE_KV = "tide.fact";
const PENDING: TideState = { state: "unknown", why: "pending" };

type Store = Pick<CoreHost, "kvGet" | "kvPut">;

interface Answer {
  readonly lon: number;
  readonly lat: number;
  readonly ms: number;
  readonly fact: TideFact | null;
  readonly own: ResolvedTide | null;
  readonly tide: TideState;
}

export class CoreTide {
  private readonly store: Store;
  private readonly own: OwnTide;
  private fact: TideFact | null;
  private memo: Answer | null = null;
  private readonly clock: Pick<ObservationClock, "utcAheadMs" | "receivers">;
  /** The tide follows the sun and the moon, not a computer's clock that is some hours wrong. */
  utcAheadMs = 0;

  constructor(store: Store, blocks: TideBlocks, clock: Pick<ObservationClock, "utcAheadMs" | "receivers">) {
    this.store = store;
    this.clock = clock;
    this.fact = tideFactFrom(storedJson(store, TIDE_KV));
    this.own = new OwnTide(store, blocks);
  }

  /** Whether the tide that `at` gives can differ after this step. */
  step(c: PartContext, input: CoreInput, boat: LatLon | null): boolean {
    const aheadMs = this.clock.utcAheadMs(c);
    const isOtherHour = hoursAhead(aheadMs - this.utcAheadMs) !== 0;
    if (isOtherHour) this.utcAheadMs = aheadMs;
    return this.own.step(c, input, boat) || isOtherHour;
  }

  /** Takes the page's word. Answers whether it replaced another. */
  take(input: CoreInput, log: (row: CoreLogRow) => void): boolean {
    const fact = tideFactFrom(input);
    if (!fact) {
      log({ kind: "tide-refused", why: "no place" });
      return false;
    }
    if (JSON.stringify(fact) === JSON.stringify(this.fact)) return false;
    this.fact = fact;
    // A look ahead ends with the page.
    if (!keeps(this.store, TIDE_KV, { ...fact, clockOffsetMs: 0 })) log({ kind: "tide-keep-failed" });
    return true;
  }

  /** The tide at a place and a wall-clock moment. */
  at(lon: number, lat: number, wallMs: number): TideState {
    // Six hours off, a clock that was just set would have her aground at high water.
    if (this.clock.receivers.isAwaited) return PENDING;
    const ms = wallMs + this.utcAheadMs;
    const { fact, memo } = this;
    const own = this.own.held;
    if (memo && memo.lon === lon && memo.lat === lat && memo.ms === ms && memo.fact === fact && memo.own === own)
      return memo.tide;
    const tide = this.answer(lon, lat, ms);
    this.memo = { lon, lat, ms, fact, own, tide };
    return tide;
  }

  private answer(lon: number, lat: number, ms: number): TideState {
    const word = (from: TideFact | ResolvedTide | null): TideState | null =>
      from && modelReaches(latLonOf(from.place), lon, lat) ? this.told(from.source, ms) : null;
    const page = word(this.fact);
    if (page?.state === "known") return page;
    const own = word(this.own.held);
    // A page that finds no tide may read a release that lacks it.
    return page?.state === "none" && own?.state !== "known" ? page : (own ?? page ?? PENDING);
  }

  private told(source: TideSource, ms: number): TideState {
    if (source.state !== "known") return source;
    const { stayHours = STAY_DEFAULT_H, clockOffsetMs = 0 } = this.fact ?? {};
    return tideForStay(source.model, ms + clockOffsetMs, stayHours);
  }
}

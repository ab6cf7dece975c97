// Watches over a phone's GPS during a watch: has a silent request renewed, asks again for a refused one, and logs the gaps.
import { asText, isRecord, type JsonRecord, recordOf } from "../../../json.ts";
import type { CoreLogRow } from "../../request.ts";
import type { CoreOutput } from "../../watchState.ts";
import { STALL_MS } from "../guardTimings.ts";
import type { HostTimers } from "../shell/hostClock.ts";
import {
  doubledBackoff,
  FRESH_GPS_WATCHDOG,
  GPS_BACKOFF_MS,
  GPS_KICK_MS,
  GPS_RESUME_MS,
  type GpsWatchdogState,
  type GpsWatchFacts,
  gpsWatchdog,
  isWatchingGps,
  watchCounts,
} from "./gpsWatchdog.ts";

/** A GPS that is quiet for so long opens a gap. */
const GAP_MS = STALL_MS / 2;

/**
 * A stretch without fixes whose start is logged and whose end is not. output() opens it and
 * endGap() closes it, so at most one stands at a time.
 */
interface Gap {
  /** The last fix before it, monotonic. */
  readonly startM: number;
  /**
   * Becomes true once the core chimes for a NO_GPS stall while the gap is open, and stays so until
   * the gap ends.
   */
  readonly alarmed: boolean;
}

/** A refused hold of the location, and when it is asked again. */
interface HoldRetry {
  readonly hold: string;
  /**
   * The wait that led to atM. A further refusal of the same hold doubles it.
   */
  readonly backoffMs: number;
  readonly atM: number;
}

/**
 * What carry() hands to restore(). Its times are monotonic, so they mean something only under the
 * same monotonic clock. Timers are not in it: restore() sets them anew from the state and the
 * hold.
 */
export interface GpsWatchCarry {
  readonly state: GpsWatchdogState;
  readonly facts: GpsWatchFacts | null;
  readonly gpsAt: number;
  readonly gap: Gap | null;
  readonly hold?: HoldRetry | null;
  /** The engine ended before it could tell them. */
  readonly requests?: readonly GpsRequest[];
}

export type GpsRequest =
  | { readonly kind: "location"; readonly op: "renew"; readonly requestedAt: number }
  | { readonly kind: "location"; readonly op: "hold"; readonly hold: string }
  | { readonly kind: "event"; readonly name: "native-gps-gap-end"; readonly reason: string };

/**
 * Joins three inputs: the phone's reports through input(), fixes through fix(), and the core's
 * judgement through output(). Each may add rows and requests, which wait until take() fetches
 * them. The timers add to the same lists, so take() must also be called after a timer has run.
 */
export class GpsWatch {
  /**
   * Held by reference and read at each use, so t and m must be up to date before a call comes in
   * or a timer runs.
   */
  private readonly clock: { readonly t: number; readonly m: number };
  private readonly timers: HostTimers;
  private state = FRESH_GPS_WATCHDOG;
  private facts: GpsWatchFacts | null = null;
  private gpsAt = -1;
  private gap: Gap | null = null;
  private hold: HoldRetry | null = null;
  private timer: number | undefined;
  private holdTimer: number | undefined;
  private rows: CoreLogRow[] = [];
  private requests: GpsRequest[] = [];

  constructor(clock: { readonly t: number; readonly m: number }, timers: HostTimers) {
    this.clock = clock;
    this.timers = timers;
  }

  /** What the phone says of its location request. */
  input(raw: JsonRecord): void {
    if (raw.kind === "gps-watch") this.watches(recordOf(raw.facts));
    else if (raw.kind === "gps-renew-failed") this.renewFailed(raw.error);
    else if (raw.kind === "gps-hold") this.holdAnswered(asText(raw.hold) ?? "", raw.error);
  }

  /** The core is handed a fix. */
  fix(): void {
    // Set before the step, since schedule() counts the next check from gpsAt.
    this.gpsAt = this.clock.m;
    this.endGap("fix-resumed");
    this.step("fix");
  }

  /** The phone's location was switched off. */
  off(): void {
    this.endGap("gps-disabled");
  }

  /**
   * Opens a gap when the core reports a NO_GPS stall or a fix older than GAP_MS, which is 60
   * seconds: an age of 60 000 ms opens none, 60 001 does. Nothing opens while the GPS is off, no
   * watch counts or no request stands, because silence is then expected.
   */
  output({ liveness }: Pick<CoreOutput, "liveness">): void {
    const { facts, clock } = this;
    const gps = liveness?.gps;
    if (!gps || gps.off || facts === null || facts.requestedAt < 0 || !watchCounts(facts)) return;
    const isStalled = liveness?.stall === "NO_GPS";
    if (this.gap === null && (isStalled || gps.ageMs > GAP_MS)) {
      const startM = gps.lastFixM;
      this.gap = { startM, alarmed: false };
      const ageMs = Math.max(0, clock.m - startM);
      this.log("gps-gap", "start", { startTimeMs: this.wallAt(startM), ageMs, ...this.named() });
    }
    // Comes after the opening, so that one output which both opens the gap and chimes marks it as
    // alarmed at once.
    if (this.gap !== null && isStalled && liveness?.chimed) this.gap = { ...this.gap, alarmed: true };
  }

  /** The rows and requests since the last call. */
  take(): { readonly rows: readonly CoreLogRow[]; readonly requests: readonly GpsRequest[] } {
    // The filled lists go to the caller and new ones take their place, so later pushes do not
    // reach what was handed out.
    const { rows, requests } = this;
    this.rows = [];
    this.requests = [];
    return { rows, requests };
  }

  carry(): GpsWatchCarry {
    const { state, facts, gpsAt, gap, hold, requests } = this;
    return { state, facts, gpsAt, gap, hold, ...(requests.length > 0 && { requests }) };
  }

  restore(carry: GpsWatchCarry | null | undefined): void {
    if (!carry) return;
    this.state = carry.state;
    this.facts = carry.facts;
    this.gpsAt = carry.gpsAt;
    this.gap = carry.gap;
    this.hold = carry.hold ?? null;
    // Copied, because the list is pushed to later while the carried one is read-only.
    this.requests = [...(carry.requests ?? [])];
    this.schedule();
    this.scheduleHold();
  }

  /**
   * Turns a report into facts and keeps the time since when the request has stood. A request first
   * counted at 5000 and reported again at 9000 keeps 5000; if a report in between does not count
   * it, the time starts anew.
   */
  private watches(told: JsonRecord): void {
    const before = this.facts;
    const isSet = (field: string) => told[field] === true;
    const seen = {
      watchUsesGps: isSet("watchUsesGps"),
      anchor: isSet("anchor"),
      grounding: isSet("grounding"),
      sounder: isSet("sounder"),
      tracking: isSet("tracking"),
      providerOff: isSet("providerOff"),
      providerEnabled: told.providerEnabled !== false,
      request: asText(told.request) ?? "",
      requestedAt: -1,
    };
    const isRequested = isSet("registered") && seen.watchUsesGps && watchCounts(seen);
    const stoodSince = before?.requestedAt ?? -1;
    const requestedAt = isRequested ? (stoodSince >= 0 ? stoodSince : this.clock.m) : -1;
    const facts = { ...seen, requestedAt };
    this.facts = facts;
    // A first report also resets, as there is nothing before it to equal. The reset must come
    // before the observe below, which would otherwise judge the new request by the old one's
    // pending kick and backoff.
    if (before?.requestedAt !== requestedAt || before.providerOff !== facts.providerOff) this.step("reset");
    if (requestedAt < 0) this.endGap("watch-ended");
    this.step("observe");
  }

  private renewFailed(error: unknown): void {
    // Read and logged before the step, which clears the pending kick. The next kick is then
    // allowed backoffMs after the failed one: kicked at 100 000 with 60 000, not before 160 000,
    // and the wait after that is 120 000.
    const { pendingKickAt, pendingLastFixAt, backoffMs } = this.state;
    if (pendingKickAt >= 0) {
      const staleMs = pendingKickAt - pendingLastFixAt;
      this.log("gps-watchdog", "kick-failed", {
        ...this.named(),
        staleMs,
        resumeWindowMs: GPS_RESUME_MS,
        backoffMs,
        error: errorText(error),
      });
    }
    this.step("failed");
  }

  /**
   * An answer without an error ends the retries. Refusals of the same hold wait 60, 120, 240, 480
   * and then 600 seconds; a refusal of another hold starts at 60 again.
   */
  private holdAnswered(hold: string, error: unknown): void {
    const before = this.hold;
    this.hold = null;
    if (error !== null && error !== undefined) {
      const backoffMs = before?.hold === hold ? doubledBackoff(before.backoffMs) : GPS_BACKOFF_MS;
      this.hold = { hold, backoffMs, atM: this.clock.m + backoffMs };
      this.log("gps-watchdog", "hold-failed", {
        ...this.named(),
        hold,
        error: errorText(error),
        retryInMs: backoffMs,
      });
    }
    this.scheduleHold();
  }

  /**
   * Runs the watchdog once, keeps its new state and turns its event into a log row; a KICK also
   * asks the phone to renew. It reschedules after each step, because any of them may move the next
   * decision.
   */
  private step(op: Parameters<typeof gpsWatchdog>[0]): void {
    const { facts } = this;
    const { state, event } = gpsWatchdog(op, this.clock.m, this.state, facts, this.gpsAt);
    this.state = state;
    const { staleMs, resumeMs, resumeWindowMs, backoffMs } = event;
    const kickTimeMs = this.wallAt(event.kickAt);
    if (event.kind === "KICK") {
      // A KICK arises only while facts are set, so the fallback serves the type alone.
      this.requests.push({ kind: "location", op: "renew", requestedAt: facts?.requestedAt ?? -1 });
      const fields = { staleMs, resumeWindowMs, backoffIfNoFixMs: backoffMs };
      this.log("gps-watchdog", "kick", { ...this.named(), ...fields });
    } else if (event.kind === "RESUMED") {
      // The fix can come after the window but before the check that would call it missed: kicked
      // at 100 000 and resumed at 121 000 gives 21 000, which is outside the 20 000.
      const fields = { resumeMs, withinMs: resumeWindowMs, resumedWithinWindow: resumeMs <= resumeWindowMs };
      this.log("gps-watchdog", "resumed", { ...this.named(), kickTimeMs, ...fields });
    } else if (event.kind === "MISSED") {
      const fields = { noFixWithinMs: resumeWindowMs, staleMs, nextKickBackoffMs: backoffMs };
      this.log("gps-watchdog", "missed", { ...this.named(), kickTimeMs, ...fields });
    }
    this.schedule();
  }

  /** Wakes for the next decision. */
  private schedule(): void {
    const { facts, state, timers } = this;
    if (this.timer !== undefined) timers.clear(this.timer);
    this.timer = undefined;
    if (!isWatchingGps(facts) || facts.requestedAt < 0) return;
    // A pending kick is judged when its window ends. Otherwise the check waits for the backoff and
    // for 15 seconds of silence, whichever is later: with a fix at 50 000 and kicks allowed from
    // 180 000, it comes at 180 000.
    const at =
      state.pendingKickAt >= 0
        ? state.pendingKickAt + GPS_RESUME_MS
        : Math.max(state.nextAllowedKickAt, Math.max(this.gpsAt, facts.requestedAt) + GPS_KICK_MS);
    this.timer = timers.set(() => this.step("observe"), at - this.clock.m);
  }

  private scheduleHold(): void {
    const { hold, timers } = this;
    if (this.holdTimer !== undefined) timers.clear(this.holdTimer);
    this.holdTimer = undefined;
    if (hold === null) return;
    // The hold stays set after it is asked, so that a further refusal finds the backoff to double.
    const ask = () => this.requests.push({ kind: "location", op: "hold", hold: hold.hold });
    this.holdTimer = timers.set(ask, hold.atM - this.clock.m);
  }

  /**
   * Does nothing without an open gap, so callers need not check. The end goes out twice: as a log
   * row, and as an event whose reason holds the same fields as text.
   */
  private endGap(reason: string): void {
    const { gap, clock } = this;
    if (gap === null) return;
    this.gap = null;
    const fields = {
      startTimeMs: this.wallAt(gap.startM),
      endTimeMs: clock.t,
      durationMs: Math.max(0, clock.m - gap.startM),
      alarmed: gap.alarmed,
      reason,
      ...this.named(),
    };
    this.log("gps-gap", "end", fields);
    // Only the request is quoted, since it is free wording that may contain spaces.
    const told = Object.entries(fields).map(([name, value]) => `${name}=${name === "request" ? `"${value}"` : value}`);
    this.requests.push({ kind: "event", name: "native-gps-gap-end", reason: told.join(" ") });
  }

  /**
   * Names the running watches for a row, such as "anchor+tracking", or "none".
   */
  private named(): { readonly watches: string; readonly request: string } {
    const { facts } = this;
    const running = (["anchor", "grounding", "sounder", "tracking"] as const).filter((watch) => facts?.[watch]);
    return { watches: running.join("+") || "none", request: facts?.request ?? "" };
  }

  private log(kind: string, action: string, fields: object): void {
    this.rows.push({ kind, action, ...fields });
  }

  /** The wall clock's time of a monotonic one. */
  private wallAt(m: number): number {
    // A time ahead of the clock counts as now. With t at 1 000 000 and m at 50 000, a monotonic 45
    // 000 becomes 995 000.
    return this.clock.t - Math.max(0, this.clock.m - m);
  }
}

function errorText(error: unknown): string {
  if (!isRecord(error)) return String(error);
  return `${asText(error.class) ?? "Error"}: ${asText(error.message)}`;
}

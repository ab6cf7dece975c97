// Decides when a phone's location request, which has fallen silent during a watch, is to be renewed.

/** A request so long without a fix is renewed. */
export const GPS_KICK_MS = 15_000;
/** Fixes must resume within this time, else the renewal has failed. */
export const GPS_RESUME_MS = 20_000;
export const GPS_BACKOFF_MS = 60_000;
export const GPS_BACKOFF_MAX_MS = 600_000;

/** The running watches, and how the phone's location request stands. */
export interface GpsWatchFacts {
  /** The watches take this phone's GPS. */
  readonly watchUsesGps: boolean;
  readonly anchor: boolean;
  readonly grounding: boolean;
  readonly sounder: boolean;
  readonly tracking: boolean;
  readonly providerOff: boolean;
  readonly providerEnabled: boolean;
  /** The program's own words for its request, for the log. */
  readonly request: string;
  /** Since when the request has stood, monotonic; -1 when none counts. */
  readonly requestedAt: number;
}

/** Times are monotonic; -1 stands for none. */
export interface GpsWatchdogState {
  readonly pendingKickAt: number;
  /** The last fix that the pending kick was judged from. */
  readonly pendingLastFixAt: number;
  readonly nextAllowedKickAt: number;
  readonly backoffMs: number;
}

export interface GpsWatchdogEvent {
  readonly kind: "NONE" | "KICK" | "RESUMED" | "MISSED";
  readonly kickAt: number;
  readonly staleMs: number;
  readonly resumeMs: number;
  readonly resumeWindowMs: number;
  readonly backoffMs: number;
  readonly nextAllowedKickAt: number;
}

export interface GpsWatchdogStep {
  readonly state: GpsWatchdogState;
  readonly event: GpsWatchdogEvent;
}

export const FRESH_GPS_WATCHDOG: GpsWatchdogState = {
  pendingKickAt: -1,
  pendingLastFixAt: -1,
  nextAllowedKickAt: 0,
  backoffMs: GPS_BACKOFF_MS,
};
const NO_EVENT: GpsWatchdogEvent = {
  kind: "NONE",
  kickAt: -1,
  staleMs: 0,
  resumeMs: 0,
  resumeWindowMs: 0,
  backoffMs: 0,
  nextAllowedKickAt: 0,
};

/** A watch runs, or the track is recorded. */
export const watchCounts = (facts: GpsWatchFacts): boolean =>
  facts.anchor || facts.tracking || facts.grounding || facts.sounder;

export const isWatchingGps = (facts: GpsWatchFacts | null): facts is GpsWatchFacts =>
  facts !== null && watchCounts(facts) && facts.watchUsesGps && !facts.providerOff && facts.providerEnabled;

export const doubledBackoff = (backoffMs: number): number => Math.min(2 * backoffMs, GPS_BACKOFF_MAX_MS);

const missed = ({ backoffMs }: GpsWatchdogState, at: number): GpsWatchdogState => ({
  pendingKickAt: -1,
  pendingLastFixAt: -1,
  nextAllowedKickAt: at + backoffMs,
  backoffMs: doubledBackoff(backoffMs),
});

/** `gpsAt`: the last fix, monotonic, or -1. */
export function gpsWatchdog(
  op: "reset" | "observe" | "failed" | "fix",
  now: number,
  state: GpsWatchdogState,
  facts: GpsWatchFacts | null,
  gpsAt: number,
): GpsWatchdogStep {
  const { pendingKickAt, pendingLastFixAt } = state;
  const isPending = pendingKickAt >= 0;
  switch (op) {
    case "reset":
      return { state: FRESH_GPS_WATCHDOG, event: NO_EVENT };
    case "failed":
      return { state: isPending ? missed(state, pendingKickAt) : state, event: NO_EVENT };
    case "fix":
      return isPending && now <= pendingLastFixAt ? { state, event: NO_EVENT } : resumed(now, state);
    case "observe":
      return isWatchingGps(facts) ? observed(now, state, facts, gpsAt) : { state: FRESH_GPS_WATCHDOG, event: NO_EVENT };
  }
}

function resumed(now: number, { pendingKickAt }: GpsWatchdogState): GpsWatchdogStep {
  const nextAllowedKickAt = now + GPS_KICK_MS;
  const state = { ...FRESH_GPS_WATCHDOG, nextAllowedKickAt };
  if (pendingKickAt < 0) return { state, event: NO_EVENT };
  const resumeMs = Math.max(0, now - pendingKickAt);
  return {
    state,
    event: {
      ...NO_EVENT,
      kind: "RESUMED",
      kickAt: pendingKickAt,
      resumeMs,
      resumeWindowMs: GPS_RESUME_MS,
      nextAllowedKickAt,
    },
  };
}

function observed(now: number, state: GpsWatchdogState, facts: GpsWatchFacts, gpsAt: number): GpsWatchdogStep {
  const { pendingKickAt, pendingLastFixAt, nextAllowedKickAt, backoffMs } = state;
  if (pendingKickAt >= 0) {
    if (now - pendingKickAt < GPS_RESUME_MS) return { state, event: NO_EVENT };
    const next = missed(state, now);
    return {
      state: next,
      event: {
        kind: "MISSED",
        kickAt: pendingKickAt,
        staleMs: Math.max(0, now - pendingLastFixAt),
        resumeMs: GPS_RESUME_MS,
        resumeWindowMs: GPS_RESUME_MS,
        backoffMs,
        nextAllowedKickAt: next.nextAllowedKickAt,
      },
    };
  }
  const lastFixAt = Math.max(gpsAt, facts.requestedAt < 0 ? now : facts.requestedAt);
  const staleMs = now - lastFixAt;
  if (now < nextAllowedKickAt || staleMs < GPS_KICK_MS) return { state, event: NO_EVENT };
  return {
    state: { ...state, pendingKickAt: now, pendingLastFixAt: lastFixAt },
    event: {
      ...NO_EVENT,
      kind: "KICK",
      kickAt: now,
      staleMs,
      resumeWindowMs: GPS_RESUME_MS,
      backoffMs,
      nextAllowedKickAt,
    },
  };
}

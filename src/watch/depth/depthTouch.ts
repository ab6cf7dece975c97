// How a predicted touch of the keel is counted down, shown and worded, and which of two touches leads.

export interface DepthTouch {
  /** Seconds from `at` until the alarm keel, the draft and the wanted clearance, touches: 0 now, infinite never. */
  readonly sec: number;
  /** The same for the bare keel. */
  readonly bareSec: number;
  /** How far ahead was looked. */
  readonly horizonSec: number;
  /** The monotonic time that the judgement stands for. */
  readonly at: number;
  /** The boat is known to float, and the touch is only held for want of news. */
  readonly afloat: boolean;
}

/** A touch held for a boat that floats never counts down to nothing. */
const AFLOAT_FLOOR_SEC = 0.001;
/** Two counts closer than this are the same moment. */
const SAME_MOMENT_SEC = 1e-6;

export function heldTouchSec(sec: number, judgedMs: number, nowMs: number): number {
  return Number.isFinite(sec) ? Math.max(0, sec - Math.max(0, nowMs - judgedMs) / 1000) : sec;
}

export function countedSec(sec: number, elapsedMs: number): number {
  return heldTouchSec(sec, 0, elapsedMs);
}

/** Not a number when there is no count to show. */
export function shownSec(sec: number, elapsedMs: number, afloat: boolean): number {
  const counted = countedSec(sec, elapsedMs);
  return afloat && counted <= AFLOAT_FLOOR_SEC ? Number.NaN : counted;
}

/** A bare keel that touches no later than the alarm keel makes it a grounding. */
export function depthAlarmWord(alarmSec: number, bareSec: number): "AGROUND" | "SHALLOW" {
  return Number.isFinite(bareSec) && bareSec <= alarmSec + SAME_MOMENT_SEC ? "AGROUND" : "SHALLOW";
}

export function isAground(alarmSec: number, bareSec: number, elapsedMs: number, afloat: boolean): boolean {
  const alarm = shownSec(alarmSec, elapsedMs, afloat);
  const bare = countedSec(bareSec, elapsedMs);
  if (Number.isNaN(alarm) || !Number.isFinite(bare)) return false;
  return depthAlarmWord(alarm, afloat ? Math.max(AFLOAT_FLOOR_SEC, bare) : bare) === "AGROUND";
}

/** 0 when the touch lies at the horizon or beyond, 1 when it is now. */
export function urgency(sec: number, horizonSec: number, elapsedMs: number): number {
  if (!Number.isFinite(sec) || !(horizonSec > 0)) return 0;
  return Math.min(1, Math.max(0, 1 - countedSec(sec, elapsedMs) / horizonSec));
}

/** How long until the whole seconds shown, rounded up, next drop; -1 when they never do. */
export function nextCountChangeMs(sec: number, elapsedMs: number): number {
  const counted = countedSec(sec, elapsedMs);
  if (!Number.isFinite(counted) || counted <= 0) return -1;
  const next = Math.ceil(counted) - 1;
  // A millisecond later, so that the count has surely dropped; the small part forgives rounding.
  return Math.ceil((counted - next) * 1000 - 1e-6) + 1;
}

export function depthTiming(shown: number): "NO_TIME" | "NOW" | "IN" {
  if (!Number.isFinite(shown)) return "NO_TIME";
  return shown <= 0 ? "NOW" : "IN";
}

export function touchShown(touch: DepthTouch, m: number): number {
  return shownSec(touch.sec, m - touch.at, touch.afloat);
}

export function touchAground(touch: DepthTouch, m: number): boolean {
  return isAground(touch.sec, touch.bareSec, m - touch.at, touch.afloat);
}

/** A grounding leads shallow water; of two alike the sooner leads, and the first when they come together. */
export function firstMoreUrgent(aAground: boolean, aSec: number, bAground: boolean, bSec: number): boolean {
  if (aAground !== bAground) return aAground;
  const orNever = (sec: number) => (Number.isNaN(sec) ? Number.POSITIVE_INFINITY : sec);
  return orNever(aSec) <= orNever(bSec);
}

export function firstLeads(a: DepthTouch, b: DepthTouch, m: number): boolean {
  return firstMoreUrgent(touchAground(a, m), touchShown(a, m), touchAground(b, m), touchShown(b, m));
}

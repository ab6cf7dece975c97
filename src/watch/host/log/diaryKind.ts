// Which rows of the alarm and event log belong to a device's diary: starts, crashes, alarms, delays and errors.

const PEOPLE = /^(?:crew-|chat|call)/;
const HOLDS =
  /alarm|raise|silence|stand-down|watch-gap|service-arm|watchdog|stall|restart|restored|renderer-gone|^core-lag|^watch-core-/;
const EXACTLY = new Set([
  "page-error",
  "page-lost",
  "bug-report-send",
  "process-start",
  "host-exception",
  "trim-memory",
  "low-memory",
]);

export const isDiaryKind = (kind: string): boolean =>
  kind !== "alarm-log" && !PEOPLE.test(kind) && (HOLDS.test(kind) || EXACTLY.has(kind));

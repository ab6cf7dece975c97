// Times as the server writes them, in milliseconds.

const TIME = /^(\d{4})-(\d\d)-(\d\d)[T ](\d\d):(\d\d):(\d\d)(?:\.(\d+))?(?:Z|([+-])(\d\d):?(\d\d)?)?$/;

export const timeText = (ms: number): string => new Date(ms).toISOString();

/** Null: no time. A zone that is not given is UTC; what is finer than a millisecond is cut off. */
export function serverMs(text: unknown): number | null {
  const found = typeof text === "string" ? TIME.exec(text) : null;
  if (!found) return null;
  const [, year, month, day, hour, minute, second, fraction = "", sign, zoneHours, zoneMinutes] = found;
  const millis = Number(fraction.slice(0, 3).padEnd(3, "0"));
  const utc = Date.UTC(
    Number(year),
    Number(month) - 1,
    Number(day),
    Number(hour),
    Number(minute),
    Number(second),
    millis,
  );
  const zoneMs = (Number(zoneHours ?? 0) * 60 + Number(zoneMinutes ?? 0)) * 60_000;
  return sign === "-" ? utc + zoneMs : utc - zoneMs;
}

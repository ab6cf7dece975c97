// The hours of the night, in which nobody is told of posts and friends nearby.
import type { StepClock } from "../context.ts";

const FROM_H = 22;
const TO_H = 7;

export function isQuietHour({ t, z }: Pick<StepClock, "t" | "z">): boolean {
  const zoneMin = z ?? -new Date(t).getTimezoneOffset();
  const hour = new Date(t + zoneMin * 60_000).getUTCHours();
  return hour >= FROM_H || hour < TO_H;
}

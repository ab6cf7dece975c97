// The groups of instrument readings that devices relay to each other, as bits of a mask.

export const RELAY_GROUPS = [
  "position",
  "depth",
  "heading",
  "apparentWind",
  "trueWindAngle",
  "trueWindDirection",
  "stw",
  "waterTemperature",
  "pressure",
  "attitude",
] as const;

export type RelayGroup = (typeof RELAY_GROUPS)[number];

/** A kind of reading that is relayed. */
export type RelayedKey = RelayGroup | "motion";

export const ALL_GROUPS = (1 << RELAY_GROUPS.length) - 1;

// Flags above the groups, in the masks of what a device tells of itself

/** Its screen is on: it shows everything. */
export const WANT_LIVE = 1 << 10;
/** It takes the other device's own GPS fix. */
export const WANT_FIX = 1 << 11;
/** It says what it wants; an older build does not, and is sent everything. */
export const SPEAKS_WANTS = 1 << 12;
/** Its air pressure comes from the boat, not from a phone's own sensor. */
export const BOAT_PRESSURE = 1 << 13;

export function bit(group: RelayGroup): number {
  return 1 << RELAY_GROUPS.indexOf(group);
}

export function groupsIn(mask: number): RelayGroup[] {
  return RELAY_GROUPS.filter((group) => (mask & bit(group)) !== 0);
}

/** Course and speed travel with the position that they belong to. */
export function groupOf(key: RelayedKey): RelayGroup {
  return key === "motion" ? "position" : key;
}

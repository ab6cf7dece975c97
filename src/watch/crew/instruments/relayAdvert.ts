// What a device tells its crew of the boat's readings: what it has, what it needs and whose it takes.

/** Masks of `relayGroups.ts`, with its flags. */
export interface RelayAdvert {
  readonly have: number;
  readonly need: number;
  /** How many members it hears itself. */
  readonly reach: number;
  /** What it takes from each member, by member id. */
  readonly use: ReadonlyMap<string, number>;
}

/** What a member wants of this device. One that has not said wants everything. */
export interface MemberWants {
  /** Its screen is on. */
  readonly live: boolean;
  readonly groups: number;
  /** It takes this device's own GPS at the full rate. */
  readonly fix: boolean;
}

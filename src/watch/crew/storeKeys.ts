// The names of all crew records in the key-value store.

export const CREW_KV = {
  /** The crew: its document and keys. */
  crew: "crew.doc",
  /** What this device is in every crew. */
  self: "crew.self",
  /** Its key pair. */
  device: "crew.device",
  /** The last frame taken from each device. */
  highWaters: "crew.hw",
  session: "crew.session",
  /** The refresh under way: which token may have been used up. */
  refresh: "crew.session.refresh",
  backend: "crew.backend",
  /** What the server is still to be told of ended crews and removed members. */
  ends: "crew.ends",
  /** Schema tables received from newer builds. */
  tables: "crew.wire.tables",
  /** Which pages of this device's own positions there are. */
  history: "crew.history",
} as const;

/** One page of this device's own positions. */
export const historyPageKey = (page: number): string => `${CREW_KV.history}.${page}`;

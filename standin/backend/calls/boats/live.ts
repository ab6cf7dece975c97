// Where boats are: one device aboard publishes each of them.
import type { Feature } from "../../feature.ts";

export const live: Feature = {
  schema: [
    `CREATE TABLE boat_live (vessel TEXT PRIMARY KEY REFERENCES boats ON DELETE CASCADE, device TEXT,
      account TEXT REFERENCES accounts ON DELETE SET NULL, tier INTEGER NOT NULL DEFAULT 0, lease_at INTEGER,
      saved_at INTEGER NOT NULL DEFAULT 0, lon REAL, lat REAL, heading REAL, speed REAL, fixed_at INTEGER,
      seen_at INTEGER, placed_by TEXT REFERENCES accounts ON DELETE SET NULL, crew TEXT, call_token TEXT,
      track TEXT, track_at INTEGER) STRICT;
    CREATE INDEX boat_live_by_place ON boat_live (lat, lon);
    CREATE TABLE boat_starts (vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE, device TEXT NOT NULL,
      start INTEGER, at INTEGER NOT NULL, PRIMARY KEY (vessel, device)) STRICT`,
  ],
};

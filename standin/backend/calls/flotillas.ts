// Boats that sail together.
import { emptyAnswer, type Feature } from "../feature.ts";

/**
 * The primary key lets a boat stand once in each flotilla. Deleting the boat, the flotilla or its
 * owner's account removes the pairing, while deleting the captain's account only empties that
 * column.
 */
export const flotillas: Feature = {
  schema: [
    `CREATE TABLE flotillas (id TEXT PRIMARY KEY, name TEXT NOT NULL,
      owner TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, key TEXT NOT NULL, at INTEGER NOT NULL) STRICT;
    CREATE TABLE flotilla_boats (flotilla TEXT NOT NULL REFERENCES flotillas ON DELETE CASCADE,
      vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE, captain TEXT REFERENCES accounts ON DELETE SET NULL,
      at INTEGER NOT NULL, PRIMARY KEY (flotilla, vessel)) STRICT;
    CREATE INDEX flotilla_boats_by_vessel ON flotilla_boats (vessel)`,
  ],
  calls: { my_flotillas: emptyAnswer([]) },
};

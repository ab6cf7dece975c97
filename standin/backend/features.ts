// Everything that the subjects in `calls/` add, by name.
import * as subjects from "./calls/index.ts";
import type { Feature } from "./feature.ts";
import { syncedTable } from "./store/syncedTables.ts";

/**
 * Pairs of a subject's export name and its feature. The name is needed only for the error below,
 * which has to say where a clash came from.
 */
export const FEATURES: readonly (readonly [subject: string, feature: Feature])[] = Object.entries(subjects);

/** Two subjects with the same name for a thing would hide one another. */
function joined<Thing>(
  thingsOf: (feature: Feature) => Readonly<Record<string, Thing>> | undefined,
): Map<string, Thing> {
  const all = new Map<string, Thing>();
  for (const [subject, feature] of FEATURES) {
    for (const [name, thing] of Object.entries(thingsOf(feature) ?? {})) {
      // This runs while the module loads, so a clash stops the program at its start and not at
      // some later call.
      if (all.has(name)) throw new Error(`${subject}: "${name}" stands in another subject too`);
      all.set(name, thing);
    }
  }
  return all;
}

export const CALLS = joined(({ calls }) => calls);
export const BUCKETS = joined(({ buckets }) => buckets);
export const SERVICES = joined(({ services }) => services);
export const COMMANDS = joined(({ commands }) => commands);
export const SYNCED = joined(({ synced }) => synced);
export const TABLES = joined(({ tables }) => tables);
// Has to come after both maps are filled: each synced table is also a table, made here from its
// columns.
for (const [name, columns] of SYNCED) TABLES.set(name, syncedTable(name, columns));

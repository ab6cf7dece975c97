// Everything that the subjects in `calls/` add, by name.
import * as byName from "./calls/index.ts";
import { syncedTable } from "./store/syncedTables.ts";
import type { Subject } from "./subject.ts";

/**
 * The export names of `calls/index.ts` serve as the subjects' names.
 */
export const SUBJECTS: readonly (readonly [name: string, subject: Subject])[] = Object.entries(byName);

/** Two subjects with the same name for a thing would hide one another. */
function joined<Thing>(
  thingsOf: (subject: Subject) => Readonly<Record<string, Thing>> | undefined,
): Map<string, Thing> {
  const all = new Map<string, Thing>();
  for (const [within, subject] of SUBJECTS) {
    for (const [name, thing] of Object.entries(thingsOf(subject) ?? {})) {
      // The maps below are made while this module loads, so a name used twice stops the start
      // instead of failing at a later request.
      if (all.has(name)) throw new Error(`${within}: "${name}" stands in another subject too`);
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
// From here on a synced table is served like the others. Its columns alone are declared by the
// subject; syncedTable supplies reading and inserting.
for (const [name, columns] of SYNCED) TABLES.set(name, syncedTable(name, columns));

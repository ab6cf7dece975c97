// The store that a host's core begins from, with what the host must tell of its damage.
import { CREW_KV } from "../watch/crew/storeKeys.ts";
import type { CoreInput } from "../watch/input.ts";
import { SlotFileKv, type StoreFiles } from "./slotFileKv.ts";

export interface StoreDamage {
  /** For the core. */
  readonly input: CoreInput;
  /** What is left of the store may lack the last word on whether an anchor watch was set. */
  readonly isWatchUnknown: boolean;
}

export interface HostStore {
  readonly store: SlotFileKv;
  /** Null for a store that is whole, or new. */
  readonly damage: StoreDamage | null;
}

/**
 * The only way in which a host opens its store: whoever hosts a core is asked for the damage. `snapshot`: where the
 * core's restart record is kept; `running`: where the host keeps what was watched, if it does. A full disk takes both, and
 * what a device must store before it tells its crew anything.
 */
export function openHostStore(files: StoreFiles, snapshot: string, running?: string): HostStore {
  const watch = running === undefined ? [snapshot] : [snapshot, running];
  const store = new SlotFileKv(files, [...watch, CREW_KV.crew, CREW_KV.self]);
  if (!store.isDamaged) return { store, damage: null };
  const input = { kind: "host", event: "storage-damaged", store: store.mayLack(snapshot) ? "snapshot" : "kv" };
  return { store, damage: { input, isWatchUnknown: watch.every((key) => store.mayLack(key)) } };
}

// The store that a host's core begins from, with what the host must tell of its damage.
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
 * core's restart record is kept; `running`: where the host keeps what was watched, if it does. A full disk takes both.
 */
export function openHostStore(files: StoreFiles, snapshot: string, running?: string): HostStore {
  const vital = running === undefined ? [snapshot] : [snapshot, running];
  const store = new SlotFileKv(files, vital);
  if (!store.isDamaged) return { store, damage: null };
  const input = { kind: "host", event: "storage-damaged", store: store.mayLack(snapshot) ? "snapshot" : "kv" };
  return { store, damage: { input, isWatchUnknown: vital.every((key) => store.mayLack(key)) } };
}

// A key-value store in memory, for tests of what a page keeps on its device.
import type { KvStore } from "../../storage/database.ts";

export function madeKv(): KvStore {
  const values = new Map<string, unknown>();
  return {
    get: async (key) => values.get(key),
    keys: async () => [...values.keys()],
    values: async () => [...values.values()],
    entries: async () => [...values],
    put: async (key, value) => Boolean(values.set(key, value)),
    putAll: async (pairs) => {
      for (const [key, value] of pairs) values.set(key, value);
      return true;
    },
    delete: async (...keys) => {
      for (const key of keys) values.delete(key);
      return true;
    },
  };
}

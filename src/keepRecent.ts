// How maps keep only their most recent items.

/** Puts an item last, and lets the first ones go beyond the limit. */
export function keepRecent<Key, Item>(map: Map<Key, Item>, key: Key, item: Item, limit: number): void {
  map.delete(key);
  map.set(key, item);
  for (const oldest of map.keys()) {
    if (map.size <= limit) return;
    map.delete(oldest);
  }
}

/** For a map in no order of time: lets the item go that has the earliest. */
export function dropOldest<Key, Item>(map: Map<Key, Item>, timeOf: (item: Item) => number): void {
  let oldest: readonly [key: Key, time: number] | undefined;
  for (const [key, item] of map) {
    const time = timeOf(item);
    if (!oldest || time < oldest[1]) oldest = [key, time];
  }
  if (oldest) map.delete(oldest[0]);
}

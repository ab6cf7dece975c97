// The one way in which a map keeps only its most recent items.

/** Puts an item last, and lets the first ones go beyond the limit. */
export function keepRecent<Key, Item>(map: Map<Key, Item>, key: Key, item: Item, limit: number): void {
  map.delete(key);
  map.set(key, item);
  for (const oldest of map.keys()) {
    if (map.size <= limit) return;
    map.delete(oldest);
  }
}

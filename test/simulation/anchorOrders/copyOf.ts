// Copies a made-up crew as it stands, so that each of several events can follow from there.

/** Never changed in place, in whatever object they stand: a copy has the same. */
const SHARED: ReadonlySet<string> = new Set([
  ...["kept", "textOf", "spans", "raises", "settings", "recent", "bursts", "notices", "lastEnded", "vault", "item"],
  ...["taken", "own", "refusedEnds", "ended"],
]);

export function copyOf<T>(value: T, copies = new Map<object, object>()): T {
  if (typeof value !== "object" || value === null) return value;
  const known = copies.get(value);
  if (known) return known as T;
  // It only saves work.
  if (value instanceof WeakMap) return new WeakMap() as T;
  if (value instanceof Set) return new Set(value) as T;
  const copy: object = Array.isArray(value)
    ? []
    : value instanceof Map
      ? new Map()
      : Object.create(Object.getPrototypeOf(value));
  copies.set(value, copy);
  if (value instanceof Map) {
    for (const [key, entry] of value) (copy as Map<unknown, unknown>).set(key, copyOf(entry, copies));
    return copy as T;
  }
  for (const key of Object.keys(value)) {
    const field: unknown = Reflect.get(value, key);
    Reflect.set(copy, key, SHARED.has(key) ? field : copyOf(field, copies));
  }
  return copy as T;
}

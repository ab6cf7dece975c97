// The version key of a parsed registry: what was made from one registry is known by it.
import type { BathyRegistry } from "./registry.ts";

/** A hash of 53 bits over the text's code units, as base 36. */
export function textHash(text: string): string {
  let a = 0xdeadbeef;
  let b = 0x41c6ce57;
  for (let i = 0; i < text.length; i += 1) {
    const unit = text.charCodeAt(i);
    a = Math.imul(a ^ unit, 2654435761);
    b = Math.imul(b ^ unit, 1597334677);
  }
  a = Math.imul(a ^ (a >>> 16), 2246822507) ^ Math.imul(b ^ (b >>> 13), 3266489909);
  b = Math.imul(b ^ (b >>> 16), 2246822507) ^ Math.imul(a ^ (a >>> 13), 3266489909);
  return ((b & 0x1fffff) * 2 ** 32 + (a >>> 0)).toString(36);
}

const versions = new WeakMap<BathyRegistry, string>();

export function manifestVersion(registry: BathyRegistry): string {
  let version = versions.get(registry);
  if (version === undefined) {
    version = textHash(JSON.stringify(registry));
    versions.set(registry, version);
  }
  return version;
}

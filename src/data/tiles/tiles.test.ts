/*
 * Checks the tile grid's arithmetic, the cache's weights and order of eviction, and the actions
 * run when memory is short. `held` sets entries in the order given, so the first is the oldest.
 * Steps within a test build on one another, so their order matters.
 */
import { describe, expect, test } from "vitest";
import { letGo, whenMemoryShort } from "./memoryShort.ts";
import { coverRange, tilePixelM, wrapTileX } from "./tileGrid.ts";
import { TileLru } from "./tileLru.ts";

test("the tile grid", () => {
  expect([wrapTileX(-1, 3), wrapTileX(8, 3)]).toEqual([7, 0]);
  expect(tilePixelM(0, 0)).toBeCloseTo(156_543.03, 2);
  // East 190 lies at column 8.2, kept unwrapped as 8; latitude 89 counts as on the north edge, row
  // 0.
  expect(coverRange([170, 0.1, 190, 89], 3)).toEqual({ x0: 7, x1: 8, y0: 0, y1: 3 });
  // Tile edges on both sides: no column beyond them.
  expect(coverRange([-90, -10, 0, 10], 2)).toEqual({ x0: 1, x1: 1, y0: 1, y1: 2 });
  // Without the lower bound `x0`, a box of no width on an edge would end at column 4.
  expect(coverRange([45, 10, 45, 10], 3)).toEqual({ x0: 5, x1: 5, y0: 3, y1: 3 });
});

describe("the tile cache", () => {
  const held = (entries: readonly (readonly [string, number])[]) => {
    const cache = new TileLru<Uint8Array>();
    for (const [key, length] of entries) cache.set(key, new Uint8Array(length));
    return cache;
  };

  test("weighs keys and bodies", () => {
    const cache = held([["k".repeat(20), 1000]]);
    // 64 for the entry, 2 × 20 for the key, 1000 for the body.
    expect(cache.bytes).toBe(1104);
    cache.set("k".repeat(20), new Uint8Array(10));
    expect(cache.bytes).toBe(114);
    const words = new TileLru<string>((word) => word.length);
    words.set("ab", "four");
    expect(words.bytes).toBe(72);
  });

  test("lets the oldest go first and pinned ones last", () => {
    const cache = held([
      ["a", 10],
      ["b", 10],
      ["c", 10],
      ["d", 10],
    ]);
    cache.pin(["a", "z"]);
    expect([cache.pinnedBytes, cache.touch("b")?.length, cache.get("c")?.length]).toEqual([76, 10, 10]);
    // One of four entries of 76 must go: `a` is pinned, `b` was touched, and `get` did not renew
    // `c`.
    cache.trim(3 * 76);
    expect([...cache.keys()]).toEqual(["a", "d", "b"]);
    cache.set("z", new Uint8Array(10));
    cache.trim(cache.pinnedBytes);
    expect([...cache.keys()]).toEqual(["a", "z"]);
    cache.trim(100);
    expect([[...cache.keys()], cache.bytes, cache.pinnedBytes]).toEqual([["z"], 76, 76]);
    cache.clear();
    cache.set("a", new Uint8Array(0));
    // The pin on `a` outlives `clear`, so its 64 + 2 bytes count as pinned again.
    expect([cache.size, cache.bytes, cache.pinnedBytes]).toEqual([1, 66, 66]);
  });
});

test("short of memory, what is at work may let go of less", () => {
  const gone: string[] = [];
  const stay = whenMemoryShort(() => gone.push("idle"));
  const work = whenMemoryShort(() => gone.push("any"), true);
  letGo(true);
  letGo();
  stay();
  letGo();
  work();
  letGo();
  expect(gone).toEqual(["any", "idle", "any", "any"]);
});

/*
 * Opens a core from a stored JSON record and checks that it gives the same record back and still
 * shows its anchor and track. It also holds the parts that offer `takePersist` to exactly the
 * names in `KEPT_PARTS`.
 */
import { expect, test } from "vitest";
import type { CoreHost } from "../context.ts";
import { create } from "./idleWatchCore.ts";
import { KEPT_PARTS, makeParts } from "./parts.ts";
import storedRecord from "./storedRecord.json" with { type: "json" };

const HOST: CoreHost = { kvGet: () => null, kvPut: () => true, random: (count) => new Uint8Array(count) };

test("the restart record of a night at anchor opens, and is written back as it was", () => {
  const core = create({}, storedRecord, HOST);
  // Comparing the text, not the objects, also pins the order of the keys.
  expect(JSON.stringify(core.snapshot())).toBe(JSON.stringify(storedRecord));
  const clock = { t: 1_782_943_230_000, m: 30_000 };
  expect(core.step({ kind: "wake", ...clock }).state).toMatchObject({
    drag: { anchor: { lat: 43.5, lon: 16.25 }, radius: 35 },
    track: { boat: true },
  });
});

test("every part that can be kept is in the record", () => {
  const parts = Object.entries(makeParts({}, HOST));
  const kept = parts.flatMap(([name, part]) => (part !== null && "takePersist" in part ? [name] : []));
  expect(kept.sort()).toEqual([...KEPT_PARTS].sort());
});

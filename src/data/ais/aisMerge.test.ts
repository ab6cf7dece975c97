/*
 * Tests how pictures from the internet feed and from boats become one, at a fixed present of 1000
 * s. Targets are made by their age before that present, so a case reads as a difference between
 * ages. The merged picture is then compared field by field, as far as the case needs it.
 */
import { expect, test } from "vitest";
import { mergeAisSnapshots } from "./aisMerge.ts";
import type { AisSnapshot, AisTarget } from "./aisTarget.ts";

const NOW_MS = 1_000_000;
const NOW_S = NOW_MS / 1000;

/**
 * Motion fields are left absent, which means not held, unlike null.
 */
function target(mmsi: number, ageS: number, more: Partial<AisTarget> = {}): AisTarget {
  const nothing = { cls: null, name: null, callsign: null, type: null, dim: null };
  return { mmsi, lat: 1, lon: 2, t: NOW_S - ageS, source: "local", ...nothing, ...more };
}

function picture(...targets: AisTarget[]): AisSnapshot {
  return { now: NOW_S, receivedAt: NOW_MS, targets, own: [] };
}

const crowd = { source: "crowd" } as const;

test("nothing in, nothing out", () => {
  expect(mergeAisSnapshots(null, [null, undefined], NOW_MS)).toBeNull();
  // At exactly 600 s a target is gone, since its age must be less than that.
  expect(mergeAisSnapshots(picture(target(1, 600)), picture(), NOW_MS)).toBeNull();
});

test.each([
  [3, "local"],
  [5, "local"],
  [6, "crowd"],
])("an internet report %d s newer gives the target of source %s", (newerS, source) => {
  const internet = picture(target(1, 1, { ...crowd, name: "OLD", callsign: "PD1", staticAt: 1 }));
  const local = picture(target(1, 1 + newerS, { name: "TERN", staticAt: 2 }));
  const merged = mergeAisSnapshots(internet, local, NOW_MS);
  // The name is the newer one (2 after 1) whichever report is chosen, and the callsign is filled
  // up from the older.
  expect(merged?.targets).toMatchObject([{ source, name: "TERN", callsign: "PD1", staticAt: 2 }]);
});

test("what the chosen report lacks comes from others of the same moment, the newest first", () => {
  const own = picture(target(1, 0, { sog: null }));
  const near = picture(target(1, 4, { hdg: 90, sog: 5, cls: "B" }));
  const far = picture(target(1, 6, { cog: 45, hdg: 1 }));
  const [merged] = mergeAisSnapshots(null, [own, far, near], NOW_MS)?.targets ?? [];
  // `near` is 4 s behind and fills gaps, `far` is 6 s behind and gives nothing. The null speed
  // counts as reported, so 5 does not replace it.
  expect(merged).toMatchObject({ sog: null, hdg: 90, cls: "B", t: NOW_S });
  expect(merged).not.toHaveProperty("cog");
  expect(merged).not.toHaveProperty("staticAt");
});

test("names come from vessels long gone and from those who know them, sizes only from reports", () => {
  const gone = picture(target(1, 700, { type: 36, staticAt: 5 }));
  const known = () => ({ mmsi: 1, time: 9, name: "TERN", callsign: null, type: 70, dim: [1, 1, 1, 1] as const });
  const merged = mergeAisSnapshots(picture(target(1, 0, crowd)), gone, NOW_MS, undefined, known);
  // The type 70 of `known` is dropped before merging, so 36 comes from the vessel heard 700 s ago.
  expect(merged?.targets).toMatchObject([{ name: "TERN", type: 36, dim: null, staticAt: 9 }]);
});

test("the own boat, known to any receiver, is hidden from all", () => {
  const own = [{ mmsi: 7, time: NOW_MS - 1000, uncertaintyMs: 0 }];
  // A day old, this identity no longer counts, so vessel 1 stays in sight.
  const past = [{ mmsi: 1, time: NOW_MS - 86_400_000, uncertaintyMs: 0 }];
  const merged = mergeAisSnapshots(
    picture(target(7, 0, crowd), target(1, 0, crowd)),
    [
      { ...picture(), own },
      { ...picture(), own: past },
    ],
    NOW_MS,
  );
  expect(merged).toMatchObject({ own, targets: [{ mmsi: 1 }], now: NOW_S, receivedAt: NOW_MS });
});

test("the clock given ages every picture", () => {
  const clock = { gpsTime: NOW_MS + 550_000, at: NOW_MS, uncertaintyMs: 1000 };
  // With the clock 550 s ahead and 1 s unsure, the ages 48 and 49 become 599 and 600, and 600 is
  // gone.
  const merged = mergeAisSnapshots(picture(target(1, 48), target(2, 49)), null, NOW_MS, clock);
  expect(merged).toMatchObject({ clock, targets: [{ mmsi: 1 }] });
  expect(merged?.targets).toHaveLength(1);
});

import { expect, test } from "vitest";
import type { AnchorSource } from "../../../src/watch/anchor/anchorSource.ts";
import type { PositionSources } from "../position/sourcePositions.ts";
import { heardGps } from "./heardGps.ts";

const NOW = 1_750_000_000_000;
const SELF: AnchorSource = { kind: "self" };
const BOAT: AnchorSource = { kind: "boat" };

test.each([
  ["a computer without a GPS watches by the boat's", { boat: 1000 }, SELF, BOAT],
  ["a device where no instrument tells a position watches by its own", { own: 1000 }, null, SELF],
  ["where both are heard the boat's counts", { boat: 1000, own: 1000 }, null, BOAT],
  ["the one that is judged already stays", { boat: 1000, own: 1000 }, SELF, SELF],
  ["none watches by what was heard long ago", { boat: 60_000, own: 60_000 }, SELF, undefined],
])("%s", (_, ages: { readonly boat?: number; readonly own?: number }, watched, source) => {
  const fix = (ageMs: number | undefined) =>
    ageMs === undefined ? null : { lat: 46.8, lon: -30, time: NOW - ageMs, accuracy: 5 };
  const sources = {
    state: () => ({ instruments: { ...(ages.boat && { position: fix(ages.boat) }) } }),
    own: () => fix(ages.own),
  } as unknown as PositionSources;
  expect(heardGps(sources, NOW, watched)?.source).toEqual(source);
});

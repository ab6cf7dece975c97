/*
 * Checks which GPS is picked for an anchor out of made-up positions of the boat, this device and
 * one crew member. Each row gives their ages and whether they are ashore, then the source watched
 * so far and the one expected; undefined means that none is fit. A row without a watched source
 * goes to `heardGps`, the others to `gpsToWatchBy`, which also considers the crew.
 */
import { expect, test } from "vitest";
import type { AnchorSource } from "../../../src/watch/anchor/anchorSource.ts";
import type { PositionSources } from "../position/sourceChoices.ts";
import { gpsToWatchBy, heardGps } from "./heardGps.ts";

const NOW = 1_750_000_000_000;
const SELF: AnchorSource = { kind: "self" };
const BOAT: AnchorSource = { kind: "boat" };
const CREW: AnchorSource = { kind: "device", id: "cap" };

interface Heard {
  /** How long ago, ms. */
  readonly boat?: number;
  readonly own?: number;
  /**
   * Metres. 3000 is too coarse to place an anchor by, so a finer source goes first.
   */
  readonly ownGoodToM?: number;
  readonly isAshore?: boolean;
  /**
   * Left out, there is no crew member at all; false puts one aboard.
   */
  readonly crewAshore?: boolean;
}

test.each<[string, Heard, AnchorSource | null, AnchorSource | undefined]>([
  ["a computer without a GPS watches by the boat's", { boat: 1000 }, SELF, BOAT],
  ["a device where no instrument tells a position watches by its own", { own: 1000 }, null, SELF],
  ["where both are heard the boat's counts", { boat: 1000, own: 1000 }, null, BOAT],
  ["the one that is judged already stays", { boat: 1000, own: 1000 }, SELF, SELF],
  ["unless it only guesses where it is", { boat: 1000, own: 1000, ownGoodToM: 3000 }, SELF, BOAT],
  ["a device ashore does not tell where the boat is", { boat: 1000, own: 1000, isAshore: true }, SELF, BOAT],
  ["none watches by what was heard long ago", { boat: 60_000, own: 60_000 }, SELF, undefined],
  ["who has neither watches by a device aboard", { crewAshore: false }, SELF, CREW],
  ["but by none that is ashore", { crewAshore: true }, SELF, undefined],
])("%s", (_, { boat, own, ownGoodToM = 5, isAshore = false, crewAshore }, watched, source) => {
  const place = { lat: 46.8, lon: -30 };
  const fix = (ageMs: number | undefined, accuracy = 5) =>
    ageMs === undefined ? null : { ...place, time: NOW - ageMs, accuracy };
  const crewFix = { ...place, acc: 5, ageMs: 1000, fixAt: NOW - 1000 };
  const members = crewAshore === undefined ? [] : [{ id: "cap", fix: crewFix, aboard: { ashore: crewAshore } }];
  // The cast hides what is absent here: a further field read by the code under test would be
  // undefined, and the compiler would not say so.
  const sources = {
    state: () => ({
      ...{ instruments: { ...(boat && { position: fix(boat) }) }, aboard: { ashore: isAshore } },
      crew: { at: NOW, members },
    }),
    own: () => fix(own, ownGoodToM),
  } as unknown as PositionSources;
  const heard = watched ? gpsToWatchBy(sources, NOW, watched) : heardGps(sources, NOW);
  expect(heard?.source).toEqual(source);
});

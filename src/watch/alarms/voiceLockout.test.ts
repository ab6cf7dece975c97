/*
 * Steps a lockout through moments in which a stopped watch is there or gone, and checks when its
 * words are spoken. Each step passes through `arbitrate` and then `voice`, which needs both the
 * facts and the decision. One lockout serves all steps of a case, so a result rests on those
 * before it.
 */
import { expect, test } from "vitest";
import { type AlarmFacts, arbitrate, NO_ALARM_FACTS } from "../present/arbitrate.ts";
import { VoiceLockout } from "./voiceLockout.ts";

const STOPPED = { due: true, kind: "NO_GPS", watch: "anchor", fullTracking: true, plain: "", line: "" } as const;

function said(lockout: VoiceLockout, seconds: number, facts: Partial<AlarmFacts>): string | undefined {
  const all = { ...NO_ALARM_FACTS, m: 0, ...facts };
  return lockout.voice(seconds * 1000, all, arbitrate(all)).sound?.speech?.text;
}

test.each<[string, [number, boolean][], number[]]>([
  [
    "while it lasts",
    [
      [0, true],
      [1000, true],
    ],
    [0],
  ],
  [
    "back after four minutes",
    [
      [0, true],
      [10, false],
      [240, true],
    ],
    [0],
  ],
  [
    "gone for five minutes at last",
    [
      [0, true],
      [10, false],
      [240, true],
      [270, false],
      [571, true],
    ],
    [0, 571],
  ],
  [
    "gone for a moment less",
    [
      [0, true],
      [1, false],
      [300.999, true],
    ],
    [0],
  ],
  [
    "gone for five minutes",
    [
      [0, true],
      [1, false],
      [301, true],
    ],
    [0, 301],
  ],
  [
    "the clock set back by an hour",
    [
      [3600, true],
      [3610, false],
      [10, false],
      [309, true],
    ],
    [3600],
  ],
  [
    "and five minutes later",
    [
      [3600, true],
      [3610, false],
      [10, false],
      [310, true],
    ],
    [3600, 310],
  ],
])("words are said once: %s", (_, steps, expected) => {
  const lockout = new VoiceLockout();
  // The filter calls in order and changes the lockout as it goes. A clock that falls from 3610 to
  // 10 pulls `at` and `cleared` down to 10, so 309 is silent after 299 seconds and 310 speaks
  // after 300.
  const spoken = steps.filter(([seconds, on]) => said(lockout, seconds, on ? { stall: STOPPED } : {}));
  expect(spoken.map(([seconds]) => seconds)).toEqual(expected);
});

test("the siren says its own words, and a masked condition keeps its lock", () => {
  const lockout = new VoiceLockout();
  const drag = { title: "", body: "", level: 1 };
  expect(said(lockout, 0, { drag })).toBeUndefined();
  expect(lockout.snapshot()).toEqual({});
  expect(said(lockout, 1, { stall: STOPPED })).toBe("Anchor watch stopped.");
  // This is 399 seconds after the words, but the stall still lasts behind the siren: `cleared`
  // stays null, and no lockout runs out.
  expect(said(lockout, 400, { stall: STOPPED, drag })).toBeUndefined();
  expect(said(lockout, 401, { stall: STOPPED })).toBeUndefined();
});

test("only what it wrote itself is restored", () => {
  const lockout = new VoiceLockout();
  const kept = { lag: { at: 5, cleared: 7 }, noDepth: { at: 5, cleared: null } };
  // `siren` has a valid time but is no spoken key, the time of `drag` is text, and `weather` is no
  // record.
  lockout.restore({ ...kept, siren: { at: 1 }, drag: { at: "1" }, weather: 3 });
  expect(lockout.snapshot()).toEqual(kept);
  lockout.restore(null);
  expect(lockout.snapshot()).toEqual({});
});

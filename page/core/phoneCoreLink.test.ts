/*
 * Follows a phone's core through silence, speech, silence and return, with a made host whose
 * answers to pings can be switched off.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { JsonRecord } from "../../src/json.ts";
import { phoneCoreLink } from "./phoneCoreLink.ts";
import { standingWords } from "./standingWords.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a phone whose core is silent no longer shows its last word as if it watched", async () => {
  let tell = (_: JsonRecord) => {};
  let answers = false;
  const core = phoneCoreLink({
    call: async (_, message = {}) => {
      // A pong comes in by the same listener as an output and counts as a sign of life.
      if (message.type === "ping" && answers) tell({ type: "pong", id: message.id });
    },
    on: async (event, hear) => {
      if (event === "core") tell = hear;
    },
  });
  await vi.advanceTimersByTimeAsync(40_000);
  // Before any output there is nothing to mark as old, so the silence shows in the standing.
  expect(standingWords(core.standing)).toMatch(/behind -- 40 s/);

  answers = true;
  const state = { drag: { anchor: { lat: 1, lon: 2 } }, presentation: { watchLine: "7 m from anchor" } };
  tell({ type: "out", out: { state, sound: null, alarm: null, watchLine: "7 m from anchor", requests: [], log: [] } });
  const shown = () => [core.watchState?.presentation?.watchLine, core.watchState?.drag?.distanceStale === true];
  // No further output comes for five minutes; the pongs alone keep the line current.
  await vi.advanceTimersByTimeAsync(300_000);
  expect([core.standing.state, ...shown()]).toEqual(["running", "7 m from anchor", false]);

  answers = false;
  await vi.advanceTimersByTimeAsync(36_000);
  expect(shown()).toEqual([expect.stringMatching(/behind -- \d+ s/), true]);
  answers = true;
  await vi.advanceTimersByTimeAsync(5000);
  // The first pong after a silence presents the last output again, with no new one needed.
  expect(shown()).toEqual(["7 m from anchor", false]);
});

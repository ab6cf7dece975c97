/*
 * Checks an alarm that brings words: the tone stays silent until the words end or their time runs
 * out, then sounds once. Repeated outputs of the same alarm must neither speak nor start the tone
 * again.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AlarmSound } from "../../src/watch/present/alarmSound.ts";
import { AlarmAudio } from "./alarmAudio.ts";
import type { Saying, Speaker } from "./speaker.ts";
import type { PlayingTone } from "./toneOutput.ts";

/** Everything but the browser's own output. */
class HeardAudio extends AlarmAudio {
  readonly played: [name: string, level: number][] = [];
  protected override play(_: unknown, { name, level }: { name: string; level: number }): PlayingTone {
    this.played.push([name, level]);
    return { startS: 0, lengthS: 1, stop: () => {} };
  }
}

beforeEach(() => {
  // With no `vibrate` in it, vibration is skipped.
  vi.stubGlobal("navigator", {});
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const speech = { id: "drag@1", text: "Anchor.", lang: "en", maxMs: 3000 };
const alarm: AlarmSound = { tone: "weather", level: 0.55, vibrate: [], priority: 4, speech };

test.each([
  ["once it is said", (said: Saying[]) => said[0]?.onEnd?.()],
  ["after three seconds of a voice that never ends", () => vi.advanceTimersByTime(3000)],
])("an alarm that speaks first is loud after its words: %s", (_, end) => {
  const said: Saying[] = [];
  const say = (saying: Saying) => {
    said.push(saying);
    // Cutting reports the end as well. The case of the endless voice needs this, for the timeout
    // only cuts and the tone starts from `onEnd`.
    return () => saying.onEnd?.();
  };
  const audio = new HeardAudio({ say } as unknown as Speaker);
  audio.playAlarm(alarm, 0);
  // Comes while the words are still being said and must not begin them anew.
  audio.playAlarm(alarm, 1000);
  expect([said.map(({ text }) => text), audio.played]).toEqual([["Anchor."], []]);
  end(said);
  expect(audio.played).toEqual([["weather", 0.55]]);
  // Same tone, level and speech id with the tone running: it simply goes on.
  audio.playAlarm(alarm, 2000);
  expect([said.length, audio.played.length]).toEqual([1, 1]);
});

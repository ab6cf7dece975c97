/*
 * Drives AlarmTest on a made-up clock: a command starts a run at a monotonic time, and later steps
 * show what it presents, when it is due again and what ends it.
 */
import { expect, test } from "vitest";
import { AlarmTest } from "./alarmTest.ts";

const at = (m: number) => ({ t: 1_000_000 + m, m });
const begin = (test: AlarmTest, m: number, sound: string) => test.command(at(m), { type: "alarm.test", sound });

test.each([
  ["siren", 8500],
  ["depth", 9000],
  ["chime", 4000],
  ["hazard", 2500],
  ["vessel", 3000],
])("the %s is tried for %i ms", (sound, ms) => {
  const tried = new AlarmTest();
  begin(tried, 1000, sound);
  // One millisecond before the end, even the depth's one-second refresh is capped: 9999 + 1000
  // gives way to 10000.
  expect(tried.step(at(1000 + ms - 1), false).due).toBe(1000 + ms);
  expect(tried.step(at(1000 + ms), false)).toEqual({ alarm: null, sound: null, requests: [], due: null });
});

test("the depth's beeps quicken each second, and its words are said once", () => {
  const tried = new AlarmTest();
  begin(tried, 0, "depth");
  const steps = [0, 1000, 4000, 8000].map((m) => tried.step(at(m), false));
  expect(steps.map(({ due }) => due)).toEqual([1000, 2000, 5000, 9000]);
  // Urgency is the elapsed share of the 8 s countdown: 4000 ms gives 0.5.
  expect(steps.map(({ sound }) => sound?.urgency)).toEqual([0, 0.125, 0.5, 1]);
  expect(steps.map(({ sound }) => sound?.speech?.text)).toEqual(["Shallow.", undefined, undefined, undefined]);
  expect(steps[1]?.alarm?.body).toBe("The keel is predicted to touch bottom in 7 s.");
});

test("a notice is one request, and any other sound ends what is tried", () => {
  const tried = new AlarmTest();
  begin(tried, 5, "hazard");
  // The request goes out only in a step at the command's own time, here 5.
  expect(tried.step(at(5), false).requests).toMatchObject([{ kind: "notice", tone: "hazard", id: "test@5" }]);
  expect(tried.step(at(6), false)).toMatchObject({ requests: [], due: 2505 });
  for (const sound of ["stop", "weather"]) {
    begin(tried, 10, "chime");
    begin(tried, 11, sound);
    expect(tried.step(at(12), false).due).toBeNull();
  }
  begin(tried, 20, "chime");
  expect(tried.step(at(21), true).alarm).toBeNull();
  // The real alarm cleared the run, so the test does not resume after it.
  expect(tried.step(at(22), false).alarm).toBeNull();
});

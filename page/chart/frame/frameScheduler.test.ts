/*
 * Drives FrameScheduler with a clock made by hand, so that a minute passes at once. `made` holds
 * one pending frame and one pending timer, as the scheduler asks for them; `pass` moves the time
 * on and runs what is due. Time goes on from one `pass` to the next, and the counts add up.
 */
import { expect, test, vi } from "vitest";
import { type FrameHost, FrameScheduler } from "./frameScheduler.ts";

/** A page whose frames come every 16 ms. */
function made(host: Partial<FrameHost>) {
  let now = 0;
  let frame: ((timeMs: number) => void) | null = null;
  let timer: { run: () => void; at: number } | null = null;
  // By default nothing is drawn, due or polled, so the loop sleeps without even a timer.
  const frames = new FrameScheduler(
    { frame: () => false, due: () => Number.POSITIVE_INFINITY, polled: () => false, ...host },
    {
      now: () => now,
      nextFrame: (run) => {
        frame = run;
      },
      setTimer: (run, ms) => {
        timer = { run, at: now + ms };
        return timer;
      },
      clearTimer: (cleared) => {
        if (timer === cleared) timer = null;
      },
    },
  );
  const pass = (ms: number) => {
    for (const end = now + ms; now < end; now += 16) {
      // Timers come before frames, so a frame that a timer asks for runs in the same turn. Both
      // are cleared before they run, because running may set the next one.
      const due = timer;
      if (due && now >= due.at) {
        timer = null;
        due.run();
      }
      const run = frame;
      frame = null;
      run?.(now);
    }
    return { ...frames.passes, isAsleep: frame === null && timer === null };
  };
  return { frames, pass };
}

test("a page at rest runs one frame and stops until it is woken", () => {
  const { frames, pass } = made({});
  frames.start();
  expect(pass(60_000)).toEqual({ frames: 1, inputs: 1, isAsleep: true });
  // Two calls share one frame, and with nothing due it takes in no readings.
  frames.wake(false);
  frames.wake(false);
  expect(pass(1000)).toEqual({ frames: 2, inputs: 1, isAsleep: true });
  frames.wake();
  expect(pass(1000)).toEqual({ frames: 3, inputs: 2, isAsleep: true });
});

test("after a drawing the frames go on for a while, then sleep until something is due", () => {
  let drawn = 0;
  // Ten drawings end at 144 ms; frames go on until 448 ms, the first that is 300 ms or more later.
  // That makes 29, then a timer waits for 5000.
  const { frames, pass } = made({ frame: () => ++drawn <= 10, due: (now) => now + 5000 });
  frames.start();
  const { frames: ran, inputs } = pass(4900);
  expect(ran).toBeGreaterThan(20);
  expect(ran).toBeLessThan(40);
  expect(inputs).toBe(1);
  expect(pass(200)).toMatchObject({ frames: ran + 1, inputs: 2 });
});

test("a failing host is asked again, and its loop goes on", () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const fails = () => {
    throw new Error("failed");
  };
  // A failed `due` counts as 250 ms from now and a failed `polled` as yes, so a new round comes
  // about four times a second.
  const { frames, pass } = made({ frame: fails, due: fails, polled: fails });
  frames.start();
  expect(pass(2000).inputs).toBeGreaterThan(5);
});

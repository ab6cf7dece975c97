/*
 * Puts phones on a made-up clock through engines that fail, and checks that their watch and alarms
 * hold. Two tests leave the whole night to phoneNight, which returns a failure instead of throwing
 * it, so its result must be looked at. The others take a phone that is already armed and locked
 * from watchingPhone, then move its place or let its core fail, and pass time to see what it says.
 */
import { expect, test } from "vitest";
import { nativeLoop } from "../../src/phone/nativeLoop.ts";
import { create } from "../../src/watch/core/idleWatchCore.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import { Phone } from "../../standin/phone/phone.ts";
import { MadeClock } from "../made/madeClock.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { POLICIES, phoneNight } from "./phoneNight.ts";

test("a phone keeps its watch through nights of dying and hanging engines, full stores and restarts", {
  timeout: 240_000,
}, () => {
  // Summed over the three nights: too few engines would mean that too little went wrong to prove
  // much.
  let engines = 0;
  // Nights in which much goes wrong.
  for (const seed of [5, 7, 10]) {
    // 0.4 hours are 24 minutes on the made-up clock.
    const night = phoneNight(seed, 0.4, madeFolder());
    expect(night.failure).toBeUndefined();
    engines += night.engines;
  }
  expect(engines).toBeGreaterThan(50);
});

test("a seed gives the same night each time", { timeout: 120_000 }, () => {
  // A new folder for each run, so that nothing stored by the first can change the second.
  const told = () => {
    const said: string[] = [];
    phoneNight(3, 0.1, madeFolder(), said);
    return said;
  };
  expect(told()).toEqual(told());
});

const ANCHOR = { lat: 10, lon: 20 };

/** One that watches an anchor, and whose core fails at each input that is poison. */
function watchingPhone(isPoison: (input: CoreInput) => boolean) {
  const clock = new MadeClock(5000);
  const said: string[] = [];
  // A copy, which the tests move to let the boat drag while ANCHOR stays.
  const place = { ...ANCHOR };
  const phone = new Phone({
    programs: {
      ...POLICIES,
      loop: (io, carry, death) =>
        nativeLoop(io, carry, death, (...made) => {
          const core = create(...made);
          const step: typeof core.step = (input) => {
            // Thrown before the core's own step, so the core learns nothing of a poisoned input.
            if (isPoison(input)) throw new Error("poison");
            return core.step(input);
          };
          return { step, snapshot: () => core.snapshot() };
        }),
    },
    ...{ folder: madeFolder(), clock, timers: clock, place: () => place },
    say: (words) => said.push(words),
  });
  phone.front(true);
  clock.pass(3000);
  phone.pageInput({ kind: "command", cmd: { type: "anchor.drop", ...ANCHOR, radius: 30 } });
  clock.pass(3000);
  const watch = { title: "", body: "", anchor: true, grounding: false, sounder: false, source: null, sourceKey: null };
  expect(phone.arm(watch)).toBeNull();
  phone.command("lock");
  clock.pass(60_000);
  return { phone, clock, said, place };
}

test("a phone whose core dies of every position tells that nobody watches", { timeout: 120_000 }, () => {
  // Still false while watchingPhone sets up, as the anchor and the watch need positions.
  let dies = false;
  const { phone, clock, said } = watchingPhone((input) => dies && input.kind === "fix");
  dies = true;
  clock.pass(200_000);
  expect(said).toContain("♪ chime");
  phone.close();
});

test.each([
  ["whose first engine ended with it", 0],
  ["after which the phone slept at once", 60_000],
])("a Silence %s reaches the core, and the phone stays quiet", (_, sleptMs) => {
  // Only a Silence counts this down: the first one fails at 1, and one handed over again finds 0
  // and passes.
  let failures = 1;
  const { phone, clock, said, place } = watchingPhone(({ cmd }) => cmd?.type === "anchor.silence" && failures-- > 0);
  // About 111 m to the north, well outside the circle of 30 m.
  place.lat += 0.001;
  clock.pass(10_000);
  expect(phone.sounds).toBe("siren");
  said.length = 0;
  phone.command("silence");
  // Adds to the time without passing it, as in a sleep.
  clock.m += sleptMs;
  clock.pass(20_000);
  // Exactly one line: a siren that began again, or a chime, would add another.
  expect(said.filter((line) => line.startsWith("♪"))).toEqual(["♪ quiet"]);
  expect(phone.state.drag).toMatchObject({ dragging: false, silenced: { distance: expect.closeTo(111, 0) } });
  phone.close();
});

test("a siren is heard through engines that hang, and stands down after two minutes in all", () => {
  let hangs = 2;
  const { phone, clock, said, place } = watchingPhone(({ kind }) => {
    if (kind !== "fix" || phone.sounds !== "siren" || hangs === 0) return false;
    hangs -= 1;
    clock.m += 6000;
    return true;
  });
  place.lat += 0.001;
  while (phone.sounds !== "siren") clock.pass(100);
  const beganM = clock.m;
  said.length = 0;
  while (phone.sounds === "siren") clock.pass(100);
  // Zero hangs left shows that both took place while the siren sounded.
  expect([hangs, said.filter((line) => line.startsWith("♪"))]).toEqual([0, ["♪ quiet"]]);
  // The two hangs of 6 s count towards the 120 s; a siren timed anew after a hang would last
  // longer.
  expect(Math.round((clock.m - beganM) / 1000)).toBe(120);
  phone.close();
});

// A frame of the wind on a large screen: its particles moved, and all streaks built anew.
import { bench, describe } from "vitest";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { Particles } from "./particles.ts";
import { StreakStrip, TAIL_PX } from "./streakStrip.ts";
import { windView } from "./windView.ts";

const STEP = 1e-5;
const camera = { centre: [720, 450], world: [0.5, 0.3], step: STEP, east: [730, 450], south: [720, 460] } as const;
const view = windView(camera, 1440, 900, { fromDeg: 250, speedKt: 15 });
const particles = new Particles(new SeededRandom(1).next);
const strip = new StreakStrip();

describe("the wind on 1440 x 900 (aim: under 2 ms a frame)", () => {
  bench("a step, and its streaks", () => {
    particles.step(view, 1 / 30);
    strip.clear();
    particles.streaks(view, TAIL_PX, (points, count, opacity) => strip.add(points, count, opacity, 2));
  });
});

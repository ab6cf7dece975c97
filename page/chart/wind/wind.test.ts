// The wind's particles: where they go, how they crowd, and how their streaks are built.
import { expect, test } from "vitest";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { Particles } from "./particles.ts";
import { FLOATS, StreakStrip, TAIL_PX } from "./streakStrip.ts";
import { type CameraSample, viewShift, type WindField, windView, worldAt } from "./windView.ts";

/**
 * Blowing from 270 means drifting towards 90, straight to the right while the chart is not turned.
 * At 10 kt and 3.2 pixels a second for each knot that is 32 pixels a second.
 */
const WEST_WIND: WindField = { fromDeg: 270, speedKt: 10 };

/** `scale` pixels to a unit of the world, turned by an angle. */
function cameraAt(mx: number, my: number, scale: number, turn = 0): CameraSample {
  // The step cancels out, since `windView` divides by it again: `a` comes out as cos(turn) ×
  // `scale`. South is east turned by a quarter, so the view's `scale` is the one given here.
  const step = 1e-3;
  const [cos, sin] = [Math.cos(turn) * scale * step, Math.sin(turn) * scale * step];
  return { centre: [400, 300], world: [mx, my], step, east: [400 + cos, 300 + sin], south: [400 - sin, 300 + cos] };
}
const viewAt = (camera: CameraSample, wind = WEST_WIND) => windView(camera, 800, 600, wind);
const SCALE = 1e6;
const randomOf = (seed: number) => {
  const random = new SeededRandom(seed);
  return () => random.next();
};

function streaksOf(particles: Particles, view: ReturnType<typeof viewAt>) {
  const streaks: { head: [number, number]; tail: [number, number]; lengthPx: number }[] = [];
  particles.streaks(view, TAIL_PX, (points, count) => {
    // Summed piece by piece, so that a bent streak is measured along its path and not straight
    // from head to tail.
    let lengthPx = 0;
    for (let i = 1; i < count; i++) {
      lengthPx += Math.hypot(
        (points[2 * i] ?? 0) - (points[2 * i - 2] ?? 0),
        (points[2 * i + 1] ?? 0) - (points[2 * i - 1] ?? 0),
      );
    }
    const at = (i: number): [number, number] => [points[2 * i] ?? 0, points[2 * i + 1] ?? 0];
    streaks.push({ head: at(0), tail: at(count - 1), lengthPx });
  });
  return streaks;
}

test("a west wind drifts east, upwind of the screen there is room for what comes, and a turned chart turns it", () => {
  const view = viewAt(cameraAt(0.5, 0.3, SCALE));
  expect(view.vx * view.scale).toBeCloseTo(32);
  expect(view.vy).toBeCloseTo(0);
  // The room to windward is the way of 5 s, 5 × 32 = 160 pixels, less than the cap of half the
  // width, 400. So `x0` is −160, and the other three sides stay those of the screen.
  expect([view.x0 < 0, view.x1, view.y0 + 0, view.y1]).toEqual([true, 800, expect.closeTo(0), 600]);
  expect(viewAt(cameraAt(0.5, 0.3, SCALE, Math.PI / 2)).y0).toBeLessThan(-100);
  const [x, y] = worldAt(view, 432, 300);
  expect([x, y]).toEqual([expect.closeTo(0.5 + 32 / SCALE, 9), expect.closeTo(0.3, 9)]);
});

test("streaks trail to windward, no longer than a tail; a calm has none", () => {
  const particles = new Particles(randomOf(1));
  const view = viewAt(cameraAt(0.5, 0.3, SCALE));
  // Two seconds at 32 pixels a second make 64 pixels of drift, more than the 52 of a tail, so the
  // limit below is really reached for.
  for (let i = 0; i < 60; i++) particles.step(view, 1 / 30);
  const streaks = streaksOf(particles, view);
  expect(streaks.length).toBeGreaterThan(100);
  for (const { head, tail, lengthPx } of streaks) {
    expect(head[0]).toBeGreaterThan(tail[0]);
    expect(lengthPx).toBeLessThanOrEqual(TAIL_PX + 0.01);
  }
  const calm = new Particles(randomOf(1));
  const still = viewAt(cameraAt(0.5, 0.3, SCALE), { fromDeg: 270, speedKt: 0 });
  for (let i = 0; i < 60; i++) calm.step(still, 1 / 30);
  // The count shows that the calm has its particles, so that no streaks cannot come from an empty
  // chart.
  expect([calm.count > 100, streaksOf(calm, still).length]).toEqual([true, 0]);
});

test("after zooming out about as many show as before, and after a jump they are there at once", () => {
  const particles = new Particles(randomOf(2));
  const near = viewAt(cameraAt(0.5, 0.3, SCALE));
  for (let i = 0; i < 30; i++) particles.step(near, 1 / 30);
  const before = particles.count;
  const wide = viewAt(cameraAt(0.5, 0.3, SCALE / 1.4));
  for (let i = 0; i < 60; i++) particles.step(wide, 1 / 30);
  expect(Math.abs(particles.count - before)).toBeLessThan(before / 4);
  // At this scale the new centre lies more than a million pixels from the old one: no particle in
  // sight before can still be in sight, and a single step has to fill the screen.
  particles.step(viewAt(cameraAt(0.1, 0.1, SCALE * 3)), 1 / 30);
  expect(particles.count).toBeGreaterThan(before / 2);
});

test("a pan or a turn only moves what was built; a zoom does not", () => {
  const from = viewAt(cameraAt(0.5, 0.3, SCALE));
  const panned = viewShift(from, viewAt(cameraAt(0.5 + 10 / SCALE, 0.3, SCALE)));
  expect(panned?.move).toEqual([expect.closeTo(-10, 3), expect.closeTo(0, 3)]);
  expect(viewShift(from, viewAt(cameraAt(0.5, 0.3, SCALE, 1)))).not.toBeNull();
  expect(viewShift(from, viewAt(cameraAt(0.5, 0.3, SCALE * 1.01)))).toBeNull();
});

test("streaks are joined by triangles without area", () => {
  const strip = new StreakStrip();
  const streak = Float32Array.of(100, 100, 90, 100, 80, 100);
  strip.add(streak, 3, 1, 2);
  const alone = strip.vertices;
  strip.add(streak, 3, 1, 2);
  // Three points make 2 corners each, 2 more for the cap and 1 repeated at the end: 9. The second
  // streak also repeats its first corner: 9 + 10 = 19.
  expect([alone, strip.vertices, strip.streaks]).toEqual([9, 19, 2]);
  const corner = (i: number) => [...strip.floats.subarray(i * FLOATS, i * FLOATS + 2)];
  expect(corner(alone - 1)).toEqual(corner(alone - 2));
  expect(corner(alone)).toEqual(corner(alone + 1));
});

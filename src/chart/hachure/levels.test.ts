/*
 * Pins down how stored hachures are read, on small inputs built by hand: plate files become lines
 * of points, and coverage rasters are shrunk or joined four into one. Broken plate files have to
 * throw.
 */
import { expect, test } from "vitest";
import { composeLevels, GAIN_FULL, GAIN_SIDE, levelSide, reduceLevel } from "./levelFile.ts";
import { decodePlate } from "./plateFile.ts";
import { LEVELS } from "./reliefGate.ts";

const { size } = LEVELS;
const gain = (value: number) => new Uint8Array(GAIN_SIDE ** 2).fill(value);

test("a plate file gives its lines back", () => {
  // Positions in halves, widths in quarters, inks in halves: a line of three points and one of one.
  const file = [3, 1, 2, 1, 2, 2, 3, 1, 4, 20, 4, 1, 6, 4, 4, 2, 0, 1, 2, 8, 3, 2, 2, 1];
  const plate = decodePlate(Uint8Array.from(file), 5, 6);
  // Offsets are running sums of the point counts 3 and 1.
  expect([...plate.off]).toEqual([0, 3, 4]);
  // First points are differences between lines: 20 and 1 decode to 10 and -1, so x starts at 10 /
  // 2 = 5, then 9 / 2 = 4.5. Later points add up changes of step, not steps.
  expect([...plate.pts]).toEqual([5, 1, 6, 1.5, 7, 1.5, 4.5, 2.5]);
  expect([...plate.width, ...plate.ink]).toEqual([1, 0.5, 0.5, 0]);
  expect(() => decodePlate(Uint8Array.from([2, ...file.slice(1)]), 0, 0)).toThrow("plate: version");
});

test.each([
  ["more lines than bytes", [3, 0, 0, 0, 255, 255, 127, 0, 0, 0, 0, 0]],
  ["more points than turns", [3, 0, 0, 0, 1, 2, 255, 127, 2, 0, 0, 0, 1, 0, 1, 0]],
  ["a section that runs past the end", [3, 0, 0, 0, 1, 9, 1]],
  ["a file cut short", [3, 0, 0]],
])("a plate file with %s is refused", (_, file) => {
  expect(() => decodePlate(Uint8Array.from(file), 0, 0)).toThrow();
});

test("a level is shrunk by area, and ink lost by it is given back where the map says so", () => {
  const coverage = new Uint8Array(size * size);
  // The side is even, so whole columns alternate between 80 and 0, and each two by two block
  // averages 40.
  for (let i = 0; i < coverage.length; i += 2) coverage[i] = 80;
  expect(reduceLevel(coverage, gain(0), size).every((value, i) => value === coverage[i])).toBe(true);
  expect(new Set(reduceLevel(coverage, gain(0), size / 2))).toEqual(new Set([40]));
  expect(new Set(reduceLevel(coverage, gain(GAIN_FULL), size / 2))).toEqual(new Set([80]));
  coverage.set([10, 20, 255, 255], 0);
  coverage.set([30, 41, 255, 254], size);
  // Means round to nearest: 101 / 4 gives 25, 1019 / 4 gives 255.
  expect([...reduceLevel(coverage, gain(0), size / 2).subarray(0, 2)]).toEqual([25, 255]);
  // 1024 / 300 is not whole, so only the mean is compared.
  const odd = reduceLevel(coverage, gain(0), 300);
  expect(odd.reduce((sum, value) => sum + value, 0) / odd.length).toBeCloseTo(40, 0);
  expect(() => reduceLevel(coverage, gain(0), size + 1)).toThrow(`a level tile is shown at 1 to ${size} px, not`);
  expect([1, 2, 3].map(levelSide)).toEqual([512, 1024, 1024]);
});

test("four levels make their parent, and one that lacks counts as empty", () => {
  const child = new Uint8Array(9).fill(100);
  expect(composeLevels([undefined, undefined, undefined, undefined], 3)).toBeUndefined();
  // The side is odd, so the middle pixel takes one pixel from each child: 200 / 4 = 50.
  expect([...(composeLevels([child, undefined, undefined, child], 3) ?? [])]).toEqual([
    100, 50, 0, 50, 50, 50, 0, 50, 100,
  ]);
});

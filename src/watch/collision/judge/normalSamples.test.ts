/*
 * Checks the sample table against separately computed values: quantiles against a numerically
 * summed bell curve, the columns of Z through their mean products, and the factor of a covariance
 * by multiplying it out again.
 */
import { expect, it, test } from "vitest";
import { chol, normalQuantile, SAMPLE_SIZE, SAMPLES, Z } from "./normalSamples.ts";

/** The chance that a standard normal number stays below x, summed up in small steps. */
const below = (x: number) => {
  const steps = 20_000;
  let sum = 0;
  for (let i = 0; i < steps; i += 1) sum += Math.exp(-(((x * (i + 0.5)) / steps) ** 2) / 2);
  return 0.5 + (sum * x) / steps / Math.sqrt(2 * Math.PI);
};

// The tail formula hands over to the central one at 0.02425, so the values cover both formulas and
// their seam.
test.each([0.0001, 0.02, 0.02425, 0.3, 0.5, 0.8, 0.97575, 0.9999])("the quantile of %d", (p) => {
  expect(below(normalQuantile(p))).toBeCloseTo(p, 8);
});

it("has samples that are normal in every column, and columns that know nothing of each other", () => {
  for (let a = 0; a < SAMPLE_SIZE; a += 1)
    for (let b = 0; b <= a; b += 1) {
      let product = 0;
      for (let row = 0; row < SAMPLES; row += 1)
        product += (Z[row * SAMPLE_SIZE + a] ?? 0) * (Z[row * SAMPLE_SIZE + b] ?? 0);
      expect(Math.abs(product / SAMPLES - (a === b ? 1 : 0))).toBeLessThan(0.15);
    }
});

test.each([
  ["a full one", [9, 3, 1, 0, 3, 5, 2, 0, 1, 2, 4, 1, 0, 0, 1, 2]],
  ["a singular one", [4, 2, 0, 0, 2, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 9]],
])("the factor of a covariance gives it back: %s", (_, P) => {
  // In the singular case the second pivot is 1 - 1 * 1 = 0, so its column stays zero and nothing
  // is divided by it.
  const L = chol(Float64Array.from(P));
  for (let i = 0; i < 4; i += 1)
    for (let j = 0; j < 4; j += 1) {
      const square = [0, 1, 2, 3].reduce((sum, k) => sum + (L[4 * i + k] ?? 0) * (L[4 * j + k] ?? 0), 0);
      expect(square).toBeCloseTo(P[4 * i + j] ?? Number.NaN, 9);
    }
});

/*
 * Checks the declination code against fixed figures, then against the magvar package over a grid
 * of the world, and last where it must refuse. The coefficient table is checked first, since every
 * computed value rests on it.
 */
import { calculateMagneticField } from "magvar";
import { expect, test } from "vitest";
import { decimalYear, magneticDeclination } from "./wmm.ts";
import { COEFFS } from "./wmmCoefficients.ts";

test("the coefficients are complete", () => {
  // Degrees 1 to 12, each with orders 0 to its own degree, make 2 + 3 + … + 13 = 90 rows; index 89
  // is therefore degree 12, order 12.
  expect(COEFFS).toHaveLength(90);
  expect([0, 1, 2, 3, 4, 89].map((row) => COEFFS[row])).toEqual([
    [1, 0, -29351.8, 0, 12.0, 0],
    [1, 1, -1410.8, 4545.4, 9.7, -21.5],
    [2, 0, -2556.6, 0, -11.6, 0],
    [2, 1, 2951.1, -3133.6, -5.2, -27.7],
    [2, 2, 1649.3, -815.1, -8.0, -12.1],
    [12, 12, -0.7, 0.2, -0.1, -0.1],
  ]);
});

test.each([
  [51.5, 0, 2025, 0.95],
  [42.36, -71.06, 2025, -14.05],
  [0, 0, 2027.5, -3.71],
])("at %d %d in %d it is %d", (lat, lon, year, deg) => {
  expect(magneticDeclination(lat, lon, year)).toMatchObject({ ok: true, deg: expect.closeTo(deg, 2) });
});

test("agrees with another program all over the world", () => {
  for (let lat = -70; lat <= 70; lat += 14) {
    for (let lon = -175; lon <= 180; lon += 25) {
      // Each latitude gets its own year, from 2025 at -70 to 2029.9 at 70, so the yearly change of
      // the coefficients is compared too.
      const year = 2025 + ((lat + 70) / 140) * 4.9;
      const ours = magneticDeclination(lat, lon, year);
      const theirs = calculateMagneticField(year, lat, lon);
      // A refusal counts only where the other program also finds a horizontal field under 2000 nT.
      if (!ours.ok) {
        expect(theirs.h).toBeLessThan(2000);
        continue;
      }
      expect(Math.abs(ours.deg - theirs.declination), `${lat} ${lon}`).toBeLessThan(0.02);
      expect(Math.abs(ours.hNT - theirs.h), `${lat} ${lon}`).toBeLessThan(1);
    }
  }
});

// An invalid date becomes NaN, which fails the range check and so reads as expired.
test.each([
  ["the end of 2024", 50, 0, new Date("2024-12-31"), "expired"],
  ["a millisecond into 2030", 50, 0, new Date(Date.UTC(2030, 0, 1, 0, 0, 0, 1)), "expired"],
  ["no date", 50, 0, new Date("x"), "expired"],
  ["the pole", 90, 0, 2026, "pole"],
  ["the magnetic pole", 86.5, 160, 2025, "pole"],
])("gives nothing at %s", (_, lat, lon, when, reason) => {
  expect(magneticDeclination(lat, lon, when)).toEqual({ ok: false, reason });
});

test("serves until the first moment of 2030", () => {
  expect(magneticDeclination(50, 0, new Date("2030-01-01")).ok).toBe(true);
  expect(decimalYear(new Date("2028-07-01"))).toBeCloseTo(2028 + 182 / 366, 12);
});

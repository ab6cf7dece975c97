// Magnetic declination by the World Magnetic Model.
import { DEG } from "../../geo.ts";
import { COEFFS, EPOCH, VALID_UNTIL } from "./wmmCoefficients.ts";

export type Declination =
  | {
      readonly ok: true;
      /** East positive. */
      readonly deg: number;
      /** The horizontal intensity, nanotesla. */
      readonly hNT: number;
    }
  | { readonly ok: false; readonly reason: "expired" | "pole" };

const N_MAX = 12;
const A_WGS84_KM = 6378.137;
const F_WGS84 = 1 / 298.257223563;
const E2 = F_WGS84 * (2 - F_WGS84);
/** The model's reference sphere. */
const R_REF_KM = 6371.2;
/** Near a magnetic pole a compass shows nothing that a declination could mend. */
const BLACKOUT_H_NT = 2000;

const EXPIRED: Declination = { ok: false, reason: "expired" };
const POLE: Declination = { ok: false, reason: "pole" };

/** Degree and order in one flat array. */
const at = (n: number, m: number) => (n * (n + 1)) / 2 + m;
const SIZE = at(N_MAX, N_MAX) + 1;

/** Schmidt's quasi-normalisation of the Legendre functions. */
const SCHMIDT = new Float64Array(SIZE);
SCHMIDT[0] = 1;
for (let n = 1; n <= N_MAX; n += 1) {
  SCHMIDT[at(n, 0)] = ((SCHMIDT[at(n - 1, 0)] as number) * (2 * n - 1)) / n;
  for (let m = 1; m <= n; m += 1) {
    const weight = m === 1 ? 2 : 1;
    SCHMIDT[at(n, m)] = (SCHMIDT[at(n, m - 1)] as number) * Math.sqrt(((n - m + 1) * weight) / (n + m));
  }
}

/** For a place by latitude and longitude, a date or decimal year, and a height above the ellipsoid. */
export function magneticDeclination(lat: number, lon: number, when: number | Date, altitudeKm = 0): Declination {
  const year = typeof when === "number" ? when : decimalYear(when);
  if (!(year >= EPOCH && year <= VALID_UNTIL)) return EXPIRED;

  // From the ellipsoid to the sphere that the model is made on.
  const phi = lat * DEG;
  const normal = A_WGS84_KM / Math.sqrt(1 - E2 * Math.sin(phi) ** 2);
  const acrossKm = (normal + altitudeKm) * Math.cos(phi);
  const upKm = (normal * (1 - E2) + altitudeKm) * Math.sin(phi);
  const radiusKm = Math.hypot(acrossKm, upKm);
  const sphericLat = Math.asin(upKm / radiusKm);
  const cosSpheric = Math.cos(sphericLat);
  if (Math.abs(cosSpheric) < 1e-10) return POLE;

  const { north, east, down } = fieldSums(year - EPOCH, R_REF_KM / radiusKm, Math.sin(sphericLat), lon * DEG);
  const tilt = sphericLat - phi;
  const x = north * Math.cos(tilt) - down * Math.sin(tilt);
  const y = east / cosSpheric;
  const hNT = Math.hypot(x, y);
  return hNT < BLACKOUT_H_NT ? POLE : { ok: true, deg: Math.atan2(y, x) / DEG, hNT };
}

/** The field on the sphere; its east component still lacks the division by the cosine of the latitude. */
function fieldSums(years: number, nearness: number, sinLat: number, lambda: number) {
  const { p, slope } = legendre(sinLat);
  let north = 0;
  let east = 0;
  let down = 0;
  for (const [n, m, g0, h0, gYear, hYear] of COEFFS) {
    const i = at(n, m);
    const g = g0 + years * gYear;
    const h = h0 + years * hYear;
    const cos = Math.cos(m * lambda);
    const sin = Math.sin(m * lambda);
    const scale = nearness ** (n + 2) * (SCHMIDT[i] as number);
    north += scale * (g * cos + h * sin) * (slope[i] as number);
    east += scale * (g * sin - h * cos) * m * (p[i] as number);
    down -= scale * (g * cos + h * sin) * (n + 1) * (p[i] as number);
  }
  return { north, east, down };
}

/** The associated Legendre functions of the sine of a latitude, and their slopes towards the pole. */
function legendre(x: number) {
  const z = Math.sqrt((1 - x) * (1 + x));
  const p = new Float64Array(SIZE);
  const slope = new Float64Array(SIZE);
  p[0] = 1;
  for (let n = 1; n <= N_MAX; n += 1) {
    for (let m = 0; m <= n; m += 1) {
      const i = at(n, m);
      if (m === n) {
        const before = at(n - 1, n - 1);
        p[i] = z * (p[before] as number);
        slope[i] = z * (slope[before] as number) + x * (p[before] as number);
        continue;
      }
      const before = at(n - 1, m);
      p[i] = x * (p[before] as number);
      slope[i] = x * (slope[before] as number) - z * (p[before] as number);
      if (m === n - 1) continue;
      const k = ((n - 1) ** 2 - m ** 2) / ((2 * n - 1) * (2 * n - 3));
      p[i] = (p[i] as number) - k * (p[at(n - 2, m)] as number);
      slope[i] = (slope[i] as number) - k * (slope[at(n - 2, m)] as number);
    }
  }
  return { p, slope };
}

/** The UTC year and the part of it that has passed. */
export function decimalYear(date: Date): number {
  const year = date.getUTCFullYear();
  const start = Date.UTC(year, 0, 1);
  return year + (date.getTime() - start) / (Date.UTC(year + 1, 0, 1) - start);
}

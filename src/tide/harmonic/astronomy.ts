// Where the Moon and the Sun stand, and how the Moon's node bends the tides over its 18.6 years. Angles in degrees.
import { DEG, wrap360 } from "../../geo.ts";

/** Degrees in a Julian century. */
const MOON = 481267.88134236;
const SUN = 36000.7697489;
const MOON_PERIGEE = 4069.0137111;
const SUN_PERIGEE = 1.7195;
const NODE = -1934.1361849;

const DAY_MS = 86_400_000;
const HOUR_MS = 3_600_000;
const CENTURY_DAYS = 36525;
const HOURS = CENTURY_DAYS * 24;

/** What the equilibrium tide is made of. */
export interface Astro {
  /** Mean lunar time. */
  readonly tau: number;
  /** Mean longitudes of the Moon and the Sun. */
  readonly s: number;
  readonly h: number;
  /** Longitude of the Moon's perigee. */
  readonly p: number;
  /** Longitude of the Sun's perigee. */
  readonly p1: number;
  /** Longitude of the Moon's ascending node. */
  readonly N: number;
}

/** Degrees an hour of tau, s, h, p and p1. */
export const RATES = [
  15 + (SUN - MOON) / HOURS,
  MOON / HOURS,
  SUN / HOURS,
  MOON_PERIGEE / HOURS,
  SUN_PERIGEE / HOURS,
] as const;

export function astro(ms: number): Astro {
  const centuries = (ms / DAY_MS + 2440587.5 - 2451545) / CENTURY_DAYS;
  const s = 218.3164591 + MOON * centuries;
  const h = 280.46645 + SUN * centuries;
  const hourOfDay = (ms / HOUR_MS) % 24;
  return {
    tau: wrap360(15 * hourOfDay - 180 + h - s),
    s: wrap360(s),
    h: wrap360(h),
    p: wrap360(83.353243 + MOON_PERIGEE * centuries),
    p1: wrap360(282.9384 + SUN_PERIGEE * centuries),
    N: wrap360(125.044555 + NODE * centuries),
  };
}

export interface NodalFactor {
  /** Scales the amplitude. */
  readonly f: number;
  /** Added to the phase. */
  readonly u: number;
}

export type NodalGroup =
  | "none"
  | "Mm"
  | "Mf"
  | "O1"
  | "J1"
  | "OO1"
  | "M1"
  | "K1"
  | "M2"
  | "L2"
  | "K2"
  | "M3"
  | "M4"
  | "M6"
  | "M8"
  | "MK3"
  | "2MK3"
  | "MSF";

export type NodalFactors = Readonly<Record<NodalGroup, NodalFactor>>;

/** The tilts of the ecliptic, and of the Moon's orbit to it. */
const OMEGA = 23.452294 * DEG;
const INCL = 5.145376 * DEG;
const NAPIER_C = Math.cos((OMEGA - INCL) / 2) / Math.cos((OMEGA + INCL) / 2);
const NAPIER_S = Math.sin((OMEGA - INCL) / 2) / Math.sin((OMEGA + INCL) / 2);

/** The factors for a longitude of the Moon's node and one of her perigee. */
export function nodalFactors(node: number, perigee: number): NodalFactors {
  const { cos, sin, sqrt, atan, atan2 } = Math;
  const n = (wrap360(node + 180) - 180) * DEG;
  // The orbit's tilt to the equator, and where the two cross.
  const I = Math.acos(cos(OMEGA) * cos(INCL) - sin(OMEGA) * sin(INCL) * cos(n));
  const a1 = atan(NAPIER_C * Math.tan(n / 2)) - n / 2;
  const a2 = atan(NAPIER_S * Math.tan(n / 2)) - n / 2;
  const nu = a1 - a2;
  const xi = -(a1 + a2);

  const sinI = sin(I);
  const cosI = cos(I);
  const sin2I = sin(2 * I);
  const cosHalf2 = cos(I / 2) ** 2;
  const tanHalf2 = Math.tan(I / 2) ** 2;
  const P = perigee * DEG - xi;

  const m2 = { f: cosHalf2 ** 2 / 0.9154, u: 2 * xi - 2 * nu };
  const o1 = { f: (sinI * cosHalf2) / 0.38, u: 2 * xi - nu };
  const k1 = {
    f: sqrt(0.8965 * sin2I ** 2 + 0.6001 * sin2I * cos(nu) + 0.1006),
    u: -atan2(sin2I * sin(nu), sin2I * cos(nu) + 0.3347),
  };
  const m1 = {
    f: o1.f * sqrt(0.25 + (1.5 * cosI * cos(2 * P)) / cosHalf2 + (2.25 * cosI ** 2) / cosHalf2 ** 2),
    u: xi - nu + atan2((5 * cosI - 1) * sin(P), (7 * cosI + 1) * cos(P)),
  };
  const l2 = {
    f: m2.f * sqrt(1 - 12 * tanHalf2 * cos(2 * P) + 36 * tanHalf2 ** 2),
    u: m2.u - atan(sin(2 * P) / (1 / (6 * tanHalf2) - cos(2 * P))),
  };
  const k2 = {
    f: sqrt(19.0444 * sinI ** 4 + 2.7702 * sinI ** 2 * cos(2 * nu) + 0.0981),
    u: -atan2(sinI ** 2 * sin(2 * nu), sinI ** 2 * cos(2 * nu) + 0.0727),
  };
  return {
    none: { f: 1, u: 0 },
    Mm: { f: (2 / 3 - sinI ** 2) / 0.5021, u: 0 },
    Mf: inDegrees(sinI ** 2 / 0.1578, -2 * xi),
    O1: inDegrees(o1.f, o1.u),
    J1: inDegrees(sin2I / 0.7214, -nu),
    OO1: inDegrees((sinI * sin(I / 2) ** 2) / 0.0164, -2 * xi - nu),
    M1: inDegrees(m1.f, m1.u),
    K1: inDegrees(k1.f, k1.u),
    M2: inDegrees(m2.f, m2.u),
    L2: inDegrees(l2.f, l2.u),
    K2: inDegrees(k2.f, k2.u),
    M3: inDegrees(m2.f ** 1.5, 1.5 * m2.u),
    M4: inDegrees(m2.f ** 2, 2 * m2.u),
    M6: inDegrees(m2.f ** 3, 3 * m2.u),
    M8: inDegrees(m2.f ** 4, 4 * m2.u),
    MK3: inDegrees(m2.f * k1.f, m2.u + k1.u),
    "2MK3": inDegrees(m2.f ** 2 * k1.f, 2 * m2.u - k1.u),
    MSF: inDegrees(m2.f, -m2.u),
  };
}

const inDegrees = (f: number, u: number): NodalFactor => ({ f, u: u / DEG });

let heldYear: { readonly from: number; readonly to: number; readonly factors: NodalFactors } | undefined;

/** The factors of the middle of the UTC year that holds the moment. */
export function yearNodal(ms: number): NodalFactors {
  if (heldYear && ms >= heldYear.from && ms < heldYear.to) return heldYear.factors;
  const year = new Date(ms).getUTCFullYear();
  const from = Date.UTC(year, 0, 1);
  const to = Date.UTC(year + 1, 0, 1);
  const { N, p } = astro((from + to) / 2);
  heldYear = { from, to, factors: nodalFactors(N, p) };
  return heldYear.factors;
}

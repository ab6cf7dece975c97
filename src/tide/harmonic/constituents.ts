// The tidal frequencies that a tide is made of.
import { type Astro, type NodalGroup, RATES } from "./astronomy.ts";

export interface Frequency {
  /** Multipliers of tau, s, h, p and p1. */
  readonly d: readonly [number, number, number, number, number];
  /** Degrees added to the argument. */
  readonly v: number;
  /**
   * Picks the factors that scale and shift this frequency. A compound tide can borrow them from
   * its lunar part: MS4 has those of M2, as S2 has none.
   */
  readonly nodal: NodalGroup;
}

type Row = readonly [name: string, ...d: Frequency["d"], v: number, nodal: NodalGroup];

/**
 * Names are matched exactly. The multipliers must be whole numbers: the angles they meet are
 * folded to one turn, and only whole multiples leave the cosine unchanged. In S2, tau already
 * holds h - s, so 2, 2, -2 cancels Moon and Sun and leaves 30 degrees an hour.
 */
const ROWS: readonly Row[] = [
  ["SA", 0, 0, 1, 0, 0, 0, "none"],
  ["SSA", 0, 0, 2, 0, 0, 0, "none"],
  ["MM", 0, 1, 0, -1, 0, 0, "Mm"],
  ["MSF", 0, 2, -2, 0, 0, 0, "MSF"],
  ["MF", 0, 2, 0, 0, 0, 0, "Mf"],
  ["2Q1", 1, -3, 0, 2, 0, 90, "O1"],
  ["Q1", 1, -2, 0, 1, 0, 90, "O1"],
  ["RHO", 1, -2, 2, -1, 0, 90, "O1"],
  ["O1", 1, -1, 0, 0, 0, 90, "O1"],
  ["M1", 1, 0, 0, 0, 0, -69.7, "M1"],
  ["P1", 1, 1, -2, 0, 0, 90, "none"],
  ["S1", 1, 1, -1, 0, 0, 0, "none"],
  ["K1", 1, 1, 0, 0, 0, -90, "K1"],
  ["J1", 1, 2, 0, -1, 0, -90, "J1"],
  ["OO1", 1, 3, 0, 0, 0, -90, "OO1"],
  ["2N2", 2, -2, 0, 2, 0, 0, "M2"],
  ["MU2", 2, -2, 2, 0, 0, 0, "M2"],
  ["N2", 2, -1, 0, 1, 0, 0, "M2"],
  ["NU2", 2, -1, 2, -1, 0, 0, "M2"],
  ["M2", 2, 0, 0, 0, 0, 0, "M2"],
  ["LAM2", 2, 1, -2, 1, 0, 180, "M2"],
  ["L2", 2, 1, 0, -1, 0, 180, "L2"],
  ["T2", 2, 2, -3, 0, 1, 0, "none"],
  ["S2", 2, 2, -2, 0, 0, 0, "none"],
  ["R2", 2, 2, -1, 0, -1, 180, "none"],
  ["K2", 2, 2, 0, 0, 0, 0, "K2"],
  ["2SM2", 2, 4, -4, 0, 0, 0, "MSF"],
  ["2MK3", 3, -1, 0, 0, 0, 90, "2MK3"],
  ["M3", 3, 0, 0, 0, 0, 0, "M3"],
  ["MK3", 3, 1, 0, 0, 0, -90, "MK3"],
  ["MN4", 4, -1, 0, 1, 0, 0, "M4"],
  ["M4", 4, 0, 0, 0, 0, 0, "M4"],
  ["MS4", 4, 2, -2, 0, 0, 0, "M2"],
  ["S4", 4, 4, -4, 0, 0, 0, "none"],
  ["M6", 6, 0, 0, 0, 0, 0, "M6"],
  ["S6", 6, 6, -6, 0, 0, 0, "none"],
  ["M8", 8, 0, 0, 0, 0, 0, "M8"],
];

export const TABLE: ReadonlyMap<string, Frequency> = new Map(
  ROWS.map(([name, d1, d2, d3, d4, d5, v, nodal]) => [name, { d: [d1, d2, d3, d4, d5], v, nodal }]),
);

/** Degrees an hour. */
export function speedOf({ d }: Frequency): number {
  // v is left out, as it does not change with time. M2 is twice the first rate: 2 * 14.492 =
  // 28.984.
  return d[0] * RATES[0] + d[1] * RATES[1] + d[2] * RATES[2] + d[3] * RATES[3] + d[4] * RATES[4];
}

/** The equilibrium argument in degrees, not folded. */
export function argumentOf({ d, v }: Frequency, a: Astro): number {
  // The prediction puts this into a cosine, where whole turns make no difference.
  return d[0] * a.tau + d[1] * a.s + d[2] * a.h + d[3] * a.p + d[4] * a.p1 + v;
}

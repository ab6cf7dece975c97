// The tide of a subordinate station: its reference's, later, taller and with another balance of rise and fall.
import { DEG, wrap360 } from "../../geo.ts";
import { clamp } from "../../numbers.ts";
import type { TideConstituent } from "../tideModel.ts";
import { speedOf, TABLE } from "./constituents.ts";

const MAX_SKEW_DEG = 40;

/** Each wave, and the overtide that bends it. */
const BENT = [
  ["M2", "M4"],
  ["S2", "MS4"],
  ["N2", "MN4"],
] as const;

/**
 * `minutes` make the tide later, `scale` taller. `skew` moves high water so many minutes later and low water as many
 * earlier. Constituents that no table knows are dropped.
 */
export function laggedTide(
  cons: readonly TideConstituent[],
  minutes: number,
  scale: number,
  skew = 0,
): TideConstituent[] {
  const lagged = cons.flatMap((c) => {
    const row = TABLE.get(c.name);
    return row ? [{ ...c, H: c.H * scale, g: wrap360(c.g + (speedOf(row) * minutes) / 60) }] : [];
  });
  const main = lagged.find((c) => c.name === "M2");
  return skew && main ? bend(lagged, main.g, skew) : lagged;
}

function bend(cons: readonly TideConstituent[], mainG: number, skew: number): TideConstituent[] {
  const mainSpeed = speedOfName("M2");
  const angle = clamp((mainSpeed * skew) / 60, -MAX_SKEW_DEG, MAX_SKEW_DEG) * DEG;
  const share = Math.sin(angle) / (2 * Math.cos(2 * angle));
  // The overtide lifts high water: the main waves give way, so that the range stays.
  const k = 1 / (Math.cos(angle) + share * Math.sin(2 * angle));

  const bent = new Map(cons.map((c) => [c.name, c]));
  for (const [name, overtide] of BENT) {
    const source = bent.get(name);
    if (!source) continue;
    const H = (k * source.H * share * speedOfName(name)) / mainSpeed;
    const phase = source.g + mainG + 90 + phaseOf(overtide) - phaseOf(name) - phaseOf("M2") + (H < 0 ? 180 : 0);
    const added = { name: overtide, H: Math.abs(H), g: wrap360(phase), nodal: source.nodal };
    const there = bent.get(overtide);
    bent.set(overtide, there ? { ...added, ...sumOfWaves([there, added]) } : added);
  }
  for (const [name] of BENT) {
    const source = bent.get(name);
    if (source) bent.set(name, { ...source, H: source.H * k });
  }
  return [...bent.values()];
}

const speedOfName = (name: string): number => {
  const row = TABLE.get(name);
  return row ? speedOf(row) : 0;
};
const phaseOf = (name: string): number => TABLE.get(name)?.v ?? 0;

/** Waves of one speed added up, each with its weight. */
export function sumOfWaves(waves: readonly { readonly H: number; readonly g: number; readonly w?: number }[]): {
  readonly H: number;
  readonly g: number;
} {
  let x = 0;
  let y = 0;
  for (const { H, g, w = 1 } of waves) {
    x += w * H * Math.cos(g * DEG);
    y += w * H * Math.sin(g * DEG);
  }
  return { H: Math.hypot(x, y), g: wrap360(Math.atan2(y, x) / DEG) };
}

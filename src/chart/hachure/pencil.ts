// The pencil that hachures are drawn with: one table and one hash, for the tracer and for the graphics processor.

/**
 * Lengths are plate pixels: those of zoom 13, with 256 to a tile. A slope is rise over run.
 * `Deg`: in degrees. `M`: in metres. The others are lengths, or shares of a whole.
 */
export const HACHURE = {
  /** Between two lines on the steepest ground, and by how much more on the gentlest. */
  SEP: 2 / 3,
  SPREAD: 4,
  /** Ground this steep gets the full tone; below, the tone falls with this power. */
  FULL_DEG: 25,
  TONE: 1.3,
  /** How close a line may come to another one, as a share of their distance. */
  TEST: 0.55,
  SEED_DEG: 3.3,
  STOP_DEG: 2,
  STEP: 0.4,
  /** A line that turns more than this within a few steps ends. */
  TURN_DEG: 50,
  TURN_BACK: 3,
  /** In line distances: shorter lines are not drawn, and neither are those without another one this near. */
  MIN_LEN: 2.5,
  LONE: 2,
  LINE_W: 1 / 3,
  /** The thinnest line's share of the widest. */
  LINE_THIN: 0.3,
  /** In line distances: length of a stroke, the gap between two, and the shortest. */
  ROW: 3,
  SEAM: 0.3,
  PIECE_MIN: 1,
  /** Summits stay free: what lies less than `CAP_H` metres below the highest ground within `CAP_R`. */
  CAP_H: 8,
  CAP_R: 16,
  CREST_K: 0.15,
  /** A steep line goes on over flat ground to water this near. */
  COAST_REACH: 14,
  COAST_DEG: 10,
  /** A pixel on paper, and the thinnest line there, in millimetres. */
  PX_MM: 0.186,
  LINE_MIN: 0.1,
  /** Softness of a stroke's edge, in device pixels. */
  AA: 0.3,
  GAMMA: 0.6,
  /** How much of the gain makes strokes wider; the rest makes them darker. */
  GAIN_W: 0.6,
  LIGHT_AZ: 315,
  LIGHT_EL: 45,
  LIGHT_K: 0.45,
  PENCIL_W: 0.5,
  /** Length of one grain of the pencil. */
  GRAIN: 0.2,
  /** How much a grain's width varies, and how many of the grains are missing. */
  JITTER: 0.6,
  GAP: 0.18,
  PENCIL_INK: 0.8,
  PRESS: 0.45,
  /** How much the paper's tooth takes off the ink, and over what length. */
  TOOTH: 0.5,
  TOOTH_CELL: 0.5,
  /** Only land this near to the sea is drawn, and fades towards there. */
  SEA_REACH_M: 18_520,
  SEA_FADE_M: 1852,
  /** Opacity of the ink by day. */
  INK_ALPHA: 0.97,
} as const;

/** Counts up when tracing comes to other strokes: what an older build kept is then traced anew. */
export const TRACER_VERSION = 2;

/** What a hash is for: a stroke's own seed; whether a grain is missing, how wide it is, and the paper under it. */
export const GRAIN_SALT = { seed: 61, gap: 71, jitter: 72, tooth: 73 } as const;

/** Three whole numbers to an unsigned one of 32 bits. The stroke shader has the same. */
export function hash32(a: number, b: number, c: number): number {
  let h =
    Math.imul(a ^ 0x9e3779b9, 0x85ebca6b) ^
    Math.imul((b + 0x632be5ab) | 0, 0xc2b2ae35) ^
    Math.imul(c ^ 0x27d4eb2f, 0x165667b1);
  h = Math.imul(h ^ (h >>> 15), 0x2c1b3c6d);
  h = Math.imul(h ^ (h >>> 12), 0x297a2d39);
  return (h ^ (h >>> 15)) >>> 0;
}

/** From 0 to 1, without the 1. */
export const grain = (a: number, b: number, c: number): number => hash32(a, b, c) / 2 ** 32;

// What the pencil does on a slope ------------------------------------------------------------------------------------

const { SEP, SPREAD, FULL_DEG, TONE, LINE_W, LINE_THIN, GAIN_W, PENCIL_W, PENCIL_INK, PRESS, LIGHT_K } = HACHURE;
const RADIAN = Math.PI / 180;
const LIGHT_X = Math.sin(HACHURE.LIGHT_AZ * RADIAN) / Math.tan(HACHURE.LIGHT_EL * RADIAN);
const LIGHT_Y = Math.cos(HACHURE.LIGHT_AZ * RADIAN) / Math.tan(HACHURE.LIGHT_EL * RADIAN);

/** How much stronger strokes are drawn, by the ground's angle in degrees. */
const GAIN: readonly (readonly [deg: number, gain: number])[] = [
  [1, 1],
  [2.5, 1],
  [4.5, 1],
  [8, 1.15],
  [12.5, 2.01],
  [17.5, 2.4],
  [22.5, 2.1],
  [27.5, 1.81],
  [35, 1.75],
  [42.5, 1.69],
];

const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));

export const slopeOf = (deg: number): number => Math.tan(deg * RADIAN);
const degOf = (slope: number): number => Math.atan(slope) / RADIAN;

/** From 0 on level ground to 1. */
export const toneOf = (slope: number): number => Math.min(1, degOf(slope) / FULL_DEG) ** TONE;

/** The distance between two lines. */
export function spacingOf(slope: number): number {
  const tone = Math.max(1e-6, toneOf(slope));
  return SEP * clamp((LINE_THIN + (1 - LINE_THIN) * tone) / tone, 1, SPREAD);
}

export const lineWidth = (slope: number): number => LINE_W * (LINE_THIN + (1 - LINE_THIN) * toneOf(slope));

function gainOf(slope: number): number {
  const deg = degOf(slope);
  const next = GAIN.findIndex(([at]) => at > deg);
  const [toDeg, to] = GAIN[next] ?? [0, 0];
  const [fromDeg, from] = GAIN[next - 1] ?? [0, 0];
  if (next === 0) return 1;
  if (next < 0) return GAIN.at(-1)?.[1] ?? 1;
  return from + ((to - from) * (deg - fromDeg)) / (toDeg - fromDeg);
}

/** Strokes that run down away from the light are wider. `dx`, `dy`: one long, downhill. */
function lightOn(dx: number, dy: number, slope: number): number {
  const towards = (slope / Math.sqrt(1 + slope * slope)) * (dx * LIGHT_X - dy * LIGHT_Y);
  return clamp(1 - (LIGHT_K * towards) / 0.7, 0.25, 1.75);
}

export function strokeWidth(dx: number, dy: number, slope: number): number {
  return lineWidth(slope) * PENCIL_W * gainOf(slope) ** GAIN_W * lightOn(dx, dy, slope);
}

export function strokeInk(slope: number): number {
  return (PENCIL_INK * (1 - PRESS + PRESS * toneOf(slope)) * gainOf(slope) ** (1 - GAIN_W)) / HACHURE.INK_ALPHA;
}

// A fixed table of normal samples, spread more evenly than random ones, and what shapes them to a covariance.

export const SAMPLES = 256;
/** Numbers in a row of the table. */
export const SAMPLE_SIZE = 8;
const PRIMES = [2, 3, 5, 7, 11, 13, 17, 19];
/** The first points of the sequence lie along lines. */
const SKIPPED = 64;

/** Acklam's rational approximation, to nine digits. */
const A = [-39.69683028665376, 220.9460984245205, -275.9285104469687, 138.357751867269, -30.66479806614716];
const A_LAST = 2.506628277459239;
const B = [-54.47609879822406, 161.5858368580409, -155.6989798598866, 66.80131188771972, -13.28068155288572];
const C = [-0.007784894002430293, -0.3223964580411365, -2.400758277161838, -2.549732539343734, 4.374664141464968];
const C_LAST = 2.938163982698783;
const D = [0.007784695709041462, 0.3224671290700398, 2.445134137142996, 3.754408661907416];
const TAIL = 0.02425;

const polynomial = (coefficients: readonly number[], last: number, x: number): number =>
  coefficients.reduce((sum, coefficient) => (sum + coefficient) * x, 0) + last;

/** The number that a standard normal one stays below with that probability. */
export function normalQuantile(p: number): number {
  if (p > 1 - TAIL) return -normalQuantile(1 - p);
  if (p < TAIL) {
    const q = Math.sqrt(-2 * Math.log(p));
    return polynomial(C, C_LAST, q) / polynomial(D, 1, q);
  }
  const q = p - 0.5;
  const r = q * q;
  return (polynomial(A, A_LAST, r) * q) / polynomial(B, 1, r);
}

/** The digits of n in that base, mirrored behind the point. */
function radicalInverse(n: number, base: number): number {
  let fraction = 1;
  let inverse = 0;
  for (let rest = n; rest > 0; rest = Math.floor(rest / base)) {
    fraction /= base;
    inverse += fraction * (rest % base);
  }
  return inverse;
}

/** `SAMPLES` rows of independent standard normal numbers, one row after the other. */
export const Z: Float64Array = Float64Array.from({ length: SAMPLES * SAMPLE_SIZE }, (_, i) =>
  normalQuantile(radicalInverse(Math.floor(i / SAMPLE_SIZE) + SKIPPED, PRIMES[i % SAMPLE_SIZE] ?? 2)),
);

/** The lower triangle whose square is the 4 × 4 covariance; a singular or slightly indefinite one gives a usable factor too. */
export function chol(P: Float64Array): Float64Array {
  const L = new Float64Array(16);
  for (let j = 0; j < 4; j++) {
    const pivot = (P[5 * j] as number) - dot(L, j, j, j);
    const root = pivot > 1e-12 ? Math.sqrt(pivot) : 0;
    L[5 * j] = root;
    if (root === 0) continue;
    for (let i = j + 1; i < 4; i++) L[4 * i + j] = ((P[4 * i + j] as number) - dot(L, i, j, j)) / root;
  }
  return L;
}

/** Of the first numbers of two rows. */
function dot(L: Float64Array, i: number, j: number, count: number): number {
  let sum = 0;
  for (let k = 0; k < count; k++) sum += (L[4 * i + k] as number) * (L[4 * j + k] as number);
  return sum;
}

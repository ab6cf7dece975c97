// Number tests and small statistics.

export function isFiniteNumber(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value);
}

export function finiteOrNull(value: unknown): number | null {
  return isFiniteNumber(value) ? value : null;
}

/** A finite number above 0. */
export function isPositiveNumber(value: unknown): value is number {
  return isFiniteNumber(value) && value > 0;
}

export function clamp(value: number, low: number, high: number): number {
  if (value < low) return low;
  if (value > high) return high;
  return value;
}

/** The nearest multiple of 10^-decimals, halves going up. */
export function round(value: number, decimals: number): number {
  const scale = 10 ** decimals;
  return Math.round(value * scale) / scale;
}

/** A sorted copy. */
export function ascending(values: ArrayLike<number>): Float64Array {
  return new Float64Array(values).sort();
}

/** The middle value, the mean of the two middle ones for an even count; not a number for an empty list. */
export function median(values: ArrayLike<number>): number {
  const sorted = ascending(values);
  const middle = sorted.length >> 1;
  const upper = sorted[middle] ?? Number.NaN;
  return sorted.length % 2 === 1 ? upper : ((sorted[middle - 1] ?? Number.NaN) + upper) / 2;
}

/** The element at that fraction of the ascending list, rounded down: 0.5 gives the lower median. 0 for an empty list. */
export function quantile(values: ArrayLike<number>, fraction: number): number {
  return quantileOfSorted(ascending(values), fraction);
}

/** The same of a list that is ascending already. */
export function quantileOfSorted(sorted: ArrayLike<number>, fraction: number): number {
  return sorted[Math.floor((sorted.length - 1) * fraction)] ?? 0;
}

/** The earliest deadline, rounded up to a whole number; whatever is no finite number is passed over. */
export function earliest(...deadlines: readonly unknown[]): number | undefined {
  let first = Number.POSITIVE_INFINITY;
  for (const deadline of deadlines) if (isFiniteNumber(deadline) && deadline < first) first = deadline;
  return first === Number.POSITIVE_INFINITY ? undefined : Math.ceil(first);
}

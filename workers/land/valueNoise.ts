// Smooth noise that is the same wherever and whenever it is asked for.

function latticeValue(i: number, j: number, seed: number): number {
  let hash = Math.imul(i, 668265261) ^ Math.imul(j, 374761393) ^ seed;
  hash = Math.imul(hash ^ (hash >>> 15), 739982445);
  hash = Math.imul(hash ^ (hash >>> 12), 695872825);
  return (((hash ^ (hash >>> 15)) >>> 0) / 4294967295) * 2 - 1;
}

/** In [-1, 1]. Its bumps are about one wide. */
export function valueNoise(x: number, y: number, seed: number): number {
  const i = Math.floor(x);
  const j = Math.floor(y);
  const fx = x - i;
  const fy = y - j;
  const tx = fx * fx * (3 - 2 * fx);
  const ty = fy * fy * (3 - 2 * fy);
  const north = latticeValue(i, j, seed) * (1 - tx) + latticeValue(i + 1, j, seed) * tx;
  const south = latticeValue(i, j + 1, seed) * (1 - tx) + latticeValue(i + 1, j + 1, seed) * tx;
  return north * (1 - ty) + south * ty;
}

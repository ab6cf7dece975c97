// Gradient noise: hills, shores and a sea bed that look grown, the same at each build.

const SIZE = 256;
const order = new Uint8Array(2 * SIZE);
const slopeX = new Float64Array(SIZE);
const slopeY = new Float64Array(SIZE);

/** A plain generator is enough: nobody guesses a landscape. */
let state = 20_260_110;
const next = (): number => {
  state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
  return state / 2 ** 32;
};
for (let i = 0; i < SIZE; i += 1) {
  const turn = 2 * Math.PI * next();
  slopeX[i] = Math.sin(turn);
  slopeY[i] = Math.cos(turn);
  order[i] = i;
}
for (let i = SIZE - 1; i > 0; i -= 1) {
  const other = Math.floor(next() * (i + 1));
  const held = order[i] as number;
  order[i] = order[other] as number;
  order[other] = held;
}
order.copyWithin(SIZE, 0, SIZE);

const eased = (t: number): number => t * t * t * (t * (6 * t - 15) + 10);

/** Between about -1 and 1, and 0 at whole numbers. */
function noise(x: number, y: number): number {
  const column = Math.floor(x);
  const row = Math.floor(y);
  const dx = x - column;
  const dy = y - row;
  const left = order[column & 255] as number;
  const right = order[(column + 1) & 255] as number;
  const a = order[left + (row & 255)] as number;
  const b = order[right + (row & 255)] as number;
  const c = order[left + ((row + 1) & 255)] as number;
  const d = order[right + ((row + 1) & 255)] as number;
  const top = (slopeX[a] as number) * dx + (slopeY[a] as number) * dy;
  const topRight = (slopeX[b] as number) * (dx - 1) + (slopeY[b] as number) * dy;
  const low = (slopeX[c] as number) * dx + (slopeY[c] as number) * (dy - 1);
  const lowRight = (slopeX[d] as number) * (dx - 1) + (slopeY[d] as number) * (dy - 1);
  const u = eased(dx);
  const above = top + u * (topRight - top);
  return 1.5 * (above + eased(dy) * (low + u * (lowRight - low) - above));
}

// Each octave is turned against the last: otherwise ridges run along the grid. The turn is one of 37 degrees.
const COS = 1.6;
const SIN = 1.2;

/** Waves of about length 1 and below. Between about -1 and 1. */
export function waves(x: number, y: number, octaves: number): number {
  let [sum, weight, total] = [0, 1, 0];
  for (let i = 0; i < octaves; i += 1) {
    sum += weight * noise(x, y);
    total += weight;
    weight *= 0.5;
    const turned = COS * x - SIN * y + 17.3;
    y = SIN * x + COS * y + 5.1;
    x = turned;
  }
  return sum / total;
}

/** Sharp crests with valleys between them, from 0 to 1. Valleys are smoother than crests. */
export function ridges(x: number, y: number, octaves: number): number {
  let [sum, weight, total, before] = [0, 1, 0, 1];
  for (let i = 0; i < octaves; i += 1) {
    const crest = (1 - Math.min(1, Math.abs(noise(x, y)))) ** 2;
    sum += weight * crest * before;
    total += weight;
    before = crest;
    weight *= 0.42;
    const turned = COS * x - SIN * y + 9.7;
    y = SIN * x + COS * y + 31.4;
    x = turned;
  }
  return sum / total;
}

// The sheet that an engraved chart is printed on: fibres, and the tooth between them.
import type { Theme } from "../../../src/settings/themeRecord.ts";

/** It repeats after so many pixels. Nothing on it is large or dark enough to be known again. */
export const SHEET_SIDE = 512;
/** Of the ink, at its darkest. */
const ALPHA: Readonly<Record<Theme, { readonly fibre: number; readonly tooth: number }>> = {
  day: { fibre: 0.032, tooth: 0.03 },
  night: { fibre: 0.02, tooth: 0.018 },
};
const FIBRES = 2600;
const DARKEST = 0.12;

type Dice = () => number;

/** How much ink each pixel takes, 0 to 255. Without a seam: whatever leaves on one side comes in on the other. */
export function paperSheet(theme: Theme): Uint8Array {
  const state = Uint32Array.of(7);
  const next: Dice = () => {
    state[0] = Math.imul(state[0] as number, 1_664_525) + 1_013_904_223;
    return (state[0] as number) / 2 ** 32;
  };
  const { fibre, tooth } = ALPHA[theme];
  const tone = new Float32Array(SHEET_SIDE * SHEET_SIDE);
  // The chart's first frame waits for this: each loop is a function that is compiled after a few of its runs.
  const rows = Array.from({ length: SHEET_SIDE }, (_, y) => tone.subarray(y * SHEET_SIDE, (y + 1) * SHEET_SIDE));
  for (const row of rows) roughen(row, tooth, next);
  for (let i = 0; i < FIBRES; i += 1) layFibre(tone, fibre, next);
  const ink = new Uint8Array(tone.length);
  for (const [y, row] of rows.entries()) ink.set(row.map(inkOf), y * SHEET_SIDE);
  return ink;
}

const inkOf = (alpha: number): number => Math.round(255 * alpha);

function roughen(row: Float32Array, tooth: number, next: Dice): void {
  for (let x = 0; x < row.length; x += 1) row[x] = tooth * next() * next();
}

function layFibre(tone: Float32Array, fibre: number, next: Dice): void {
  let [x, y, turn] = [next() * SHEET_SIDE, next() * SHEET_SIDE, next() * 2 * Math.PI];
  const length = 8 + 22 * next();
  const ink = fibre * next();
  const bend = 0.12 * (next() - 0.5);
  for (let step = 0; step < length; step += 1) {
    x += Math.cos(turn);
    y += Math.sin(turn);
    turn += bend;
    const at = (Math.floor(y) & (SHEET_SIDE - 1)) * SHEET_SIDE + (Math.floor(x) & (SHEET_SIDE - 1));
    tone[at] = Math.min(DARKEST, (tone[at] as number) + ink * Math.sin((Math.PI * step) / length));
  }
}

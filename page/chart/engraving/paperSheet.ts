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

/** How much ink each pixel takes, 0 to 255. Without a seam: whatever leaves on one side comes in on the other. */
export function paperSheet(theme: Theme): Uint8Array {
  let state = 7;
  const next = (): number => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
  const { fibre, tooth } = ALPHA[theme];
  const tone = new Float32Array(SHEET_SIDE * SHEET_SIDE);
  for (let i = 0; i < tone.length; i += 1) tone[i] = tooth * next() * next();
  for (let i = 0; i < FIBRES; i += 1) {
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
  return Uint8Array.from(tone, (alpha) => Math.round(255 * alpha));
}

// Where the pixels of a frame lie.
import type { FrameGeometry } from "../../../../src/chart/frame/frameGeometry.ts";
import type { Uniforms } from "../passProgram.ts";

/**
 * Maps a frame's pixel to a place in whole quanta about the centre, counting in half pixels so
 * that pixel middles need no fractions.
 */
export const PLACES = `
uniform ivec2 uSize, uC;
uniform ivec4 uM;

/** In quanta, of the middle of a pixel. */
ivec2 placeOf(ivec2 pixel) {
  ivec2 steps = 2 * pixel + 1 - uSize;
  return uC + ((uM.xz * steps.x + uM.yw * steps.y) >> 1);
}
`;

/**
 * The matrix goes row by row: a and b make x, c and d make y.
 */
export const bindPlaces = ({ width, height, cx, cy, a, b, c, d }: FrameGeometry): Uniforms => ({
  uSize: [width, height],
  uC: [cx, cy],
  uM: [a, b, c, d],
});

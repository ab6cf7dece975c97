// How depth mosaics lie on the graphics processor: each texel with its elevation and, beside it, the share of water about
// it, by which shores are shaped. The elevation can be taken off again, so that the mosaic needs no second copy.
import { SHORE_WEIGHTS } from "../../../../src/chart/field/sharedNumbers.ts";
import { SHADER_HEADER } from "./shaderHeader.ts";

/** 22 bits hold any elevation or code, counted from the bias on; 0 stands for no data. The other 10 hold the share. */
export const UNPACK = `
int elevationIn(int texel) { return texel & 0x3fffff; }
int waterShareIn(int texel) { return int(uint(texel) >> 22u); }
`;

/** The mosaic, and the weights of a texel and three on either side of it: first down the columns, then along the rows. */
const MOSAIC = `
uniform isampler2D uRaw;
uniform ivec2 uSize;
const int WEIGHTS[7] = int[7](${SHORE_WEIGHTS.join(", ")});`;

/** Adds up how much water and land lies above and below each texel of a mosaic. */
export const SUMS = `${SHADER_HEADER}${MOSAIC}
uniform int uShift;
out uint sums;
void main() {
  ivec2 here = ivec2(gl_FragCoord.xy);
  int known = 0;
  int water = 0;
  for (int row = max(here.y - 3, 0); row <= min(here.y + 3, uSize.y - 1); row += 1) {
    int elevation = texelFetch(uRaw, ivec2(here.x, row), 0).r;
    int weight = elevation == UNKNOWN ? 0 : WEIGHTS[row - here.y + 3];
    known += weight;
    water += elevation < uShift ? weight : -weight;
  }
  sums = uint(known | (water + 64) << 8);
}`;

/** Makes the texels out of a mosaic and its sums. The share goes from 0, all land, to 512, all water. */
export const COAST = `${SHADER_HEADER}${MOSAIC}
uniform usampler2D uSums;
out int texel;
void main() {
  ivec2 here = ivec2(gl_FragCoord.xy);
  int known = 0;
  int water = 0;
  for (int col = max(here.x - 3, 0); col <= min(here.x + 3, uSize.x - 1); col += 1) {
    int sums = int(texelFetch(uSums, ivec2(col, here.y), 0).r);
    known += WEIGHTS[col - here.x + 3] * (sums & 255);
    water += WEIGHTS[col - here.x + 3] * ((sums >> 8) - 64);
  }
  int share = (abs(water) * 512 + known) / max(1, 2 * known);
  int elevation = texelFetch(uRaw, here, 0).r;
  texel = elevation == UNKNOWN ? 0 : (elevation + BIAS) | ((water < 0 ? 256 - share : 256 + share) << 22);
}`;

/** Gives the mosaic back, moved. */
export const RAW = `${SHADER_HEADER}${UNPACK}
uniform isampler2D uSrc;
uniform ivec2 uOff;
out int elevation;
void main() {
  int held = elevationIn(texelFetch(uSrc, ivec2(gl_FragCoord.xy) + uOff, 0).r);
  elevation = held == 0 ? UNKNOWN : held - BIAS;
}`;

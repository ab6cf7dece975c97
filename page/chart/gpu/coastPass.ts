// How depth mosaics lie on the graphics processor: each texel with its elevation and, beside it, the share of water about
// it, by which shores are shaped. The elevation can be taken off again, so that the mosaic needs no second copy.
import { SHORE_WEIGHTS } from "../../../src/chart/field/sharedNumbers.ts";
import { SHADER_HEADER } from "./shaderHeader.ts";

/** 22 bits hold any elevation or code, counted from the bias on; 0 stands for no data. The other 10 hold the share. */
export const UNPACK = `
int elevationIn(int texel) { return texel & 0x3fffff; }
int waterShareIn(int texel) { return int(uint(texel) >> 22u); }
`;

/** Makes the texels out of a mosaic. The share goes from 0, all land, to 512, all water. */
export const COAST = `${SHADER_HEADER}
uniform isampler2D uRaw;
uniform ivec2 uSize;
uniform int uShift;
out int texel;
const int WEIGHTS[7] = int[7](${SHORE_WEIGHTS.join(", ")});
void main() {
  ivec2 here = ivec2(gl_FragCoord.xy);
  int elevation = texelFetch(uRaw, here, 0).r;
  ivec2 from = max(here - 3, 0);
  ivec2 to = min(here + 3, uSize - 1);
  int known = 0;
  int water = 0;
  for (int row = from.y; row <= to.y; row += 1) {
    int all = 0;
    int wet = 0;
    for (int col = from.x; col <= to.x; col += 1) {
      int value = texelFetch(uRaw, ivec2(col, row), 0).r;
      int weight = value == UNKNOWN ? 0 : WEIGHTS[col - here.x + 3];
      all += weight;
      wet += value < uShift ? weight : -weight;
    }
    known += WEIGHTS[row - here.y + 3] * all;
    water += WEIGHTS[row - here.y + 3] * wet;
  }
  int share = (abs(water) * 512 + known) / max(1, 2 * known);
  int signed256 = water < 0 ? 256 - share : 256 + share;
  texel = elevation == UNKNOWN ? 0 : (elevation + BIAS) | (signed256 << 22);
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

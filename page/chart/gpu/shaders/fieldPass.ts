// The depth field of a frame: for each pixel and the margin's the value that the workers' painters find. One mosaic at a
// time is read, first the base layer everywhere, then each finer one where it serves.
import type { ChartFrame } from "../../../../src/chart/field/chartFrame.ts";
import { rockElevation } from "../../../../src/chart/field/painterScratch.ts";
import { CUBIC_HOLD } from "../../../../src/chart/field/sharedNumbers.ts";
import { BS_W, CR_W, QB_W, RAMP_L, RAMP_W } from "../../../../src/chart/field/weightTables.ts";
import { marginOf } from "../../../../src/chart/frame/frameGeometry.ts";
import { holdIn, TILE_QUANTA } from "../../../../src/chart/frame/framePlaces.ts";
import { fieldLevels } from "../../../../src/chart/style/paintRecord.ts";
import type { TextureRect } from "../intTexture.ts";
import type { Uniforms } from "../passProgram.ts";
import { UNPACK } from "./coastPass.ts";
import { bindPlaces, PLACES } from "./placesGlsl.ts";
import { SHADER_HEADER } from "./shaderHeader.ts";

/**
 * Computes the chart's depth field in a fragment shader, with one draw for each mosaic into the
 * same integer target. fieldTables packs the painters' weights into texels that the shader looks
 * up, bindField gives the uniforms that hold for the whole frame, and bindMosaic and servedRect
 * give the uniforms and the rectangle of a single mosaic. The base mosaic has to be drawn first: a
 * finer one discards the pixels that it does not serve and relies on what the target already holds
 * there. Depths come out as the shift less the elevation, beside special codes below SENTINEL and
 * tagged values from FREE_MIN on.
 */
const TABLE_WIDTH = 256;
/** Rows of the table of weights; the ramps of the shore, by the smoothed share, fill the rest. */
const ROWS = { CURVE: 0, SHORE: 1, LINE: 2, RAMP: 3 } as const;

/** What the programs look up, four numbers a texel, so that they weigh by the very numbers that the painters weigh by. */
export function fieldTables(): { readonly width: number; readonly height: number; readonly texels: Int32Array } {
  // The last entry of RAMP_W gets no texel: the shader looks up a ramp solely where the absolute
  // share is below S_ONE.
  const ramps = RAMP_W.length - 1;
  // The number of ramps must be a multiple of 256, or the height would not be whole. With 1024
  // ramps, for example, the table has 3 + 4 = 7 rows.
  const height = ROWS.RAMP + ramps / TABLE_WIDTH;
  const texels = new Int32Array(4 * TABLE_WIDTH * height);
  // Row r begins at number 4 * 256 * r, so the curve's weights start at 0 and the shore's at 1024.
  // Both tables must hold four weights for each of 256 fractions, as the shader fetches a whole
  // texel at the fraction's column.
  texels.set(CR_W, 4 * TABLE_WIDTH * ROWS.CURVE);
  texels.set(BS_W, 4 * TABLE_WIDTH * ROWS.SHORE);
  for (let i = 0; i < TABLE_WIDTH; i += 1) {
    // Here there are three weights to a fraction, so each group is spread to its own texel and the
    // fourth number stays 0. For i = 2, numbers 6 to 8 go to 2056 and on. The shader looks them up
    // at (f + 128) & 255, because this spline is centred on the nearer texel and not on the cell's
    // first one.
    texels.set(QB_W.subarray(3 * i, 3 * i + 3), 4 * (TABLE_WIDTH * ROWS.LINE + i));
  }
  for (let s = 0; s < ramps; s += 1) {
    // The shader finds a ramp at column s & 255 of row RAMP + (s >> 8), which this running index
    // matches. For s = 300 that is column 44 of row 4, and the numbers start at 4 * (768 + 300) =
    // 4272. The first number caps depths on the side where s is positive, the second is the floor
    // on the other.
    texels.set([RAMP_W[s] as number, RAMP_L[s] as number], 4 * (TABLE_WIDTH * ROWS.RAMP + s));
  }
  return { width: TABLE_WIDTH, height, texels };
}

/**
 * A place is shifted to the mosaic's zoom and moved back half a texel, 2048 of 4096, so that a
 * cell's corners are the middles of texels. Each texel holds an elevation in its lower 22 bits,
 * where 0 means no data, and a shore share in the upper ten. Cubic weighing is tried just where
 * the sixteen texels span a level, for elsewhere it would change no class or line. In main, an own
 * depth below FREE_MIN is final. An own UNKNOWN from a finer mosaic is discarded outside a core,
 * keeping the base's value, but inside a core it overwrites that value.
 */
export const FIELD = `${SHADER_HEADER}${UNPACK}${PLACES}
const int CURVE = ${ROWS.CURVE};
const int SHORE = ${ROWS.SHORE};
const int LINE = ${ROWS.LINE};
const int RAMP = ${ROWS.RAMP};

uniform isampler2D uMosaic, uTables, uIdx, uCores, uHoles;
uniform usampler2D uAreas;
uniform bool uAreasOn;
uniform int uAreasRow;

uniform int uMargin, uShift;
uniform ivec2 uWorldY;
uniform ivec4 uFt;

/** The mosaic at hand: its number, its first texel and size, its zooms above the frame's. */
uniform int uMos, uDz, uHold, uRock;
uniform ivec4 uMosBox;
uniform bool uIsBase, uCubic, uLine;

uniform int uNCores;
uniform ivec2 uNHoles;
uniform int uLevels[MAX_FIELD_LEVELS];
uniform int uNLevels;
out int value;

bool isPlain(int lowest, int highest) { return lowest > FREE_E && highest < LAND_E; }

/** Whether the picture changes at a level between two elevations. */
bool isCrossed(int lowest, int highest) {
  int from = 0;
  int to = uNLevels;
  while (from < to) {
    int middle = (from + to) >> 1;
    if (uLevels[middle] > uShift + BIAS - highest) to = middle;
    else from = middle + 1;
  }
  return from < uNLevels && uLevels[from] <= uShift + BIAS - lowest;
}

int between(ivec4 corners, ivec2 f) {
  ivec2 rows = (corners.xz * (256 - f.x) + corners.yw * f.x + 128) >> 8;
  return (rows.x * (256 - f.y) + rows.y * f.y + 128) >> 8;
}

int elevationOf(int texel) {
  return texel <= FREE_E ? uShift - 1 + BIAS - FREE_E + texel : texel >= LAND_E ? LAND_ELEVATION : texel;
}

int shoreRamp(int depth, int s) {
  int ramp = abs(s);
  ivec2 bounds = texelFetch(uTables, ivec2(ramp & 255, RAMP + (ramp >> 8)), 0).xy;
  int nearest = (ramp * (S_ONE - ramp)) >> 15;
  if (uLine && s > 0) return min(depth, bounds.x);
  int shaped = s > 0 ? max(min(depth, bounds.x), nearest) : min(max(depth, bounds.y), -nearest);
  return uLine ? min(depth, shaped) : shaped;
}

int tagged(int depth, int lowest) {
  return depth <= 0 ? depth : depth + FREE_OFF + (lowest <= CLEAR_E ? CLEAR_OFF : 0);
}

/** The depth of a rock that holds a place among texels without data. */
int loneRock(ivec4 corners, ivec2 offset) {
  ivec4 reach = ivec4(offset, 4096 - offset);
  int hold = max(uHold, ROCK_HOLD);
  int rock = 0;
  for (int k = 0; k < 4; k += 1) {
    int corner = corners[k];
    bool isNear = reach[(k & 1) * 2] <= hold && reach[1 + (k & 2)] <= hold;
    if (isNear && corner >= uRock + BIAS && isPlain(corner, corner)) rock = max(rock, corner);
  }
  return rock == 0 ? UNKNOWN : uShift + BIAS - rock;
}

int sampleMosaic(ivec2 at) {
  ivec2 place = (at >> uDz) - 2048;
  ivec2 cell = (place >> 12) - uMosBox.xy;
  ivec2 last = uMosBox.zw - 1;
  if (any(lessThan(cell, ivec2(0))) || any(greaterThanEqual(cell, last))) return UNKNOWN;
  ivec2 offset = place & 4095;
  ivec2 f = offset >> 4;
  bool isInner = all(greaterThan(cell, ivec2(0))) && all(lessThan(cell + 1, last));

  // The sixteen texels about the cell, row by row. Beyond the mosaic's edge its last texels are read again.
  ivec4 e[4];
  ivec4 share[4];
  ivec4 cols = clamp(cell.x + ivec4(-1, 0, 1, 2), 0, last.x);
  for (int r = 0; r < 4; r += 1) {
    int row = clamp(cell.y + r - 1, 0, last.y);
    ivec4 texels = ivec4(
      texelFetch(uMosaic, ivec2(cols.x, row), 0).r, texelFetch(uMosaic, ivec2(cols.y, row), 0).r,
      texelFetch(uMosaic, ivec2(cols.z, row), 0).r, texelFetch(uMosaic, ivec2(cols.w, row), 0).r);
    e[r] = texels & 0x3fffff;
    share[r] = ivec4(uvec4(texels) >> 22u);
  }
  ivec4 corners = ivec4(e[1].yz, e[2].yz);
  int lowest = least(corners);
  int highest = greatest(corners);
  if (lowest == 0) return uLine ? UNKNOWN : loneRock(corners, offset);
  bool isCoded = !isPlain(lowest, highest);
  ivec4 low = min(min(e[0], e[1]), min(e[2], e[3]));
  ivec4 high = max(max(e[0], e[1]), max(e[2], e[3]));

  int elevation;
  bool isHeld = false;
  if (isCoded) {
    elevation = between(
      ivec4(elevationOf(corners.x), elevationOf(corners.y), elevationOf(corners.z), elevationOf(corners.w)), f);
    if (uLine) return tagged(uShift + BIAS - elevation, lowest);
  } else {
    elevation = between(corners, f);
  }

  if (uLine) {
    // A quadratic spline over the nine texels about the nearest one, rounded up.
    ivec2 side = ivec2(greaterThanEqual(f, ivec2(128)));
    ivec2 nearest = cell + side;
    bool isSmooth = uHold <= LINE_HOLD && all(greaterThan(nearest, ivec2(0))) && all(lessThan(nearest, last));
    ivec3 across = texelFetch(uTables, ivec2((f.x + 128) & 255, LINE), 0).xyz;
    ivec3 down = texelFetch(uTables, ivec2((f.y + 128) & 255, LINE), 0).xyz;
    int sum = 255;
    for (int r = 0; r < 3; r += 1) {
      ivec4 row = side.y == 0 ? e[r] : e[r + 1];
      ivec3 three = side.x == 0 ? row.xyz : row.yzw;
      isSmooth = isSmooth && isPlain(min(min(three.x, three.y), three.z), max(max(three.x, three.y), three.z));
      sum += down[r] * ((total(ivec4(across * three, 255))) >> 8);
    }
    if (isSmooth) elevation = (sum >> 8) + 1;
  } else {
    if (!isCoded && uCubic && isInner && isPlain(least(low), greatest(high)) && isCrossed(least(low), greatest(high))) {
      ivec4 across = texelFetch(uTables, ivec2(f.x, CURVE), 0);
      ivec4 down = texelFetch(uTables, ivec2(f.y, CURVE), 0);
      int sum = 128;
      for (int r = 0; r < 4; r += 1) sum += down[r] * ((total(across * e[r]) + 128) >> 8);
      elevation = clamp(sum >> 8, lowest, highest);
    }

    // A corner that no texel about it overtops is kept as far as the pixel reaches, and a rock as far as its texel.
    ivec4 rows[4];
    for (int r = 0; r < 4; r += 1) {
      ivec4 row = e[r] - ivec4(greaterThanEqual(e[r], ivec4(LAND_E))) * (e[r] - LAND_ELEVATION);
      int middle = max(row.y, row.z);
      rows[r].xy = ivec2(max(row.x, middle), max(middle, row.w));
    }
    ivec2 middle = max(rows[1].xy, rows[2].xy);
    ivec4 about = ivec4(max(rows[0].xy, middle), max(middle, rows[3].xy));
    ivec4 reach = ivec4(offset, 4096 - offset);
    for (int k = 0; k < 4; k += 1) {
      int corner = corners[k];
      int hold = corner >= uRock + BIAS ? max(uHold, ROCK_HOLD) : uHold;
      bool isNear = reach[(k & 1) * 2] <= hold && reach[1 + (k & 2)] <= hold;
      if (isNear && isPlain(corner, corner) && corner >= about[k] && corner >= elevation) {
        elevation = corner;
        isHeld = true;
      }
    }
  }

  int depth = uShift + BIAS - elevation;
  ivec4 leastShare = min(min(share[0], share[1]), min(share[2], share[3]));
  ivec4 greatestShare = max(max(share[0], share[1]), max(share[2], share[3]));
  if (isInner && least(low) > 0 && least(leastShare) < 512 && greatest(greatestShare) > 0) {
    ivec4 across = texelFetch(uTables, ivec2(f.x, SHORE), 0);
    ivec4 down = texelFetch(uTables, ivec2(f.y, SHORE), 0);
    int sum = 2048;
    for (int r = 0; r < 4; r += 1) sum += down[r] * total(across * share[r]);
    int s = (sum >> 12) - S_ONE;
    if (abs(s) < S_ONE) {
      int shaped = shoreRamp(depth, s);
      // A held shoal is never made deeper.
      if (!isHeld || depth >= shaped) depth = shaped;
    }
  }
  return isCoded ? tagged(depth, lowest) : depth;
}

bool inRects(isampler2D rects, int from, int to, ivec2 at) {
  for (int r = from; r < to; r += 1) {
    ivec4 rect = texelFetch(rects, ivec2(r, 0), 0);
    if (rect.x <= at.x && at.x < rect.y && rect.z < at.y && at.y <= rect.w) return true;
  }
  return false;
}

void main() {
  ivec2 here = ivec2(gl_FragCoord.xy);
  ivec2 at = placeOf(here - uMargin);
  value = OUTSIDE;
  if (at.y < uWorldY.x || at.y >= uWorldY.y) return;

  ivec2 tile = (at >> 20) - uFt.xy;
  bool isServed = all(greaterThanEqual(tile, ivec2(0))) && all(lessThan(tile, uFt.zw));
  bool isOwn = isServed && texelFetch(uIdx, clamp(tile, ivec2(0), uFt.zw - 1), 0).r == uMos;
  if (!isOwn && !uIsBase) discard;
  value = sampleMosaic(at);
  if (value >= SENTINEL && value < FREE_MIN && isOwn) return;

  int areas = uAreasOn ? int(texelFetch(uAreas, here + ivec2(0, uAreasRow), 0).r) : 0;
  bool isCore = (areas & IN_OFFICIAL) != 0 || inRects(uCores, 0, uNCores, at);
  if (!isOwn && isCore) value = UNKNOWN;
  // What the base layer gave stays.
  if (value == UNKNOWN && !isCore && !uIsBase) discard;

  if (value != UNKNOWN && value < FREE_MIN) return;
  if (inRects(uHoles, 0, uNHoles.x, at)) value = LOADING;
  else if (inRects(uHoles, uNHoles.x, uNHoles.y, at)) value = UNKNOWN;
  else if (value == UNKNOWN && (areas & IN_CLEAR) != 0) value = OUTSIDE;
}`;

/** All that is the same for every mosaic of a frame. */
export function bindField({ geo, data, paint }: ChartFrame): Uniforms {
  // The levels must ascend, because isCrossed halves its way to the first one above the least
  // depth, and there may be at most MAX_FIELD_LEVELS. With levels 10, 25 and 40 and depths from 20
  // to 30 it stops at 25, which is not beyond 30, so the cell counts as crossed.
  const levels = fieldLevels(paint);
  // uWorldY is half open: a place at its second number is already OUTSIDE. uFt holds the first
  // tile's column and row, then the numbers of columns and rows, and a tile beyond them is served
  // by the base alone.
  return {
    ...bindPlaces(geo),
    uMargin: marginOf(geo),
    uShift: paint.shift,
    uRock: rockElevation(paint),
    uWorldY: data.worldY,
    uFt: [data.ftx0, data.fty0, data.ftw, data.fth],
    uLevels: levels,
    uNLevels: levels.length,
  };
}

/**
 * The same k must stand for a mosaic here, in the index texture and in data.tileMosaic, since the
 * shader compares uMos with the index to tell its own tiles.
 */
export function bindMosaic({ geo, data }: ChartFrame, k: number, line: boolean): Uniforms {
  const layout = data.mosaics[k];
  if (!layout) throw new Error(`chart frame without its mosaic ${k}`);
  // The shader shifts places right by this number, so the mosaic's zoom may not exceed the
  // frame's: GLSL leaves a negative shift undefined. With a frame at zoom 14 and a mosaic at 12,
  // dz is 2 and places are divided by 4.
  const dz = data.z - layout.zs;
  // Measured like the offset within a texel, of 4096 parts: a corner within this reach can keep
  // its own elevation. A large hold also turns off the cubic curve here, and the smooth line
  // spline in the shader.
  const hold = holdIn(dz, geo);
  return {
    uMos: k,
    uDz: dz,
    uHold: hold,
    uMosBox: [layout.x0, layout.y0, layout.w, layout.h],
    uIsBase: k === data.base,
    uCubic: !line && hold <= CUBIC_HOLD,
    uLine: line,
  };
}

/** The part of the field that a mosaic can change: the base layer all of it, others where their tiles lie. */
export function servedRect({ geo, data }: ChartFrame, k: number): TextureRect | null {
  const { a, b, c, d, cx, cy } = geo;
  const width = geo.width + 2 * marginOf(geo);
  const height = geo.height + 2 * marginOf(geo);
  // The base has to write every pixel, also those of no tile or outside the world, so that the
  // later draws find a defined value wherever they discard.
  if (k === data.base) return { x: 0, y: 0, width, height };
  // The matrix of placeOf is inverted here, from quanta back to pixels, so a * d - b * c must not
  // be 0.
  const determinant = a * d - b * c;
  // The box starts inside out, so that the first corner sets both ends. If no tile belongs to k it
  // stays so: at a width of 100, x becomes 99 and the size 1 - 99 = -98, which ends in null.
  let [left, right, top, bottom] = [width, 0, height, 0];
  data.tileMosaic.forEach((mosaic, tile) => {
    if (mosaic !== k) return;
    // All four corners count, because in a turned frame any of them may be the outermost. The
    // lower bit of the number steps east, the upper one south.
    for (const corner of [0, 1, 2, 3]) {
      // Tiles are stored row by row: with three columns, tile 7 lies in column 1 and row 2.
      // Subtracting the centre leaves an offset that the inverse matrix can take.
      const x = (data.ftx0 + (tile % data.ftw) + (corner & 1)) * TILE_QUANTA - cx;
      const y = (data.fty0 + Math.floor(tile / data.ftw) + (corner >> 1)) * TILE_QUANTA - cy;
      // Half the widened width is added, which already includes the margin, so the result counts
      // from the field's first pixel and not the frame's. With a = d = 4096 and no turn, a corner
      // 40960 quanta east of the centre lands 10 pixels right of the middle.
      const px = (d * x - b * y) / determinant + width / 2;
      const py = (a * y - c * x) / determinant + height / 2;
      [left, right] = [Math.min(left, px), Math.max(right, px)];
      [top, bottom] = [Math.min(top, py), Math.max(bottom, py)];
    }
  });
  // A pixel more on every side, for places are rounded.
  const x = Math.max(0, Math.floor(left) - 1);
  // Widened and cut to the field like x. Where top is 10.3 and bottom 20.2, y is 9 and the end is
  // 22, so 13 rows are drawn.
  const y = Math.max(0, Math.floor(top) - 1);
  const size = {
    width: Math.min(width, Math.ceil(right) + 1) - x,
    height: Math.min(height, Math.ceil(bottom) + 1) - y,
  };
  // The rectangle merely bounds the mosaic's tiles; pixels inside it that belong to others are
  // still discarded by the shader.
  return size.width > 0 && size.height > 0 ? { x, y, ...size } : null;
}

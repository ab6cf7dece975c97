// How roads and towns are drawn among the hachures, in plate pixels.

export const LAND_STROKE = {
  /** Between the two lines of a road, by its rank; 0 draws a single one. */
  ROAD_GAP: [0, 0, 0.9, 1.2],
  LINE_W: 0.24,
  /** What stays free on either side of a road. */
  STREET: 0.35,
  EDGE_W: 0.26,
  HATCH_W: 0.13,
  HATCH_PITCH: 1,
  /** What is left of a hachure is drawn from this length on. */
  CUT_MIN: 0.5,
  INK: 0.9,
} as const;

// The sign of each kind of place.
import type { PlaceKind } from "../../../src/places/placeKinds.ts";
import { circlePath, type Glyph } from "../icons/glyph.ts";

/**
 * Paths are drawn about 0,0, the middle of the disc, and reach at most 8 units from it to any
 * side, so a new sign must keep to that square to match the others in size. A sign may have a
 * filled path, a stroked one or both; the colour is not given here but passed to drawGlyph. The
 * record's type demands a sign for each kind.
 */
export const PLACE_GLYPHS: Readonly<Record<PlaceKind, Glyph>> = {
  harbour: { fill: "M1-7.5V2.5H7ZM-1-4.5V2.5H-5.5ZM-7.5 4H7.5L5.4 7.5H-5.4Z" },
  anchorage: {
    stroke: `${circlePath(0, -5.3, 1.8)}M0-3.5V6.8M-3.6-1.3H3.6M-6.3 2.4Q-5 6.6 0 6.8Q5 6.6 6.3 2.4M-7.6 3.8L-6.3 2.4L-4.7 3.4M7.6 3.8L6.3 2.4L4.7 3.4`,
  },
  mooring: { fill: circlePath(0, 2.2, 5.3), stroke: `M0-3V-4.4${circlePath(0, -5.9, 1.6)}` },
  ashore: {
    fill: `M-5.5-4.4H-3.6L-2.6-6.5H2.6L3.6-4.4H5.5A2 2 0 0 1 7.5-2.4V4A2 2 0 0 1 5.5 6H-5.5A2 2 0 0 1-7.5 4V-2.4A2 2 0 0 1-5.5-4.4Z${circlePath(0, 0.8, 3.5)}${circlePath(0, 0.8, 1.7)}`,
  },
  restaurant: {
    fill: "M-5.9-7.2h1v4.4h.8v-4.4h1v4.4h.8v-4.4h1v5.2L-2.8-.6V7.5H-4.4V-.6L-5.9-2ZM2.2-7.2C4.6-7.2 5.4-5 5.4-2V1.6H3.8V7.5H2.2Z",
  },
  shop: { fill: "M-6.2-2.4H6.2L5.2 7.5H-5.2Z", stroke: "M-3-2.4V-4.2A3 3 0 0 1 3-4.2V-2.4" },
  services: {
    fill: "M1.4-7.73A3.8 3.8 0 0 1 1.3-.63V8H-1.3V-.63A3.8 3.8 0 0 1-1.4-7.73V-4H1.4Z",
    turnDeg: 45,
  },
  caution: { fill: `M-1.7-7H1.7L1 2.4H-1Z${circlePath(0, 5.4, 1.75)}` },
};

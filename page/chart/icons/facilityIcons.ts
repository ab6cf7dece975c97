// Harbours, facilities and the other marks that always look the same.
import type { ColourCode, MarkLook, Pattern, Topmark } from "../../../src/chart/marks/buoyBeaconId.ts";
import { buoyBeaconDrawing } from "./buoyBeaconIcon.ts";
import { box, circle, type Drawing, type Ink, line, shape } from "./drawing.ts";

/**
 * Draws the same path twice: first in the casing colour and 1.8 wider, then in the ink. At the
 * default width of 1.5 the casing is 3.3 wide, so a rim of 0.9 shows on either side. In the other
 * order the casing would cover the ink.
 */
const cased = (path: string, width = 1.5, ink: Ink = "ink"): Drawing => [
  { path, stroke: "casing", width: width + 1.8 },
  { path, stroke: ink, width },
];

/** A disc that a sign stands on. */
const disc = (...sign: Drawing): Drawing => [
  { path: circle(12, 12, 9), fill: "casing", stroke: "casing", width: 2.4 },
  { path: circle(12, 12, 9), fill: "casing", stroke: "Ma", width: 1.4 },
  ...sign,
];

/**
 * Ring, shank, stock, arms and flukes lie in one path of open lines, so it is meant for a stroke
 * and not for a fill. It reaches from y 2.7 at the ring's top (4.6 - 1.9) to 19.6 at the foot.
 */
const ANCHOR =
  circle(12, 4.6, 1.9) +
  line([12, 6.5], [12, 18.8]) +
  line([8.6, 8.7], [15.4, 8.7]) +
  "M5.2 13C5.7 17.2 8.5 19.4 12 19.6C15.5 19.4 18.3 17.2 18.8 13" +
  line([5.2, 13], [3.9, 11.7]) +
  line([18.8, 13], [20.1, 11.7]);

/**
 * The caller picks the ink; the casing is twice as wide as the line, which leaves 0.9 of it on
 * either side.
 */
export const anchorDrawing = (ink: Ink): Drawing => [
  { path: ANCHOR, stroke: "casing", width: 3.6 },
  { path: ANCHOR, stroke: ink, width: 1.8 },
];

/**
 * Has no casing of its own. At 0.6 the anchor's height of 16.9 shrinks to about 10, which fits the
 * harbour's disc of 18 across as well as the ring of an anchor berth.
 */
const smallAnchor: Drawing = [{ scale: 0.6, parts: [{ path: ANCHOR, stroke: "anchor", width: 2 }] }];
/**
 * A hull and two sails as separate outlines, filled at one go. The gaps, 1.2 between the sails and
 * 1.6 above the hull, let the ground show through and keep the parts readable.
 */
const BOAT = `${shape([6.6, 15], [17.4, 15], [15.6, 17.6], [8.4, 17.6])}${shape([12.4, 6], [12.4, 13.4], [16.6, 13.4])}${shape([11.2, 8], [11.2, 13.4], [7.8, 13.4])}`;
/**
 * The body is two curves from x 6.4 to 14.6, and the tail starts where they meet. A quadratic
 * curve comes only halfway to its control point, so the body spans y 9.9 to 14.1 and not 7.8 to
 * 16.2.
 */
const FISH = "M6.4 12Q10.6 7.8 14.6 12Q10.6 16.2 6.4 12ZM14.6 12L17.8 9.6L17.8 14.4Z";

/**
 * The body is written out twice because it needs a fill, which `cased` does not set. The second
 * fill covers the inner half of the wide casing stroke, so only its outer half remains as a rim.
 */
const MOORING: Drawing = [
  { path: "M6.4 12.4Q12 9.6 17.6 12.4L17.6 17.4Q12 19.6 6.4 17.4Z", fill: "Y", stroke: "casing", width: 3 },
  { path: "M6.4 12.4Q12 9.6 17.6 12.4L17.6 17.4Q12 19.6 6.4 17.4Z", fill: "Y", stroke: "ink", width: 1.3 },
  { path: circle(12, 8.4, 2), stroke: "ink", width: 1.3 },
  { path: circle(12, 20.4, 1.6), fill: "casing", stroke: "ink", width: 1.1 },
];

/**
 * Keyed by the whole icon id. These drawings are built once, when the module loads, and the same
 * arrays are handed out on every call, so a caller must not change them.
 */
const STATIC: Readonly<Record<string, Drawing>> = {
  harbour: disc(...smallAnchor),
  marina: disc({ path: BOAT, fill: "Ma" }),
  "fishing-harbour": disc({ path: FISH, fill: "Ma" }),
  slipway: disc(
    { path: line([6.4, 16.8], [17.6, 12.4]), stroke: "Ma", width: 1.6 },
    { path: shape([8, 11.4], [15.2, 8.6], [15.4, 10.8], [9.8, 13]), fill: "Ma" },
  ),
  fuel: disc(
    { path: box(8, 7, 5.6, 10), fill: "Ma" },
    { path: box(9.2, 8.2, 3.2, 2.6), fill: "casing" },
    { path: line([13.6, 9.4], [16, 11], [16, 15.2], [14.6, 15.2], [14.6, 12.6]), stroke: "Ma", width: 1.2 },
  ),
  "small-craft": disc(
    { path: shape([6.4, 13], [17.6, 13], [15.4, 16.2], [8.6, 16.2]), fill: "Ma" },
    { path: line([12, 13], [12, 7.4], [15.4, 9.4], [12, 10.6]), stroke: "Ma", width: 1.2 },
  ),
  rescue: [
    { path: circle(12, 12, 7.4), fill: "casing", stroke: "casing", width: 4 },
    { path: circle(12, 12, 6.2), stroke: "R", width: 3.2 },
    {
      path:
        line([12, 4.4], [12, 7.2]) +
        line([12, 16.8], [12, 19.6]) +
        line([4.4, 12], [7.2, 12]) +
        line([16.8, 12], [19.6, 12]),
      stroke: "casing",
      width: 1.8,
    },
  ],
  pilot: [
    { path: shape([12, 4.4], [19.6, 12], [12, 19.6], [4.4, 12]), fill: "casing", stroke: "casing", width: 3 },
    { path: shape([12, 4.4], [19.6, 12], [12, 19.6], [4.4, 12]), stroke: "Ma", width: 1.5 },
    { path: "M12 8.4L12 15.6M9.2 15.6L14.8 15.6M12 8.4L15.4 9.8L12 11.2", stroke: "Ma", width: 1.5 },
  ],
  anchorage: anchorDrawing("anchor"),
  "anchor-berth": [
    { path: circle(12, 12, 9.6), stroke: "anchor", width: 1.2, dash: [2.6, 2], butt: true },
    ...smallAnchor,
  ],
  bridge: cased(
    "M3.6 15.8L20.4 15.8M3.6 12.2Q12 4.6 20.4 12.2M7.6 15.8L7.6 9.9M12 15.8L12 8.4M16.4 15.8L16.4 9.9",
    1.3,
  ),
  "tss-arrow": cased(line([12, 20], [12, 5]) + line([7.4, 9.8], [12, 4.4], [16.6, 9.8]), 2, "Ma"),
  "buoy-mooring": MOORING,
  "mark-generic": [
    { path: circle(12, 12, 3.6), fill: "casing", stroke: "casing", width: 3 },
    { path: circle(12, 12, 3.6), fill: "casing", stroke: "ink", width: 1.4 },
    { path: circle(12, 12, 1.2), fill: "ink" },
  ],
  "hazard-dot": [
    { path: circle(12, 12, 3.4), fill: "casing" },
    { path: circle(12, 12, 2.4), fill: "ink" },
  ],
  "aid-dot": [
    { path: circle(12, 12, 3.4), fill: "casing" },
    { path: circle(12, 12, 2.1), fill: "casing", stroke: "Ma", width: 1.5 },
  ],
};

/**
 * Fills in a whole look from the few things that a bare kind tells, so that `buoyBeaconDrawing`
 * can draw it like any other. A topmark of "2cu" gets black as its colour, while "sq" gets an
 * empty list.
 */
const simple = (
  kind: MarkLook["kind"],
  shapeOf: MarkLook["shape"],
  colours: readonly ColourCode[],
  pattern: Pattern | "" = "",
  topmark: Topmark | "" = "",
): MarkLook => ({
  kind,
  shape: shapeOf,
  colours,
  pattern,
  topmark,
  // Cones and balls in pairs are black, whatever lies under them.
  topmarkColours: topmark.startsWith("2") ? ["B"] : [],
});

/**
 * The last three arguments of `simple`, in their order: colours, pattern, topmark. `as const`
 * keeps this a tuple of fixed length; a plain array could not be spread into those parameters.
 */
const ISOLATED = [["B", "R", "B"], "h", "2s"] as const;
/**
 * A single ball, so unlike the pair above it gets no black from `simple`.
 */
const SAFE = [["R", "W"], "v", "s"] as const;

/** Marks of which only the kind is known. */
const LOOKS: Readonly<Record<string, MarkLook>> = {
  "buoy-can-red": simple("buoy", "can", ["R"]),
  "buoy-can-green": simple("buoy", "can", ["G"]),
  "buoy-cone-red": simple("buoy", "conical", ["R"]),
  "buoy-cone-green": simple("buoy", "conical", ["G"]),
  "beacon-square-red": simple("beacon", "stake", ["R"], "", "sq"),
  "beacon-square-green": simple("beacon", "stake", ["G"], "", "sq"),
  "beacon-triangle-red": simple("beacon", "stake", ["R"], "", "cu"),
  "beacon-triangle-green": simple("beacon", "stake", ["G"], "", "cu"),
  ...Object.fromEntries(
    (["buoy", "beacon"] as const).flatMap((kind) => {
      // The usual body for a cardinal or danger mark. Safe water, special and generic marks choose
      // a different one below where theirs differs.
      const body = kind === "buoy" ? "pillar" : "tower";
      // For the cardinal marks the cones point to where the black is. North has both points up and
      // black on top; south has both down and black below; east points up and down, with black at
      // both ends; west points inwards, with black in the middle. Change colours and topmark only
      // together.
      return [
        [`${kind}-card-n`, simple(kind, body, ["B", "Y"], "h", "2cu")],
        [`${kind}-card-e`, simple(kind, body, ["B", "Y", "B"], "h", "2cb")],
        [`${kind}-card-s`, simple(kind, body, ["Y", "B"], "h", "2cd")],
        [`${kind}-card-w`, simple(kind, body, ["Y", "B", "Y"], "h", "2cp")],
        [`${kind}-danger`, simple(kind, body, ...ISOLATED)],
        [`${kind}-safe`, simple(kind, kind === "buoy" ? "spherical" : body, ...SAFE)],
        [`${kind}-special`, simple(kind, kind === "buoy" ? "can" : "stake", ["Y"], "", "x")],
        [`${kind}-generic`, simple(kind, kind === "buoy" ? "can" : "stake", [])],
      ];
    }),
  ),
};

export function facilityDrawing(id: string): Drawing | null {
  // A plain lookup would also find what every object inherits, so an id such as "constructor"
  // would return a function instead of a drawing. `Object.hasOwn` keeps to the table's own keys.
  if (Object.hasOwn(STATIC, id)) return STATIC[id] ?? null;
  const look = Object.hasOwn(LOOKS, id) ? LOOKS[id] : undefined;
  // Built anew on each call, unlike the fixed drawings. Null tells `markDrawing` to try the next
  // family of icons.
  return look ? buoyBeaconDrawing(look) : null;
}

// A ship by night, with the lights that one sees of her, and by day, with her shapes.
import { html, nothing, svg } from "lit-html";
import { type LitShip, type SeenFrom, type Shape, seenLights } from "../../../src/collisionRules/lights.ts";

/**
 * SVG's y grows downward, so `DECK_Y - n` lies n units above the deck. All drawing here measures
 * heights from this line, inside a view box 76 units high.
 */
const DECK_Y = 62;
const STEP_PX = 9;
const HALF_LONG = 62;
const HALF_SHORT = 42;

/**
 * Abeam, `half` is half the ship's length: 62 gives a path from -62 58 to 62 53, down to 53 70 and
 * back to -59. Both other ends of a ship share one narrow outline, for which `half` has no effect.
 */
function hull(view: SeenFrom, half: number): string {
  if (view === "abeam") return `M${-half} ${DECK_Y - 4}L${half} ${DECK_Y - 9}L${half - 9} ${DECK_Y + 8}H${-half + 3}z`;
  return `M-13 ${DECK_Y - 5}H13L9 ${DECK_Y + 8}H-9z`;
}

const rigOf = ({ isSailing }: LitShip, view: SeenFrom): unknown =>
  isSailing
    ? svg`<path class="qm-rules-canvas" d=${view === "abeam" ? `M4 ${DECK_Y - 50}L4 ${DECK_Y - 10}H-30z` : `M0 ${DECK_Y - 50}L5 ${DECK_Y - 8}H-2z`} />`
    : svg`<path d=${`M-1.2 ${DECK_Y - 48}H1.2V${DECK_Y - 6}H-1.200z`} />`;

/** `words`: the lights by their colours. */
export function shipAtNight(ship: LitShip, view: SeenFrom, words: string): unknown {
  const half = ship.isLong ? HALF_LONG : HALF_SHORT;
  const lights = seenLights(ship.lights, view).map(({ colour, x, up }) => {
    // `x` is a fraction of the half length and `up` counts steps above the hull: x 0.5 and up 3 on
    // a short ship give cx 21 and cy 31.
    const [cx, cy] = [x * half, DECK_Y - 4 - up * STEP_PX];
    return svg`<circle class="qm-rules-glow" data-colour=${colour} cx=${cx} cy=${cy} r="5.500" />
      <circle class="qm-rules-light" data-colour=${colour} cx=${cx} cy=${cy} r="2.600" />`;
  });
  return html`<svg class="qm-rules-night" viewBox="-70 0 140 76" role="img" aria-label=${words}>
    <g class="qm-rules-dark"><path d=${hull(view, half)} />${rigOf(ship, view)}</g>
    ${lights}
  </svg>`;
}

/**
 * Each path is centred on 0 0, because `translate` in shipByDay places that centre.
 */
const SHAPES: Readonly<Record<Shape, string>> = {
  ball: "M0-5A5 5 0 110 5A5 5 0 110-5z",
  diamond: "M0-6.500L5.500 0L0 6.500L-5.500 0z",
  cones: "M-5-6.500H5L0 0zM-5 6.500H5L0 0z",
};
const SHAPE_PX = 14;

export function shipByDay(ship: LitShip, words: string): unknown {
  const half = ship.isLong ? HALF_LONG : HALF_SHORT;
  // The first shape's centre is at 18, the next at 32. With 14 units between centres, shapes up to
  // 13 high don't touch.
  const top = DECK_Y - 44;
  return html`<svg class="qm-rules-day" viewBox="-70 0 140 76" role="img" aria-label=${words}>
    <path d=${hull("abeam", half)} />${rigOf(ship, "abeam")}
    ${ship.shapes.length === 0 ? nothing : ship.shapes.map((shape, i) => svg`<path class="qm-rules-shape" transform="translate(14 ${top + i * SHAPE_PX})" d=${SHAPES[shape]} />`)}
  </svg>`;
}

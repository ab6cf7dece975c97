// The signs of the user's marks, on a grid of 24: for lists and cards, and for the pictures on the chart.
import { html, nothing, svg } from "lit-html";
import type { MarkIcon } from "../../src/route/mark.ts";

/**
 * One sign as SVG path data: `stroke` is always drawn, `fill` is a second path on top with a class
 * of its own, so that the two can be styled apart.
 */
export interface MarkSign {
  readonly stroke: string;
  readonly fill?: string;
  /** It says to keep clear. */
  readonly isDanger?: true;
}

/**
 * A circle of radius 1.3 around x, y: from its left edge, one half circle goes 2.6 across and a
 * second comes back. In `0 102.6 0` the arc's two flags, 1 and 0, run straight into the 2.6.
 */
const dot = (x: number, y: number): string => `M${x - 1.3} ${y}a1.3 1.3 0 102.6 0a1.3 1.3 0 10-2.6 0z`;

/**
 * The Record type makes the compiler ask for a sign for each MarkIcon. Dots have to be placed to
 * suit the outline: the pin's arc of radius 6.5 runs from 5.5 to 18.5 at height 9.8, so its centre
 * is 12, 9.8.
 */
export const MARK_SIGNS: Readonly<Record<MarkIcon, MarkSign>> = {
  pin: { stroke: "M12 21c-2.5-4.5-6.5-7-6.5-11.2a6.5 6.5 0 0113 0c0 4.2-4 6.7-6.5 11.2z", fill: dot(12, 9.8) },
  anchorage: {
    stroke: "M12 7.6V21M12 3.2a2.2 2.2 0 110 4.4a2.2 2.2 0 010-4.4zM8 11h8M4 13.5c.4 4.6 3.6 7.5 8 7.5s7.6-2.9 8-7.5",
  },
  mooringBuoy: {
    stroke: "M12 3a1.9 1.9 0 110 3.8a1.9 1.9 0 010-3.8zM3 20.3c1.5-1.3 3-1.3 4.5 0s3 1.3 4.5 0 3-1.3 4.5 0 3 1.3 4.5 0",
    fill: "M6.5 16.5a6 6 0 1111 0z",
  },
  pontoonQuay: { stroke: "M3 8h18v4.5H3zM6.5 12.5V20M12 12.5V20M17.5 12.5V20" },
  dinghyLanding: { stroke: "M3 12.5h18c-.8 4-2.8 6-5.6 6H8.6c-2.8 0-4.8-2-5.6-6zM7.5 12.5l-3-7M16.5 12.5l3-7" },
  fuel: {
    stroke:
      "M5 20.5V5a1.5 1.5 0 011.5-1.5h6A1.5 1.5 0 0114 5v15.5M3.5 20.5h12M7.5 7h4v4h-4zM14 12h1.8a1.5 1.5 0 011.5 1.5v3a1.6 1.6 0 003.2 0V9.5l-3-3",
  },
  water: { stroke: "M12 3.5c3.6 4.2 6.2 7.2 6.2 10.7a6.2 6.2 0 01-12.4 0c0-3.5 2.6-6.5 6.2-10.7z" },
  taverna: { stroke: "M7.2 3.5v17M4.4 3.5v4.6a2.8 2.8 0 005.6 0V3.5M17 20.5v-17c-2.4 1.4-3.6 4.2-3.6 8.5H17" },
  shop: { stroke: "M5 8.5h14l-1 12H6zM8.5 8.5V7a3.5 3.5 0 017 0v1.5" },
  beachSwim: { stroke: "M12 3.5v17M4 12a8 8 0 0116 0zM5 20.5h14" },
  rockDanger: {
    stroke: "M12 4v16M4 12h16",
    fill: `${dot(7.2, 7.2)}${dot(16.8, 7.2)}${dot(7.2, 16.8)}${dot(16.8, 16.8)}`,
    isDanger: true,
  },
  caution: { stroke: "M12 4l9 16H3zM12 10v4.6", fill: dot(12, 17.2), isDanger: true },
  star: { stroke: "M12 3.5l2.6 5.4 5.9.8-4.3 4.1 1 5.9L12 16.9l-5.2 2.8 1-5.9-4.3-4.1 5.9-.8z" },
  flag: { stroke: "M6 21V3.5M6 4.5h12.5l-3 4 3 4H6" },
};

/** As on the chart; `isPlanned`: part of the plan in use. */
export const markIcon = (icon: MarkIcon, title: string, isPlanned = false): unknown => {
  const { stroke, fill, isDanger } = MARK_SIGNS[icon];
  // The paths stand in nested templates, which need the `svg` tag: made by `html` they would be
  // unknown HTML elements and draw nothing. Without `isDanger` the attribute is left out.
  return html`<span class="qm-mark-icon" title=${title} ?data-danger=${isDanger} ?data-planned=${isPlanned}
    ><svg viewBox="0 0 24 24" aria-hidden="true">
      ${svg`<path d=${stroke} />${fill ? svg`<path class="qm-mark-fill" d=${fill} />` : nothing}`}
    </svg></span
  >`;
};

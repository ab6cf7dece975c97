// The part of the chart that rose and title lie on, as a figure sees it: one that their edge would cut lies in it too.
import type { MultiPolygon } from "geojson";
import type { DecorationAnswer, ScreenBox } from "../../../src/chart/markTiles/decoration.ts";

type Corners = readonly (readonly [right: number, down: number])[];

/** Half of one with two digits. */
const FIGURE_PX = 9;

const ROUND: Corners = Array.from({ length: 25 }, (_, i) => {
  const angle = (i * Math.PI) / 12;
  return [Math.cos(angle), Math.sin(angle)] as const;
});
const SQUARE: Corners = [
  [-1, -1],
  [1, -1],
  [1, 1],
  [-1, 1],
  [-1, -1],
];

/** `placeAt` answers longitude and latitude of a point on the screen. Null: they cover nothing. */
export function coverOf(
  { rose, cart }: DecorationAnswer,
  placeAt: (x: number, y: number) => [number, number],
): MultiPolygon | null {
  const outline = ({ x0, y0, x1, y1 }: ScreenBox, corners: Corners) => {
    const [x, y, across, up] = [(x0 + x1) / 2, (y0 + y1) / 2, (x1 - x0) / 2 + FIGURE_PX, (y1 - y0) / 2 + FIGURE_PX];
    return [corners.map(([right, down]) => placeAt(x + right * across, y + down * up))];
  };
  const coordinates = [...(rose ? [outline(rose.box, ROUND)] : []), ...(cart ? [outline(cart.box, SQUARE)] : [])];
  return coordinates.length > 0 ? { type: "MultiPolygon", coordinates } : null;
}

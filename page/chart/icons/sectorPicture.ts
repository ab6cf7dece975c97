// The sectors of a light: coloured arcs, their limits, and lines for lights that show in one direction.
import { type LightSector, SECTOR_PICTURE, sectorSpan } from "../../../src/chart/marks/lightSectors.ts";
import { wrap360 } from "../../../src/geo.ts";
import { circle, type Drawing, line } from "./drawing.ts";

const MIDDLE = SECTOR_PICTURE.side / 2;
const LIMIT_FROM = 5;
const WHOLE_DEG = 359.9;

/** `isWashed`: ink over a wash, as an engraver does; else a line of colour on a casing. */
export function sectorDrawing(sectors: readonly LightSector[], isWashed: boolean): Drawing {
  const limits = new Set<number>();
  const [arcs, directions]: [Drawing[], Drawing[]] = [[], []];
  for (const sector of sectors) {
    const { start, end, colour } = sector;
    // White light is drawn yellow: the chart's ground is white.
    const ink = colour === "W" ? "light-y" : colour === "R" ? "light-r" : colour === "G" ? "light-g" : colour;
    if (end === null) {
      const path = line([MIDDLE, MIDDLE], pointAt(start, SECTOR_PICTURE.line));
      directions.push(
        isWashed
          ? [{ path, stroke: "ink", width: 1.1 }]
          : [
              { path, stroke: "casing", width: 3 },
              { path, stroke: ink, width: 1.6 },
            ],
      );
      continue;
    }
    const span = sectorSpan(sector);
    const path = span >= WHOLE_DEG ? circle(MIDDLE, MIDDLE, SECTOR_PICTURE.arc) : arc(start, end, span > 180);
    limits.add(start).add(end);
    arcs.push(
      isWashed
        ? [
            { path, stroke: ink, width: 5, opacity: 0.5, butt: true },
            { path, stroke: "ink", width: 0.9, butt: true },
          ]
        : [
            { path, stroke: "casing", width: 4.4, butt: true },
            { path, stroke: ink, width: 2.8, butt: true },
          ],
    );
  }
  const lines = [...limits].map((bearing) => line(pointAt(bearing, LIMIT_FROM), pointAt(bearing, SECTOR_PICTURE.line)));
  return [
    { path: lines.join(""), stroke: "ink", width: 0.9, dash: [4, 3], butt: true },
    ...arcs.flat(),
    ...directions.flat(),
  ];
}

/** Bearings are charted from seaward; the drawing shows them from the light. */
function pointAt(bearing: number, radius: number): readonly [number, number] {
  const angle = (wrap360(bearing + 180) * Math.PI) / 180;
  return [MIDDLE + radius * Math.sin(angle), MIDDLE - radius * Math.cos(angle)];
}

function arc(start: number, end: number, isLarge: boolean): string {
  const r = SECTOR_PICTURE.arc;
  const [x0, y0] = pointAt(start, r);
  const [x1, y1] = pointAt(end, r);
  return `M${x0.toFixed(2)} ${y0.toFixed(2)}A${r} ${r} 0 ${isLarge ? 1 : 0} 1 ${x1.toFixed(2)} ${y1.toFixed(2)}`;
}

// The sectors of a light: read from its text, named as a picture, and the room that the picture takes.
import { wrap360 } from "../../geo.ts";
import { isFiniteNumber, round } from "../../numbers.ts";
import type { PixelBox } from "../shapes/worldPixels.ts";
import { type LightColour, lightColour } from "./lightText.ts";

/** Bearings in degrees, as charts give them: from seaward towards the light. */
export interface LightSector {
  readonly start: number;
  /** Null for a light that shows in one direction alone. */
  readonly end: number | null;
  readonly colour: LightColour;
}

/** CSS pixels. */
export const SECTOR_PICTURE = { side: 104, arc: 34, line: 48, leastArc: 14 } as const;

const MOST = 24;
const PREFIX = "sector~";

/** "20-170:W;170-250:R", or "45:W" for one direction. What is written otherwise is left out. */
export function parseSectors(text: unknown): readonly LightSector[] {
  if (typeof text !== "string") return [];
  return text.split(";", MOST).flatMap((entry) => {
    const [, start, end, code] = /^\s*(\d{1,3}(?:\.\d+)?)(?:-(\d{1,3}(?:\.\d+)?))?:([A-Z][a-z]?)\s*$/.exec(entry) ?? [];
    const colour = lightColour(code);
    if (start === undefined || colour === null) return [];
    const bearing = (value: string) => round(wrap360(Number(value)), 1);
    return [{ start: bearing(start), end: end === undefined ? null : bearing(end), colour }];
  });
}

/** The name of their picture, written anew from what was read; nothing without sectors. */
export function sectorImageName(text: unknown): string | undefined {
  const sectors = parseSectors(text);
  if (sectors.length === 0) return undefined;
  const entries = sectors.map(({ start, end, colour }) => `${start}${end === null ? "" : `-${end}`}:${colour}`);
  return PREFIX + entries.join(";");
}

export const sectorsOfImage = (name: string): readonly LightSector[] =>
  name.startsWith(PREFIX) ? parseSectors(name.slice(PREFIX.length)) : [];

/** How many degrees it covers, 360 for one that begins where it ends. */
export const sectorSpan = ({ start, end }: LightSector): number => (end === null ? 0 : wrap360(end - start) || 360);

type Vector = readonly [x: number, y: number];

const ARC_MARGIN = 3;
const LIMIT_MARGIN = 2;
const PIECE = 4;
const ARC_STEP_DEG = 3;

/** How much smaller than its picture a light's sectors are drawn, so that they reach no further than the light. */
export function sectorScale(rangePx0: unknown, zoom: number): number {
  const reach = (isFiniteNumber(rangePx0) ? rangePx0 : 1e9) * 2 ** zoom;
  return Math.min(1, Math.max(SECTOR_PICTURE.leastArc, reach) / SECTOR_PICTURE.arc);
}

/** The arcs and limits as boxes about the light, in pixels. */
export function sectorBoxes(text: unknown, rangePx0: unknown, zoom: number): PixelBox[] {
  const scale = sectorScale(rangePx0, zoom);
  const at = (bearing: number, radius: number): Vector => {
    // Charted from seaward: seen from the light it lies on the other side.
    const angle = ((bearing + 180) * Math.PI) / 180;
    return [Math.sin(angle) * radius * scale, -Math.cos(angle) * radius * scale];
  };
  const limits = new Set<number>();
  const boxes: PixelBox[] = [];
  for (const sector of parseSectors(text)) {
    limits.add(sector.start);
    if (sector.end === null) continue;
    limits.add(sector.end);
    const span = sectorSpan(sector);
    const count = Math.ceil(span / ARC_STEP_DEG);
    const point = (i: number) => at(sector.start + (span * i) / count, SECTOR_PICTURE.arc);
    for (let i = 0; i < count; i += 1) boxes.push(...alongLine(point(i), point(i + 1), ARC_MARGIN));
  }
  for (const limit of limits) boxes.push(...alongLine([0, 0], at(limit, SECTOR_PICTURE.line), LIMIT_MARGIN));
  return boxes;
}

function alongLine([ax, ay]: Vector, [bx, by]: Vector, margin: number): PixelBox[] {
  const count = Math.max(1, Math.ceil(Math.hypot(bx - ax, by - ay) / PIECE));
  const [dx, dy] = [(bx - ax) / count, (by - ay) / count];
  return Array.from({ length: count }, (_, i) => ({
    x: ax + dx * (i + 0.5),
    y: ay + dy * (i + 0.5),
    hw: Math.abs(dx) / 2 + margin,
    hh: Math.abs(dy) / 2 + margin,
  }));
}

// How the ornaments of the engraved look are drawn: the few kinds of lines that an engraver has, as SVG.
import { ENG_PALETTE } from "../../../src/chart/style/palettes.ts";
import type { Point } from "../../../src/rings.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { rgb } from "../renderer/baseStyle.ts";

export interface OrnamentLook {
  readonly theme: Theme;
  /** On a small screen thin lines are drawn thicker, for their units are smaller. */
  readonly isSmall: boolean;
}

/** By night nothing outshines the boat. */
const INK_ALPHA: Readonly<Record<Theme, number>> = { day: 1, night: 0.62 };

export function inkOf(theme: Theme): string {
  const [red, green, blue] = ENG_PALETTE[theme].ink;
  return `rgba(${red}, ${green}, ${blue}, ${INK_ALPHA[theme]})`;
}
export const paperOf = (theme: Theme): string => rgb(ENG_PALETTE[theme].paper);

type Stroke = "thin" | "hair" | "hatch";
type Fill = "shade" | "light" | "ring";

export const number = (value: number): string => value.toFixed(2).replace(/\.?0+$/, "");
/** A point at a bearing, clockwise from the top. */
export const at = (bearingDeg: number, radius: number): Point => {
  const angle = (bearingDeg * Math.PI) / 180;
  return [radius * Math.sin(angle), -radius * Math.cos(angle)];
};
export const pathOf = (points: readonly Point[], isClosed = true): string =>
  `M${points.map(([x, y]) => `${number(x)} ${number(y)}`).join("L")}${isClosed ? "Z" : ""}`;

export class Engraver {
  private readonly widths: Readonly<Record<Stroke, number>>;
  private readonly ink: string;
  private readonly paper: string;

  constructor({ theme, isSmall }: OrnamentLook) {
    this.widths = { thin: isSmall ? 1.8 : 1.1, hair: isSmall ? 1 : 0.6, hatch: 0.45 };
    this.ink = inkOf(theme);
    this.paper = paperOf(theme);
  }

  lines(kind: Stroke, ...paths: readonly string[]): string {
    return `<path fill="none" stroke="${this.ink}" stroke-width="${this.widths[kind]}" d="${paths.join("")}"/>`;
  }

  /** Full of ink, full of paper with an inked edge, or paper alone. */
  body(kind: Fill, path: string): string {
    const fill = kind === "shade" ? this.ink : this.paper;
    const width = kind === "shade" ? 0.5 : kind === "light" ? 0.7 : 0;
    return `<path fill="${fill}" stroke="${this.ink}" stroke-width="${width}" stroke-linejoin="round" d="${path}"/>`;
  }

  circle(kind: Stroke | "paper" | "ink", radius: number): string {
    if (kind === "paper" || kind === "ink") return `<circle r="${radius}" fill="${this[kind]}"/>`;
    return `<circle r="${radius}" fill="none" stroke="${this.ink}" stroke-width="${this.widths[kind]}"/>`;
  }
}

/** The outline of a line that swells towards its middle, as a graver draws it. */
export function taperedStroke(line: readonly Point[], endWidth: number, middleWidth: number): string {
  const sides: [Point[], Point[]] = [[], []];
  for (const [i, [x, y]] of line.entries()) {
    const [fromX, fromY] = line[Math.max(0, i - 1)] ?? [x, y];
    const [toX, toY] = line[Math.min(line.length - 1, i + 1)] ?? [x, y];
    const length = Math.hypot(toX - fromX, toY - fromY) || 1;
    const half = (endWidth + (middleWidth - endWidth) * Math.sin((Math.PI * i) / (line.length - 1))) / 2;
    const [acrossX, acrossY] = [(-(toY - fromY) / length) * half, ((toX - fromX) / length) * half];
    sides[0].push([x + acrossX, y + acrossY]);
    sides[1].unshift([x - acrossX, y - acrossY]);
  }
  return pathOf([...sides[0], ...sides[1]]);
}

/** Points along a cubic curve. */
export function curve([a, b, c, d]: readonly [Point, Point, Point, Point], pieces = 14): Point[] {
  return Array.from({ length: pieces + 1 }, (_, i): Point => {
    const t = i / pieces;
    const u = 1 - t;
    const on = (k: 0 | 1) => u ** 3 * a[k] + 3 * u * u * t * b[k] + 3 * u * t * t * c[k] + t ** 3 * d[k];
    return [on(0), on(1)];
  });
}

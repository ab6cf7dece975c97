// The page's colours as programs take them.

/** Red, green and blue, 0 to 1. */
export type ColourParts = readonly [red: number, green: number, blue: number];

/** "#rrggbb", "#rgb", "rgb(…)" or "rgba(…)", whose alpha is left out. Null for anything else. */
export function parseColourText(text: string): ColourParts | null {
  const colour = text.trim();
  const [, digits] = /^#([\da-f]{6}|[\da-f]{3})$/i.exec(colour) ?? [];
  if (digits) {
    const each = digits.length / 3;
    const channel = (i: number) => Number.parseInt(digits.slice(i * each, (i + 1) * each).repeat(2 / each), 16) / 255;
    return [channel(0), channel(1), channel(2)];
  }
  const parts = /^rgba?\(\s*([\d.]+)[\s,]+([\d.]+)[\s,]+([\d.]+)/i.exec(colour);
  return parts && [Number(parts[1]) / 255, Number(parts[2]) / 255, Number(parts[3]) / 255];
}

// The number codes by which official charts describe marks, read into the words of this chart.
import type { ColourCode, MarkLook, Pattern, Topmark } from "./buoyBeaconId.ts";

/** The whole numbers of a code, a list of codes or a text of them. */
export function codesOf(value: unknown): readonly number[] {
  const items = Array.isArray(value) ? value : typeof value === "string" ? value.split(",") : [value];
  // At most 20 items are looked at, however long the list in the data.
  return items.slice(0, 20).flatMap((item: unknown) => {
    // `Number("")` is 0, so blank text is left as text and dropped below instead of passing for
    // code 0. Thus "3,,x,4" gives 3 and 4.
    const code = typeof item === "string" && item.trim() !== "" ? Number(item) : item;
    return typeof code === "number" && Number.isInteger(code) ? [code] : [];
  });
}

/**
 * The position in the list is the code, so the order must not change. Code 0 and codes past the
 * end find undefined.
 */
const COLOURS: readonly (ColourCode | undefined)[] = [
  undefined,
  "W",
  "B",
  "R",
  "G",
  "Bu",
  "Y",
  "Gy",
  "Br",
  "Am",
  "Vi",
  "Or",
  "Ma",
  "Pi",
];
const PATTERNS: readonly (Pattern | undefined)[] = [undefined, "h", "v", "d", "s", "h", "b"];
const BUOYS: readonly (MarkLook["shape"] | undefined)[] = [
  undefined,
  "conical",
  "can",
  "spherical",
  "pillar",
  "spar",
  "barrel",
  "super-buoy",
  "ice-buoy",
];
const BEACONS: readonly (MarkLook["shape"] | undefined)[] = [
  undefined,
  "stake",
  "stake",
  "tower",
  "lattice",
  "pile",
  "cairn",
  "buoyant",
];
/**
 * A map, because the codes have gaps. Several codes may share one word where this chart draws them
 * alike: 5 and 21 are both "cy".
 */
const TOPMARKS: ReadonlyMap<number, Topmark> = new Map([
  [1, "cu"],
  [2, "cd"],
  [3, "s"],
  [4, "2s"],
  [5, "cy"],
  [6, "bd"],
  [7, "x"],
  [8, "cr"],
  [9, "rh"],
  [10, "2cp"],
  [11, "2cb"],
  [12, "rh"],
  [13, "2cu"],
  [14, "2cd"],
  [17, "t"],
  [19, "sq"],
  [20, "bd"],
  [21, "cy"],
  [24, "cu"],
  [25, "cd"],
  [26, "s"],
]);

/**
 * Unknown codes are skipped, so "1,99,3" gives W and R. Null, not an empty list, tells `markLook`
 * to take the category's colours.
 */
export function chartColours(value: unknown): readonly ColourCode[] | null {
  const colours = codesOf(value).flatMap((code) => COLOURS[code] ?? []);
  return colours.length > 0 ? colours.slice(0, 6) : null;
}

/**
 * Only the first whole number counts. If the table does not know it, the answer is null and later
 * codes are not tried.
 */
const first = <Item>(value: unknown, of: (code: number) => Item | undefined): Item | null => {
  const [code] = codesOf(value);
  return (code === undefined ? undefined : of(code)) ?? null;
};

export const chartPattern = (value: unknown): Pattern | null => first(value, (code) => PATTERNS[code]);

/**
 * The same number means different shapes: 3 is "spherical" for a buoy and "tower" for a beacon.
 */
export const chartShape = (cls: "buoy" | "beacon", value: unknown): MarkLook["shape"] | null =>
  first(value, (code) => (cls === "buoy" ? BUOYS : BEACONS)[code]);

export const chartTopmark = (value: unknown): Topmark | null => first(value, (code) => TOPMARKS.get(code));

// The icon ids of buoys and beacons, written and read: shape, colours, pattern and topmark, each out of a fixed list.

export const BUOY_SHAPES = [
  "can",
  "conical",
  "spherical",
  "pillar",
  "spar",
  "barrel",
  "super-buoy",
  "ice-buoy",
  "float",
  "vessel",
] as const;
export const BEACON_SHAPES = ["stake", "pole", "tower", "lattice", "pile", "cairn", "buoyant"] as const;
export const PATTERNS = ["h", "v", "d", "s", "b"] as const;
export const TOPMARKS = [
  "cu",
  "cd",
  "2cu",
  "2cd",
  "2cb",
  "2cp",
  "s",
  "2s",
  "cy",
  "sq",
  "bd",
  "rh",
  "x",
  "cr",
  "t",
] as const;
/** White, black, red, green, blue, yellow, grey, brown, amber, violet, orange, magenta, pink. */
export const COLOUR_CODES = ["W", "B", "R", "G", "Bu", "Y", "Gy", "Br", "Am", "Vi", "Or", "Ma", "Pi"] as const;

export type Pattern = (typeof PATTERNS)[number];
export type Topmark = (typeof TOPMARKS)[number];
export type ColourCode = (typeof COLOUR_CODES)[number];

/** How a buoy or beacon looks. */
export interface MarkLook {
  readonly kind: "buoy" | "beacon";
  readonly shape: (typeof BUOY_SHAPES)[number] | (typeof BEACON_SHAPES)[number];
  /** From the top down, or from the left; empty where unknown. */
  readonly colours: readonly ColourCode[];
  /** Horizontal bands, vertical stripes, diagonal stripes, squares or a border. */
  readonly pattern: Pattern | "";
  readonly topmark: Topmark | "";
  readonly topmarkColours: readonly ColourCode[];
}

const MOST_COLOURS = 6;

/** "buoy~can~R~~cy~R" */
export function buoyBeaconId({ kind, shape, colours, pattern, topmark, topmarkColours }: MarkLook): string {
  return [kind, shape, colours.join(","), pattern, topmark, topmarkColours.join(",")].join("~");
}

/** Null unless every piece is one of its list. */
export function parseBuoyBeaconId(id: string): MarkLook | null {
  const [kind, shapeText, colourText = "", patternText = "", topmarkText = "", topText = "", ...more] = id.split("~");
  if ((kind !== "buoy" && kind !== "beacon") || more.length > 0) return null;
  const shape = oneOf(kind === "buoy" ? BUOY_SHAPES : BEACON_SHAPES, shapeText);
  const colours = coloursOf(colourText);
  const pattern = patternText === "" ? "" : oneOf(PATTERNS, patternText);
  const topmark = topmarkText === "" ? "" : oneOf(TOPMARKS, topmarkText);
  const topmarkColours = coloursOf(topText);
  if (shape === null || colours === null || pattern === null || topmark === null || topmarkColours === null)
    return null;
  return { kind, shape, colours, pattern, topmark, topmarkColours };
}

/** Null unless each is a code. */
export function coloursOf(text: string): readonly ColourCode[] | null {
  const codes = text.split(",").filter((code) => code !== "");
  const known = codes.flatMap((code) => oneOf(COLOUR_CODES, code) ?? []);
  return known.length === codes.length && codes.length <= MOST_COLOURS ? known : null;
}

export function oneOf<Item extends string>(list: readonly Item[], text: unknown): Item | null {
  return list.find((item) => item === text) ?? null;
}

const VIRTUAL = "vais~";

/** The same mark as one that only a transmitter announces. */
export const withVirtualAid = (id: string): string => VIRTUAL + id;

/** The id within that of a virtual aid; null for any other. */
export const virtualAidOf = (id: string): string | null => (id.startsWith(VIRTUAL) ? id.slice(VIRTUAL.length) : null);

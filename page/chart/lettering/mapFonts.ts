// The fonts of the map's own texts. The map draws each letter once, with the font that is there at that time.
import greekItalic from "@fontsource/noto-sans/files/noto-sans-greek-400-italic.woff2?url";
import greek from "@fontsource/noto-sans/files/noto-sans-greek-400-normal.woff2?url";
import latinItalic from "@fontsource/noto-sans/files/noto-sans-latin-400-italic.woff2?url";
import latin from "@fontsource/noto-sans/files/noto-sans-latin-400-normal.woff2?url";
import latinExtItalic from "@fontsource/noto-sans/files/noto-sans-latin-ext-400-italic.woff2?url";
import latinExt from "@fontsource/noto-sans/files/noto-sans-latin-ext-400-normal.woff2?url";

/**
 * Layers name their font by these strings and the faces are registered under them, so both sides
 * must use the same constant.
 */
export const MAP_FONT = "Noto Sans Regular";
export const MAP_FONT_ITALIC = "Noto Sans Italic";

/**
 * The three ranges do not overlap, so a letter belongs to one file: U+0131 is here and is left out
 * of the extended range.
 */
const LATIN =
  "U+0000-00FF, U+0131, U+0152-0153, U+02BB-02BC, U+02C6, U+02DA, U+02DC, U+2000-206F, U+20AC, U+2122, U+2212";
const LATIN_EXT = "U+0100-0130, U+0132-0151, U+0154-02BA, U+02BD-02C5, U+1E00-1E9F, U+1EF2-1EFF";
const GREEK = "U+0370-03FF";

/**
 * Two families with three ranges each make six faces. The keys of the ranges are handed over as
 * unicodeRange.
 */
const FILES = [
  { family: MAP_FONT, style: "normal", ranges: { [LATIN]: latin, [LATIN_EXT]: latinExt, [GREEK]: greek } },
  {
    family: MAP_FONT_ITALIC,
    style: "italic",
    ranges: { [LATIN]: latinItalic, [LATIN_EXT]: latinExtItalic, [GREEK]: greekItalic },
  },
];

let loading: Promise<void> | null = null;

/** Resolves when they are there, or cannot be had: the device's own font serves then. */
export function mapFonts(): Promise<void> {
  // All callers share one promise, so the faces are added once; a font that failed is not tried
  // again.
  loading ??= load();
  return loading;
}

async function load(): Promise<void> {
  const faces = FILES.flatMap(({ family, style, ranges }) =>
    Object.entries(ranges).map(
      ([unicodeRange, file]) => new FontFace(family, `url(${file})`, { style, weight: "400", unicodeRange }),
    ),
  );
  // As each load is an async function of its own, an error in one becomes its own rejection and
  // the other faces go on.
  const loads = faces.map(async (face) => {
    document.fonts.add(face);
    await face.load();
  });
  // Waits for every face, good or bad, and only warns, so that a missing font does not keep the
  // names off the chart.
  for (const { status, reason } of (await Promise.allSettled(loads)) as { status: string; reason?: unknown }[]) {
    if (status === "rejected") console.warn("font of the map:", reason);
  }
}

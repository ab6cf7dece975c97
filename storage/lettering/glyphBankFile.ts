// The file with the engraved letters, read once by each page and worker that draws some.
import { type GlyphBank, parseGlyphBank } from "../../src/chart/lettering/glyphBank.ts";

let loading: Promise<GlyphBank> | null = null;

async function readBank(): Promise<GlyphBank> {
  const reply = await fetch(new URL("./glyphs.json", import.meta.url));
  if (!reply.ok) throw new Error(`glyph bank: HTTP ${reply.status}`);
  return parseGlyphBank(await reply.json());
}

/** After a failure the next caller tries again. */
export function loadBank(): Promise<GlyphBank> {
  loading ??= readBank().catch((error: unknown) => {
    loading = null;
    throw error;
  });
  return loading;
}

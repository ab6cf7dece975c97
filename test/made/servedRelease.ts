// A data release as small as it can be, as the files that a server holds.
import { createHash } from "node:crypto";
import { utf8 } from "../../src/bytes.ts";
import { archiveTileId } from "../../src/data/blocks/blockFile.ts";
import type { Cadence } from "../../src/data/blocks/releaseManifest.ts";
import { madeArchive, madeEnvelope } from "./madeBlock.ts";

/**
 * `words` goes by "z/x/y", and these are the places inside the archive, whereas `tile` is the
 * place of the block itself.
 */
export interface ServedBlock {
  readonly tile: readonly [z: number, x: number, y: number];
  readonly band: readonly [number, number];
  readonly source?: string;
  /** "bytes" unless given. */
  readonly codec?: string;
  /** The tiles of its source, by place; an empty text is a tile that could not be made. */
  readonly words: Readonly<Record<string, string>>;
}

export interface ServedFacts {
  readonly version: string;
  readonly built?: string;
  readonly reader?: number;
  readonly withdrawn?: readonly string[];
  readonly docs?: Readonly<Record<string, unknown>>;
  readonly cadence?: Cadence;
}

/**
 * The full 64 hex digits. Names of block and index files use only the first 16.
 */
const hashOf = (bytes: Uint8Array): string => createHash("sha256").update(bytes).digest("hex");
const jsonBytes = (value: unknown): Uint8Array => utf8(JSON.stringify(value));

/** Blocks of extents from zoom 5 on are listed by the index file of their area, all others by the world's. */
export function servedRelease(
  { version, built = version, reader = 2, withdrawn = [], docs = {}, cadence = "ground" }: ServedFacts,
  blocks: readonly ServedBlock[],
): Map<string, Uint8Array> {
  const files = new Map<string, Uint8Array>();
  const put = (path: string, bytes: Uint8Array) => files.set(`blocks/v1/${path}`, bytes);
  // The world's area is there from the start, so its index file is written even when there are no
  // blocks.
  const groups = new Map<string, object[]>([["0/0/0", []]]);
  for (const block of blocks) {
    const [z, x, y] = block.tile;
    // The file has to be built before it can be named, because its path carries the hash of its
    // bytes.
    const bytes = blockFile(cadence, block);
    const hash = hashOf(bytes);
    put(`b/${x}/${y}-${hash.slice(0, 16)}.pmtiles`, bytes);
    // A block at 6/10/20 goes up two zooms: 10 >> 2 is 2 and 20 >> 2 is 5, so its area is 4/2/5.
    const area = z < 5 ? "0/0/0" : `4/${x >> (z - 4)}/${y >> (z - 4)}`;
    const listed = { band: block.band, extent: z, blocks: [[x, y, bytes.length, bytes.length, hash]] };
    const group = { cadence, subject: "public", path: "b/", sources: [block.source ?? "words"], ...listed };
    groups.set(area, [...(groups.get(area) ?? []), group]);
  }
  // Index files wait until all blocks are grouped, since their hashes cover the groups. The
  // manifest comes last because it quotes those hashes.
  const root: Record<string, unknown> = {};
  for (const [area, listed] of groups) {
    const tile = area.split("/").map(Number);
    const bytes = jsonBytes({ format: "quillomarn-blocks-index", tile, cadence, groups: listed, version });
    const hash = hashOf(bytes).slice(0, 16);
    put(`i/${area}-${cadence}-${hash}.json`, bytes);
    // The length stands twice because the bytes are stored as they are, with no packed size that
    // differs.
    root[area] = [hash, bytes.length, bytes.length];
  }
  const docRefs: Record<string, unknown> = {};
  // A document's file is named by its content, so two paths with equal content share one file.
  for (const [path, doc] of Object.entries(docs)) {
    const bytes = jsonBytes(doc);
    const sha256 = hashOf(bytes);
    put(`d/${sha256}.json`, bytes);
    docRefs[path] = { url: `d/${sha256}.json`, bytes: bytes.length, size: bytes.length, sha256 };
  }
  // Must agree with the split at zoom 5 above, by which blocks were given their areas.
  const tiers = [
    { extentFrom: 0, z: 0 },
    { extentFrom: 5, z: 4 },
  ];
  const index = { tiers, root: { [cadence]: root } };
  put("manifest.json", jsonBytes({ format: "quillomarn-blocks", reader, version, built, withdrawn, index, docRefs }));
  return files;
}

/**
 * The source claims the zooms of the band, but the archive holds just the places in `words`. An
 * empty text still gets an entry, with an envelope around no bytes.
 */
function blockFile(
  cadence: Cadence,
  { tile, band, source = "words", codec = "bytes", words }: ServedBlock,
): Uint8Array {
  const sources = [{ key: source, zooms: band, codec, type: "txt" }];
  const meta = { format: "quillomarn-block", v: 1, cadence, subject: "public", tile, zooms: band, sources };
  const entries = Object.entries(words).map(([place, text]): [number, Uint8Array] => {
    const [z = 0, x = 0, y = 0] = place.split("/").map(Number);
    return [archiveTileId(z, x, y), madeEnvelope([[0, utf8(text)]])];
  });
  // Entries go in by ascending tile id, whatever the order of `words`.
  return madeArchive(
    meta,
    entries.sort((a, b) => a[0] - b[0]),
  );
}

/*
 * Builds a small block in memory and checks how it is numbered, read and refused. The archive
 * holds envelopes, and each envelope holds payloads by the position of their source in the
 * metadata. Tile numbers and lookups are compared with the `pmtiles` library, so that reader and
 * test helpers cannot share a mistake unnoticed. The other tests go through `decodeBlock` or call
 * the envelope and directory readers directly, and expect either an exact answer or an error of a
 * known kind.
 */
import { PMTiles, zxyToTileId } from "pmtiles";
import { describe, expect, test } from "vitest";
import { encodeTerrain } from "../../../standin/data/encoders/terrainEncoder.ts";
import { damagedBytes } from "../../../test/made/damagedBytes.ts";
import { madeArchive, madeEnvelope } from "../../../test/made/madeBlock.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { BlockCorrupt, BlockUnsupported } from "./blockErrors.ts";
import { archiveTileId, decodeBlock, readDirectory, readEnvelope } from "./blockFile.ts";

/**
 * The order of `sources` matters: envelopes name them by index, 0 for "base" and 1 for "words".
 * Under tile 9/213/180 the block spans 426 to 427 by 360 to 361 at zoom 10, and 852 to 855 by 720
 * to 723 at zoom 11.
 */
const META = {
  format: "quillomarn-block",
  v: 1,
  cadence: "water",
  subject: "public",
  tile: [9, 213, 180],
  zooms: [9, 11],
  sources: [
    { key: "base", zooms: [9, 11], codec: "terrain", type: "rgba" },
    { key: "words", zooms: [10, 11], codec: "bytes", type: "json" },
    { key: "newer", zooms: [9, 11], codec: "wavelet", type: "rgba" },
  ],
};
const WORDS = Uint8Array.from([1, 2, 3]);
/**
 * The last value needs a third byte: 70,000 is 1 × 65,536 + 17 × 256 + 112, which the decoded
 * pixels below show as 1, 17, 112.
 */
const terrain = Uint8Array.from(encodeTerrain(2, 2, [5, 6, 7, 70_000]));
const both = madeEnvelope([
  [0, terrain],
  [1, WORDS],
]);
/**
 * An empty payload is listed with length zero, which reads as "missing". A source left out of the
 * table reads as "absent".
 */
const missing = madeEnvelope([
  [0, terrain.subarray(0, 0)],
  [1, WORDS],
]);
/** The four tiles at zoom 10, in the archive's order; the run covers the first three. */
const four = [0, 1, 2, 3]
  .map((i) => [426 + (i & 1), 360 + (i >> 1)] as const)
  .sort((a, b) => archiveTileId(10, ...a) - archiveTileId(10, ...b));
const id = archiveTileId(10, ...(four[0] ?? [0, 0]));
/**
 * Three kinds of entry: an envelope without payloads at zoom 9, a run of three tiles sharing one
 * envelope at zoom 10, and one with an empty payload at zoom 11. The fourth tile at zoom 10 has no
 * entry.
 */
const archive = madeArchive(META, [
  [archiveTileId(9, 213, 180), madeEnvelope([]), 1],
  [id, both, 3],
  [archiveTileId(11, 852, 720), missing],
]);

test("tiles are numbered as an independent reader numbers them", () => {
  const random = new SeededRandom(3);
  for (let i = 0; i < 500; i += 1) {
    const z = random.whole(0, 26);
    const [x, y] = [random.whole(0, 2 ** z - 1), random.whole(0, 2 ** z - 1)];
    expect(archiveTileId(z, x, y)).toBe(zxyToTileId(z, x, y));
  }
  // Numbers go on from zoom to zoom, so those of zoom 27 would run to about 2.4e16, past 2 ** 53,
  // where a number no longer holds every integer exactly.
  expect(() => archiveTileId(27, 0, 0)).toThrow(BlockCorrupt);
});

test("an independent reader finds the same tile in the archive", async () => {
  // The library asks for offsets in the file, and these are cut from the underlying buffer. That
  // works as long as the archive begins at byte 0 of its buffer.
  const getBytes = async (at: number, length: number) => ({ data: archive.buffer.slice(at, at + length) });
  const tile = await new PMTiles({ getKey: () => "made", getBytes }).getZxy(10, 426, 360);
  // A tile that is not found becomes zero bytes and fails the comparison.
  expect(new Uint8Array(tile?.data ?? new ArrayBuffer(0))).toEqual(both);
});

describe("a tile", () => {
  const block = decodeBlock(archive);

  test("decodes by its source's codec, and comes back as it is coded", () => {
    expect(block.tile("base", 10, 426, 360)).toEqual({
      kind: "rgba",
      width: 2,
      height: 2,
      bytes: Uint8Array.from([0, 0, 5, 255, 0, 0, 6, 255, 0, 0, 7, 255, 1, 17, 112, 255]),
    });
    // JSON comes back as bytes, not parsed: 1, 2, 3 is no JSON text.
    expect(block.tile("words", 10, 426, 360)).toEqual({ kind: "json", bytes: WORDS });
    expect(block.payload("base", 10, 426, 360)).toEqual({ codec: "terrain", type: "rgba", bytes: terrain });
  });

  // `undefined` means that the source does not reach the place: 428 >> 1 is 214, not 213. The
  // place is judged before the codec, so a source of unknown form outside the area answers
  // `undefined` and does not throw.
  test.each([
    ["of no source", "other", 10, 426, 360, undefined],
    ["above its source's zooms", "words", 9, 213, 180, undefined],
    ["below them", "base", 12, 1704, 1440, undefined],
    ["outside the area", "base", 10, 428, 360, undefined],
    ["outside the area, of an unknown form", "newer", 10, 428, 360, undefined],
    ["without a payload", "base", 9, 213, 180, "absent"],
    ["without an entry", "base", 11, 855, 723, "absent"],
    ["with an empty payload", "base", 11, 852, 720, "missing"],
  ])("%s", (_, source, z, x, y, answer) => expect(block.tile(source, z, x, y)).toBe(answer));

  test("of a newer form needs a newer build", () => {
    // The envelope here has no payload for "newer", yet the call throws and does not answer
    // "absent": the codec is judged before the payload is looked for.
    expect(() => block.tile("newer", 10, 426, 360)).toThrow(new BlockUnsupported("newer", "wavelet", "rgba"));
  });

  test("a run covers the tiles that follow, and no more", () => {
    const found = four.map(([x, y]) => typeof block.tile("words", 10, x, y));
    // The first three are decoded tiles; the string is the "absent" of the fourth.
    expect(found).toEqual(["object", "object", "object", "string"]);
  });

  test("lies at most three leaf directories deep", () => {
    // Decoding and lookup share one function, so the refusal may come from either step.
    const deep = (levels: number) =>
      decodeBlock(madeArchive(META, [[archiveTileId(10, 426, 360), both]], levels)).payload("words", 10, 426, 360);
    expect(deep(3)).toMatchObject({ bytes: WORDS });
    expect(() => deep(4)).toThrow("chart block: directories too deep");
  });
});

describe("refused", () => {
  // Changes a copy, because the other tests read the same archive.
  const patched = (at: number, byte: number) => {
    const bytes = archive.slice();
    bytes[at] = byte;
    return bytes;
  };
  // Has no tiles, so only the metadata can be the reason for a refusal.
  const withMeta = (fields: object) => madeArchive({ ...META, ...fields }, []);
  const source = META.sources[0];
  // Byte 7 of a PMTiles header is the version and byte 97 the compression of directories and
  // metadata. The metadata's offset starts at byte 24, low byte first; two bytes are enough while
  // it lies below 65,536. Writing 64, an "@", over its first character spoils the JSON. Tile 2/4/0
  // is refused because x ends at 3 on zoom 2.
  test.each([
    ["126 bytes", archive.slice(0, 126), "shorter than a header"],
    ["a header alone", archive.slice(0, 127), "section past the end"],
    ["another archive version", patched(7, 2), "PMTiles spec 2"],
    ["a compressed archive", patched(97, 2), "compressed inside"],
    [
      "a metadata text that is no JSON",
      patched(Number(archive[24]) + 256 * Number(archive[25]), 64),
      "meta is not JSON",
    ],
    ["a list as metadata", madeArchive([], []), "meta: format"],
    ["a newer version", withMeta({ v: 2 }), "meta: version 2"],
    ["no cadence", withMeta({ cadence: "" }), "meta: cadence"],
    ["no subject", withMeta({ subject: 5 }), "meta: subject"],
    ["a tile outside its zoom", withMeta({ tile: [2, 4, 0] }), "meta: tile"],
    ["zooms above the tile", withMeta({ zooms: [8, 11] }), "meta: zooms"],
    ["no sources", withMeta({ sources: {} }), "meta: sources"],
    ["a source twice", withMeta({ sources: [source, source] }), "meta: source key"],
    [
      "a source deeper than the block",
      withMeta({ sources: [{ ...source, zooms: [9, 12] }] }),
      "meta: source base zooms",
    ],
    ["a source without a codec", withMeta({ sources: [{ ...source, codec: 1 }] }), "meta: source base codec"],
  ])("%s", (_, bytes, why) => expect(() => decodeBlock(bytes)).toThrow(new BlockCorrupt(why)));

  // After three bytes of magic come the version, the number of sources, an index and a length for
  // each, then the payloads. So 1, 1, 0, 2, 7 promises two bytes for source 0 and has one, while
  // 1, 1, 0, 1, 7, 7 has one too many.
  test.each([
    ["four bytes", [0x51, 0x4d, 0x45, 1], "not an envelope"],
    ["another magic", [0x51, 0x4d, 0x46, 1, 0], "not an envelope"],
    ["another version", [0x51, 0x4d, 0x45, 2, 0], "envelope version 2"],
    ["a table cut short", [0x51, 0x4d, 0x45, 1, 1, 0], "varint cut short or too long"],
    ["a source twice", [0x51, 0x4d, 0x45, 1, 2, 0, 0, 0, 0], "envelope table"],
    ["a payload past the end", [0x51, 0x4d, 0x45, 1, 1, 0, 2, 7], "envelope table"],
    ["a byte left over", [0x51, 0x4d, 0x45, 1, 1, 0, 1, 7, 7], "envelope length"],
  ])("an envelope of %s", (_, bytes, why) => {
    expect(() => readEnvelope(Uint8Array.from(bytes), 0, bytes.length)).toThrow(new BlockCorrupt(why));
  });

  test("a directory that claims a billion entries, before anything is set aside for them", () => {
    // The first five bytes are the varint 1,000,000,000. An entry takes at least four bytes, and
    // only four follow.
    const bytes = Uint8Array.from([128, 148, 235, 220, 3, 1, 1, 1, 1]);
    expect(() => readDirectory(bytes, 0, bytes.length)).toThrow("chart block: directory length");
  });

  test("a damaged block answers, or says that it is corrupt", () => {
    for (const bytes of damagedBytes(archive, 400)) {
      try {
        const block = decodeBlock(bytes);
        // The keys come from the damaged metadata itself, so a changed codec name may rightly end
        // in `BlockUnsupported`.
        for (const { key } of block.meta.sources) block.tile(key, 10, 426, 360);
      } catch (error) {
        // Something thrown that is no `Error` gives false here, which is not in the list, so it
        // fails the test like a stray `RangeError`.
        expect(["BlockCorrupt", "BlockUnsupported"]).toContain(error instanceof Error && error.name);
      }
    }
  });
});

/*
 * Checks how a release's manifest and index files are parsed, how the index files for a block are
 * found, and how tile addresses are split into keys. Most cases start from a valid made object and
 * replace one part, so that the expected message points to the check that stopped it. The parsers
 * throw at the first fault they meet, which makes their order of checks part of what is tested.
 */
import { describe, expect, test } from "vitest";
import { HASH, hashOf, MANIFEST, madeIndexFile, TIERS } from "../../../test/made/madeRelease.ts";
import { FetchFailed } from "./fetchFailed.ts";
import { parseBlockIndexFile } from "./indexFile.ts";
import { fileUrl, indexChain, parseBlockManifest } from "./releaseManifest.ts";
import { sourceOf, tileKeyOf } from "./tileKey.ts";

/**
 * Hides the global `URL` class within this module. Its folder is what relative file addresses are
 * resolved against.
 */
const URL = "https://data.test/blocks/v1/manifest.json";
/**
 * The spread is shallow: a given `index` replaces the whole one, so it must bring both its tiers
 * and its root.
 */
const parse = (fields: object) => parseBlockManifest({ ...MANIFEST, ...fields }, URL);
/**
 * Keeps the tiers valid, for they are parsed before the root and would otherwise fail first.
 */
const withRoot = (root: object) => ({ index: { tiers: TIERS, root } });

describe("the manifest", () => {
  test("is read whole", () => {
    // The tiers go in reversed and must come out ascending by `extentFrom`, because the search for
    // a block's tier takes the last one that fits.
    expect(parse({ index: { ...MANIFEST.index, tiers: [...TIERS].reverse() } })).toEqual({
      version: "r8",
      reader: 2,
      built: "2026-01-02",
      url: URL,
      withdrawn: ["r7"],
      index: {
        tiers: TIERS,
        root: {
          water: {
            "0/0/0": { url: `i/0/0/0-water-${HASH}.json`, bytes: 10, size: 11, sha256: HASH },
            "4/6/5": { url: `i/4/6/5-water-${hashOf(1)}.json`, bytes: 20, size: 21, sha256: hashOf(1) },
          },
          ground: { "0/0/0": { url: `i/0/0/0-ground-${hashOf(2)}.json`, bytes: 30, size: 31, sha256: hashOf(2) } },
        },
      },
      overview: [HASH],
      docRefs: {
        "bathymetry/v1/tiles.json": {
          id: `d-${HASH}`,
          url: "d/tiles.json",
          bytes: 5,
          size: 6,
          sha256: HASH,
          tile: [0, 0, 0],
          doc: true,
        },
      },
    });
    expect(parse({ withdrawn: [1], built: 5 })).toMatchObject({ built: "" });
    // An empty list is left out altogether. This needs its own check, as `toEqual` treats a
    // missing key and an undefined one alike.
    expect(parse({ withdrawn: [1] })).not.toHaveProperty("withdrawn");
  });

  // A reader above the build's level asks for an update, while 0 and 1.5 are no counts at all. A
  // tier's `z` may not exceed its `extentFrom`, hence 3 with 4 fails, and 5 with 4 passes that
  // check but leaves no tier starting at 0. Area 2/1/1 lies in its grid but is at neither root
  // zoom; 4/16/1 is outside, since x ends at 15. The overview's hash is one digit short.
  test.each([
    [{ format: "other" }, "update", "format other is not quillomarn-blocks"],
    [{ reader: 3 }, "update", "reader 3 is above this build's 2"],
    [{ reader: 0 }, "invalid", "reader"],
    [{ reader: 1.5 }, "invalid", "reader"],
    [{ version: "" }, "invalid", "no version"],
    [{ index: [] }, "invalid", "index"],
    [{ index: { tiers: [{ extentFrom: 3, z: 4 }], root: {} } }, "invalid", "index tier 0"],
    [{ index: { tiers: [{ extentFrom: 5, z: 4 }], root: {} } }, "invalid", "no z0 tier"],
    [withRoot({ water: [] }), "invalid", "index water"],
    [withRoot({ water: { "2/1/1": [] } }), "invalid", "index root water 2/1/1"],
    [withRoot({ water: { "4/16/1": [] } }), "invalid", "index root water 4/16/1"],
    [withRoot({ water: { "4/1/1": [HASH, 0, 1] } }), "invalid", "index file water 4/1/1"],
    [{ overview: { water: [HASH.slice(1)] } }, "invalid", "overview"],
    [{ docRefs: null }, "invalid", "docRefs"],
    [{ docRefs: { a: { url: "a", bytes: 1, size: 1, sha256: HASH.toUpperCase() } } }, "invalid", "doc a"],
  ] as const)("refused: %j", (fields, reason, why) => {
    expect(() => parse(fields)).toThrow(new FetchFailed(reason, `block manifest: ${why}`));
  });

  test("places its files beside itself", () => {
    const manifest = parse({});
    // The manifest's own name is cut off after the last slash and the leading `./` is dropped.
    expect(fileUrl(manifest, { url: "./i/4.json" })).toBe("https://data.test/blocks/v1/i/4.json");
    expect(fileUrl(manifest, { url: "https://other.test/a" })).toBe("https://other.test/a");
  });
});

test("a block is listed in the index file of its tier", () => {
  // Two steps lead there: 106 >> 2 = 26 and 90 >> 2 = 22 give the file at zoom 6, then 26 >> 2 = 6
  // and 22 >> 2 = 5 its root file at zoom 4, which is read first.
  expect(indexChain(TIERS, [8, 106, 90])).toEqual([
    [4, 6, 5],
    [6, 26, 22],
  ]);
  // This tile's own index file is already a root file, so the chain ends after one.
  expect(indexChain(TIERS, [6, 26, 22])).toEqual([[4, 6, 5]]);
  expect(indexChain(TIERS, [3, 3, 2])).toEqual([[0, 0, 0]]);
});

describe("an index file", () => {
  const AREA = [4, 6, 5] as const;
  // Lies under `AREA`, as 26 >> 2 = 6 and 22 >> 2 = 5. Moving the block or the area alone would
  // make the valid file a refused one.
  const block = { hash: 7, extent: 6, x: 26, y: 22, band: [6, 8] } as const;
  const read = (json: unknown) => parseBlockIndexFile(json, TIERS, AREA, "water");
  const file = (blocks = [block], more = {}) => madeIndexFile("water", AREA, blocks, more);

  test("gives its blocks, its sources and the files under it", () => {
    // Children are keyed by zoom and then by "x/y", and the file's address is built from both
    // together with the cadence and hash.
    const children = { 6: { "26/22": [HASH, 1, 2] } };
    const weather = { cadence: "weather", anything: true };
    const json = file([block], { children, sources: ["base", "survey"] });
    // The weather group comes first and has no block list, yet it must be passed over, since its
    // cadence is not a known one. `survey` stays in the file's sources though the block names only
    // `base`.
    expect(read({ ...json, groups: [weather, ...json.groups] })).toEqual({
      blocks: [
        {
          id: hashOf(7),
          url: `b/water/26/22-${hashOf(7)}.pmtiles`,
          bytes: 100,
          size: 101,
          sha256: hashOf(7),
          cadence: "water",
          subject: "public",
          band: [6, 8],
          sources: ["base"],
          tile: [6, 26, 22],
        },
      ],
      children: { 6: { "26/22": { url: `i/6/26/22-water-${HASH}.json`, bytes: 1, size: 2, sha256: HASH } } },
      sources: ["base", "survey"],
    });
  });

  const what = "block index water 4/6/5";
  const id = hashOf(7);
  // The tile with a fourth number is refused although its first three are right. At zoom 6 the
  // grid ends at 63, so x = 64 is outside it, whereas x = 5 is inside but belongs to another area:
  // 5 >> 2 = 1, not 6. Likewise child 2/2 falls under 0/0. The texts need only occur within the
  // error's message.
  test.each([
    ["another format", { ...file(), format: "x" }, `${what}: format x`],
    ["another area", { ...file(), tile: [4, 6, 5, 0] }, `${what}: tile`],
    ["another cadence", { ...file(), cadence: "land" }, `${what}: cadence land`],
    ["no groups", { ...file(), groups: {} }, `${what}: chart block: block list: not a list`],
    ["a group of nothing", { ...file(), groups: [{ cadence: "water" }] }, `${what}: chart block: block list: group`],
    ["a block twice", file([block, block]), `${what}: block ${id} twice`],
    ["a band too deep", file([{ ...block, band: [6, 25] } as never]), `${what}: block ${id}`],
    ["a block outside the grid", file([{ ...block, x: 64 } as never]), `${what}: block ${id}`],
    ["a block of another area", file([{ ...block, x: 5 } as never]), `block ${id}: not of ${what}`],
    [
      "a block of no cadence",
      { ...file(), groups: file().groups.map(({ cadence: _, ...group }) => group) },
      `block ${id}: not of ${what}`,
    ],
    ["children of no tier", file([], { children: { 7: {} } }), `${what}: children at z7`],
    [
      "children elsewhere",
      file([], { children: { 6: { "2/2": [] } } }),
      `${what}: index area water 6/2/2 not under 4/6/5`,
    ],
    [
      "a child without a hash",
      file([], { children: { 6: { "26/22": [1, 1, 1] } } }),
      `${what}: index file water 6/26/22`,
    ],
  ])("is refused with %s", (_, json, why) => expect(() => read(json)).toThrow(why));
});

describe("a tile's key", () => {
  const root = "https://data.test/v1";
  // The source loses a hash and `.pmtiles`, and a hash after y, the query and the fragment are
  // dropped too. No key comes of x = 600, as zoom 9 ends at 511, nor of a path without an
  // extension or of zoom 31.
  test.each([
    ["a/b-0123456789ab.pmtiles/9/10/11.png", { source: "a/b", z: 9, x: 10, y: 11 }],
    ["a/b/9/10/11-abcdef.tsv.gz?v=3#x", { source: "a/b", z: 9, x: 10, y: 11 }],
    ["a/9/600/11.png", undefined],
    ["a/9/10/11", undefined],
    ["a/31/10/11.png", undefined],
  ])("%s", (path, key) => {
    // A whole address under the root and the bare path must give the same key.
    expect(tileKeyOf(`${root}/${path}`, root)).toEqual(key);
    expect(tileKeyOf(path, root)).toEqual(key);
  });
  test("of another host keeps its own path", () => {
    expect(sourceOf("https://other.test/c/1/0/0.png", root)).toBe("c");
    // With no tile numbers to cut off, the path is kept whole, without its host.
    expect(sourceOf("https://other.test/c/tiles.json", root)).toBe("c/tiles.json");
  });
});

// A small release manifest and index files, as documents.

export const HASH = "0123456789abcdef";
/**
 * Sixteen hex digits, as long as HASH: 26 gives fourteen zeros and "1a".
 */
export const hashOf = (n: number): string => n.toString(16).padStart(16, "0");

export const TIERS = [
  { extentFrom: 0, z: 0 },
  { extentFrom: 5, z: 4 },
  { extentFrom: 8, z: 6 },
];

/**
 * Well-formed entries stand beside others of a different shape: `withdrawn` mixes a number with a
 * text, and `weather` is a plain number under `root` but a text under `overview`.
 */
export const MANIFEST = {
  format: "quillomarn-blocks",
  reader: 2,
  version: "r8",
  built: "2026-01-02",
  withdrawn: [1, "r7"],
  index: {
    tiers: TIERS,
    root: {
      water: { "0/0/0": [HASH, 10, 11], "4/6/5": [hashOf(1), 20, 21] },
      ground: { "0/0/0": [hashOf(2), 30, 31] },
      weather: 5,
    },
  },
  overview: { water: [HASH], weather: "any" },
  docRefs: { "bathymetry/v1/tiles.json": { url: "d/tiles.json", bytes: 5, size: 6, sha256: HASH } },
};

/**
 * `hash` is a number that `hashOf` spells out, so blocks with different numbers get different
 * hashes.
 */
export interface MadeBlock {
  readonly hash: number;
  readonly extent: number;
  readonly x: number;
  readonly y: number;
  readonly band: readonly [number, number];
  readonly sources?: readonly string[];
}

/**
 * Each block gets a group to itself. `more` is spread last and can therefore replace any field,
 * `format` and `groups` included.
 */
export function madeIndexFile(cadence: string, tile: readonly number[], blocks: readonly MadeBlock[], more = {}) {
  return {
    format: "quillomarn-blocks-index",
    tile,
    cadence,
    groups: blocks.map(({ hash, extent, x, y, band, sources = ["base"] }) => ({
      cadence,
      subject: "public",
      band,
      extent,
      path: `b/${cadence}/`,
      sources,
      blocks: [[x, y, 100, 101, hashOf(hash)]],
    })),
    ...more,
  };
}

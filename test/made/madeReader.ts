// A reader of the core's chart data with its host. It wants the same tiles and documents all the time.

import { fromB64url, fromUtf8 } from "../../src/bytes.ts";
import type { TileKey } from "../../src/data/blocks/tileKey.ts";
import type { BlockUse } from "../../src/watch/coreBlocks/blockUse.ts";
import { CoreBlocks } from "../../src/watch/coreBlocks/coreBlocks.ts";
import { MadeDataHost } from "./madeDataHost.ts";
import { type ServedBlock, type ServedFacts, servedRelease } from "./servedRelease.ts";

const COMMON = {
  name: "made",
  cadences: ["ground"],
  docs: ["about.json", "more/"],
  keepBytes: 10_000_000,
  pins: true,
  retry: { firstMs: 5_000, capMs: 30_000 },
} as const;
/**
 * Both uses share COMMON. This one turns payloads into text on arrival, while CODED keeps them
 * coded and leaves the decoding to `words`.
 */
export const TEXTS: BlockUse = { ...COMMON, sources: ["words"], text: fromUtf8 };
export const CODED: BlockUse = { ...COMMON, sources: "*", coded: true };

/**
 * Takes "z/x/y"; a part that is absent counts as 0.
 */
export function wordsKey(place: string): TileKey {
  const [z = 0, x = 0, y = 0] = place.split("/").map(Number);
  return { source: "words", z, x, y };
}

/** The block over two tiles side by side at zoom 7. */
export const wordsBlock = (x: number, words: string): ServedBlock => ({
  tile: [6, x, 20],
  band: [6, 7],
  words: { [`7/${2 * x}/40`]: `${words} west`, [`7/${2 * x + 1}/40`]: `${words} east` },
});
/**
 * WEST and EAST are the two tiles of `wordsBlock(10, …)`: 2 * 10 = 20 and 2 * 10 + 1 = 21.
 */
export const WEST = wordsKey("7/20/40");
export const EAST = wordsKey("7/21/40");

/**
 * `wanted` and `docs` are read afresh at each step, so a test may replace them between steps.
 * `blocks` changes with a restart, so don't hold on to it.
 */
export class MadeReader {
  blocks: CoreBlocks;
  wanted: readonly TileKey[] = [WEST];
  docs: readonly string[] = [];
  readonly host: MadeDataHost;
  readonly use: BlockUse;

  constructor(use: BlockUse, host: MadeDataHost) {
    this.use = use;
    this.host = host;
    // Must come last, because #join reads both `use` and `host`.
    this.blocks = this.#join();
  }

  static of(use: BlockUse, facts: ServedFacts, blocks: readonly ServedBlock[]): MadeReader {
    return new MadeReader(use, new MadeDataHost(servedRelease(facts, blocks)));
  }

  /**
   * Sets the host's one reader, which replaces that of any earlier blocks. The key starts empty
   * and so differs from any JSON text: the first step always calls `want`.
   */
  #join(): CoreBlocks {
    const blocks = new CoreBlocks(this.use, this.host.release);
    let wantKey = "";
    this.host.reader = (context, input) => {
      blocks.step(context, input);
      const next = JSON.stringify([blocks.wantKey(context.m), this.wanted]);
      if (next !== wantKey) blocks.want(context, this.wanted, this.docs);
      wantKey = next;
      // Sending comes after wanting, and happens at each step even if the wants are unchanged.
      blocks.send(context);
    };
    return blocks;
  }

  /**
   * The host goes first, so that the new blocks are built from its release as it stands after the
   * restart. Their wants start from nothing.
   */
  restart(): void {
    this.host.restart();
    this.blocks = this.#join();
  }

  /** The words of a tile, however the use keeps them. */
  words(of: TileKey = WEST): string | undefined {
    // Coded text carries one character in front of its base64url, which is cut off here. A lone
    // "M" and an absent tile are passed on as they are.
    const text = this.blocks.tile(of);
    return text === undefined || !this.use.coded || text === "M" ? text : fromUtf8(fromB64url(text.slice(1)));
  }

  /** The rows logged of a kind. */
  rows(kind: string) {
    return this.host.log.filter((row) => row.kind === `made-${kind}`);
  }
}

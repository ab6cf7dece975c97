// Tiles that were served from an older release because the followed one's could not be had. They are replaced once it can.

import type { ReadClass } from "../../src/data/blocks/blockChannel.ts";
import { type TileKey, tileKeyOf } from "../../src/data/blocks/tileKey.ts";
import { archiveChain, fetchChain } from "../../storage/blocks/archiveWalk.ts";
import { blockOf, pieceIsCurrent } from "../../storage/blocks/blockReads.ts";
import type { Absent, TileBody } from "./portMessages.ts";
import type { TileSources } from "./tileBodies.ts";

interface Followed {
  /** The older release's block that served it. */
  readonly block: string;
  /** The release that turned out to have the same block. */
  release?: string;
}

/** So long after an older tile came in, the followed release's is tried again. */
const AGAIN_MS = 15_000;

export class ReleaseFollow {
  private readonly sources: TileSources;
  private readonly replace: (url: string) => void;
  private readonly followed = new Map<string, Followed>();
  private readonly fetching = new Set<string>();
  private again: ReturnType<typeof setTimeout> | undefined;

  /** `replace` is told of a tile that can be had from the followed release now. */
  constructor(sources: TileSources, replace: (url: string) => void) {
    this.sources = sources;
    this.replace = replace;
    sources.blocks.gained.add(() => this.followAll());
    sources.blocks.reachable.add(() => this.followAll("view"));
  }

  /** A body came in. */
  note(url: string, body: TileBody | Absent): void {
    if (typeof body === "object" && body.block !== undefined && !pieceIsCurrent(body, this.sources.blocks)) {
      this.followed.set(url, { block: body.block });
      this.tryLater();
    } else {
      this.followed.delete(url);
    }
  }

  forget(url: string): void {
    this.followed.delete(url);
  }

  isOlder(url: string): boolean {
    const followed = this.followed.get(url);
    return followed !== undefined && !pieceIsCurrent(followed, this.sources.blocks);
  }

  private followAll(cls?: ReadClass): void {
    for (const url of [...this.followed.keys()]) this.follow(url, cls);
  }

  /** Whoever shows these tiles keeps them, and will not ask. */
  private tryLater(): void {
    this.again ??= setTimeout(() => {
      this.again = undefined;
      this.followAll("view");
      if ([...this.followed.values()].some(({ release }) => release === undefined)) this.tryLater();
    }, AGAIN_MS);
  }

  /** Compares a tile with the followed release. With a class, what is missing for that is fetched. */
  follow(url: string, cls?: ReadClass): void {
    const { blocks } = this.sources;
    const followed = this.followed.get(url);
    const release = blocks.known[0]?.manifest.version;
    if (!followed || release === undefined || followed.release === release) return;
    const keys = this.keysOf(url);
    const entry = keys.map((key) => blockOf(key, blocks)).find((answer) => answer !== "none") ?? "none";
    if (entry === "not yet" || (entry !== "none" && entry.id !== followed.block && !blocks.has(entry.id))) {
      if (cls) void this.fetch(url, keys, cls);
    } else if (entry !== "none" && entry.id === followed.block) {
      followed.release = release;
    } else {
      this.followed.delete(url);
      this.replace(url);
    }
  }

  /** The tile, and the coarser ones that may stand for it. */
  private keysOf(url: string): readonly TileKey[] {
    const chain = archiveChain(url, this.sources.root);
    const key = chain.length > 0 ? undefined : tileKeyOf(url, this.sources.root);
    return key ? [key] : chain;
  }

  private async fetch(url: string, keys: readonly TileKey[], cls: ReadClass): Promise<void> {
    if (this.fetching.has(url)) return;
    this.fetching.add(url);
    try {
      await fetchChain(keys, cls, undefined, this.sources.blocks);
      this.follow(url);
    } catch {
      // What serves now goes on serving.
    } finally {
      this.fetching.delete(url);
    }
  }
}

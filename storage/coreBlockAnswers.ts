// Gives the watch core the files of the data release that it asks its page for.

import { b64url, utf8 } from "../src/bytes.ts";
import { type BlockAsk, MANIFEST_ASK } from "../src/watch/coreBlocks/blockUse.ts";
import type { BlocksCommand } from "../src/watch/coreBlocks/coreBlocks.ts";
import { type BlockClient, blockClient } from "./blocks/blockClient.ts";

/** The core hears together of blocks that arrive one after the other. */
const HELD_MS = 5000;

export class CoreBlockAnswers {
  private readonly command: (command: BlocksCommand) => void;
  private readonly client: BlockClient;
  private readonly ends: readonly (() => void)[];
  /** Answered, or being answered, for as long as the core lists them. */
  private readonly taken = new Set<string>();
  private answering: Promise<void> = Promise.resolve();
  private asks: readonly BlockAsk[] = [];
  private heldTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(command: (command: BlocksCommand) => void, client = blockClient()) {
    this.command = command;
    this.client = client;
    this.ends = [
      client.adopted.add(({ manifest }) => command({ type: "land.release", version: manifest.version })),
      client.gained.add(() => this.tellHeld()),
    ];
  }

  close(): void {
    for (const end of this.ends) end();
    clearTimeout(this.heldTimer);
  }

  /** `blockAsks` of each new watch state. */
  answer(asks: readonly BlockAsk[] = []): void {
    if (asks === this.asks) return;
    this.asks = asks;
    const listed = new Set(asks.map(({ id }) => id));
    for (const id of this.taken) if (!listed.has(id)) this.taken.delete(id);
    for (const { id, block } of asks) {
      if (this.taken.has(id)) continue;
      this.taken.add(id);
      // One after the other: a saved area is many files, and each is held in memory on its way.
      this.answering = this.answering.then(() => this.give(id, block));
    }
  }

  private async give(ask: string, block: string): Promise<void> {
    if (!this.taken.has(ask)) return;
    const bytes = await this.fileOf(block).catch(() => undefined);
    this.command({ type: "blocks.give", ask, bin: bytes ? b64url(bytes) : null });
  }

  private async fileOf(block: string): Promise<Uint8Array | undefined> {
    if (block !== MANIFEST_ASK) return this.client.read(block);
    const manifest = this.client.known[0]?.manifest;
    return manifest && utf8(JSON.stringify(manifest));
  }

  /** What a saved area missed may have come. */
  private tellHeld(): void {
    if (!this.client.pins.some(({ bbox }) => bbox)) return;
    this.heldTimer ??= setTimeout(() => {
      this.heldTimer = undefined;
      this.command({ type: "blocks.held" });
    }, HELD_MS);
  }
}

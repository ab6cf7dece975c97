// The decoded tiles of a worker that reads them through the port: each address is decoded once.
import { work } from "../../src/chart/work.ts";
import { whenMemoryShort } from "../../src/data/tiles/memoryShort.ts";
import { TILE } from "../../src/data/tiles/tileGrid.ts";
import { TileLru } from "../../src/data/tiles/tileLru.ts";
import { ABSENT, type Absent, type TileBody, type TilePixels } from "./portMessages.ts";
import type { BodyDecoder } from "./tileBodies.ts";

/**
 * With a TILE of 256 this is 256 x 256 x 4 = 262144 bytes.
 */
const PIXEL_BYTES = TILE * TILE * 4;

export class ClientPixels {
  /**
   * Bytes that may be kept on top of the pinned tiles, which do not count against it.
   */
  private readonly budget: number;
  private readonly decoder: BodyDecoder;
  private readonly corrupt: (url: string) => void;
  private readonly kept = new TileLru<TilePixels | Absent>();
  /**
   * Decodes that run, by address: a second caller of `of` joins the promise of the first. The
   * entry is also what lets a result be kept, and `drop` and `clear` withdraw that by removing it.
   */
  private readonly decoding = new Map<string, Promise<TilePixels>>();
  private readonly endMemoryHook: () => void;

  /** `corrupt` is told of a body that does not decode. */
  constructor(budget: number, decoder: BodyDecoder, corrupt: (url: string) => void) {
    this.budget = budget;
    this.decoder = decoder;
    this.corrupt = corrupt;
    // When memory runs short the budget falls away, and the limit is what is pinned alone.
    this.endMemoryHook = whenMemoryShort(() => this.kept.trim(this.kept.pinnedBytes), true);
  }

  close(): void {
    this.endMemoryHook();
  }

  /** Pixels of another size than a tile's do not count. */
  get(url: string): TilePixels | Absent | undefined {
    const value = this.kept.get(url);
    if (value === undefined || (value !== ABSENT && value.length !== PIXEL_BYTES)) return undefined;
    return this.kept.touch(url);
  }

  setAbsent(url: string): void {
    this.set(url, ABSENT);
  }

  pin(urls: Iterable<string>): void {
    this.kept.pin(urls);
    this.trim();
  }

  async of(url: string, body: TileBody): Promise<TilePixels> {
    const value = this.get(url);
    // Only pixels are an object: a kept ABSENT is a string and gives way to the body that has come
    // now.
    if (typeof value === "object") return value;
    const running = this.decoding.get(url);
    if (running) return running;
    const started = this.decode(url, body);
    this.decoding.set(url, started);
    try {
      const pixels = await started;
      // While this waited, the address may have been dropped, or dropped and asked for again.
      // Another promise or none is filed then, and these pixels go to their callers without being
      // kept.
      if (this.decoding.get(url) === started) this.set(url, pixels);
      return pixels;
    } finally {
      if (this.decoding.get(url) === started) this.decoding.delete(url);
    }
  }

  /** Without keeping them. */
  async decode(url: string, body: TileBody): Promise<TilePixels> {
    work.tileBodies += 1;
    try {
      return await this.decoder.pixels(body);
    } catch (error) {
      this.corrupt(url);
      throw error;
    }
  }

  /** A decode that runs for it is kept no more. */
  drop(url: string): void {
    this.kept.delete(url);
    this.decoding.delete(url);
  }

  clear(): void {
    this.kept.clear();
    this.decoding.clear();
  }

  stats(): Readonly<Record<string, number>> {
    return { "chart.kept": this.kept.size, "chart.keptBytes": this.kept.bytes };
  }

  private set(url: string, value: TilePixels | Absent): void {
    this.kept.set(url, value);
    this.trim();
  }

  private trim(): void {
    this.kept.trim(this.kept.pinnedBytes + this.budget);
  }
}

// The tiles that one relief request traces from: read all at once.
import type { ReadClass } from "../../src/data/blocks/blockChannel.ts";
import { errorMessage } from "../../src/errorMessage.ts";
import type { ChartDataClient } from "../chartData/chartDataClient.ts";
import { ABSENT, type Absent, type TilePixels } from "../chartData/portMessages.ts";
import type { FieldRead, FieldTileReads } from "./fieldWindow.ts";

const CLASS: ReadClass = "relief";
/**
 * An error message names at most this many failed tiles, however many there are.
 */
const MOST_TOLD = 3;

export class FieldTiles implements FieldTileReads {
  private readonly client: ChartDataClient;
  private readonly signal: AbortSignal;
  private readonly values = new Map<string, TilePixels | Absent>();
  private readonly failures = new Map<string, string>();

  constructor(client: ChartDataClient, signal: AbortSignal) {
    this.client = client;
    this.signal = signal;
  }

  /** Throws when a tile could not be read: what is missing would be drawn as the sea. */
  async read(reads: readonly FieldRead[]): Promise<void> {
    // Keyed by URL, so a tile wanted twice is asked for once. Tiles in hand, the absent ones
    // included, are not asked for again.
    const open = new Map(reads.filter(({ url }) => !this.values.has(url)).map((read) => [read.url, read]));
    if (open.size === 0) return;
    const asks = [...open.values()].map(({ url, absentOk }) => ({ url, absentOk, read: true }));
    const answer = await this.client.readAll(asks, this.signal, undefined, CLASS);
    // Held values can be stored at once. The others are promises, and `land` notes a failed tile
    // instead of rejecting, so all of them settle before the failures are counted.
    for (const [url, value] of answer.held) this.values.set(url, value);
    await Promise.all([...answer.reads].map(([url, read]) => this.land(url, read)));
    if (this.failures.size === 0) return;
    // Only the last four parts of a URL are told: "a/b/9/3/4.png" becomes "b/9/3/4.png".
    const told = [...this.failures]
      .slice(0, MOST_TOLD)
      .map(([url, why]) => `${url.split("/").slice(-4).join("/")} (${why})`);
    throw new Error(`relief tile: its field tiles are not in hand (${told.join("; ")})`);
  }

  private async land(url: string, read: Promise<TilePixels | null>): Promise<void> {
    try {
      // A null is stored as ABSENT, so that `at` can tell a tile that does not exist from one that
      // was not read.
      this.values.set(url, (await read) ?? ABSENT);
    } catch (error) {
      // After an abort the signal's reason is thrown, and no tile is blamed for it.
      this.signal.throwIfAborted();
      this.failures.set(url, errorMessage(error));
    }
  }

  at(url: string): TilePixels | undefined {
    const value = this.values.get(url);
    if (value === undefined) throw new Error("a field tile is not in hand");
    return value === ABSENT ? undefined : value;
  }
}

// A page with the stores of the product, and no screen.

import type { TileKey } from "../../../src/data/blocks/tileKey.ts";
import { BlockClient } from "../../../storage/blocks/blockClient.ts";
import { openOpfsDisk } from "../../../storage/blocks/blockDisks.ts";
import { readTile } from "../../../storage/blocks/blockReads.ts";
import { TrackStore } from "../../../storage/tracks/trackStore.ts";
import { TrailClient } from "../../../storage/tracks/trailClient.ts";

/**
 * Lets a test reach the page's stores through the window, so that they run on a real browser's
 * workers and disk. The block host is a worker that waits for a manifest's address, and tiles are
 * read through one client, made at the first read and kept for later ones. The other two calls
 * open a disk or worker of their own each time.
 */
const storage = {
  host: undefined as Worker | undefined,
  client: undefined as BlockClient | undefined,
  track: new TrackStore(),
  startHost(manifestUrl: string): void {
    this.host = new Worker(new URL("./hostWorker.ts", import.meta.url), { type: "module" });
    this.host.postMessage(manifestUrl);
  },
  async tile(key: TileKey): Promise<string> {
    this.client ??= new BlockClient();
    const tile = await readTile(key, "view", undefined, this.client);
    return tile === "absent" ? tile : `${tile.codec} ${tile.bytes.length} ${tile.block}`;
  },
  /** Reads a file for as long as it is written anew, and tells which lengths it had. */
  async readWhileWritten(bytes: number, times: number): Promise<(number | undefined)[]> {
    const disk = await openOpfsDisk("written anew");
    const write = () => disk.write("file", new Uint8Array(bytes));
    // The file must be there before the first read, or that read could find none.
    await write();
    let isWritten = false;
    const written = (async () => {
      for (let i = 0; i < times; i += 1) await write();
      isWritten = true;
    })();
    // A length is kept once however often it is read, and undefined stands for a read that gave no
    // file: ten whole reads of 4096 bytes give [4096].
    const lengths = new Set<number | undefined>();
    while (!isWritten) lengths.add((await disk.read("file"))?.length);
    await written;
    return [...lengths];
  },
  async trail(from: number, to: number): Promise<number[]> {
    const worker = new Worker(new URL("../../../workers/trail/trailWorker.ts", import.meta.url), { type: "module" });
    const { xyt } = await new TrailClient(worker).ask("draw", { ctx: {}, from, to, o: { now: to } });
    worker.terminate();
    return [...xyt];
  },
};

declare global {
  interface Window {
    storage: typeof storage;
  }
}
window.storage = storage;

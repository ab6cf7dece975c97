// The page's relief host: a worker beside the chart worker, which makes the hachures of the land.
import type { ChartWorkerMessage, ReliefHostAnswer } from "../../src/chart/chartMessages.ts";
import { plateBytes, plateKey } from "../../src/chart/hachure/plate.ts";
import { blocksName, keepsBlocks } from "../../src/data/blocks/blockChannel.ts";
import { FEATURES_PRODUCT } from "../../src/data/features/featuresProduct.ts";
import { RELIEF_ROOT } from "../../src/data/reliefRoot.ts";
import { blockClient } from "../../storage/blocks/blockClient.ts";
import { readReleaseDoc, readTile } from "../../storage/blocks/blockReads.ts";
import { TiledProductReader } from "../../storage/products/tiledProductReader.ts";
import { chartDataBudget } from "../chart/chartService.ts";
import { decodeImage } from "../chartData/decodeImage.ts";
import { chartDataPortClient } from "../chartData/portClient.ts";
import { expectTransfers } from "../run/expectTransfers.ts";
import { slowFactor } from "../run/slowed.ts";
import { installErrorHooks } from "../run/workerErrors.ts";
import { ArchiveRelief } from "./archiveRelief.ts";
import { cacheKey, heldPlates } from "./heldPlates.ts";
import { ReliefLand } from "./land/landOver.ts";
import { ReliefPlates } from "./reliefPlates.ts";
import { reliefPool, reliefPoolSize } from "./reliefPool.ts";
import { ReliefService } from "./reliefService.ts";
import { type CacheOptions, ReliefTileCache } from "./reliefTileCache.ts";

expectTransfers();
installErrorHooks("relief host");

/**
 * The slowdown travels in the worker's name, such as "hachures;workerSlow=4", and normal speed
 * leaves it out.
 */
const name = slowFactor() > 1 ? `hachures;workerSlow=${slowFactor()}` : "hachures";
/**
 * A function, so that the pool decides when a worker starts. The address is resolved against this
 * module, not the page.
 */
const start = () => new Worker(new URL("./reliefWorker.ts", import.meta.url), { type: "module", name });

/**
 * Without a list nothing is transferred, and the answer is copied.
 */
const post = (answer: ReliefHostAnswer, transfer: Transferable[] = []) => postMessage(answer, transfer);

const MIB = 2 ** 20;
/** What a visitor's page makes does not stay on the device. */
const keptTiles = <Tile>(options: CacheOptions<Tile>) =>
  keepsBlocks(self.name)
    ? ReliefTileCache.create<Tile>({ ...options, name: blocksName(options.name, self.name) })
    : undefined;
/**
 * Undefined where the page keeps no blocks, so every use has to allow for that.
 */
const plateCache = keptTiles({
  name: "quillomarn-relief",
  bytesOf: plateBytes,
  highBytes: 64 * MIB,
  lowBytes: 48 * MIB,
});
const levelCache = keptTiles<Uint8Array<ArrayBuffer>>({
  name: "quillomarn-relief-levels",
  // One byte an entry, so the length is the size.
  bytesOf: ({ length }) => length,
  highBytes: 24 * MIB,
  lowBytes: 16 * MIB,
});

/**
 * One client for the archives and the land, so both read through the same one.
 */
const blocks = blockClient();
const archives = new ArchiveRelief({
  reads: {
    // Asked again at each call, so a new release is noticed without a restart.
    version: async (signal) => (await blocks.release(signal)).manifest.version,
    doc: (path, signal) => readReleaseDoc(path, "relief", signal, blocks),
    tile: async (key, signal) => {
      const tile = await readTile(key, "relief", signal, blocks);
      // The archives expect undefined for a missing tile, while the block reads say "absent".
      return tile === "absent" ? undefined : tile.bytes;
    },
  },
  decode: decodeImage,
  cache: levelCache,
  onRead: (read) => post({ type: "relief-archive-read", read }),
});
/**
 * One for the whole host. It remembers which tiles failed and the lines it has laid out, and both
 * are lost if it is made anew for each request.
 */
const land = new ReliefLand(new TiledProductReader({ ...FEATURES_PRODUCT, label: "land-detail" }, blocks));

const service = new ReliefService({
  post,
  openClient: (port, room) => chartDataPortClient(port, chartDataBudget(room)),
  // Each call makes its own plates and worker pool, sized by the room given. Archives, caches and
  // land are shared among all of them.
  sources: ({ focus, busy, room }) => {
    const plates = new ReliefPlates(reliefPool({ start, size: reliefPoolSize(room), focus, pause: busy }));
    return {
      plates,
      reliefRoot: RELIEF_ROOT,
      busy,
      level: (tile, signal) => archives.level(tile, signal),
      // Looks in the same plates that the pool fills, then in the archives, then in the cache.
      held: (version, wanted, signal) => heldPlates({ plates, archives, cache: plateCache }, version, wanted, signal),
      // Not awaited: an answer does not wait for storage. The key has to be the one that
      // heldPlates looks up, version and place, or the plate would not be found again.
      made: (version, plate) => void plateCache?.put(cacheKey(version, plateKey(plate.tx, plate.ty)), plate),
      land: (wanted, signal) => land.over(wanted, signal),
    };
  },
});

// Added last, when the service and all that it draws on exist.
addEventListener("message", ({ data }: MessageEvent<ChartWorkerMessage<MessagePort>>) => service.take(data));

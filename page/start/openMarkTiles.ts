// Starts the worker that makes the tiles of marks, names and soundings, once something is asked of it.
import { MarkTileClient } from "../chart/marks/markTileClient.ts";
import { workerName } from "./earlyChart.ts";
import { wordsForWorkers } from "./pageWords.ts";

/** `profile`: whose data blocks it reads. */
export const openMarkTiles = (profile = ""): MarkTileClient =>
  new MarkTileClient({
    start: () =>
      new Worker(new URL("../../workers/markTiles/markTileWorker.ts", import.meta.url), {
        type: "module",
        name: workerName("marks") + profile,
      }),
    words: wordsForWorkers,
  });

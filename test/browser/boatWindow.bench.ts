// From a boat's first fix to the depths about her, in a worker that holds no tile yet.
import { bench, describe } from "vitest";
import { DEFAULT_PARAMS } from "../../src/settings/boatParams.ts";
import { OBJECTS } from "../../standin/data/area.ts";
import { AnchoragePage, TIDE } from "./anchorages.ts";

const anchorages = new AnchoragePage();
const page = await anchorages.open();
const FIX = { params: DEFAULT_PARAMS, tide: TIDE, tideStatus: TIDE.state } as const;

const firstWindow = () =>
  page.evaluate(
    async ([place, fp]) => {
      const worker = window.anchorages.another();
      await worker.ready();
      const ms = await worker.boatWindow(place, fp);
      worker.worker.terminate();
      return ms;
    },
    [OBJECTS.westBay, FIX] as const,
  );

/** All blocks are on the disk from now on. */
await firstWindow();

describe("a boat's window", () => {
  /** The bench itself also counts the start of each worker. */
  const runs: number[] = [];
  bench("a fresh worker, blocks on the disk", async () => void runs.push(await firstWindow()), {
    iterations: 7,
    time: 0,
    warmupIterations: 1,
    warmupTime: 0,
    // Hooks do not run here.
    async teardown(_task, mode) {
      if (mode !== "run") return;
      const sorted = runs.slice(1).sort((a, b) => a - b);
      console.log(
        `first fix to window: ${sorted[sorted.length >> 1]?.toFixed(0)} ms, worst ${sorted.at(-1)?.toFixed(0)}`,
      );
      await anchorages.close();
    },
  });
});

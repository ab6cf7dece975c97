// A leg of five miles round an island of the sample waters.
import { afterAll, bench, describe } from "vitest";
import { offsetMetres } from "../../src/geo.ts";
import { OBJECTS } from "../../standin/data/area.ts";
import { madeAutoRoute, madeCharts } from "../../test/made/madeAutoRoute.ts";
import { SampleWaters } from "../../test/made/sampleWaters.ts";

/**
 * The sample waters are shared by both benchmarks. What is opened on them gathers in `open` and is
 * closed after the last.
 */
const waters = new SampleWaters();
const open: { close(): void }[] = [];
afterAll(() => {
  for (const one of open) one.close();
});

const FROM = offsetMetres(OBJECTS.hollinIsland, -4600, 0);
const TO = offsetMetres(OBJECTS.hollinIsland, 4600, 0);
let moved = 0;

describe("a leg of five miles", () => {
  bench(
    "with nothing read before",
    async () => {
      // Charts are made anew for each run, so none is helped by what the one before had read.
      await madeAutoRoute(await madeCharts(waters, open)).route(FROM, TO);
    },
    { iterations: 3, time: 0, warmupIterations: 1, warmupTime: 0 },
  );
  let dragged: ReturnType<typeof madeAutoRoute> | undefined;
  bench(
    "while its end is dragged",
    async () => {
      // The first call also makes the charts and a full route. That is the warm-up run, so the ten
      // measured ones start with both at hand.
      if (!dragged) {
        dragged = madeAutoRoute(await madeCharts(waters, open));
        await dragged.route(FROM, TO);
      }
      // The end moves 20 m north each time. An unchanged end would find its leg among the kept
      // ones, and nothing would be searched.
      moved += 20;
      await dragged.route(FROM, offsetMetres(TO, 0, moved), {}, true);
    },
    { iterations: 10, time: 0, warmupIterations: 1, warmupTime: 0 },
  );
});

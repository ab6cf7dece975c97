// The built service's memory over a day at anchor in a busy fairway.
import { afterAll, bench } from "vitest";
import { builtScript } from "../made/builtScript.ts";
import { LivedService } from "./livedService.ts";

/** QM_MINUTES makes the day shorter. */
const MINUTES = Number(process.env.QM_MINUTES ?? 24 * 60);
/** The memory in use may be that much larger after the last minute than after the tenth. */
const GROWTH_MAX = 2 * 2 ** 20;

const service = new LivedService(await builtScript("service"));
afterAll(async () => {
  await service.crash();
});

const megabytes = (bytes: number) => `${(bytes / 2 ** 20).toFixed(1)} MB`;

bench(
  `${MINUTES} minutes of the built service`,
  async () => {
    const [first = 0, tenth = 0, last = 0] = await service.live(MINUTES, [1, 10, MINUTES]);
    console.log(`${megabytes(first)} after a minute, ${megabytes(tenth)} after ten, ${megabytes(last)} after the last`);
    if (last - tenth > GROWTH_MAX) throw new Error(`the memory grew by ${megabytes(last - tenth)}`);
  },
  { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 },
);

// An hour under way along the sample release's coast: steps while chart files arrive and are decoded, beside all others.
import { bench } from "vitest";
import { localDestination } from "../../src/geo.ts";
import { IdleWatchCore } from "../../src/watch/core/idleWatchCore.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { CoreOutput } from "../../src/watch/watchState.ts";
import { OBJECTS } from "../../standin/data/area.ts";
import { DataService } from "../../standin/data/service.ts";
import { ReleaseBoat, START_MS } from "./releaseBoat.ts";

/**
 * Times the core's steps while a boat sails a ring around an island. The wrapper set on
 * IdleWatchCore.prototype files every finished step's duration in one of the two lists of `taken`,
 * by the input's bulk flag; sail() drives the boat, and report() prints and empties the lists at
 * teardown. The wrapper has to be in place before a boat steps. Runs share the data service, but
 * each makes a new boat with an empty store.
 */
const HOUR_S = 3600;
const service = new DataService(START_MS);
const taken: Record<"bulk steps" | "all others", number[]> = { "bulk steps": [], "all others": [] };

/**
 * Taken before the prototype is changed; looked up later, it would be the wrapper, which would
 * call itself without end.
 */
const { step } = IdleWatchCore.prototype;
IdleWatchCore.prototype.step = function (this: IdleWatchCore, input: CoreInput): CoreOutput {
  const startedAt = performance.now();
  const out = step.call(this, input);
  taken[input.bulk === true ? "bulk steps" : "all others"].push(performance.now() - startedAt);
  return out;
};

/** Round Hollin Island, a mile off its shores. */
function sail(): void {
  const { lat, lon } = OBJECTS.hollinIsland;
  const boat = new ReleaseBoat(service, localDestination(lat, lon, 6000, 270));
  boat.speed = 8;
  for (let leg = 0; leg < 12; leg += 1) {
    // Twelve legs of 300 s at 8 m/s are 2400 m apiece, and a turn of 30 degrees after each closes
    // the ring.
    boat.course = 30 * leg;
    boat.pass(HOUR_S / 12);
  }
}

function report(): void {
  for (const [steps, times] of Object.entries(taken)) {
    // Without a comparator, sort() would order the numbers as text, with 10 before 9.
    times.sort((a, b) => a - b);
    // Nearest rank: of five sorted times these are indexes 2, 4 and 4. An empty list gives index
    // -1, and so undefined.
    const [median, most, longest] = [0.5, 0.99, 1].map((part) => times[Math.ceil(part * times.length) - 1]?.toFixed(2));
    console.log(`${steps}: ${times.length}, median ${median} ms, 99 % within ${most} ms, longest ${longest} ms`);
    times.length = 0;
  }
}

bench("an hour along a coast, from an empty store", sail, {
  iterations: 3,
  time: 0,
  warmupIterations: 1,
  warmupTime: 0,
  teardown: report,
});

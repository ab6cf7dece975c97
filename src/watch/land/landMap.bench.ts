// Land or water under random points about the sample release's islands, once the core holds the tiles.
import { bench } from "vitest";
import { OBJECTS } from "../../../standin/data/area.ts";
import { sampleData } from "../../../standin/data/sampleData.ts";
import { MadeDataHost } from "../../../test/made/madeDataHost.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { LandMap } from "./landMap.ts";

const POINTS = 10_000;
const MARGIN_M = 30;

const host = new MadeDataHost(sampleData());
const land = new LandMap(host.release);
host.reader = (context, input) => land.step(context, input, [OBJECTS.westBay, OBJECTS.southBay]);
// Loading happens here, outside the timed callback, so the benchmark measures lookups in tiles
// that are already held.
host.run(60_000);

/**
 * The fixed seed gives each run the same points, so their times can be compared.
 */
const random = new SeededRandom(1);
const points = Array.from({ length: POINTS }, () => [random.between(46.79, 46.87), random.between(-30.01, -29.92)]);

bench(`LandMap.ground over ${POINTS} points`, () => {
  for (const [lat = 0, lon = 0] of points) {
    // An unknown tile is answered without looking at its shore, so a null would make the time too
    // short.
    if (land.ground(lat, lon, MARGIN_M) === null) throw new Error(`${lat}, ${lon} is not known`);
  }
});

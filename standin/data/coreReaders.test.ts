/*
 * Tests that the core's readers learn land, hazards and tide from a sample data service, without a
 * network or real time. A run steps a made-up clock, hands the readers' requests straight to the
 * service, and feeds the answers back as inputs. What the readers store lands in a map, and a
 * second run that is given this map must know the same while the service is unavailable. Both
 * tests share one service, so a fault set on it has to be taken off again.
 */
import { beforeAll, expect, it } from "vitest";
import { b64url } from "../../src/bytes.ts";
import type { LatLon } from "../../src/geo.ts";
import { ObservationClock } from "../../src/time/observationClock.ts";
import type { PartContext } from "../../src/watch/context.ts";
import { CoreBlocks } from "../../src/watch/coreBlocks/coreBlocks.ts";
import { BULK_SLICE_BYTES, ReleaseRead } from "../../src/watch/coreBlocks/releaseRead.ts";
import { CoreHazards } from "../../src/watch/hazardRead/coreHazards.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import { LandMap } from "../../src/watch/land/landMap.ts";
import type { CoreRequest } from "../../src/watch/request.ts";
import { CoreTide } from "../../src/watch/tide/coreTide.ts";
import { TIDE_USE } from "../../src/watch/tide/ownTide.ts";
import { OBJECTS } from "./area.ts";
import { DataService } from "./service.ts";
import { HONOLULU } from "./tides.ts";

const ROOT = "http://127.0.0.1";
const START_MS = Date.UTC(2026, 2, 1);
let service: DataService;
beforeAll(() => {
  service = new DataService(START_MS);
}, 120_000);

/** The core's readers about a boat that lies still, for a minute of made-up time. */
function readAbout(boat: LatLon, stored = new Map<string, string>()) {
  const log: string[] = [];
  const release = new ReleaseRead(`${ROOT}/blocks/v1/manifest.json`);
  const store = {
    kvGet: (key: string) => stored.get(key),
    kvPut: (key: string, value?: string | null) => {
      if (typeof value === "string") stored.set(key, value);
      else stored.delete(key);
      return true;
    },
  };
  const land = new LandMap(release);
  const hazards = new CoreHazards(release, store);
  const tide = new CoreTide(store, new CoreBlocks(TIDE_USE, release, store), new ObservationClock());
  let sent: CoreRequest[] = [];
  // One turn for one input: the release reads it before the parts that were built on it, and sends
  // only after each of them has had its turn.
  const step = (input: CoreInput, m: number) => {
    const context: PartContext = {
      ...store,
      t: START_MS + m,
      m,
      request: (request) => sent.push(request),
      log: (kind, fields) => log.push(`${kind} ${JSON.stringify(fields)}`),
    };
    release.budget = input.bulk === true ? BULK_SLICE_BYTES : 0;
    release.step(context, input);
    land.step(context, input, [boat]);
    tide.step(context, input, boat);
    hazards.step(context, input, { ...boat, speedMps: 0 });
    release.send(context);
  };
  for (let m = 0; m < 60_000; m += 250) {
    // The list is swapped out first, because a step may send new requests; those wait for the next
    // round, 250 ms of made-up time later.
    const answers = sent;
    sent = [];
    for (const { id, url } of answers) {
      const { status, body } = service.answer(`${url}`.slice(ROOT.length + 1));
      step({ kind: "fetched", id, ok: status === 200, status, bin: b64url(body) }, m);
    }
    step({ kind: "wake", bulk: release.bulk }, m);
  }
  return { land, hazards, tide: tide.at(boat.lon, boat.lat, START_MS), log, stored };
}

it("the core learns land, hazards and tide at an anchorage, and knows them again without a network", () => {
  const { westBay, hollinIsland } = OBJECTS;
  const first = readAbout(westBay);
  service.fault = "unavailable";
  // Only the map is carried over. The release and all its readers are built anew, so nothing held
  // in memory can help them.
  const again = readAbout(westBay, first.stored);
  service.fault = undefined;
  for (const { land, hazards, tide } of [first, again]) {
    expect(land.ground(westBay.lat, westBay.lon, 50)).toBe("water");
    expect(land.ground(hollinIsland.lat, hollinIsland.lon, 50)).toBe("land");
    expect(hazards.window).toMatchObject({ complete: true, hazards: [{ name: "Tar Rock", depth: 0, datum: "LAT" }] });
    expect(tide).toMatchObject({ state: "known" });
  }
  // Asked of the first run alone, as the second one meets a service that refuses.
  expect(first.log.filter((row) => /fail|error/.test(row))).toEqual([]);
});

it("and the tide of the stations about Honolulu", () => {
  expect(readAbout(HONOLULU).tide).toMatchObject({ state: "known" });
});

// A new chart release is published, and the network goes before all of it is aboard, or some of it is no good: what the
// boat already held still warns her.
import { describe, expect, it } from "vitest";
import { fromUtf8, utf8 } from "../../src/bytes.ts";
import { localDestination } from "../../src/geo.ts";
import { OBJECTS } from "../../standin/data/area.ts";
import { RELEASES, sampleData } from "../../standin/data/sampleData.ts";
import { DataService, type ServedAnswer } from "../../standin/data/service.ts";
import { HASH } from "../made/madeRelease.ts";
import { ReleaseBoat, START_MS } from "./releaseBoat.ts";

/**
 * Brings a boat with the old release aboard towards The Ledge near low water, offers her a new
 * release that is cut short or spoilt, and expects the grounding alarm all the same.
 * towardsTheLedge() loads the old data and then switches the service, the test sends land.release,
 * and isWarned() sails on until the alarm. The time of low water is found once, as the file loads.
 * The last test withholds the tide instead, and then gives it back.
 */
const { theLedge } = OBJECTS;
const NAMES = "names/v1/tiles.json";
const { manifest, version } = RELEASES.resurveyed;

/** Answers so many files more, and then none. */
class CutService extends DataService {
  /**
   * Infinity less one is still Infinity, so the old release loads without a limit until a test
   * sets a number.
   */
  left = Number.POSITIVE_INFINITY;

  override answer(path: string, range?: string, nowMs?: number): ServedAnswer {
    this.left -= 1;
    return this.left < 0 ? { status: 503, headers: {}, body: new Uint8Array() } : super.answer(path, range, nowMs);
  }
}

/**
 * Needs a service of its own and ten seconds for the tide to be resolved; without one the result
 * is not a number.
 */
function lowWaterMs(): number {
  const boat = new ReleaseBoat(new DataService(START_MS), theLedge);
  boat.pass(10);
  return boat.tide?.lowAt ?? Number.NaN;
}
const lowAt = lowWaterMs();

/** She has loaded the old release, and steers for The Ledge at low water. */
function towardsTheLedge(service: DataService): ReleaseBoat {
  // She starts 1500 m west, five minutes before low water. A minute lying still loads the data,
  // and 30 s at 5 m/s then leave 1350 m.
  const boat = new ReleaseBoat(service, localDestination(theLedge.lat, theLedge.lon, 1500, 270), lowAt - 300_000);
  boat.pass(60);
  Object.assign(boat, { speed: 5, course: 90 });
  boat.pass(30);
  service.release = "resurveyed";
  return boat;
}

function isWarned(boat: ReleaseBoat): boolean {
  // Ends early at the alarm. Otherwise 260 s at 5 m/s make 1300 m, enough for the 1200 m that are
  // left in the tests with a cut release.
  boat.pass(260, () => boat.depth?.grounding.alarm === true);
  return boat.depth?.grounding.alarm === true;
}

describe.each([
  ["the process lives on", false],
  ["the process begins anew", true],
])("%s", (_, restarts) => {
  // With all of them she reads the new release.
  it.each([0, 1, 2, 4, 7, 10, 40])("%s files came after the manifest", (files) => {
    const service = new CutService(START_MS);
    const boat = towardsTheLedge(service);
    // One more for the manifest itself. With 2 files the count goes 3, 2, 1, 0 over three answers,
    // and the fourth request gets a 503.
    service.left = 1 + files;
    boat.device.command("land.release", { version });
    boat.pass(30);
    const followed = boat.rows(/^depth-release$/).at(-1)?.version;
    // Up to 7 files she has to stay on the old version; with 10 or 40 she follows the new one.
    expect(followed).toBe(files < 10 ? RELEASES.first.version : version);
    if (restarts) boat.restart();
    expect(isWarned(boat)).toBe(true);
  });
});

/**
 * Only the parts of the manifest that the cases below spoil.
 */
type Manifest = {
  readonly docRefs: Record<string, { url: string }>;
  readonly index: { readonly root: Readonly<Record<string, Record<string, unknown>>> };
};
const REGISTRY = "bathymetry/v1/tiles.json";

it.each<[string, (release: Manifest) => void]>([
  ["a registry of depths that is not there", ({ docRefs }) => Object.assign(docRefs[REGISTRY] ?? {}, { url: "d/no" })],
  ["another document as its registry", ({ docRefs }) => Object.assign(docRefs, { [REGISTRY]: docRefs[NAMES] })],
  ["no document for the tide", ({ docRefs }) => delete docRefs["tide/v1/eot20/manifest.json"]],
  ["a tide index that nobody has", ({ index }) => Object.assign(index.root.tide ?? {}, { "4/6/5": [HASH, 1, 1] })],
])("with %s", (_, spoil) => {
  const files = sampleData();
  const path = `blocks/v1/${manifest}`;
  const release = JSON.parse(fromUtf8(files.get(path) ?? new Uint8Array()));
  // The spoilt manifest goes back under its old path, so it is asked for as usual and differs only
  // in what it says.
  spoil(release);
  const boat = towardsTheLedge(new DataService(START_MS, files.set(path, utf8(JSON.stringify(release)))));
  boat.device.command("land.release", { version });
  expect(isWarned(boat)).toBe(true);
});

it("after hours without the tide she has it within a minute of its return", () => {
  const service = new DataService(START_MS);
  Object.assign(service, { fault: "off", faulty: /tide/ });
  const boat = new ReleaseBoat(service, OBJECTS.westBay);
  boat.pass(2 * 3600);
  // The gap has to name the tide, which shows that the chart itself was not what was lacking.
  expect(boat.depth?.ground).toEqual({ groundGap: "tide-failed" });
  service.fault = undefined;
  boat.pass(60);
  expect(boat.shownM).toBeCloseTo(boat.trueM(), 1);
}, 60_000);

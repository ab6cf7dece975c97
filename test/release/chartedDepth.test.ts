// The whole core on the sample release: it finds the depth under the boat, keeps it, and follows a new survey.
import { expect, it, test, vi } from "vitest";
import { TerrainDecode } from "../../src/data/blocks/terrainPayload.ts";
import { IdleWatchCore } from "../../src/watch/core/idleWatchCore.ts";
import { heightAt, heightsOf, OBJECTS, RESURVEYED } from "../../standin/data/area.ts";
import { DataService } from "../../standin/data/service.ts";
import { ReleaseBoat, START_MS } from "./releaseBoat.ts";

/** Centimetres of depth and tide are rounded, and tiles sample the ground every few metres. */
const CLOSE_M = 0.2;
/**
 * Shared by the tests below, so one that changes `fault` or `release` has to put it back for the
 * next.
 */
const service = new DataService(START_MS);

test.each([
  ["in West Bay, on an official chart", OBJECTS.westBay],
  ["over Middle Ground, on the survey", OBJECTS.middleGround],
  ["over The Ledge", OBJECTS.theLedge],
  ["in deep water", { lat: 46.7, lon: -30.1 }],
  ["where four tiles meet", { lat: 46.80005, lon: -29.8828125 }],
])("the depth is known within a minute, and at once from what is stored: %s", (_, { lat, lon }) => {
  // A new boat has an empty store, so this first minute has to fetch and decode all that the depth
  // needs.
  const boat = new ReleaseBoat(service, { lat, lon });
  boat.pass(60);
  expect(boat.tide?.datum).toBe("LAT");
  expect(Math.abs(boat.shownM - boat.trueM())).toBeLessThan(CLOSE_M);
  expect(boat.rows(/hazard-window/).at(-1)).toMatchObject({ action: "whole" });

  // With the service off, the depth after the restart can come only from what was kept in the
  // first minute.
  service.fault = "off";
  boat.restart();
  boat.pass(10);
  // Put back before the checks, so that one that fails does not leave the service off for the next
  // place.
  service.fault = undefined;
  expect(Math.abs(boat.shownM - boat.trueM())).toBeLessThan(CLOSE_M);
  expect(boat.rows(/hazard-window/).at(-1)).toMatchObject({ action: "whole" });
  expect(boat.rows(/error|failed|refused/)).toEqual([]);
});

it("a new survey that found the bank shoaler takes the old depth's place for good", () => {
  const boat = new ReleaseBoat(service, OBJECTS.middleGround);
  const surveyed = { before: heightAt, after: heightsOf(RESURVEYED) };
  // Names the survey whose true depth lies within CLOSE_M of the shown one, the old survey first.
  // While no depth is shown the difference is not a number, no comparison holds, and the answer is
  // undefined.
  const shown = () =>
    Object.entries(surveyed).find(([, heights]) => Math.abs(boat.shownM - boat.trueM(heights)) < CLOSE_M)?.[0];
  const seen: string[] = [];
  const look = () => {
    const now = shown();
    // Notes changes only, and passes over seconds without a matching depth. A fall back to the old
    // depth would add a third entry, and the check below would fail.
    if (now !== undefined && now !== seen.at(-1)) seen.push(now);
    return false;
  };
  boat.pass(30);
  look();
  service.release = "resurveyed";
  boat.device.command("land.release", { version: "sample-2" });
  boat.pass(60, look);
  // The network goes before the restart, so the new survey has to come from the store; a core that
  // went back to the old one would show it here.
  service.fault = "off";
  boat.restart();
  boat.pass(20, look);
  Object.assign(service, { fault: undefined, release: "first" });
  expect([seen, shown()]).toEqual([["before", "after"], "after"]);
  expect(boat.rows(/error|failed|refused/)).toEqual([]);
});

it("decodes in bulk steps alone, however much arrives", () => {
  const { step } = IdleWatchCore.prototype;
  const rows = vi.spyOn(TerrainDecode.prototype, "rows");
  const decodedInBulk = new Set<boolean>();
  // Runs the real step and compares the count of decode calls before and after it, so that a
  // decode is laid to the step in which it ran.
  const steps = vi.spyOn(IdleWatchCore.prototype, "step").mockImplementation(function (this: IdleWatchCore, input) {
    const before = rows.mock.calls.length;
    const out = step.call(this, input);
    if (rows.mock.calls.length > before) decodedInBulk.add(input.bulk === true);
    return out;
  });
  const boat = new ReleaseBoat(service, { lat: 46.8, lon: -30.06 });
  boat.speed = 10;
  boat.pass(120);
  // Both spies sit on shared prototypes, and would go on counting for other boats if they stayed.
  for (const spy of [rows, steps]) spy.mockRestore();
  // One decode in an ordinary step would add false to the set; no decode at all would leave it
  // empty. Either fails.
  expect([...decodedInBulk]).toEqual([true]);
});

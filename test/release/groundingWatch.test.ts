// What the crew is told when the grounding watch cannot judge, on the sample release.
import { describe, expect, it } from "vitest";
import { OBJECTS } from "../../standin/data/area.ts";
import { DataService } from "../../standin/data/service.ts";
import { ReleaseBoat, START_MS } from "./releaseBoat.ts";

/**
 * Takes a source of position away, goes where the chart has no depths, or shifts the clock, and
 * checks what the crew is then told. `hasGps` switches this device's own fixes; a `clockAheadMs`
 * that is not null makes the boat's GPS speak, with its time that far behind the device's clock.
 * Each case first lets its boat run, so that the watch has something to lose. The service is
 * shared and left as it is.
 */
const service = new DataService(START_MS);

it.each([
  ["this device's GPS", "self", /the anchor watch and the grounding alarm cannot see the boat/],
  ["the boat's GPS", "boat", /No position from Boat GPS since \d/],
])("one GPS that is lost to both watches is told for both, with one chime: %s", (_, kind, line) => {
  const boat = new ReleaseBoat(service, OBJECTS.westBay);
  if (kind === "boat") boat.clockAheadMs = 0;
  boat.pass(30);
  boat.device.command("anchor.drop", { ...boat.at, radius: 40, source: { kind } });
  boat.pass(30);
  // Both sources fall silent whichever was chosen, since in the second case this device's GPS was
  // speaking too.
  boat.hasGps = false;
  boat.clockAheadMs = null;
  boat.pass(600);
  expect(boat.device.alarms).toEqual(["grounding-stall: ANCHOR AND GROUNDING WATCH STOPPED"]);
  expect(boat.device.out.watchLine).toMatch(line);
  expect(boat.device.state?.drag).toMatchObject({ distanceStale: true });
  // Only the chosen source returns. `alarms` still holds the one old entry, so a length of 1 means
  // no second chime, while `out.alarm` has to be clear again.
  Object.assign(boat, kind === "boat" ? { clockAheadMs: 0 } : { hasGps: true });
  boat.pass(60);
  expect(boat.device.alarms).toHaveLength(1);
  expect(boat.device.out.alarm).toBeNull();
});

it("water without depths on the chart is told as that, once, and the watch has not stopped", () => {
  const boat = new ReleaseBoat(service, { lat: 10, lon: 100 });
  // Half an hour gives a repeated alarm time to show as a second entry.
  boat.pass(1800);
  expect(boat.device.state?.depth?.ground.groundGap).toMatch(/no-chart|nodata/);
  expect(boat.device.alarms).toEqual(["grounding-stall: GROUNDING ALARM: NO DEPTH DATA"]);
  expect(boat.device.out.alarm?.body).toBe(
    "There are no depths on the chart here, so the grounding alarm cannot watch.",
  );
  expect(boat.device.out.watchLine).toBe("");
});

describe("a clock that is hours off makes nobody aground at high water, whose GPS tells the hour", () => {
  const HOUR_MS = 3_600_000;
  // A first boat is asked for the time of high water, so that the cases can begin there. The
  // function is hoisted, so it can be called above its declaration.
  const { highAt } = lyingOnTheLedge(START_MS).tide ?? { highAt: Number.NaN };

  /** The boat's GPS tells her place, this device's clock so far ahead of it. */
  function lyingOnTheLedge(startMs: number, clockAheadMs = 0): ReleaseBoat {
    // The device's clock starts ahead by as much as the GPS is then set behind it. Six hours
    // ahead, the device begins at high water plus six hours, while the GPS still tells high water.
    const boat = new ReleaseBoat(service, OBJECTS.theLedge, startMs + clockAheadMs);
    Object.assign(boat, { hasGps: false, clockAheadMs });
    boat.pass(30);
    return boat;
  }

  // Clock and offset move together: the GPS hour is the clock less the offset, so it stays put
  // while the device's clock jumps.
  const set = (byMs: number) => (boat: ReleaseBoat) => {
    boat.clock.wallAheadMs += byMs;
    boat.clockAheadMs = (boat.clockAheadMs ?? 0) + byMs;
  };

  it.each<[string, number, (boat: ReleaseBoat) => void]>([
    ["set six hours back", 0, set(-6 * HOUR_MS)],
    ["set six hours on", 0, set(6 * HOUR_MS)],
    ["six hours off, and set right", 6 * HOUR_MS, set(-6 * HOUR_MS)],
    ["six hours off, and the core begins anew", 6 * HOUR_MS, (boat) => boat.restart()],
  ])("%s", (_, clockAheadMs, happens) => {
    const boat = lyingOnTheLedge(highAt, clockAheadMs);
    // Armed beforehand, so that the silence below is a judgement and not a watch that had not
    // begun.
    expect(boat.depth?.grounding.arm).toBe("armed");
    happens(boat);
    boat.pass(20);
    expect(boat.device.alarms).toEqual([]);
    expect(boat.shownM).toBeGreaterThan(2);
  });
});

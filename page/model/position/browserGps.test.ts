import { afterEach, expect, test, vi } from "vitest";
import { localDestination } from "../../../src/geo.ts";
import { MadeClock } from "../../../test/made/madeClock.ts";
import { MadeDevice } from "../../../test/made/madeDevice.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import type { PageSettings } from "../pageSettings.ts";
import { PagePositions } from "./pagePositions.ts";

const ANCHOR = { lat: 43.5, lon: 16.25 };

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** The page's positions on the whole core. Answers how the browser gives one. */
function pageOn(device: MadeDevice, clock: MadeClock): PositionCallback {
  let give: PositionCallback = () => {};
  const watchPosition = (hear: PositionCallback) => {
    give = hear;
    return 1;
  };
  vi.stubGlobal("navigator", { geolocation: { watchPosition } });
  vi.stubGlobal("performance", { now: clock.mono });
  vi.spyOn(Date, "now").mockImplementation(clock.now);
  const silent = {
    onWatchState: () => {},
    onStanding: () => {},
    onChange: () => {},
    command: () => {},
    watchState: undefined,
  };
  const core = { ...silent, where: "worker", input: device.receive.bind(device) } as unknown as CoreHandle;
  const settings = { ...silent, params: { loa: 12 } } as unknown as PageSettings;
  new PagePositions({ core, settings, theme: { setFix: () => {} }, track: { record: () => {} } } as never).start();
  return (position) => give(position);
}

test.each([0, 1000, -6000, -16_000])("a drag is told in time where the browser's stamps are %d ms ahead", (aheadMs) => {
  const clock = new MadeClock(5000);
  const device = new MadeDevice(clock);
  const give = pageOn(device, clock);
  device.command("anchor.drop", { ...ANCHOR, radius: 35, source: { kind: "self" } });
  let distanceM = 20;
  const second = () => {
    const { lat, lon } = localDestination(ANCHOR.lat, ANCHOR.lon, distanceM, 90 + Math.sin(clock.m));
    const coords = { latitude: lat, longitude: lon, accuracy: 5, heading: null, speed: 0.1 };
    give({ coords, timestamp: clock.now() - 150 + aheadMs } as GeolocationPosition);
    clock.pass(1000);
  };
  for (let i = 0; i < 30; i += 1) {
    second();
    expect(device.state?.aboard?.boat).toMatchObject({ live: true });
  }
  while (device.sirenM === undefined && distanceM < 100) {
    distanceM += 2;
    second();
  }
  expect(distanceM).toBeLessThan(50);
});

/*
 * Drives PagePositions with a stubbed browser geolocation and reads the outcome from a made
 * device. A position goes from giveAt through the callback that the page registered, its router
 * and intake steps, and core.input into the device. Page and device share one made clock, so
 * stamps and ages are exact.
 */
import { afterEach, expect, test, vi } from "vitest";
import { localDestination } from "../../../src/geo.ts";
import { MadeClock } from "../../../test/made/madeClock.ts";
import { MadeDevice } from "../../../test/made/madeDevice.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import type { PageSettings } from "../pageSettings.ts";
import { PagePositions } from "./pagePositions.ts";

const ANCHOR = { lat: 43.5, lon: 16.25 };

afterEach(() => {
  // Otherwise the next case would start with this one's navigator and clock.
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** The page's positions on the whole core, and how the browser gives one. */
function pageOn(device: MadeDevice, clock: MadeClock) {
  let give: PositionCallback = () => {};
  const watchPosition = (hear: PositionCallback) => {
    give = hear;
    return 1;
  };
  vi.stubGlobal("navigator", { geolocation: { watchPosition } });
  vi.stubGlobal("performance", { now: clock.mono });
  vi.spyOn(Date, "now").mockImplementation(clock.now);
  // The page hears no watch state through this core, so the tests read the state from the device
  // itself.
  const silent = {
    onWatchState: () => {},
    onStanding: () => {},
    onChange: () => {},
    command: () => {},
    watchState: undefined,
  };
  // PagePositions calls input as a method of the core, so receive has to be bound to its device.
  const core = { ...silent, where: "worker", input: device.receive.bind(device) } as unknown as CoreHandle;
  const settings = { ...silent, params: { loa: 12 } } as unknown as PageSettings;
  const positions = new PagePositions({
    ...{ core, settings, theme: { setFix: () => {} }, track: { record: () => {} } },
  } as never);
  positions.start();
  const giveAt = (distanceM: number, timestamp: number) => {
    // The bearing swings by up to a degree around east, which moves the boat a little and leaves
    // her distance from the anchor as asked.
    const { lat, lon } = localDestination(ANCHOR.lat, ANCHOR.lon, distanceM, 90 + Math.sin(clock.m));
    const coords = { latitude: lat, longitude: lon, accuracy: 5, heading: null, speed: 0.1 };
    give({ coords, timestamp } as GeolocationPosition);
  };
  return { positions, giveAt };
}

test.each([0, 1000, -6000, -16_000])("a drag is told in time where the browser's stamps are %d ms ahead", (aheadMs) => {
  const clock = new MadeClock(5000);
  const device = new MadeDevice(clock);
  const { giveAt } = pageOn(device, clock);
  device.command("anchor.drop", { ...ANCHOR, radius: 35, source: { kind: "self" } });
  let distanceM = 20;
  const second = () => {
    // Each position is 150 ms old on a right clock; with -16,000 it seems 16.15 s old and must
    // still come to count as live.
    giveAt(distanceM, clock.now() - 150 + aheadMs);
    clock.pass(1000);
  };
  for (let i = 0; i < 30; i += 1) {
    second();
    // One late stamp alone may be an old position's.
    if (i > 0 || aheadMs >= 0) expect(device.state?.aboard?.boat).toMatchObject({ live: true });
  }
  // The bound of 100 m ends the loop if no siren comes; the circle is 35 m and she drags 2 m a
  // second from 20 m.
  while (device.sirenM === undefined && distanceM < 100) {
    distanceM += 2;
    second();
  }
  expect(distanceM).toBeLessThan(50);
});

test.each([30_000, 300_000])("a position of %d ms ago, as browsers first give, is none of now", (ageMs) => {
  const clock = new MadeClock(5000);
  const device = new MadeDevice(clock);
  const { giveAt, positions } = pageOn(device, clock);
  device.command("anchor.drop", { ...ANCHOR, radius: 35, source: { kind: "self" } });
  const taken = clock.now() - ageMs;
  const isLive = () => device.state?.aboard?.boat?.live ?? false;
  const shown = () => positions.own()?.time;
  // Asked for twice, it is no newer.
  for (let i = 0; i < 2; i += 1) {
    giveAt(20, taken);
    clock.pass(1000);
    // Neither is live. The one of 30 s is still taken in with its own time, while LOST_MS keeps
    // the one of 300 s out, so own() stays null.
    expect([isLive(), shown()]).toEqual([false, ageMs < 60_000 ? taken : undefined]);
  }
  giveAt(20, clock.now());
  expect([isLive(), shown()]).toEqual([true, clock.now()]);
});

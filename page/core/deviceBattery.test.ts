/*
 * Runs tellBattery against a made battery and a core that only records its inputs, first where
 * nothing may be told, then through changes and a restart of the core.
 */
import { expect, test } from "vitest";
import type { CoreInput } from "../../src/watch/input.ts";
import type { CorePlace, CoreStanding } from "./coreHandle.ts";
import { tellBattery } from "./deviceBattery.ts";

test("the core hears of the battery at once, at each change, and when it was started anew", async () => {
  const battery = Object.assign(new EventTarget(), { level: 0.5, charging: true });
  const getBattery = async () => battery;
  const told: CoreInput[] = [];
  let stand: (standing: CoreStanding) => void = () => {};
  const core = (where: CorePlace) => ({
    where,
    input: (input: CoreInput) => void told.push(input),
    onStanding: (hear: typeof stand) => {
      stand = hear;
      return () => {};
    },
  });
  await tellBattery(core("phone"), { getBattery });
  await tellBattery(core("page"), {});
  await tellBattery(core("page"), { getBattery: () => Promise.reject(new Error("refused")) });
  // A phone's host tells of the battery itself, a browser may lack getBattery, and a refused
  // promise counts as no battery.
  expect(told).toEqual([]);
  await tellBattery(core("page"), { getBattery });
  battery.charging = false;
  battery.dispatchEvent(new Event("chargingchange"));
  battery.level = 0.25;
  battery.dispatchEvent(new Event("levelchange"));
  // Only "running" tells again, so the list ends with one repeated [25, false], not two.
  stand({ state: "starting" });
  stand({ state: "running" });
  expect(told.map(({ pct, charging }) => [pct, charging])).toEqual([
    [50, true],
    [50, false],
    [25, false],
    [25, false],
  ]);
});

/*
 * Plays a tab going out of sight during an anchor watch and reads the alarm that follows. The
 * inputs of `tellSight` go straight into a made device, whose clock the test moves by hand.
 */
import { afterEach, expect, test, vi } from "vitest";
import { t } from "../../src/i18n/index.ts";
import { MadeClock } from "../../test/made/madeClock.ts";
import { MadeDevice } from "../../test/made/madeDevice.ts";
import type { CoreStanding } from "./coreHandle.ts";
import { tellSight } from "./tabInSight.ts";

afterEach(() => {
  vi.unstubAllGlobals();
});

test("a watch whose tab is out of sight asks for the tab, not for the sky", () => {
  // `changed` is declared below, which works because the listener is added only later, by
  // `tellSight`.
  const page = { visibilityState: "visible", addEventListener: (_: string, hear: () => void) => (changed = hear) };
  let changed = () => {};
  vi.stubGlobal("document", page);
  const clock = new MadeClock(5000);
  const device = new MadeDevice(clock);
  tellSight({
    where: "page",
    input: (input) => device.receive(input),
    onStanding: (hear: (standing: CoreStanding) => void) => {
      // Calls back at once, so the page reports itself while still visible, with no advice.
      hear({ state: "running" });
      return () => {};
    },
  });
  const anchor = { lat: 43.5, lon: 16.25 };
  device.command("anchor.drop", { ...anchor, radius: 35, source: { kind: "self" } });
  // The fix lies on the anchor itself, so the alarm can come from missing positions but not from
  // drift.
  device.receive({ kind: "fix", source: "gps", ...anchor, fixTime: clock.now(), acc: 4, speed: 0 });
  page.visibilityState = "hidden";
  // Hiding is told at once; only a return to sight waits for a timer.
  changed();
  clock.pass(130_000);
  expect(device.out.alarm).toMatchObject({ kind: "anchor-stall" });
  expect(device.out.alarm?.body).toContain(t("native.core.bringTabBack"));
});

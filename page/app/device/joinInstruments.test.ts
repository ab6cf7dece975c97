/*
 * Checks that crew views heard by the core reach the instruments' line, and that listeners hear
 * just real changes of it. A stub core hands states to the listener that `joinInstruments` adds,
 * so each step is a state told and a line read.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import type { WatchState } from "../../../src/watch/watchState.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { madeCrewView, madeOwnCrew } from "../../../test/made/madeCrewView.ts";
import type { PageWatch } from "../../core/openWatch.ts";
import { PageSettings } from "../../model/pageSettings.ts";
import { joinInstruments } from "./joinInstruments.ts";

test("in a crew, the line of the instruments tells whether their readings leave the boat", () => {
  const states = new Listeners<WatchState>();
  const core = {
    where: "service",
    command() {},
    onStanding() {},
    onWatchState: (hear: () => void) => states.add(hear),
  };
  const texts = { getItem: () => null, setItem() {} };
  const link = joinInstruments({ core } as unknown as PageWatch, new PageSettings({ texts }));
  const changed = vi.fn();
  link.onChange(changed);
  const crew = madeOwnCrew();
  const internet = { internetPath: "cellular", localWifiOffline: false, relaying: true, relayNeeded: true };
  const hear = (view: object) => states.tell({ crew: madeCrewView(view) } as WatchState);

  hear({ internet, crew });
  expect(link.line).toContain("Relaying over cellular");
  // A new view with the same content: the line stays equal, so no change may be told.
  hear({ internet, crew });
  // The same internet facts without a crew must take the relay words away.
  hear({ internet });
  expect(link.line).not.toContain("cellular");
  // Three states but two changes: one when the words appear and one when they go.
  expect(changed).toHaveBeenCalledTimes(2);
});

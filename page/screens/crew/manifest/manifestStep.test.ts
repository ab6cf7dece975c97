/*
 * Draws the list for a device that is alone in its crew, on a made-up panel, and reads its words
 * and presses its first button. A sold boat must offer the way to a new invite, a boat with
 * perhaps another crew says nothing, and the own boat says that nobody else is there. The page
 * globals are imported first, so that they exist before the step's modules load.
 */
import "../../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { pressesIn, said } from "../../../../test/made/said.ts";
import { manifestStep } from "./manifestStep.ts";

test.each([
  ["was sold or has a new crew", true, true, /^The boat has another crew now\. To be in it, you need a new invite\./],
  ["may have been sold", false, true, /^$/],
  ["is theirs", false, false, /Nobody else in the crew right now\./],
])("who is left alone in the crew of a boat that %s reads what to do next", (_, isSold, hasOtherCrew, expected) => {
  // Holds just what the template reads. With `pairedId` null and no people, the roster needs
  // nothing but its ids.
  const panel = {
    view: { crew: { vessel: { id: "gannet", name: "Gannet" } }, members: [], problem: null },
    host: {
      isSold: (id: string) => isSold && id === "gannet",
      hasOtherCrew: (id: string) => hasOtherCrew && id === "gannet",
      ...{ fedAlarm: () => null, sharingRow: () => null },
    },
    ...{ roster: { ids: ["a"] }, people: [], notice: null, pairedId: null, go: vi.fn() },
  };
  const list = manifestStep(panel as never, new AbortController().signal).template();
  expect(said(list).trim()).toMatch(expected);
  expect(said(list)).not.toMatch(isSold ? "Nobody else" : "another crew");
  pressesIn(list)[0]?.();
  expect(panel.go.mock.calls).toEqual(isSold ? [["join-scan"]] : []);
});

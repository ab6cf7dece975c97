/*
 * Checks that a repeated `request` keeps the depths already read: the fake `cancelProbe` drops
 * them, so a cancel before the second probe would leave the place without its "ok".
 */
import { expect, test } from "vitest";
import type { ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import { ProposalDepth, type SetModel } from "./proposalDepth.ts";

test("asking again once the depths about the place are read does not give them up", () => {
  const taken: SetModel["state"][] = [];
  let areRead = false;
  let answers = 0;
  const depth: ProposalDepth = new ProposalDepth(
    {
      tide: { at: () => ({ state: "none" }), release: () => {} },
      tideMs: (wallMs) => wallMs,
      cancelProbe: () => {
        areRead = false;
      },
      probe: (_at, _tide, answer) => {
        answers += 1;
        // The first answer is outside the grid and "loading", so nothing is taken and the place
        // stays owed; the second is whole.
        const here = { inGrid: areRead, hazards: "complete", ...(!areRead && { winState: "loading" }) };
        answer(here as ProbeAnswer);
      },
    },
    ({ state }) => taken.push(state),
  );
  depth.want({ lat: 50, lon: -5 });
  areRead = true;
  depth.request();
  expect([taken, answers]).toEqual([["ok"], 2]);
});

import { expect, test } from "vitest";
import { emptyProbeResult, type ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import { chart } from "../../../src/i18n/en/chart.ts";
import { compute } from "../../../src/i18n/en/compute.ts";
import { data } from "../../../src/i18n/en/data.ts";
import { readout } from "../../../src/i18n/en/readout.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { DEFAULT_PARAMS } from "../../../src/settings/boatParams.ts";
import { depthWords, verdictWords } from "./spotWords.ts";

useEnglish([chart, compute, data, readout]);

/** Good water 8 m deep, unless it is said otherwise. */
const answer = (change: Partial<ProbeAnswer>): ProbeAnswer => ({
  ...emptyProbeResult({ id: 1, lon: 0, lat: 0 }, "Room to swing clear", "known", true),
  ...{ known: true, water: true, feasible: true, currentDepth: 8.04, lowDepth: 7, highDepth: 9, underKeel: 5.2 },
  ...{ rodeDeployed: 50, sternRadius: 60, swingRadius: 70, clearanceBuffer: 120 },
  ...change,
});
const refused = (reason: string, change: Partial<ProbeAnswer> = {}) => answer({ feasible: false, reason, ...change });

test.each([
  ["room", answer({}), "good", "Let out 50 m of chain. Clears charted bottom 5.2 m vertically.", []],
  [
    "a danger not far off",
    answer({ clearanceBuffer: 12 }),
    "good",
    "Let out 50 m of chain. Clears charted bottom 5.2 m vertically, 22 m horizontally.",
    [],
  ],
  [
    "too shallow",
    refused("Dries or too shallow at low water", { shortfall: 0.4 }),
    "bad",
    "Charted bottom 0.4 m too shallow at low water",
    ["Dries or too shallow at low water"],
  ],
  [
    "a pier",
    refused("No room — too close to a pier", { clearanceBuffer: -7 }),
    "bad",
    "The circle reaches charted shallows or a hazard by 7 m",
    ["No room — too close to a pier"],
  ],
  [
    "too deep, with a danger near as well",
    refused("Too deep or too steep for your scope with the chain aboard", { clearanceBuffer: -7 }),
    "bad",
    "Too deep or too steep for your scope with the chain aboard",
    [],
  ],
  [
    "hazards on their way",
    refused("Checking charted hazards — can't confirm", { unconfirmed: "checking" }),
    "unsure",
    "Checking charted hazards…",
    [],
  ],
  [
    "an unsure depth",
    refused("Depth not known well enough", { unconfirmed: "depth" }),
    "unsure",
    "No anchoring verdict: Depth not known well enough",
    [],
  ],
  ["no depth", refused("No depth data here", { known: false, water: false }), "bad", "No depth data here", []],
  [
    "a tide that is looked up",
    refused("Loading the tide…", { known: false, water: false, tideStatus: "pending" }),
    "unsure",
    "Loading the tide…",
    [],
  ],
] as const)("a spot with %s", (_, probe, verdict, head, notes) => {
  expect(verdictWords(probe, DEFAULT_PARAMS)).toMatchObject({ verdict, head, notes });
});

test("a depth without a tide says so, and one that may not float her how sure it is", () => {
  const { figures, notes } = depthWords(
    answer({ tideStatus: "none", depthSource: "ENC", uncertain: { depth: 2, sigma: 0.6, draft: 1.8 } }),
    DEFAULT_PARAMS,
  );
  expect(figures).toEqual([{ label: "Depth", value: "8.0", unit: "m", note: "derived from chart" }]);
  expect(notes).toEqual([
    "± 0.6 m — may be under your 1.8 m draft at low water",
    "⚠ No tide applied — depths at mean sea level",
  ]);
  expect(depthWords(answer({ water: false }), DEFAULT_PARAMS).head).toBe("Land");
});

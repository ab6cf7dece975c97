/*
 * Runs DropPreview against stubs of the chart and the boat and reads what comes out: the colour
 * handed to the probe circle, and the facts passed to tell. The first test makes a new preview for
 * each verdict and runs it once. The second keeps one preview through several runs, since the
 * depth and the answer it remembers between them decide whether tell is called again.
 */
import { expect, test } from "vitest";
import { evaluateCell } from "../../../src/compute/anchoring/cellVerdict.ts";
import type { ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import { DEFAULT_PARAMS } from "../../../src/settings/boatParams.ts";
import type { DropFacts } from "../../model/anchor/anchoringFacts.ts";
import { DropPreview, VERDICT_COLOURS } from "./dropPreview.ts";

const { good, unsure, bad } = VERDICT_COLOURS.day;
const CLEAR = { feasible: true, sternRadius: 40, swingRadius: 50, reason: "" };

test.each([
  ["where she may lie", {}, good],
  ["where the chart is not sure", { uncertain: { depth: 3, sigma: 1 } }, unsure],
  ["where she may not lie", { feasible: false, reason: "Too shallow" }, bad],
  ["nowhere on land", { water: false }, null],
])("the circle has the colour of its verdict %s", (_, fields, expected) => {
  // Stays null unless set is called, which is how the row on land shows that no circle is drawn.
  let shown: string | null = null;
  const chart = {
    look: { theme: "day" },
    tapped: {
      probe: {
        set: ({ color }: { color: string }) => {
          shown = color;
          return true;
        },
        clear: () => true,
      },
    },
  };
  // The row's fields are spread last, so they win over CLEAR: feasible: false turns the otherwise
  // good answer into a bad one.
  const depth = { inGrid: true, known: true, water: true, currentDepth: 6, lowDepth: 5, ...CLEAR, ...fields };
  const preview = new DropPreview({
    chart: chart as never,
    boat: {
      place: { lat: 1, lon: 2 },
      isHeard: true,
      depth: depth as unknown as ProbeAnswer,
    } as never,
    tell: () => {},
    params: () => DEFAULT_PARAMS,
    soundedM: () => null,
    isWanted: () => true,
  });
  preview.run();
  expect(shown).toBe(expected);
});

test("the chain is that for the depth which the drop will take, and told anew only when it is another", () => {
  const tide = { low: 0, high: 2, now: 1, rate: 0, z0: 0, datum: "LAT" };
  const params = { ...DEFAULT_PARAMS, maxRode: 200 };
  const depth = { inGrid: true, tideStatus: "known", ...evaluateCell(4, tide, true, 900, 0, params) };
  const told: DropFacts[] = [];
  let soundedM: number | null = 5;
  const preview = new DropPreview({
    chart: { look: { theme: "day" }, tapped: { probe: { set: () => true, clear: () => true } } } as never,
    boat: { place: { lat: 1, lon: 2 }, isHeard: true, depth } as never,
    tell: (facts) => told.push(facts),
    params: () => params,
    soundedM: () => soundedM,
    isWanted: () => true,
  });
  // 5.2 is within 0.3 m of 5, so the earlier answer is reused and nothing is told; 9 is another
  // depth, and null falls back on the chart's own answer. Four runs thus tell three times.
  for (const sounded of [5, 5.2, 9, null]) {
    soundedM = sounded;
    preview.run();
  }
  const chains = told.map((facts) => facts.preview?.chain?.m ?? 0);
  expect(chains).toEqual([depth.rodeDeployed, expect.any(Number), depth.rodeDeployed]);
  expect(chains[1]).toBeGreaterThan(depth.rodeDeployed + 10);
  expect(told[1]?.stayRadiusM).toBeGreaterThan(told[0]?.stayRadiusM ?? 0);
});

import { expect, test } from "vitest";
import type { ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import { DEFAULT_PARAMS } from "../../../src/settings/boatParams.ts";
import { DropPreview, VERDICT_COLOURS } from "./dropPreview.ts";

const { good, unsure, bad } = VERDICT_COLOURS.day;
const CLEAR = { feasible: true, sternRadius: 40, swingRadius: 50, reason: "" };

test.each([
  ["where she may lie", {}, good],
  ["where the chart is not sure", { uncertain: { depth: 3, sigma: 1 } }, unsure],
  ["where she may not lie", { feasible: false, reason: "Too shallow" }, bad],
  ["nowhere on land", { water: false }, null],
])("the circle has the colour of its verdict %s", (_, fields, expected) => {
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
  const depth = { inGrid: true, known: true, water: true, currentDepth: 6, lowDepth: 5, ...CLEAR, ...fields };
  const preview = new DropPreview({
    chart: chart as never,
    boat: {
      place: { lat: 1, lon: 2 },
      isHeard: true,
      depth: depth as unknown as ProbeAnswer,
      stayRadiusM: 40,
    } as never,
    tell: () => {},
    params: () => DEFAULT_PARAMS,
    isWanted: () => true,
  });
  preview.run();
  expect(shown).toBe(expected);
});

/*
 * Gives chartWarningLine one set of facts per row and compares both the words and the level. The
 * rows build on shared parts, so that a difference can be traced to a few facts.
 */
import { expect, test } from "vitest";
import { chartWarningLine } from "./chartWarnings.ts";

const none = { stats: null, withHazards: true, tide: null };
const data = { text: "no anchorages: server error", isTrying: true };
const chart = { text: "no depths: server error", isTrying: true };
const loading = { text: "still loading", isTrying: false };
const lacking = { sourceWarning: "old depths", hazardWarning: "no hazards" };
const stats = { ...lacking, hazardsTrying: true } as const;
const tide = { text: "no tide", level: "warn" } as const;

// With `data` the chart's own words are left out. In the fourth row `sourceWarning` replaces them,
// and the error comes from `hazardsTrying`; the last row loses that and the tide.
test.each([
  ["nothing is wrong", none, null, "warn"],
  ["the chart loads", { ...none, chart: loading }, "still loading", "warn"],
  ["depths fail for the chart and for the anchorages", { ...none, data, chart }, data.text, "error"],
  ["hazards are read at this zoom", { ...none, stats, chart, tide }, "old depths · no hazards · no tide", "error"],
  ["no hazards are published here", { ...none, stats: lacking }, "old depths · no hazards", "warn"],
  ["hazards are not read", { ...none, stats, chart, tide, withHazards: false }, "old depths", "warn"],
])("%s", (_name, facts, text, level) => {
  expect(chartWarningLine(facts)).toEqual({ text, level });
});

import { expect, test } from "vitest";
import { plans } from "../../../src/i18n/en/plans.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import type { Plan } from "../../../src/route/planRecord.ts";
import { gpxFileName, importGpx } from "./gpxExchange.ts";

useEnglish([plans]);

const point = '<rtept lat="38.5" lon="20.5"/>';
const mark = '<wpt lat="38.5" lon="20.5"><name>Rock</name></wpt>';

test.each([
  [`<gpx><rte><name>A</name>${point}</rte><rte>${point}</rte></gpx>`, ["A", "Home 2"], "2 plans added."],
  [`<gpx>${mark}<rte>${point}</rte><rte/></gpx>`, ["Home 1"], /^1 plan added. 1 left out: .* 1 mark left out: /],
  [`<gpx>${mark}</gpx>`, [], /^No routes in that file. 1 mark left out: /],
  ["<gpx><rte></gpx>", [], "That file is not a GPX file Quillomarn can read."],
])("a file ends as plans or in words: %s", async (text, names, line) => {
  const taken: Plan[] = [];
  const put = (plan: Plan) => {
    taken.push(plan);
    return plan;
  };
  const { ok, message } = await importGpx({ name: "Home.gpx", size: text.length, text: async () => text }, { put });
  expect(taken.map(({ name }) => name)).toEqual(names);
  expect(message).toEqual(typeof line === "string" ? line : expect.stringMatching(line));
  expect(ok).toBe(names.length > 0);
});

test("a file that is too long is not read, and a name is one that any device can store", async () => {
  const text = () => Promise.reject(new Error("read"));
  const { message } = await importGpx({ name: "x", size: 1e9, text }, { put: (plan) => plan });
  expect(message).toBe("That file could not be read.");
  expect([gpxFileName("Kastos / Kalamos: day 2"), gpxFileName("//")]).toEqual(["Kastos Kalamos day 2.gpx", "plan.gpx"]);
});

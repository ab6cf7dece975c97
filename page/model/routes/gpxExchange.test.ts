/*
 * Feeds short GPX texts to importGpx with stub stores that record what they are handed, then
 * compares the recorded plans and marks and the returned message. The file is a plain object with
 * name, size and text, which is all that importGpx reads of it. The last test also covers the size
 * limit and the cleaning of file names.
 */
import { expect, test, vi } from "vitest";
import { core } from "../../../src/i18n/en/core.ts";
import { plans as words } from "../../../src/i18n/en/plans.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import type { Mark } from "../../../src/route/mark.ts";
import type { Plan } from "../../../src/route/planRecord.ts";
import { gpxFileName, importGpx } from "./gpxExchange.ts";

// The messages are compared as English sentences, so the texts must be registered before a test
// runs.
useEnglish([core, words]);

const point = '<rtept lat="38.5" lon="20.5"/>';
const mark = '<wpt lat="38.5" lon="20.5"><name>Rock</name></wpt>';

// After the text come the plan names expected, then one entry for each mark: its name when it
// belongs to the first plan, null when it belongs to another or to none. A plan without a name
// takes that of the file, "Home.gpx" giving "Home".
test.each([
  [`<gpx><rte><name>A</name>${point}</rte><rte>${point}</rte></gpx>`, ["A", "Home 2"], [], "2 plans added."],
  [`<gpx>${mark}<rte>${point}</rte></gpx>`, ["Home"], ["Rock"], "1 plan and 1 mark added."],
  [`<gpx>${mark}<rte>${point}</rte><rte/></gpx>`, ["Home 1"], [null], /^1 plan and 1 mark added. 1 left out: /],
  [`<gpx>${mark}</gpx>`, ["Home"], ["Rock"], "1 plan and 1 mark added."],
  ["<gpx><rte></gpx>", [], [], "That file is not a GPX file Quillomarn can read."],
])("a file ends as plans and marks, or in words: %s", async (text, names, inPlan, line) => {
  const plans: Plan[] = [];
  const marks: Mark[] = [];
  // The plan has to be returned: importGpx counts just those for which put answers something.
  const put = (plan: Plan) => {
    plans.push(plan);
    return plan;
  };
  const putAll = (given: readonly Mark[]) => {
    marks.push(...given);
    return given;
  };
  const file = { name: "Home.gpx", size: text.length, text: async () => text };
  const { ok, message } = await importGpx(file, { put }, { marks: [], putAll });
  expect(plans.map(({ name }) => name)).toEqual(names);
  expect(marks.map(({ name, planId }) => (planId === plans[0]?.id ? name : null))).toEqual(inPlan);
  expect(message).toEqual(typeof line === "string" ? line : expect.stringMatching(line));
  expect(ok).toBe(names.length > 0);
});

test("a mark that is there already joins the file's plan and is not doubled", async () => {
  const rock: Mark = {
    ...{ id: "m", name: "Rock", note: "mine", icon: "rockDanger", lat: 38.5, lon: 20.5, planId: null },
    ...{ createdAt: 1, updatedAt: 1 },
  };
  const text = `<gpx>${mark}<rte>${point}</rte></gpx>`;
  const file = { name: "Home.gpx", size: text.length, text: async () => text };
  let home = "";
  const put = (plan: Plan) => {
    home = plan.id;
    return plan;
  };
  const putAll = vi.fn((given: readonly Mark[]) => given);
  await importGpx(file, { put }, { marks: [rock], putAll });
  // The mark keeps its own id, note and icon; just planId and updatedAt differ. The list holds
  // nothing else, so the file's "Rock" made no second mark.
  expect(putAll).toHaveBeenCalledWith([{ ...rock, planId: home, updatedAt: expect.any(Number) }]);
});

test("a file that is too long is not read, and a name is one that any device can store", async () => {
  const text = () => Promise.reject(new Error("read"));
  // 1e9 bytes is above the limit of 16 * 1024 * 1024 = 16,777,216.
  const { message } = await importGpx(
    { name: "x", size: 1e9, text },
    { put: (plan) => plan },
    { marks: [], putAll: (marks) => marks },
  );
  expect(message).toBe("That file could not be read.");
  // " / " and ": " each shrink to one blank. "//" leaves nothing after the trim, so the name falls
  // back to "plan".
  expect([gpxFileName("Kastos / Kalamos: day 2"), gpxFileName("//")]).toEqual(["Kastos Kalamos day 2.gpx", "plan.gpx"]);
});

/*
 * Checks that lists from outside are rebuilt field by field: a bad record refuses the whole list,
 * while bad weather entries are merely skipped.
 */
import { expect, test } from "vitest";
import { parseSilenceRecords, parseWeatherSilences } from "./silenceRecords.ts";

const record = (more: object = {}) => ({ id: "p1", silence: { drag: { d: 12 }, weather: [] }, set: 5, ...more });

test("Silences are read with the time of the press when its uncertainty is known", () => {
  const timed = record({ observedAt: 7, uncertaintyMs: 2 });
  // An `observedAt` without its uncertainty is dropped, as is the unknown key `extra`.
  expect(parseSilenceRecords([record({ set: null, observedAt: 7 }), { ...timed, extra: 1 }])).toEqual([
    record({ set: null }),
    timed,
  ]);
});

test.each([
  ["five of them", Array.from({ length: 5 }, () => record())],
  ["no list", record()],
  ["a set that is a text", [record(), record({ set: "5" })]],
  ["no set", [record({ set: undefined })]],
  ["an id with a blank", [record({ id: "p 1" })]],
  ["nothing silenced", [record({ silence: null })]],
])("%s: none is taken", (_, value) => {
  expect(parseSilenceRecords(value)).toBeNull();
});

test("of the weather's silences only the first sixteen are looked at, each stage once", () => {
  const silence = { k: "warning", cell: "c", stage: ["near", "near"] };
  // The cut to sixteen comes before the filter, so the foreign entry uses up a place: 16 - 1
  // leaves 15 of the 20 warnings.
  const silences = parseWeatherSilences([{ k: "other" }, ...Array.from({ length: 20 }, () => silence)]);
  expect(silences).toEqual(Array.from({ length: 15 }, () => ({ ...silence, stage: ["near"] })));
});

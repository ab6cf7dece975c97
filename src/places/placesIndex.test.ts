/*
 * Checks the readers of published places step by step: a cell's name, one place record, then an
 * index with the cell file it names. The last test takes its cell entry out of a parsed index and
 * hands it to the file reader, since the count in that entry decides whether the file is accepted.
 * Faults are matched as parts of messages, because toThrow looks for a string anywhere in the
 * text.
 */
import { expect, test } from "vitest";
import { parsePlaceRecord } from "./placeRecord.ts";
import { cellBounds, parsePlacesCellFile, parsePlacesIndex } from "./placesIndex.ts";

const PLACE = { id: "p1", kind: "anchorage", name: "West Bay", lat: 38.7, lon: 20.7, source: "sailor" };
const FILE = "n35e020-0123456789ab.json";

test("a cell's name tells its bounds", () => {
  // West 30 becomes -30 and north 45 stays 45; five degrees more give the east edge -25 and the
  // north edge 50.
  expect(cellBounds("n45w030")).toEqual([-30, 45, -25, 50]);
  // 46 is no multiple of five, a cell from 90 north would end beyond the pole, s00 would be a
  // second name for n00, and the last two lack the form.
  expect(["n46w030", "n90e000", "s00e000", "n45w30", "x"].map(cellBounds)).toEqual([null, null, null, null, null]);
});

// Each change is laid over PLACE, and null means that the record is accepted. Where both lat and
// lon are out of range, only lat is named.
test.each([
  [{}, null],
  [{ lat: 90, lon: -180, rating_avg: 5, review_n: 3, facts: { services: ["fuel"], closed: false } }, null],
  [{ rating_avg: 1 }, null],
  [{ id: "../x" }, "spot: no id"],
  [{ kind: "castle" }, 'spot (p1): unknown kind "castle"'],
  [{ name: "" }, "spot (p1): no name"],
  [{ lat: 90.5, lon: 200 }, "spot (p1): lat out of range"],
  [{ source: "x" }, 'spot (p1): unknown source "x"'],
  [{ tip: 3 }, "spot (p1): tip is not text"],
  [{ sailor_left: "yes" }, "spot (p1): sailor_left is not true/false"],
  [{ review_n: 1.5 }, "spot (p1): review_n is not a count"],
  [{ rating_avg: 0 }, "spot (p1): bad rating"],
  [{ rating_avg: 5.5 }, "spot (p1): bad rating"],
  [{ photos: {} }, "spot (p1): photos are not a list"],
  [{ facts: { website: 4 } }, "spot (p1): website is not text"],
])("a place with %j", (change, fault) => {
  const read = () => parsePlaceRecord({ ...PLACE, ...change }, "spot");
  if (fault === null) expect(read()).toMatchObject({ ...PLACE, ...change });
  else expect(read).toThrow(fault);
});

test("an index or a cell file that is not what it says is refused", () => {
  // The rest of the index is valid, so a refusal can only come from the cells.
  const index = (cells: object) =>
    parsePlacesIndex({ built: "1", cells, flags: { sailor_places_need_chart: false } }).cells.get("n35e020");
  expect(() => index({ n40e020: { file: FILE, places: 1 } })).toThrow("cell n40e020 names no file of its own");
  expect(() => index({ "../n35": { file: FILE, places: 1 } })).toThrow('bad cell name "../n35"');
  const cell = index({ n35e020: { file: FILE, places: 2 } });
  if (!cell) throw new Error("no cell");
  const read = (places: object[]) => parsePlacesCellFile("n35e020", cell, JSON.stringify({ cell: "n35e020", places }));
  expect(read([PLACE, { ...PLACE, id: "p2" }])).toHaveLength(2);
  expect(() => read([PLACE])).toThrow("holds 1 places, the index says 2");
  // The number in the message counts from zero: #1 is the second place.
  expect(() => read([PLACE, { ...PLACE, kind: "x" }])).toThrow("places n35e020 #1 (p1): unknown kind");
  expect(() => parsePlacesCellFile("n35e020", cell, "<html>")).toThrow("is not JSON");
});

/*
 * Checks which lights and fog signals disappear into a mark and what the mark takes over from
 * them. Marks are changed in place, so the first test inspects the buoy it passed in, while the
 * table looks only at the ids left.
 */
import { expect, test } from "vitest";
import type { ChartFeature } from "./feature.ts";
import { withLightsOnMarks } from "./lightsOnMarks.ts";

const at = (cls: string, more: object = {}, lon = 1): ChartFeature => ({
  type: "Feature",
  id: cls,
  geometry: { type: "Point", coordinates: [lon, 2] },
  properties: { cls, src: "noaa-enc", ...more },
});
const left = (...features: ChartFeature[]) => withLightsOnMarks(features).map(({ id }) => id);

test("a light folds into the mark at its place", () => {
  // Ranges 10 and 15 give `lr` 15 and `lrm` 10. The empty name counts as none, and the number 5
  // becomes text when codes are joined.
  const buoy = at("buoy", { lr: 10, lcol: "W,R", name: "", st: 5 });
  const light = at("light", { lr: 15, lcol: "R,G", lch: "Fl", name: "Skerrow", desc: "white tower" });
  expect(withLightsOnMarks([light, buoy])).toEqual([buoy]);
  expect(buoy.properties).toEqual({
    cls: "buoy",
    src: "noaa-enc",
    st: "5",
    lr: 15,
    lrm: 10,
    lcol: "W,R,G",
    lch: "Fl",
    ldesc: "white tower",
    name: "Skerrow",
  });
});

// With no other mark, the first light carries the rest. A beacon wins over a structure that stands
// earlier in the tile, because class order decides before tile order.
test.each([
  ["a light alone", [at("light")], ["light"]],
  ["a light elsewhere", [at("light", {}, 3), at("buoy")], ["light", "buoy"]],
  ["two lights", [at("light"), at("light"), at("fog_signal")], ["light"]],
  ["a virtual buoy", [at("buoy", { vais: 1 }), at("light")], ["buoy", "light"]],
  ["a pile of the same family", [at("light", { src: "noaa-enc-piles" }), at("pile")], ["pile"]],
  ["a pile of another family", [at("light", { src: "noaa-enc-piles" }), at("pile", { src: "osm" })], ["light", "pile"]],
  ["a beacon before a structure", [at("structure"), at("beacon"), at("light")], ["structure", "beacon"]],
])("%s", (_, features, ids) => expect(left(...features)).toEqual(ids));

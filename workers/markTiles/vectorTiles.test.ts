/*
 * Encodes one point into a tile and decodes the bytes with another library, to see which property
 * values survive.
 */
import { VectorTile } from "@mapbox/vector-tile";
import { PbfReader } from "pbf";
import { expect, test } from "vitest";
import { encodePoints } from "./vectorTiles.ts";

test("what a tile cannot hold is left out of a mark, and all marks stay", () => {
  // 1e300 counts as an integer but not as a safe one, so it goes too.
  const properties = { lr: 1e300, depth: -2.5, sc: 45000, name: "Port", list: [1], none: null };
  const mark = { type: "Feature", id: "a", geometry: { type: "Point", coordinates: [0, 0] }, properties } as const;
  const bytes = encodePoints({ marks: [mark] }, { z: 0, x: 0, y: 0 });
  const read = new VectorTile(new PbfReader(bytes)).layers.marks?.feature(0).properties;
  expect(read).toEqual({ id: "a", depth: -2.5, sc: 45000, name: "Port" });
});

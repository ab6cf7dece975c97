/*
 * Runs bearingStretches at zoom 12 on one eastward track near the date line and compares the
 * longitudes that are left once buoys stand beside it or on it.
 */
import { expect, it } from "vitest";
import { annotateMark } from "../../src/chart/marks/annotateMark.ts";
import type { Geometry } from "../../src/data/geojson.ts";
import { bearingStretches } from "./bearingStretches.ts";

it("a bearing is written along its line where no mark stands", () => {
  const mark = (id: string, cls: string, geometry: Geometry, ori?: number) =>
    annotateMark({ type: "Feature", id, properties: { cls, src: "test", ori }, geometry });
  const line = [
    [179.9, 0],
    [179.95, 0],
    [179.99, 0],
  ] as const;
  const track = mark("track", "nav_line", { type: "LineString", coordinates: line }, 90);
  const buoyAt = (lon: number, lat = 0) => mark(`${lon}`, "buoy", { type: "Point", coordinates: [lon, lat] });
  // Checks the written bearing of each stretch on the way, then rounds the longitudes, since cuts
  // are reckoned in pixels and come back as long fractions.
  const stretches = (marks: readonly ReturnType<typeof mark>[]) =>
    bearingStretches([track], marks, 12).map(({ geometry, properties }) => {
      expect(properties).toEqual({ along: "090°" });
      return geometry.type === "LineString" ? geometry.coordinates.map(([lon]) => Number(lon.toFixed(3))) : [];
    });
  expect(stretches([buoyAt(179.93, 0.01)])).toEqual([line.map(([lon]) => lon)]);
  // One on a leg, one at its bend, one at the end; seen from the other side of the date line.
  expect(stretches([buoyAt(179.92)])).toEqual([
    [179.9, 179.917],
    [179.923, 179.95, 179.99],
  ]);
  // -180.01 is the same meridian as 179.99, so the buoy there must shorten the end of the line.
  expect(stretches([buoyAt(179.95), buoyAt(-180.01)])).toEqual([
    [179.9, 179.947],
    [179.953, 179.987],
  ]);
});

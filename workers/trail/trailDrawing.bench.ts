/*
 * Times the thinning and drawing of 86,400 positions, with writing them all as text for
 * comparison. The positions are made beforehand, so that making them is not measured.
 */
import { bench, describe } from "vitest";
import { thinTrail } from "../../src/track/thinTrail.ts";
import { drawTrail } from "./trailDrawing.ts";

/** A day at anchor, one position a second: a boat that swings. */
const fixes = Array.from({ length: 86_400 }, (_, i) => ({
  t: i * 1000,
  lat: 46.8 + Math.sin(i / 700) * 2e-4 + Math.sin(i * 12.9) * 1e-5,
  lon: -30 + Math.cos(i / 900) * 3e-4 + Math.sin(i * 78.2) * 1e-5,
}));

describe("a day of positions", () => {
  bench("thinned and drawn", () => {
    drawTrail([thinTrail(fixes)]);
  });
  // Only pairs of lon and lat are written, without times.
  bench("every position as GeoJSON text", () => {
    JSON.stringify(fixes.map(({ lat, lon }) => [lon, lat]));
  });
});

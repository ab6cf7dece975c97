import type { Map as MapRenderer } from "maplibre-gl";
import { afterEach, expect, test, vi } from "vitest";
import { labelImage } from "./aisNames.ts";
import { type AisMark, AisTargetsLayer } from "./aisTargetsLayer.ts";

const SIZE = { width: 4000, height: 3000 };
const WHITE = { fill: "#fff", halo: "#000", haloPx: 1 };

/** Does nothing, and counts the pictures that lie in its memory. */
function countingContext() {
  const pictures = new Set<object>();
  const known: Readonly<Record<string, unknown>> = {
    isContextLost: () => false,
    drawingBufferWidth: SIZE.width,
    createTexture: () => {
      const picture = {};
      pictures.add(picture);
      return picture;
    },
    deleteTexture: (picture: object) => pictures.delete(picture),
  };
  // A name that is not listed gives a function returning a new empty object, so the drawing code
  // can make its calls without a real context. Constants come out as functions too, which does no
  // harm as nothing is drawn.
  const gl = new Proxy({}, { get: (_, name) => known[String(name)] ?? (() => ({})) });
  return { gl: gl as WebGL2RenderingContext, pictures };
}

const map = {
  ...{ transform: SIZE, triggerRepaint: () => {}, getPadding: () => ({}) },
  ...{ getCenter: () => ({ lng: 0, lat: 0 }), getZoom: () => 12, getBearing: () => 0 },
  // Degrees are taken for pixels, so a vessel's lon and lat are its place on the screen.
  project: ([lon, lat]: readonly [number, number]) => ({ x: lon, y: lat }),
} as unknown as MapRenderer;

afterEach(() => void vi.useRealTimers());

test("an hour of 512 vessels that come and go leaves no more in the graphics memory than is shown", () => {
  // The layer measures the age of its pictures by performance.now, so that clock is the one
  // replaced.
  vi.useFakeTimers({ toFake: ["performance"] });
  const { gl, pictures } = countingContext();
  const icon = { width: 1, height: 1, ratio: 1, data: new Uint8ClampedArray(4) };
  const layer = new AisTargetsLayer({ icon: () => icon, obstacles: () => [], written: () => [] });
  for (const part of layer.layers) part.onAdd?.(map, gl);
  const letters = (text: string) => ({ key: text, draw: () => labelImage(text, 12, WHITE, 1) });
  const vessel = (mmsi: number): AisMark => ({
    ...{ mmsi, lon: (mmsi * 617) % SIZE.width, lat: (mmsi * 389) % SIZE.height, rot: 0, icon: "arrow", opacity: 1 },
    ...{ red: mmsi % 50 === 0 ? 1 : 0, rank: mmsi, name: letters(`SHIP ${mmsi}`) },
  });
  const at = { lat: 100, lon: 100 };
  for (let minute = 0; minute < 60; minute += 1 / 3) {
    // The numbers move on by 10 with each step: minute 0 has 0 to 511, minute 1 has 30 to 541.
    // Most names stay, a few go and a few are new.
    layer.setMarks(
      Array.from({ length: 512 }, (_, i) => vessel(Math.round(30 * minute) + i)),
      [{ anchor: "left", off: [12, 0] }],
    );
    // How long until she passes is another text each time.
    const label = { at, anchor: "left", off: [12, 0], letters: letters(`in ${(60 - minute).toFixed(1)} min`) } as const;
    layer.setPasses([{ course: null, join: null, colour: "#f00", ghosts: [{ at, rot: 0, icon: "own" }], label }]);
    for (const part of layer.layers) part.render(gl, {} as never);
    vi.advanceTimersByTime(20_000);
  }
  // Shows that names were really placed; with none, a small count of pictures would prove nothing.
  expect(layer.placedNames.size).toBeGreaterThan(50);
  // Those of the last half minute are kept, should they come back.
  expect(pictures.size).toBeLessThan(512 + 60);
  for (const part of layer.layers) part.onRemove?.(map, gl);
  expect(pictures.size).toBe(0);
});

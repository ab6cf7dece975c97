// A frame of 1920 x 1080 pixels, on one thread: its depths, beside the same asked for pixel by pixel, and its colours.
import { bench, describe } from "vitest";
import { heightAt } from "../../../standin/data/area.ts";
import { madeCamera, madeFrame, madeStyle } from "../../../test/made/madeFrame.ts";
import { fieldAt, referenceField } from "../field/depthField.ts";
import { PainterScratch } from "../field/painterScratch.ts";
import { marginOf, samplePos } from "../frame/frameGeometry.ts";
import type { ChartStyle } from "../style/chartStyle.ts";
import { engravedPainter } from "./engravedPainter.ts";
import { paintStrip } from "./paintStrip.ts";
import { standardPainter } from "./standardPainter.ts";

/**
 * With no time asked for, the number of iterations decides how long a benchmark runs.
 */
const OPTIONS = { iterations: 7, warmupIterations: 2, time: 0, warmupTime: 0 };

/** Depths in steps of 10 cm, as surveys are published. */
function frameAt(zoom: number, bearing: number, style: Partial<ChartStyle> = {}) {
  const cam = madeCamera({ width: 1920, height: 1080, zoom, bearing });
  // Rounds metres to tenths and gives centimetres: 12.34 becomes 123 tenths, then 1230.
  return madeFrame(cam, madeStyle(style), (lon, lat) => 10 * Math.round(10 * heightAt(lon, lat)));
}

describe.each([
  ["north-up", 13, 0],
  ["turned", 13, 30],
  ["close in", 15, 0],
])("depths, %s", (_, zoom, bearing) => {
  const { frame, mosaics } = frameAt(zoom, bearing);
  bench("in runs", () => void referenceField(frame, mosaics), OPTIONS);
  bench(
    "pixel by pixel",
    () => {
      // Made anew in each run, so that its setting up is measured along with the depths.
      const scratch = new PainterScratch(frame, mosaics);
      const margin = marginOf(frame.geo);
      // Takes in the margin on all sides, to ask for as many depths as the field of
      // `referenceField` holds.
      for (let y = -margin; y < 1080 + margin; y += 1) {
        for (let x = -margin; x < 1920 + margin; x += 1) fieldAt(scratch, ...samplePos(frame.geo, x, y));
      }
    },
    OPTIONS,
  );
});

describe.each([
  ["standard", standardPainter, {}],
  ["engraved", engravedPainter, { engraved: true, lines: { intervalM: 5 } }],
])("colours, %s", (_, painter, style) => {
  const { frame, mosaics } = frameAt(13, 0, style);
  const { geo } = frame;
  const [across, down] = [geo.width + 2 * marginOf(geo), geo.height + 2 * marginOf(geo)];
  // One box spans the whole field, margin included, so no cell is passed over for lying outside a
  // box.
  const field = { values: referenceField(frame, mosaics), boxes: [0, across, 0, down], isSurveyed: false };
  // Both fields are the same object, which lets the line finder do with one scan. The depths are
  // worked out beforehand, so the first benchmark times colours and lines alone.
  const strip = { frame, field, lineField: field, fieldRow0: 0, out: new Int32Array(1920 * 1080), outRow0: 0 };
  bench("from depths at hand", () => painter(strip, 0, 1080), OPTIONS);
  bench("with the depths and all masks", () => void paintStrip(frame, mosaics, 0, 1080), OPTIONS);
});

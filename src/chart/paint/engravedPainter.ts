// The look of an engraved paper chart: washes over shoal water, one ink for coast and contours, and in unsurveyed water
// the engraver's lines along the shore.
import { SENTINEL } from "../field/fieldCodes.ts";
import { marginOf } from "../frame/frameGeometry.ts";
import { EngravedLines } from "./engravedLines.ts";
import { GroundFill } from "./groundFill.ts";
import { CHUNK_ROWS, type StripFields } from "./stripFields.ts";
import { packed, strokeOver } from "./strokes.ts";

/** Paints the frame's rows `row0` to `row1` - 1. */
export function engravedPainter(strip: StripFields, row0: number, row1: number): void {
  const { frame, field, lineField, fieldRow0, out, outRow0 } = strip;
  const { geo, paint } = frame;
  const { eng } = paint;
  if (!eng) throw new Error("an engraved chart frame without its paint");
  const margin = marginOf(geo);
  const ground = new GroundFill(frame, row0, row1);
  const lines = new EngravedLines(strip, eng);
  // Of several lines over a pixel the first one is drawn.
  const inks = [
    { ink: packed(eng.inkCoast), coverage: lines.coast },
    { ink: packed(eng.inkWater), coverage: lines.water },
    { ink: packed(eng.inkMajor), coverage: lines.major },
    { ink: packed(eng.inkMinor), coverage: lines.minor },
  ];
  for (let chunk = row0; chunk < row1; chunk += CHUNK_ROWS) {
    const end = Math.min(row1, chunk + CHUNK_ROWS);
    for (let y = chunk; y < end; y += 1) {
      const from = (y + margin - fieldRow0) * (geo.width + 2 * margin) + margin;
      ground.row(field.values, lineField.values, from, out, (y - outRow0) * geo.width, y);
    }
    lines.measure(chunk, end);
    const to = (chunk - outRow0) * geo.width;
    for (let n = 0; n < lines.inkedCount; n += 1) {
      const at = lines.inked[n] as number;
      if ((field.values[lines.fieldIndex(at)] as number) < SENTINEL) continue;
      const top = inks.find(({ coverage }) => coverage[at] !== 0);
      if (top) out[to + at] = strokeOver(top.ink, top.coverage[at] as number, out[to + at] as number);
    }
  }
  lines.close();
}

// A recorded track as GPX 1.1: a segment for each stretch without a gap.
import { escapeXml } from "../route/xml.ts";
import { BREAK_MS } from "./thinTrail.ts";
import type { TrackFix } from "./trackFix.ts";

/** So many lines are written at a time. */
const POINTS_AT_ONCE = 4000;

export interface TrackGpxOptions {
  readonly name: string;
  /** Stretches in which nobody recorded it. */
  readonly gaps?: readonly (readonly [from: number, to: number])[];
  /** Leaves the thread to others for a moment. */
  readonly turn?: () => Promise<void>;
}

/** Never with an exponent; 7 decimals are a centimetre. */
const degrees = (value: number): string => value.toFixed(7).replace(/\.?0+$/, "");

/** Null without any position. The batches are in the order of time. */
export async function writeTrackGpx(
  batches: AsyncIterable<readonly Pick<TrackFix, "t" | "lat" | "lon">[]>,
  { name, gaps = [], turn }: TrackGpxOptions,
): Promise<string | null> {
  const parts: string[] = [];
  let lastT: number | null = null;
  const isApart = (from: number, to: number) =>
    to - from > BREAK_MS || gaps.some(([begin, end]) => from <= begin && to >= end);
  for await (const batch of batches) {
    for (let at = 0; at < batch.length; at += POINTS_AT_ONCE) {
      await turn?.();
      const lines: string[] = [];
      for (const { t, lat, lon } of batch.slice(at, at + POINTS_AT_ONCE)) {
        if (lastT === null) lines.push("    <trkseg>");
        else if (isApart(lastT, t)) lines.push("    </trkseg>", "    <trkseg>");
        const time = new Date(t).toISOString();
        lines.push(`      <trkpt lat="${degrees(lat)}" lon="${degrees(lon)}"><time>${time}</time></trkpt>`);
        lastT = t;
      }
      parts.push(lines.join("\n"));
    }
  }
  if (lastT === null) return null;
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<gpx version="1.1" creator="Quillomarn" xmlns="http://www.topografix.com/GPX/1/1">',
    `  <trk>${name === "" ? "" : `<name>${escapeXml(name)}</name>`}`,
    ...parts,
    "    </trkseg>",
    "  </trk>",
    "</gpx>",
    "",
  ].join("\n");
}

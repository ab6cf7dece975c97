// Ten megabytes of GPX, the most that a file may well have: each is to be read or refused in under a second.
import { bench, describe } from "vitest";
import { readGpx } from "./gpxFile.ts";

const SIZE = 10_000_000;

/**
 * Pieces are added until head and pieces together reach SIZE; the tail comes on top, so a text
 * ends slightly above it.
 */
function filled(head: string, piece: (i: number) => string, tail: string): string {
  const pieces = [head];
  for (let size = head.length, i = 0; size < SIZE; i++) {
    const next = piece(i);
    pieces.push(next);
    size += next.length;
  }
  return [...pieces, tail].join("");
}

/**
 * Latitudes start over every 1000 points, from 38 to 38.0999, while the longitude grows by a
 * millionth, so each i has a place of its own.
 */
const degrees = (i: number) => `lat="${38 + (i % 1000) / 1e4}" lon="${20 + i / 1e6}"`;
const FILES: Readonly<Record<string, string>> = {
  marks: filled("<gpx>", (i) => `<wpt ${degrees(i)}><name>M ${i}</name><desc>Sand &amp; weed</desc></wpt>\n`, "</gpx>"),
  routes: filled("<gpx>", (i) => `<rte>${`<rtept ${degrees(i)}><name>A</name></rtept>`.repeat(50)}</rte>`, "</gpx>"),
  "a track": filled("<gpx><trk>", (i) => `<trkpt ${degrees(i)}><ele>0</ele></trkpt>\n`, "</trk></gpx>"),
  "tags without an end": filled("", () => "<a>", ""),
};

describe("ten megabytes of GPX", () => {
  for (const [name, text] of Object.entries(FILES)) {
    bench(
      name,
      () => {
        let next = 0;
        try {
          // The unclosed tags throw once they are nested too deep; catching that lets a refusal be
          // timed like a reading.
          readGpx(text, () => `id${next++}`, 0, "Cruise", []);
        } catch {
          // Refused.
        }
      },
      { iterations: 3, time: 0, warmupIterations: 1, warmupTime: 0 },
    );
  }
});

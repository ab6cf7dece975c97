// The traffic of a busy boat, from the gateway's lines to values, beside the usual library for the same job.
import { FromPgn, pgnToYdgwRawFormat } from "@canboat/canboatjs";
import { bench, describe } from "vitest";
import { decodeN2kFrame } from "./decode.ts";
import { N2kLineStream } from "./gatewayLines.ts";

/**
 * The encoder is given the message type by this text, not by number.
 */
const POSITION = "Scheduled Class A position report";
const STATIC = "Static and voyage related data";

/** Messages a second of each kind, as their devices usually send them. */
const TRAFFIC: readonly (readonly [count: number, pgn: number, fields: (i: number) => object])[] = [
  [10, 127250, (i) => ({ heading: (i % 60) / 10, variation: 0.1, reference: "Magnetic" })],
  [10, 127257, (i) => ({ pitch: (i % 7) / 100, roll: (i % 9) / 50 })],
  [1, 128259, (i) => ({ speedWaterReferenced: (i % 50) / 10 })],
  [1, 128267, (i) => ({ depth: 3 + (i % 40) / 10, offset: -0.5 })],
  [10, 129025, (i) => ({ latitude: 60 + i / 1e5, longitude: 24 + i / 1e5 })],
  [10, 129026, (i) => ({ cogReference: "True", cog: (i % 60) / 10, sog: 3.1 })],
  [1, 129029, (i) => ({ latitude: 60 + i / 1e5, longitude: 24 + i / 1e5, method: "GNSS fix", hdop: 0.9 })],
  [10, 130306, (i) => ({ windSpeed: (i % 90) / 10, windAngle: (i % 60) / 10, reference: "Apparent" })],
  [
    8,
    129038,
    (i) => ({ messageId: POSITION, userId: 230000000 + i, latitude: 60, longitude: 24, cog: 1, sog: 5, heading: 1 }),
  ],
  [
    2,
    129794,
    (i) => ({ messageId: STATIC, userId: 230000000 + i, name: "SALTY DOG", callsign: "OHAB", length: 25, beam: 6 }),
  ],
];

/**
 * Ten seconds of traffic, 630 messages. A kind sent 10 times a second gets the times 0, 0.1, 0.2
 * and so on, one sent once a second 0, 1, 2; sorting by them mixes the kinds as on a bus. Sorting
 * comes before encoding, so that the several lines of a long message stay together.
 */
const lines = TRAFFIC.flatMap(([count, pgn, fields]) =>
  Array.from({ length: count * 10 }, (_, i) => ({
    at: i / count,
    message: { pgn, src: 35, dst: 255, fields: fields(i) },
  })),
)
  .sort((a, b) => a.at - b.at)
  .flatMap(({ message }) => pgnToYdgwRawFormat(message).map((line) => `12:00:00.000 R ${line}`));

// Both readers are made once and kept for all rounds, and the lines are encoded beforehand, so
// neither cost is timed.
describe(`${lines.length} frames of NMEA 2000`, () => {
  const stream = new N2kLineStream();
  const parser = new FromPgn({ useCamel: true });

  // A line that does not complete its message gives no frame, so decoding runs once per message,
  // not per line.
  bench("ours", () => {
    for (const line of lines) {
      const frame = stream.accept(line, 0, "bus");
      if (frame) decodeN2kFrame(frame);
    }
  });

  bench("@canboat/canboatjs", () => {
    for (const line of lines) parser.parseString(line);
  });
});

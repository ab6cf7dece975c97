// Recorded AIS traffic, from the lines of a receiver to messages, beside a usual library for the same job.
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { bench, describe } from "vitest";
import { AisNmeaDecoder } from "./aisNmeaDecoder.ts";

/**
 * An ES module has no `require` of its own; this one loads the library and also finds the sample
 * inside its package.
 */
const require = createRequire(import.meta.url);
const { AisDecode } = require("ggencoder") as { AisDecode: new (line: string, session: object) => { valid: boolean } };

const sample = readFileSync(require.resolve("ggencoder/test/FeedSample/AisHubSample.nmea"), "latin1");
const recorded = sample.split(/\r?\n/).filter((line) => line.startsWith("!AIVDM"));
/**
 * Repeated twenty times, so that one run takes in more lines than the sample has.
 */
const lines = Array.from({ length: 20 }, () => recorded).flat();

describe(`${lines.length} lines of AIS`, () => {
  const decoder = new AisNmeaDecoder();
  // The clock goes on by 1 ms a line and across runs, so the parts of a message arrive close
  // together.
  let time = Date.UTC(2026, 5, 1);

  bench("ours", () => {
    let messages = 0;
    for (const line of lines) if (decoder.accept(line, time++)) messages += 1;
    // Guards against a decoder that looks fast because it drops the lines. Half is enough, as a
    // message in several parts takes several lines but counts once.
    if (messages < lines.length / 2) throw new Error(`only ${messages} messages`);
  });

  bench("ggencoder", () => {
    // Holds the parts of unfinished messages from one line to the next.
    const session = {};
    let messages = 0;
    for (const line of lines) if (new AisDecode(line, session).valid) messages += 1;
    if (messages < lines.length / 2) throw new Error(`only ${messages} messages`);
  });
});

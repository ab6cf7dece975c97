// One line from an instrument to a reading on GPS time, or a refusal with its reason.
import type { SentenceReading } from "../reading.ts";
import { parseReading } from "./parseReading.ts";
import { type NmeaRefusal, splitSentence } from "./splitSentence.ts";
import { type StampOptions, stampReading } from "./stampReading.ts";

export type NmeaParseResult =
  { readonly ok: true; readonly reading: SentenceReading } | { readonly ok: false; readonly error: NmeaRefusal };

/** `time` is the receipt on this device's wall clock. */
export function parseNmeaSentence(line: string, time: number, options: StampOptions = {}): NmeaParseResult {
  const sentence = splitSentence(line, options.source);
  if ("reason" in sentence) return { ok: false, error: sentence };
  const reading = parseReading(sentence, time);
  if (!reading) return { ok: false, error: { raw: sentence.raw, reason: "malformed" } };
  return { ok: true, reading: stampReading(reading, options) };
}

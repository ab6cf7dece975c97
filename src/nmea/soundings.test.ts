/*
 * Feeds soundingsOf a table of readings and compares only the depths it returns, in order. Cases
 * without a sender run without receivers, so all their readings count; the others follow a
 * receiver at OWN. An expected undefined means there was nothing to choose among.
 */
import { expect, test } from "vitest";
import type { DepthReading } from "./reading.ts";
import { expectedReceiver } from "./receivers.ts";
import { soundingsOf } from "./soundings.ts";

const OWN = "nmea-udp://10.0.0.5";
const OTHER = "nmea-udp://10.0.0.9";

/**
 * By default a reading measures from the transducer without an offset, so it does not tell its
 * reference; more is spread last and can override that.
 */
const sounding = (talker: string, depthM: number, more: Partial<DepthReading> = {}): DepthReading => ({
  ...{ source: "DBT", talker, time: 0, depthBelowTransducerM: depthM, reference: "transducer" },
  ...more,
});

// At 3 m with an offset and 3.1 m without, the 0.1 m gap is within SAME_DEPTH_M, so the second is
// dropped. A reading of 9 m is too far off and stays.
test.each<[string, readonly DepthReading[], readonly number[] | undefined]>([
  ["one sounder alone is judged as ever", [sounding("SD", 3), sounding("SD", 3.1, { source: "DPT" })], undefined],
  ["each of two counts", [sounding("SD", 3), sounding("II", 9)], [3, 9]],
  [
    "with the sentence that tells its offset",
    [sounding("SD", 3, { offsetM: 0.5 }), sounding("SD", 4), sounding("II", 9)],
    [3, 9],
  ],
  [
    "but one sounder that two talkers tell of counts once, with its offset",
    [sounding("SD", 3, { offsetM: 0.5 }), sounding("II", 3.1)],
    [3],
  ],
  ["one without a bottom takes nothing away", [sounding("SD", 3), sounding("II", 0, { noBottom: true })], [3]],
  [
    "another boat's on the network does not count",
    [sounding("SD", 3, { sender: OTHER }), sounding("SD", 9, { sender: OWN }), sounding("II", 8, { sender: OWN })],
    [9, 8],
  ],
  ["nor beside a single own one", [sounding("SD", 9, { sender: OTHER }), sounding("SD", 3, { sender: OWN })], [3]],
  [
    "nor while the own one sees no bottom",
    [sounding("SD", 9, { sender: OTHER }), sounding("SD", 0, { sender: OWN, noBottom: true })],
    [0],
  ],
  [
    "unless the own boat tells no depth",
    [sounding("SD", 3, { sender: OTHER }), sounding("II", 9, { sender: OTHER })],
    [3, 9],
  ],
])("%s", (_, fresh, depths) => {
  // Only the address is matched with the senders, so the talker GP need not occur among the
  // readings.
  const soundings = soundingsOf(fresh, fresh[0]?.sender ? expectedReceiver(`${OWN} GP`, 0) : undefined);
  expect(soundings?.map(({ depthBelowTransducerM }) => depthBelowTransducerM)).toEqual(depths);
});

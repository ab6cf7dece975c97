// Numbers that no boat, no sky and no page gives honestly: every step stays short, no part throws, and the boat is
// judged again as soon as they are over.
import { expect, test } from "vitest";
import { OBJECTS } from "../../standin/data/area.ts";
import { DataService } from "../../standin/data/service.ts";
import { busSentences, gpsSentences, sentence } from "../made/madeBoat.ts";
import { SeededRandom } from "../made/seededRandom.ts";
import { ReleaseBoat, START_MS } from "./releaseBoat.ts";

/**
 * Feeds one boat a long run of sentences, fixes, commands and readings in which some numbers are
 * swapped for ones from WILD. inputs() and sentences() make honest values for the moment, spoilt()
 * and spoiltSentence() swap the numbers, and the test keeps the slowest step with its input. The
 * depth is checked before and after the run, and the log is emptied after the first check, so that
 * the errors counted are those of the run.
 */
const INPUTS = 1500;
/** A step takes about a millisecond; a loop that follows a wild number takes minutes. */
const STEP_MAX_MS = 3000;

/**
 * All are finite, since JSON would turn NaN and Infinity into null. 2 ** 31 is just beyond a
 * signed 32-bit integer, and from 2 ** 53 on, whole numbers are no longer exact. In a sentence
 * 1e21 is written as 1e+21, so exponents are tried as well.
 */
const WILD = [0, -1, 1e-9, 0.5, 17, 60, 359.9, 999, 65_535, 1e6, -1e6, 2 ** 31, 2 ** 53, 1e21, 1e308, -1e308] as const;

const here = { ...OBJECTS.westBay, speedMps: 3, courseDeg: 40, headingDeg: 40 };
const boat = { hullM: 12, draft: 3, alarmUkc: 1, groundAlarmSec: 5, waterLevel: 0, transducerDepth: 0.5, volume: 1 };
const antenna = { gpsAntennaFromBow: 10, gpsAntennaStarboard: 0, gpsAntennaHeight: 3 };
/**
 * Serves twice: spoilt as one of the inputs, and whole at the end to bring the honest settings
 * back.
 */
const settings = { type: "anchor.settings", ...boat, antenna, groundAlarmMode: "both", hazardNotices: true };

const inputs = (now: number) =>
  [
    { kind: "fix", source: "gps", lat: here.lat, lon: here.lon, acc: 4, sog: 3, cog: 40, fixTime: now, gpsTime: now },
    { kind: "fix", source: "gps", lat: here.lat, lon: here.lon, acc: 4, sog: 3, fixTime: now },
    { kind: "command", cmd: settings },
    { kind: "command", cmd: { type: "anchor.drop", lat: here.lat, lon: here.lon, radius: 35 } },
    { kind: "command", cmd: { type: "anchor.radius", radius: 35 } },
    { kind: "command", cmd: { type: "anchor.chain", chain: { m: 30, depthM: 5, rollerM: 1 }, radius: 40 } },
    { kind: "barometer", hpa: 1013, t: now },
    { kind: "battery", level: 0.5, charging: false },
  ] as const;

const sentences = (now: number) => [
  gpsSentences.rmc(here, now),
  gpsSentences.gga(here, now),
  gpsSentences.vtg(here),
  busSentences.hdt(here),
  busSentences.dpt(9),
  busSentences.mwv(40, 7),
  busSentences.xdr(5, 1),
  busSentences.baro(1013),
];

/** The same, but for some of its numbers. */
function spoilt<Value>(value: Value, random: SeededRandom): Value {
  // The replacer also reaches nested fields, such as those of the antenna, and swaps about three
  // numbers in ten. Parsing the text gives a new object, so the shared settings stay whole.
  const text = JSON.stringify(value, (_, field) =>
    typeof field === "number" && random.chance(0.3) ? random.pick(WILD) : field,
  );
  return JSON.parse(text);
}

function spoiltSentence(line: string, random: SeededRandom): string {
  // Drops the leading sign and the checksum, which would no longer fit. "$GPHDT,40,T*hh" gives the
  // type GPHDT and the fields 40 and T; the type is kept, and only the 40 can be swapped, as T has
  // no digit.
  const [type = "", ...fields] = line.slice(1, line.lastIndexOf("*")).split(",");
  const spoiltFields = fields.map((field) => (/\d/.test(field) && random.chance(0.3) ? `${random.pick(WILD)}` : field));
  return sentence([type, ...spoiltFields].join(","));
}

test("wild numbers in every field", { timeout: 240_000 }, () => {
  // A fixed seed makes the same choices on each run, so a failure can be repeated.
  const random = new SeededRandom(1);
  const sea = new ReleaseBoat(new DataService(START_MS), OBJECTS.westBay);
  sea.pass(30);
  expect(sea.shownM).toBeCloseTo(sea.trueM(), 1);
  sea.device.log.length = 0;
  let slowest = { ms: 0, input: "" };
  for (let i = 0; i < INPUTS; i += 1) {
    const now = sea.clock.now();
    const input = random.chance(0.5)
      ? { kind: "nmea", sentence: spoiltSentence(random.pick(sentences(now) as [string, ...string[]]), random) }
      : spoilt(random.pick(inputs(now)), random);
    const startedAt = performance.now();
    sea.device.receive(input);
    // Inside the timed span, so that work which an input only sets off for later is measured too,
    // if it falls due in these 10 to 400 ms.
    sea.clock.pass(random.pick([10, 100, 400]));
    const ms = performance.now() - startedAt;
    if (ms > slowest.ms) slowest = { ms, input: JSON.stringify(input) };
  }
  // The second argument is the message on failure, and so shows the input that took longest.
  expect(slowest.ms, slowest.input).toBeLessThan(STEP_MAX_MS);
  expect(sea.rows(/-error$/)).toEqual([]);

  // A spoilt anchor or draft could outlast the run. The anchor is raised and the draft set back to
  // 3 m, which trueM() reckons with, before a minute of honest fixes.
  sea.device.command("anchor.raise");
  sea.device.receive({ kind: "command", cmd: settings });
  sea.pass(60);
  expect(sea.shownM).toBeCloseTo(sea.trueM(), 1);
});

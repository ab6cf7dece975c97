// Damaged and made-up lines: nothing is raised, nothing held grows, no value is impossible, and the boat stays where she is.
// QM_GARBAGE_LINES=1000000 runs as many.
import { expect, test } from "vitest";
import { damaged } from "../../../test/made/damaged.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { LocalAisTargetStore } from "../../data/ais/aisTargetStore.ts";
import { ObservationClock } from "../../time/observationClock.ts";
import { applyNmeaReading } from "../applyReading.ts";
import type { InstrumentSnapshot } from "../reading.ts";
import { nmeaChecksum } from "./checksum.ts";
import { parseNmeaSentence } from "./parseSentence.ts";

const LINES = Number(process.env.QM_GARBAGE_LINES ?? 50_000);
/**
 * The same hour and day as in the RMC sentence below, so that its own time agrees with the time of
 * receipt.
 */
const T = Date.UTC(2026, 5, 1, 10);

/**
 * Bodies without start character and checksum, which `signed` adds. The first must hold a valid
 * position, since the second test starts from it.
 */
const BODIES = [
  "GPRMC,100000.00,A,4717.11437,N,00833.81522,E,5.2,77.5,010626,3.2,W,A",
  "GPGGA,100000.00,4717.11437,N,00833.81522,E,1,08,0.9,5.4,M,46.9,M,,",
  "GPGLL,4717.11437,N,00833.81522,E,100000.00,A,A",
  "GNGNS,100000.00,4717.11437,N,00833.81522,E,AN,08,0.9,5.4,46.9,,",
  "GPVTG,77.5,T,80.7,M,5.2,N,9.6,K,A",
  "HCHDG,80.1,1.0,E,3.2,W",
  "WIMWV,200.8,R,10.1,N,A",
  "WIMWD,200.8,T,203.9,M,10.1,N,5.2,M",
  "WIVWR,30,L,10.1,N,5.2,M,18.7,K",
  "SDDBT,32.8,f,10.0,M,5.4,F",
  "SDDPT,10.0,0.5",
  "IIXDR,A,-3.5,D,HEEL,A,1.2,D,TRIM,P,1.013,B,BARO",
  "AIVDM,1,1,,A,13HOI:0P0000VOHLCnHQKwvL05Ip,0",
  "AIVDM,2,1,9,B,53nFBv01SJ<thHp6220H4heHTf2222222222221?50:454o<`9QSlUDp,0",
  "AIVDM,2,2,9,B,888888888888880,2",
] as const;

/**
 * The checksum is made after the damage, so the damaged text gets past that check and reaches the
 * parsers behind it. Two digits are all that a sentence has room for, hence the mask and the
 * padding: 5 is written "05".
 */
function signed(body: string): string {
  return `${body.startsWith("AI") ? "!" : "$"}${body}*${(nmeaChecksum(body) & 255).toString(16).padStart(2, "0")}`;
}

/**
 * Both ends are allowed. The smallest depth is the least number above zero, so a depth of 0 counts
 * as impossible, and the largest finite number as upper end shuts out infinity.
 */
const RANGES: { readonly [field: string]: readonly [number, number] } = {
  lat: [-90, 90],
  lon: [-180, 180],
  trueDeg: [0, 360],
  magneticDeg: [0, 360],
  angleDeg: [0, 360],
  cogTrueDeg: [0, 360],
  directionTrueDeg: [0, 360],
  directionMagneticDeg: [0, 360],
  sogMps: [0, Number.MAX_VALUE],
  depthBelowTransducerM: [Number.MIN_VALUE, Number.MAX_VALUE],
  hpa: [850, 1100],
};

/** The first field that holds an impossible number. */
function faultIn(record: object): string | undefined {
  for (const [name, value] of Object.entries(record)) {
    if (typeof value !== "number") continue;
    // A field without a range of its own need only be finite.
    const [low, high] = RANGES[name] ?? [-Number.MAX_VALUE, Number.MAX_VALUE];
    // Written as a negation because every comparison with NaN is false: `value < low || value >
    // high` would let it through.
    if (!(value >= low && value <= high)) return `${name} ${value}`;
  }
  return undefined;
}

test("damaged lines whose checksum holds all the same", () => {
  const random = new SeededRandom(4);
  const clock = new ObservationClock();
  const ais = new LocalAisTargetStore();
  let snapshot: InstrumentSnapshot = {};
  let read = 0;
  for (let i = 0; i < LINES; i += 1) {
    // Both clocks go on together by 20 ms a line, so 50,000 lines span 1000 seconds.
    const [time, monotonicMs] = [T + i * 20, i * 20];
    const line = signed(damaged(random.pick(BODIES), random, random.pick(BODIES)));
    const result = parseNmeaSentence(line, time, { source: "made", clock, monotonicMs });
    // The target store gets each line, also those that the parser refuses, and must cope with them
    // by itself.
    ais.ingestSentence(line, time);
    if (!result.ok) continue;
    read += 1;
    snapshot = applyNmeaReading(snapshot, result.reading);
    // The numbers to check lie one level down, in the values of the reading, and `faultIn` goes no
    // deeper.
    for (const value of Object.values(result.reading)) {
      const fault = typeof value === "object" ? faultIn(value) : undefined;
      if (fault) expect.fail(`${fault}: ${line}`);
    }
    // Going through all targets after each line would be slow, so only every thousandth line leads
    // to it, and only if it was read.
    if (i % 1000 > 0) continue;
    for (const target of ais.snapshot(time)?.targets ?? []) expect(faultIn(target), line).toBeUndefined();
  }
  // Were nearly all lines refused, the checks above would pass without having seen anything.
  expect(read).toBeGreaterThan(LINES / 2);
  // Damaged talkers and senders look like new instruments, so these tables would grow with the
  // noise if they had no limit.
  for (const table of [snapshot._positionSources, snapshot._depthSources, snapshot._apparentWindSources]) {
    expect(table?.size).toBeLessThanOrEqual(64);
  }
  expect(ais.staticSnapshot(T).length).toBeLessThanOrEqual(512);
});

test("made-up lines never move the boat", () => {
  const random = new SeededRandom(5);
  const clock = new ObservationClock();
  // Time stands still for all lines, so no change of the position can be put down to its age.
  const parse = (line: string) => parseNmeaSentence(line, T, { source: "noisy", clock, monotonicMs: 0 });
  const first = parse(signed(BODIES[0]));
  if (!first.ok) throw new Error(first.error.reason);
  let snapshot = applyNmeaReading({}, first.reading);
  const { position } = snapshot;
  expect(position).toBeDefined();
  for (let i = 0; i < LINES; i += 1) {
    // Pure noise would mostly fail at the first character. These starts lead some of it further,
    // into the position sentences or the tag blocks.
    const start = random.pick(["$", "!", "$GPGLL,", "$GPRMC,100000,A,", "\\", ""]);
    const line = start + String.fromCharCode(...random.bytes(random.whole(0, 80)));
    const result = parse(line);
    if (!result.ok) continue;
    // One in some hundred thousand has a checksum that fits by chance: it may withdraw the position, not change it.
    snapshot = applyNmeaReading(snapshot, result.reading);
    if (snapshot.position) expect(snapshot.position, line).toEqual(position);
  }
  // The noise must not have shut out the real receiver either: its sentence, applied again, gives
  // the same position as at the start.
  expect(applyNmeaReading(snapshot, first.reading).position).toEqual(position);
});

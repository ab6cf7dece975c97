// Five minutes of a boat's instruments: ours are stamped on GPS time and learned from, the usual library's are not.
import { parseNmeaSentence as parseElsewhere } from "nmea-simple";
import { bench, describe } from "vitest";
import { ObservationClock } from "../../time/observationClock.ts";
import { nmeaChecksum } from "./checksum.ts";
import { parseNmeaSentence } from "./parseSentence.ts";

const START = Date.UTC(2026, 5, 1, 10);

/** One piece of text, as it comes out of a socket, not one that the engine puts together when it is first read. */
function asReceived(line: string): string {
  return Buffer.from(line, "latin1").toString("latin1");
}

/** The lines of one second, as a GPS, a compass, a wind sensor and a sounder send them. */
function second(i: number): string[] {
  const utc = new Date(START + i * 1000).toISOString().slice(11, 22).replaceAll(":", "");
  const lat = `4717.${11_437 + i},N`;
  const lon = `00833.${81_522 + i},E`;
  return [
    `GPRMC,${utc},A,${lat},${lon},5.2,77.5,010626,3.2,W,A`,
    `GPGGA,${utc},${lat},${lon},1,08,0.9,5.4,M,46.9,M,,`,
    `GPGLL,${lat},${lon},${utc},A,A`,
    "GPVTG,77.5,T,80.7,M,5.2,N,9.6,K,A",
    "GPGSA,A,3,04,05,,09,12,,,24,,,,,2.5,1.3,2.1",
    ...[0, 1, 2, 3, 4].map((tenth) => `HCHDG,${80 + tenth}.${i % 10},,,3.2,W`),
    `WIMWV,${200 + (i % 30)}.8,R,10.${i % 10},N,A`,
    `WIMWV,${210 + (i % 30)}.8,T,8.${i % 10},N,A`,
    `SDDBT,32.8,f,10.${i % 10},M,5.4,F`,
    `IIVHW,,T,80.7,M,5.${i % 10},N,9.2,K`,
  ].map((body) => asReceived(`$${body}*${nmeaChecksum(body).toString(16).toUpperCase().padStart(2, "0")}`));
}

const lines = Array.from({ length: 300 }, (_, i) => second(i).map((line) => ({ line, m: i * 1000 + 150 }))).flat();

function all(read: number): void {
  if (read !== lines.length) throw new Error(`only ${read} sentences read`);
}

describe(`${lines.length} sentences`, () => {
  bench("ours, stamped", () => {
    const clock = new ObservationClock();
    clock.discipline(START, 0, 100);
    let read = 0;
    for (const { line, m } of lines) {
      if (parseNmeaSentence(line, START + m, { source: "tcp", clock, monotonicMs: m }).ok) read += 1;
    }
    all(read);
  });

  bench("nmea-simple", () => {
    let read = 0;
    for (const { line } of lines) if (parseElsewhere(line)) read += 1;
    all(read);
  });
});

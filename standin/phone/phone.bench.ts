// An hour of a phone on a boat at anchor with ten instrument messages a second, through the built scripts in bare engines.
import { randomBytes } from "node:crypto";
import { bench, describe } from "vitest";
import { buildPhoneScripts } from "../../scripts/phoneScripts.ts";
import { type NativeLoopIo, TURN_START, TURN_TICK } from "../../src/phone/nativeLoopIo.ts";
import { LOG_LIMITS } from "../../src/watch/host/log/logLimits.ts";
import { MadeBoat } from "../../test/made/madeBoat.ts";
import { busSentences, gpsSentences, sentence } from "../boat/sentences.ts";
import { phonePrograms } from "./phoneEngine.ts";

const START = Date.UTC(2026, 5, 1, 20);
const ANCHOR = { lat: 46.8, lon: -30 };
const MESSAGES_A_SECOND = 10;
const FIRST_TURNS = 5000;
const TURNS = 15_000;

type Step = readonly [input: string, output: string | null];

const boat = new MadeBoat(ANCHOR);
const steps: Step[] = [];
const store = new Map<string, string | null>();
/**
 * Simulated milliseconds, from which both clocks of the loop are read. Only `night` moves them on,
 * so time stands still while a turn runs, however long that takes.
 */
let m = 1000;
let timerM = Number.POSITIVE_INFINITY;
let pageChars = 0;

const io: NativeLoopIo = {
  log: () => {},
  perform: () => null,
  random: (count) => randomBytes(count),
  kvGet: (key) => store.get(key) ?? null,
  // `set` returns the map, so every put reports success.
  kvPut: (key, value) => Boolean(store.set(key, value)),
  wall: () => START + m,
  mono: () => m,
  zone: () => 0,
  tape: (input, output) => steps.push([input, output]),
  durable: () => null,
  state: () => {},
  output: () => {},
  page: (delta) => {
    pageChars += delta.length;
  },
  timer: (delayMs) => {
    // Kept as the moment it is due, so a delay of 250 at 1000 becomes 1250. A later call replaces
    // it, and a negative delay clears it.
    timerM = delayMs < 0 ? Number.POSITIVE_INFINITY : m + delayMs;
  },
};

const programs = phonePrograms(await buildPhoneScripts(), {});
const loop = programs.loop(io, null, null);

/** The one that comes next in its second. */
function message(n: number): string {
  const now = boat.at(m);
  // Functions, so that only the chosen sentence is built. With ten kinds and ten messages a
  // second, each kind comes once a second.
  const of = [
    () => gpsSentences.rmc(now, START + m),
    () => gpsSentences.gga(now, START + m),
    () => gpsSentences.vtg(now),
    () => busSentences.hdt(now),
    () => sentence(`SDDPT,${(7 + Math.sin(m / 60_000)).toFixed(1)},0.5`),
    () => sentence(`WIMWV,${(n * 7) % 360}.0,R,${8 + (n % 5)}.0,N,A`),
    () => sentence(`WIMWV,${(n * 7 + 5) % 360}.0,T,${7 + (n % 5)}.0,N,A`),
    () => sentence("VWVHW,,T,,M,0.1,N,0.2,K"),
    () => sentence("YXMTW,18.4,C"),
    () => sentence("WIMDA,29.9,I,1.0130,B,21.0,C,18.4,C,,,,,,,,,,,,"),
  ];
  return of[n % of.length]?.() ?? "";
}

/**
 * Stamped with `m` as it is at the call, so the clock has to be moved before an entry is made.
 */
const entry = (raw: object) => [raw, START + m, m, JSON.stringify(raw).length];

/** One turn with each value. */
function* night(): Generator<number> {
  yield loop.drain("[]", TURN_START);
  const drop = { type: "anchor.drop", ...ANCHOR, radius: 50 };
  const power = { kind: "power", n: 1, anchor: true, gps: true, front: true };
  let raws: object[] = [entry({ kind: "command", cmd: drop }), entry(power)];
  let flags = 0;
  for (let n = 0; ; n += 1) {
    // The first drain hands over the entries, the next ones bring nothing new and go on until the
    // answer is 0. Each drain has its own yield, the last one too.
    for (let answer = 1; answer !== 0; ) {
      answer = loop.drain(JSON.stringify(raws), flags);
      yield answer;
      raws = [];
      flags = 0;
    }
    // Counted from the start, not from the last message: number 25 is due at 3500.
    const nextM = 1000 + (n * 1000) / MESSAGES_A_SECOND;
    // Timers due up to the next message run first, each at its own moment; one due at the same
    // millisecond still precedes the message.
    while (timerM <= nextM) {
      m = Math.max(m, timerM);
      // Cleared before the drain, since the turn may ask for a new timer, which would be lost if
      // this came after.
      timerM = Number.POSITIVE_INFINITY;
      for (let answer = loop.drain("[]", TURN_TICK); answer !== 0; answer = loop.drain("[]", 0)) yield answer;
      yield 0;
    }
    m = Math.max(m, nextM);
    raws = [entry({ kind: "nmea", sentence: message(n), source: "tcp", time: START + m })];
    if (n % MESSAGES_A_SECOND === 0) {
      const fix = { ...boat.at(m), takenNs: m * 1e6, ageNs: 0, wallMs: START + m, gpsTime: START + m, acc: 4 };
      raws.push(entry({ kind: "location", ...fix }));
    }
  }
}

const turns = night();
const ask = programs.log({ kvGet: () => null, kvPut: () => true, random: randomBytes });
// The lines below are written under this id, so it is opened before the first of them.
ask({ op: "open", id: 1, kind: "tape" });
const tapeLine = ([input, output]: Step): string => String(ask({ op: "tape", id: 1, t: START, m, input, output }));

// Of the first minutes, which also warm the engines up.
const times = Array.from({ length: FIRST_TURNS }, () => {
  const from = performance.now();
  turns.next();
  return performance.now() - from;
});
const medianMs = times.sort((a, b) => a - b)[FIRST_TURNS >> 1] ?? 0;
/**
 * Simulated time, not the time that the turns took.
 */
const seconds = (m - 1000) / 1000;
const tapeBytes = steps.reduce((sum, step) => sum + Buffer.byteLength(tapeLine(step)) + 1, 0);
/**
 * If 600 seconds fill 1,000,000 bytes, a limit of 6,000,000 lasts one hour.
 */
const tapeHours = (LOG_LIMITS.tapeDayBytes * seconds) / tapeBytes / 3600;
console.log(
  `half of the turns take less than ${medianMs.toFixed(2)} ms; the page gets ${(pageChars / seconds).toFixed(0)} characters ` +
    `a second; the tape of a day holds ${tapeHours.toFixed(1)} hours`,
);

describe("a phone's watch, with ten instrument messages a second", () => {
  // Goes on with the same night after the turns timed above. With no time set, the count of
  // iterations alone decides the end.
  bench("a turn", () => void turns.next(), { iterations: TURNS, time: 0, warmupIterations: 0, warmupTime: 0 });

  let at = 0;
  const write = () => {
    // Starts over after the last step. The length is read anew because turns add steps.
    at = (at + 1) % steps.length;
    tapeLine(steps[at] ?? ["{}", null]);
  };
  bench("a line of its tape", write, { iterations: 5000, time: 0, warmupIterations: 0, warmupTime: 0 });
});

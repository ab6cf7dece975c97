// Runs the watch core over a made-up hour aboard, much faster than life, and prints what a host would show of it.
import { setTimeout as sleep } from "node:timers/promises";
import { distanceM, type LatLon } from "../src/geo.ts";
import { KNOT_MPS } from "../src/units.ts";
import { create } from "../src/watch/coreEntry.ts";
import { HostShell, type HostStepRecord } from "../src/watch/host/shell/hostShell.ts";
import { mergeWatchState } from "../src/watch/state.ts";
import type { WatchState } from "../src/watch/watchState.ts";
import { busSentences, gpsSentences, MadeBoat } from "../test/made/madeBoat.ts";
import { MadeClock } from "../test/made/madeClock.ts";

const HOUR_S = 3600;
/** Seconds of the boat's time between two pauses of 10 ms: the hour takes about half a minute. */
const SECONDS_AT_ONCE = 2;
const SHOWN_MOVE_M = 50;

const clock = new MadeClock(0, Date.now());
const stored = new Map<string, string>();
const core = create({}, null, {
  kvGet: (key) => stored.get(key),
  kvPut: (key, value) => {
    if (typeof value === "string") stored.set(key, value);
    else stored.delete(key);
    return true;
  },
  random: (count) => crypto.getRandomValues(new Uint8Array(count)),
});
const shell = new HostShell({ core, clock, timers: clock });

let state: WatchState | undefined;
let shownAt: LatLon | undefined;
let shownLine: string | undefined;

function show({ out }: HostStepRecord): void {
  state = mergeWatchState(state, out.state);
  for (const row of out.log) if (row.kind === "parts-missing") console.log(`Not aboard yet: ${row.parts}\n`);
  const { position, motion } = state.instruments ?? {};
  const hasMoved = position && !(shownAt && distanceM(shownAt, position) < SHOWN_MOVE_M);
  if (!hasMoved && out.watchLine === shownLine) return;
  shownAt = position;
  shownLine = out.watchLine;
  const time = new Date(clock.now()).toISOString().slice(11, 19);
  const where = position ? `${degrees(position.lat, "NS")} ${degrees(position.lon, "EW")}` : "no position";
  const speed = motion ? `${(motion.sogMps / KNOT_MPS).toFixed(1)} kn` : "";
  console.log(`${time}  ${where}  ${speed.padStart(7)}  ${shownLine || "no watch is set"}`);
}

function degrees(value: number, [positive, negative]: string): string {
  return `${Math.abs(value).toFixed(5).padStart(9)}° ${value < 0 ? negative : positive}`;
}

function drain(): void {
  for (let step = shell.next(); step !== undefined; step = shell.next()) {
    show(step);
    shell.settle(0);
  }
}

const boat = new MadeBoat({ lat: 50.1512, lon: -5.0584 });
show(shell.start());
shell.settle(0);
for (let second = 0; second < HOUR_S; second += 1) {
  if (second === 20 * 60) boat.sail(clock.m, 2.5, 160);
  if (second === 50 * 60) boat.stop(clock.m);
  const now = boat.at(clock.m);
  const heard = [
    busSentences.hdt(now),
    busSentences.mwv(20, 6),
    busSentences.dpt(7.4),
    gpsSentences.rmc(now, clock.now()),
  ];
  for (const sentence of heard) shell.receive({ kind: "nmea", sentence });
  drain();
  clock.pass(1000);
  drain();
  if (second % SECONDS_AT_ONCE === 0) await sleep(10);
}

// Eight whole cores as one crew at anchor: their memory must not grow, and a new key for the largest crew must be quick.
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { bench } from "vitest";
import type { CrewDoc } from "../../src/watch/crew/document/crewDoc.ts";
import { nextKeyCell } from "../../src/watch/crew/document/epochCell.ts";
import { newDeviceKeyPair } from "../../src/watch/crew/sealing/deviceKeys.ts";
import { gpsSentences, MadeBoat } from "../made/madeBoat.ts";
import { MadeClock } from "../made/madeClock.ts";
import { madeCrewDoc, wrote } from "../made/madeCrewDoc.ts";
import { MadeDevice } from "../made/madeDevice.ts";
import { MadeLan } from "../made/madeLan.ts";
import { SeededRandom } from "../made/seededRandom.ts";
import { StepTimes } from "../made/stepTimes.ts";

/**
 * Runs a crew of cores on one made clock and network for an hour, then measures on its own how
 * long a new crew key takes. The cores join the first one by one, after which every second brings
 * each a position and moves the clock. Once a minute the heap is measured after a forced
 * collection, and the steps are timed after the warm-up. Going over a limit throws, which fails
 * the bench.
 */
const DEVICES = 8;
/** QM_MINUTES makes the hour shorter. */
const MINUTES = Number(process.env.QM_MINUTES ?? 60);
/** The first minutes compile the code. */
const WARM_UP_S = 120;
const GROWTH_MAX = 0.05;
const STEP_MAX_MS = 20;
const NEW_KEY_MAX_MS = 200;
const ANCHOR = { lat: 43.5, lon: 16.25 };
/**
 * The hour loops by itself, so the bench must run it once and without a warm-up of its own.
 */
const ONCE = { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 };

// The flag is set while the process already runs, and only a context created afterwards has gc,
// hence the new context on the next line.
setFlagsFromString("--expose_gc");
const collectGarbage = runInNewContext("gc") as () => void;

bench(
  `${MINUTES} minutes of ${DEVICES} cores`,
  async () => {
    const clock = new MadeClock(5000);
    const lan = new MadeLan(clock);
    const crew: MadeDevice[] = [];
    for (let i = 0; i < DEVICES; i += 1) {
      // Each core has its own seed, as equal ones would draw the same bytes for their keys.
      const random = new SeededRandom(i + 1);
      // The network is joined before the device exists, so the device is looked up only when
      // something arrives.
      const perform = lan.join((input) => crew[i]?.receive(input));
      crew.push(new MadeDevice(clock, null, new Map(), { random: (count) => random.bytes(count), perform }));
    }
    const [ada, ...others] = crew as [MadeDevice, ...MadeDevice[]];
    ada.command("crew.start", { vesselId: "v1", name: "Wild Duck" });
    for (const other of others) {
      // The invitation must come first, because the code is read from Ada's state right after it.
      // The two seconds let one join finish before the next begins.
      ada.command("crew.invite");
      other.command("crew.join", { code: ada.state?.crew?.pairing.code });
      clock.pass(2000);
    }
    ada.command("anchor.drop", { ...ANCHOR, radius: 60 });
    const boat = new MadeBoat(ANCHOR);
    const times = new StepTimes();
    for (const device of crew) times.measure(device);
    const heap = new Map<number, number>();
    // The end is included, so that second 3600 still gives the measurement of minute 60.
    for (let second = 0; second <= MINUTES * 60; second += 1) {
      if (second === WARM_UP_S) times.begin();
      if (second % 60 === 0) {
        // The made devices keep these lists for tests. Left to grow, they would count as memory of
        // the cores.
        for (const { log, requests } of crew) [log.length, requests.length] = [0, 0];
        // What only waits for its turn is no memory in use.
        await new Promise(setImmediate);
        collectGarbage();
        heap.set(second / 60, process.memoryUsage().heapUsed);
      }
      const { lat, lon, ...state } = boat.at(clock.m);
      const fix = { kind: "fix", source: "gps", lat, lon, acc: 4, fixTime: clock.now(), gpsTime: clock.now() };
      for (const device of crew) device.receive(fix);
      for (const sentence of [
        gpsSentences.gga({ lat, lon, ...state }, clock.now()),
        gpsSentences.vtg({ lat, lon, ...state }),
      ]) {
        // Only Ada is given the sentences; the others get just the fix.
        ada.receive({ kind: "nmea", sentence });
      }
      clock.pass(1000);
    }
    // The growth counts from minute ten. In a run of ten minutes or less both values are the same
    // measurement, so the memory check cannot fail there.
    const [tenth = 0, last = 0] = [Math.min(10, MINUTES), MINUTES].map((minute) => heap.get(minute));
    const perDevice = (count: number) => Math.round(count / DEVICES / MINUTES);
    console.log(
      `${(tenth / 2 ** 20).toFixed(1)} MB after ten minutes, ${(last / 2 ** 20).toFixed(1)} MB after the last; ` +
        `each device sent ${perDevice(lan.lines)} frames and ${perDevice(lan.octets)} octets a minute`,
    );
    const longestMs = await times.longestMs();
    console.log(`the longest step took ${longestMs.toFixed(1)} ms`);
    if (last > tenth * (1 + GROWTH_MAX)) throw new Error("the memory grows");
    if (longestMs > STEP_MAX_MS) throw new Error("a step takes too long");
  },
  ONCE,
);

const random = new SeededRandom(1);
const rand = (count: number) => random.bytes(count);
/**
 * The ids are twelve hexadecimal digits, from 000000000000 to 00000000001f.
 */
const ids = Array.from({ length: 32 }, (_, i) => i.toString(16).padStart(12, "0")) as [string, ...string[]];
/**
 * Every device writes its own public key into the document, at times 100 to 131, before the key
 * for all is made.
 */
const largest: CrewDoc = ids.reduce(
  (doc, id, i) => wrote(doc, id, { key: newDeviceKeyPair(rand).pub }, 100 + i),
  madeCrewDoc(...ids),
);

bench("a new key for 31 others", () => {
  const began = performance.now();
  nextKeyCell(rand, largest, 0);
  // The limit holds for each run by itself, so one slow run is enough to fail.
  const tookMs = performance.now() - began;
  if (tookMs > NEW_KEY_MAX_MS) throw new Error(`it took ${tookMs.toFixed(0)} ms`);
});

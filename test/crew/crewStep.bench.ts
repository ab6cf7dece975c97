// What the crew costs a whole core: a step with a frame, beside one with a sentence of the boat.
import { bench } from "vitest";
import type { CoreInput } from "../../src/watch/input.ts";
import { busSentences, gpsSentences, MadeBoat } from "../made/madeBoat.ts";
import { MadeClock } from "../made/madeClock.ts";
import { MadeDevice } from "../made/madeDevice.ts";
import { MadeLan } from "../made/madeLan.ts";
import { SeededRandom } from "../made/seededRandom.ts";
import { StepTimes } from "../made/stepTimes.ts";

/**
 * Measures how long a core takes for a step with a crew frame, against a step with a sentence from
 * the boat. Two devices form a crew on a made local network; the first alone is fed the sentences,
 * and both get the same positions. The step times are sorted by the kind of input, and after the
 * warm-up their medians are compared. The bench fails by throwing when the ratio or the longest
 * step is over its limit.
 */
const MINUTES = 10;
/** The first one makes keys and compiles the code. */
const WARM_UP_S = 120;
const RATIO_MAX = 1.5;
const STEP_MAX_MS = 20;
const ANCHOR = { lat: 43.5, lon: 16.25 };

/**
 * Takes the upper of two middle values: of 1, 2, 3 and 4 it gives 3. An empty list gives 0.
 */
const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0;

bench(
  `${MINUTES} minutes of two cores`,
  async () => {
    const clock = new MadeClock(5000);
    const lan = new MadeLan(clock);
    const times = new StepTimes();
    const sentences: number[] = [];
    const frames: number[] = [];
    const stepped = ({ kind, event }: CoreInput, tookMs: number) => {
      if (kind.startsWith("nmea")) sentences.push(tookMs);
      if (kind === "lan" && event === "line") frames.push(tookMs);
    };
    const crew = [1, 2].map((seed) => {
      const random = new SeededRandom(seed);
      // The callback names a device that is made only in the next statement, which works as long
      // as the network calls it later.
      const perform = lan.join((input) => device.receive(input));
      const device: MadeDevice = new MadeDevice(clock, null, new Map(), {
        random: (count) => random.bytes(count),
        perform: (request) => perform(request),
      });
      times.measure(device, stepped);
      return device;
    }) as [MadeDevice, MadeDevice];
    const [ada, ben] = crew;
    ada.command("crew.start", { vesselId: "v1", name: "Wild Duck" });
    ada.command("crew.invite");
    ben.command("crew.join", { code: ada.state?.crew?.pairing.code });
    // The second device needs this time to get in before the anchor is dropped.
    clock.pass(2000);
    ada.command("anchor.drop", { ...ANCHOR, radius: 60 });
    const boat = new MadeBoat(ANCHOR);
    for (let second = 0; second < MINUTES * 60; second += 1) {
      if (second === WARM_UP_S) {
        times.begin();
        // Emptied in place, because the callback goes on writing to these same arrays.
        for (const list of [sentences, frames]) list.length = 0;
      }
      const now = boat.at(clock.m);
      const { lat, lon } = now;
      const fix = { kind: "fix", source: "gps", lat, lon, acc: 4, fixTime: clock.now(), gpsTime: clock.now() };
      for (const device of crew) device.receive(fix);
      const said = [
        ...[gpsSentences.gga(now, clock.now()), gpsSentences.vtg(now)],
        ...[busSentences.dpt(9.3), busSentences.mwv(40, 6 + Math.sin(second))],
      ];
      // Those that come together are taken in one step.
      for (const sentence of said) {
        ada.receive({ kind: "nmea", sentence, source: "tcp" });
        // Four sentences a second leave 250 ms between them, so each gets a step of its own.
        clock.pass(1000 / said.length);
      }
    }
    const [frameMs, sentenceMs] = [median(frames), median(sentences)];
    const longestMs = await times.longestMs();
    const ratio = frameMs / sentenceMs;
    console.log(
      `a step with a frame: ${frameMs.toFixed(3)} ms, with a sentence: ${sentenceMs.toFixed(3)} ms, ` +
        `${ratio.toFixed(2)} times as long; the longest of all ${longestMs.toFixed(1)} ms`,
    );
    if (ratio > RATIO_MAX || longestMs > STEP_MAX_MS) throw new Error("the crew costs too much");
  },
  { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 },
);

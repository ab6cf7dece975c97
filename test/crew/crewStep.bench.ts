// What the crew costs a whole core: a step with a frame, beside one with a sentence of the boat.
import { bench } from "vitest";
import type { CoreInput } from "../../src/watch/input.ts";
import type { WatchCore } from "../../src/watch/watchState.ts";
import { busSentences, gpsSentences, MadeBoat } from "../made/madeBoat.ts";
import { MadeClock } from "../made/madeClock.ts";
import { MadeDevice } from "../made/madeDevice.ts";
import { MadeLan } from "../made/madeLan.ts";
import { SeededRandom } from "../made/seededRandom.ts";

const MINUTES = 10;
/** The first one makes keys and compiles the code. */
const WARM_UP_S = 120;
const RATIO_MAX = 1.5;
const STEP_MAX_MS = 20;
const ANCHOR = { lat: 43.5, lon: 16.25 };

/** The processor's time for each step of a device, by what came in. */
class StepTimes {
  readonly sentence: number[] = [];
  readonly frame: number[] = [];
  longestMs = 0;
  isOn = false;

  measure(device: MadeDevice): void {
    const core = Reflect.get(device, "core") as { step: WatchCore["step"] };
    const step = core.step.bind(core);
    core.step = (input) => {
      if (!this.isOn) return step(input);
      const cpu = process.cpuUsage();
      const began = performance.now();
      const output = step(input);
      const tookMs = performance.now() - began;
      const { user, system } = process.cpuUsage(cpu);
      // On a busy machine a step may wait for its turn; that is not its own time.
      this.longestMs = Math.max(this.longestMs, Math.min(tookMs, (user + system) / 1000));
      this.of(input)?.push(tookMs);
      return output;
    };
  }

  private of({ kind, event }: CoreInput): number[] | undefined {
    if (kind.startsWith("nmea")) return this.sentence;
    return kind === "lan" && event === "line" ? this.frame : undefined;
  }
}

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0;

bench(
  `${MINUTES} minutes of two cores`,
  () => {
    const clock = new MadeClock(5000);
    const lan = new MadeLan(clock);
    const times = new StepTimes();
    const crew = [1, 2].map((seed) => {
      const random = new SeededRandom(seed);
      const perform = lan.join((input) => device.receive(input));
      const device: MadeDevice = new MadeDevice(clock, null, new Map(), {
        random: (count) => random.bytes(count),
        perform: (request) => perform(request),
      });
      times.measure(device);
      return device;
    }) as [MadeDevice, MadeDevice];
    const [ada, ben] = crew;
    ada.command("crew.start", { vesselId: "v1", name: "Wild Duck" });
    ada.command("crew.invite");
    ben.command("crew.join", { code: ada.state?.crew?.pairing.code });
    clock.pass(2000);
    ada.command("anchor.drop", { ...ANCHOR, radius: 60 });
    const boat = new MadeBoat(ANCHOR);
    for (let second = 0; second < MINUTES * 60; second += 1) {
      times.isOn = second >= WARM_UP_S;
      const now = boat.at(clock.m);
      const { lat, lon } = now;
      const fix = { kind: "fix", source: "gps", lat, lon, acc: 4, fixTime: clock.now(), gpsTime: clock.now() };
      for (const device of crew) device.receive(fix);
      const sentences = [
        ...[gpsSentences.gga(now, clock.now()), gpsSentences.vtg(now)],
        ...[busSentences.dpt(9.3), busSentences.mwv(40, 6 + Math.sin(second))],
      ];
      // Those that come together are taken in one step.
      for (const sentence of sentences) {
        ada.receive({ kind: "nmea", sentence, source: "tcp" });
        clock.pass(1000 / sentences.length);
      }
    }
    const [frameMs, sentenceMs] = [median(times.frame), median(times.sentence)];
    const ratio = frameMs / sentenceMs;
    console.log(
      `a step with a frame: ${frameMs.toFixed(3)} ms, with a sentence: ${sentenceMs.toFixed(3)} ms, ` +
        `${ratio.toFixed(2)} times as long; the longest of all ${times.longestMs.toFixed(1)} ms`,
    );
    if (ratio > RATIO_MAX || times.longestMs > STEP_MAX_MS) throw new Error("the crew costs too much");
  },
  { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 },
);

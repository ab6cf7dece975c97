// What a real browser's audio output gets of the alarms.
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { AlarmSound } from "../../src/watch/present/alarmSound.ts";
import { VisitedPage } from "./builtPage.ts";
import type {} from "./corePage/main.ts";

/**
 * The tests play sounds in a real page and measure what goes to the loudspeaker. `listen` is
 * installed before the page loads and raises `window.peak` from its analysers; `loud` waits for
 * that value to rise, and `expectSilence` clears it until it stays at zero. The last two tests
 * leave the loudness aside and look at vibration patterns and at the batches taken from a
 * microphone stream.
 */
declare global {
  interface Window {
    /** The loudest sample since it was last set. */
    peak: number;
  }
}

const built = new VisitedPage("corePage");
let page: Page;

beforeEach(async () => {
  page = await built.context.newPage();
  // This must come before `goto`: a connection the page made before the method is replaced would
  // never be measured.
  await page.addInitScript(listen);
  await page.goto(built.served.address);
});

/** Lets everything that goes to the loudspeaker pass an analyser. Runs in the page. */
function listen(): void {
  // The browser's own method, taken before it is replaced below. The replacement has to call this
  // one, as calling itself would never end.
  const connect = AudioNode.prototype.connect as (this: AudioNode, to: AudioNode) => AudioNode;
  // One analyser for each context, because audio nodes can be connected only within their own
  // context.
  const analysers = new Map<BaseAudioContext, AnalyserNode>();
  window.peak = 0;
  const analyserOf = (context: BaseAudioContext) => {
    const analyser = context.createAnalyser();
    // It remembers most of a second, so that a busy machine misses nothing.
    const samples = new Float32Array(32_768);
    // This is the largest size an analyser allows. At 48,000 samples a second it holds about 0.68
    // s and is read about every 0.1 s, so a timer that comes some tenths late still finds the
    // sound.
    analyser.fftSize = samples.length;
    // One that hears nothing any more may keep the last sound for ever.
    const silence = new ConstantSourceNode(context, { offset: 0 });
    connect.call(silence, analyser);
    silence.start();
    setInterval(() => {
      analyser.getFloatTimeDomainData(samples);
      // The reduction begins with the present peak, so a reading can only raise it; it falls only
      // where somebody sets it to zero.
      window.peak = samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), window.peak);
    }, 100);
    analysers.set(context, analyser);
    return analyser;
  };
  AudioNode.prototype.connect = function (this: AudioNode, to: AudioNode) {
    // The analyser hangs beside the path to the loudspeaker, not in it: the connection asked for
    // is still made on the next line.
    if (to instanceof AudioDestinationNode) connect.call(this, analysers.get(to.context) ?? analyserOf(to.context));
    return connect.call(this, to);
  } as AudioNode["connect"];
}

const play = (sound: AlarmSound | null) => page.evaluate((given) => window.audio.playAlarm(given, 0), sound);
/**
 * A peak reached before this call counts too, so a test with two sounds needs `expectSilence`
 * between them.
 */
const loud = (least: number) => page.waitForFunction((wanted) => window.peak > wanted, least);

async function expectSilence(): Promise<void> {
  // What the analysers remember passes.
  await page.waitForFunction(
    () => {
      // Each look takes the peak and clears it. Right after a sound the analysers still hold old
      // samples and raise it again; with a look every 300 ms and readings every 100 ms, zero means
      // that the readings in between found nothing.
      const { peak } = window;
      window.peak = 0;
      return peak === 0;
    },
    undefined,
    { polling: 300 },
  );
}

test("the core's own alarm is heard from its worker to the loudspeaker", async () => {
  await page.evaluate(() => window.core.command({ type: "alarm.test", sound: "siren", level: 1 }));
  await loud(0.4);
});

test("the siren is heard until nothing is wanted", async () => {
  await play({ tone: "siren", level: 1, vibrate: [0, 700, 300], priority: 4 });
  await page.waitForFunction(() => window.audio.running && window.audio.primed);
  await loud(0.4);
  await play(null);
  await expectSilence();
});

test("a chime plays to its end though nothing is wanted any more; the depth beeper beats", async () => {
  // `once` is what sets this apart from the siren above, which ends when `null` is played.
  await play({ tone: "chime", level: 1, vibrate: [], priority: 4, once: true });
  await play(null);
  await loud(0.1);
  await expectSilence();
  const touches = [{ sec: 3, horizonSec: 10, at: 0 }];
  await play({ tone: "depth", level: 1, vibrate: [], priority: 4, urgency: 0.7, touches });
  await loud(0.25);
  await play(null);
  await expectSilence();
  // The silence came from nothing being played, not from audio output that had stopped.
  expect(await page.evaluate(() => window.audio.running)).toBe(true);
});

test("a notice is felt, but not over an alarm", async () => {
  const shakes = await page.evaluate(() => {
    const felt: unknown[] = [];
    // `push` returns the new length, so this gives `true`, as the browser's method does when it
    // accepts a pattern.
    navigator.vibrate = (pattern) => felt.push(pattern) > 0;
    window.audio.playNotice("vessel", null);
    window.audio.playAlarm({ tone: "siren", level: 0.1, vibrate: [], priority: 4 }, 0);
    window.audio.playNotice("hazard", null);
    return felt;
  });
  // One entry, from the first notice. Neither the alarm with its empty pattern nor the notice
  // given during it adds another.
  expect(shakes).toEqual([[200, 250, 200, 250, 200]]);
});

test("what a microphone hears goes into the ring, timed by its samples, until the microphone goes away", async () => {
  const heard = await page.evaluate(async () => {
    const rate = 16_000;
    const context = new AudioContext();
    const tone = new OscillatorNode(context, { frequency: 300 });
    const microphone = context.createMediaStreamDestination();
    tone.connect(microphone);
    tone.start();
    const batches: { peak: number; length: number; atMs: number }[] = [];
    const runs: string[] = [];
    await new Promise<void>((resolve) => {
      const ring = {
        ...{ rate, beginRun: () => runs.push("begin"), endRun: () => runs.push("end") },
        write(samples: Int16Array, atMs: number) {
          batches.push({ peak: Math.max(...samples), length: samples.length, atMs });
          const [track] = microphone.stream.getAudioTracks();
          // Nobody but the system ends a track with an event.
          if (batches.length === 8) track?.dispatchEvent(new Event("ended"));
        },
      };
      void new window.WebRingCapture(ring, resolve).start(microphone.stream);
    });
    return { runs, batches, state: microphone.stream.getAudioTracks()[0]?.readyState };
  });
  const { batches, ...rest } = heard;
  // A dispatched event does not change the track's state, so "ended" shows that the capture
  // stopped the track itself.
  expect(rest).toEqual({ runs: ["begin", "end"], state: "ended" });
  // At 16,000 samples a second 1,600 samples last 100 ms, which is also the step expected between
  // the times below.
  expect(batches.map(({ length }) => length)).toEqual(Array(8).fill(1600));
  // The tone swings over the full range, and 16-bit samples end at 32,767, so this shows that the
  // level arrives nearly unchanged.
  expect(Math.max(...batches.map(({ peak }) => peak))).toBeGreaterThan(30_000);
  // `slice(1)` shifts the index by one, so `batches[i]` is the batch before the one at hand.
  const steps = batches.slice(1).map(({ atMs }, i) => Math.round(atMs - (batches[i]?.atMs ?? 0)));
  expect(steps).toEqual(Array(7).fill(100));
});

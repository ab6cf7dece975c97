/*
 * Checks the path of recorded sound: from the ring of samples, through timelines that read it by
 * wall time, to the segments that AnchoringRecording puts in a store. The ring tests hand over
 * samples and times themselves. The recording tests run on fake timers, so that Date.now(), the
 * minute timer and the times of the samples move together. Store writes are queued as promises, so
 * those tests let the queue run before they look at what was kept. Two tests in between cover when
 * recording is wished for and which words explain missing sound.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { ArmedFrom } from "../../../src/anchoring/dropPlacement.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { AnchoringRecording } from "./anchoringRecording.ts";
import { ringTimeline } from "./audioTimeline.ts";
import { DropAudioRing, RING_RATE } from "./dropAudioRing.ts";
import type { DropSegment, DropSession } from "./dropAudioStore.ts";
import { RecordSoundSetting, type RingWish } from "./recordSoundSetting.ts";
import { whyNoSound } from "./whyNoSound.ts";

const START = Date.UTC(2026, 6, 1, 18);
/**
 * Small enough for a 16-bit sample, and a value comes again only after 30.011 s.
 */
const LOUDNESSES = 30_011;

/** Each millisecond sounds different from those around it. */
const soundAt = (wallMs: number): number => Math.floor(wallMs + 1e-6) % LOUDNESSES;

test("what is read of the ring at a time was recorded at that time", async () => {
  for (let seed = 1; seed <= 20; seed += 1) {
    const random = new SeededRandom(seed);
    const ring = new DropAudioRing(12);
    let now = START;
    for (let run = 0; run < 6; run += 1) {
      // The microphone rests meanwhile, and the clock may have been set.
      now += random.whole(1, 5000);
      ring.beginRun();
      // A run of up to 7 s comes in pieces of uneven length, so spans begin and end anywhere in
      // the ring, and later runs can write over earlier ones.
      for (let left = random.whole(1, 7 * RING_RATE); left > 0; ) {
        const n = Math.min(left, random.whole(1, 3000));
        ring.write(
          Int16Array.from({ length: n }, (_, i) => soundAt(now + (i * 1000) / RING_RATE)),
          now,
        );
        now += (n * 1000) / RING_RATE;
        left -= n;
      }
      ring.endRun();
    }
    const { spans, read } = ringTimeline(ring.spans(now), ring);
    expect(spans.length, `seed ${seed}`).toBeGreaterThan(0);
    for (const [i, { t0, t1 }] of spans.entries()) {
      // Stays 1 ms short of the end, so that rounding to the nearest sample still leaves something
      // to read.
      const t = t0 + random.next() * (t1 - t0 - 1);
      const piece = await read(i, t, 2);
      if (!piece) throw new Error(`seed ${seed}: nothing at ${t} of ${t0} to ${t1}`);
      expect(Math.abs(piece.t0 - t), `seed ${seed}`).toBeLessThan(0.1);
      piece.samples.forEach((sample, k) => {
        const wallMs = piece.t0 + (k * 1000) / RING_RATE;
        const apart = Math.abs(sample * 32_768 - soundAt(wallMs));
        // The values go round: 30 010 and 0 belong to neighbouring milliseconds, and 30 011 - 30
        // 010 = 1 lets them pass. One step of difference is allowed because a sample may fall on
        // either side of a millisecond's edge.
        if (Math.min(apart, LOUDNESSES - apart) > 1) throw new Error(`seed ${seed}: ${sample * 32_768} at ${wallMs}`);
      });
    }
  }
});

test("what the ring has written over, and what follows a pause, is not read", () => {
  const ring = new DropAudioRing(3);
  const second = new Int16Array(RING_RATE).fill(-32_768);
  ring.write(second, START);
  ring.endRun();
  for (const s of [5, 6, 7]) ring.write(second, START + s * 1000);
  expect(ring.pcm(0, RING_RATE)).toBeNull();
  ring.endRun();
  ring.write(second.subarray(0, 100), START + 8500);
  // Sample numbers run on through a pause while times jump: the last run starts at sample second 4
  // but at 8.5 s. The 100 new samples cut into the second from 5 s, and the older span is expected
  // to begin at 6 s.
  expect(ring.spans(START + 8500).map(({ start, n, t0 }) => [start / RING_RATE, n, t0 - START])).toEqual([
    [2, 2 * RING_RATE, 6000],
    [4, 100, 8500],
  ]);
  // Nine seconds are asked for and two come back, because a read ends with its run and does not go
  // on into the sound after the pause.
  expect(ring.pcm(2 * RING_RATE, 9 * RING_RATE)).toHaveLength(2 * RING_RATE);
  // The absolute value of -32 768 is one too many for 16 bits, so the peak is capped. ringTimeline
  // divides it by the same 32 767, which gives exactly 1.
  expect(ring.spans(START + 8500)[0]?.peaks[0]).toBe(32_767);
});

test("sound is recorded when the user wants it, and the microphone opened only at his doing", () => {
  const kept = new Map<string, string>();
  const texts = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, v: string) => kept.set(key, v),
  };
  const setting = new RecordSoundSetting(texts);
  const heard: RingWish[] = [];
  setting.onRing.add((wish) => heard.push(wish));
  setting.setAnchoring(true);
  expect(heard).toEqual([]);
  setting.set("always");
  setting.setAnchoring(false);
  setting.setVessel(true);
  setting.set("never");
  // Only the first wish may start the microphone, since it follows the user's own choice. Going
  // aboard asks for sound again, but with mayStart false.
  expect(heard.map(({ runs, isOn, mayStart }) => [runs, isOn, mayStart])).toEqual([
    [true, true, true],
    [false, true, false],
    [true, true, false],
    [false, false, false],
  ]);
  expect(setting.takeOffer()).toBe(false);

  kept.clear();
  // Both settings share the same texts, so the offer taken by the first is gone for the second.
  expect([new RecordSoundSetting(texts).takeOffer(), new RecordSoundSetting(texts).takeOffer()]).toEqual([true, false]);
});

// Each row changes one fact of the row before it, so a different answer can be laid to that fact.
test.each([
  [{ isOn: false, runs: false, startedAt: null, isLost: false }, "this device does not record audio"],
  [{ isOn: true, runs: false, startedAt: null, isLost: false }, "this device’s recording is off now"],
  [
    { isOn: true, runs: true, startedAt: null, isLost: false },
    "this device has not started recording since the app opened",
  ],
  [{ isOn: true, runs: true, startedAt: START - 1, isLost: false }, "this device had a gap in its recording here"],
  [{ isOn: true, runs: true, startedAt: START - 1, isLost: true }, "this device had no room left to keep it"],
])("why there is no sound: %o", (facts, words) => {
  expect(whyNoSound(facts, START)).toBe(words);
});

/** A disk that outlives the page, and may be full. */
class MadeDropStore {
  readonly kept = new Map<string, DropSession>();
  readonly sound: DropSegment[] = [];
  isFull = false;
  putSession = async (session: DropSession) => void this.kept.set(session.id, session);
  putSegment = async (segment: DropSegment) => {
    // Only sound is refused. Sessions are still stored, which lets a test tell lost sound from a
    // lost anchoring.
    if (this.isFull) throw new DOMException("full", "QuotaExceededError");
    this.sound.push(segment);
  };
  sessions = async () => [...this.kept.values()];
  segments = async (id: string) => this.sound.filter(({ sessionId }) => sessionId === id);
  deleteSession = async (id: string) => {
    this.kept.delete(id);
    this.sound.splice(0, this.sound.length, ...this.sound.filter(({ sessionId }) => sessionId !== id));
  };
}

const FIX = { lat: 43, lon: 16, accuracy: 3 };
const FROM: ArmedFrom = {
  set: { ...{ tapT: START, dropT: START, a: FIX, b: FIX }, fromBowA: 0, fromBowB: 0, depth: null, dropRateMps: null },
  ...{ fixes: [], gapMs: 15_000, anchor: { lat: 43, lon: 16 }, measure: { kind: "self" } },
};

/** An anchoring of so many seconds, with a microphone that is heard all the time. */
async function anchored(store: MadeDropStore, seconds: number): Promise<AnchoringRecording> {
  const ring = new DropAudioRing(200);
  const recording = new AnchoringRecording({ store, sound: () => ring });
  recording.start();
  for (let s = 0; s < seconds; s += 1) {
    // Written before the clock moves on, so second s starts at START + s * 1000, and the timer at
    // 60 s finds a full minute.
    ring.write(new Int16Array(RING_RATE).fill(s), Date.now());
    await vi.advanceTimersByTimeAsync(1000);
  }
  // The tap has to come first: noteSet ignores an anchoring that has no tap yet.
  recording.noteTap(START + 1000);
  recording.noteSet(FROM);
  recording.end();
  await vi.advanceTimersByTimeAsync(0);
  return recording;
}

afterEach(() => vi.useRealTimers());

test("what is kept of an anchoring outlives the page, and goes a day after the raise", async () => {
  vi.useFakeTimers({ now: START });
  const store = new MadeDropStore();
  await anchored(store, 130);
  const seconds = store.sound.map(({ t0, t1, blob }) => [(t0 - START) / 1000, (t1 - START) / 1000, blob.size]);
  // The timer writes at 60 and 120 s, and end() writes the 10 s that are left. Sizes are in bytes,
  // two to a sample, hence 20 * RING_RATE for 10 s.
  expect(seconds.flat()).toEqual([0, 60, 2 * 60 * RING_RATE, 60, 120, 2 * 60 * RING_RATE, 120, 130, 20 * RING_RATE]);

  // Stands for the page opened anew: it has no microphone, and knows the anchoring only from the
  // store. anchorIs waits for that to load, then takes the session with the same anchor back as
  // the current one.
  const later = new AnchoringRecording({ store, sound: () => null });
  await later.anchorIs(FROM.anchor);
  expect([later.placedFrom(FROM.anchor), (await later.timeline()).spans.length]).toEqual([FROM, 3]);
  later.release();
  const raisedAt = Date.now();
  // Sound is kept for 24 hours from the raise, so 23 hours leave everything and 25 delete the
  // session together with its segments.
  later.dropOld(raisedAt + 23 * 3600_000);
  await vi.advanceTimersByTimeAsync(0);
  expect([store.kept.size, store.sound.length]).toEqual([1, 3]);
  later.dropOld(raisedAt + 25 * 3600_000);
  await vi.advanceTimersByTimeAsync(0);
  expect([store.kept.size, store.sound.length]).toEqual([0, 0]);
});

test("a device that stutters keeps the sound of the whole anchoring", async () => {
  vi.useFakeTimers({ now: START });
  const store = new MadeDropStore();
  const ring = new DropAudioRing(200);
  const recording = new AnchoringRecording({ store, sound: () => ring });
  recording.start();
  // Each turn is 8 s of sound and 1 s of rest. That makes 640 s in all, more than the ring of 200
  // holds, so the timer has to save it along the way. Every rest also starts a new segment, which
  // is why the recording limits sound by time and not by the number of segments.
  for (let piece = 0; piece < 80; piece += 1) {
    ring.beginRun();
    ring.write(new Int16Array(8 * RING_RATE), Date.now());
    await vi.advanceTimersByTimeAsync(9000);
  }
  recording.end();
  await vi.advanceTimersByTimeAsync(0);
  const seconds = store.sound.reduce((sum, { t0, t1 }) => sum + t1 - t0, 0) / 1000;
  expect(seconds).toBeCloseTo(80 * 8);
});

test("sound that is switched off and on again during an anchoring is kept from then on", async () => {
  vi.useFakeTimers({ now: START });
  const store = new MadeDropStore();
  let ring = new DropAudioRing(200);
  const recording = new AnchoringRecording({ store, sound: () => ring });
  const record = async (seconds: number) => {
    for (let s = 0; s < seconds; s += 1) {
      ring.write(new Int16Array(RING_RATE).fill(1), Date.now());
      await vi.advanceTimersByTimeAsync(1000);
    }
  };
  recording.start();
  await record(70);
  // The new ring counts its samples from 0, so the recording has to forget how far it had read the
  // old one. What came between 60 and 70 s was still unwritten in the old ring, and is missing
  // from the expected segments.
  ring = new DropAudioRing(200);
  await record(20);
  recording.end();
  await vi.advanceTimersByTimeAsync(0);
  expect(store.sound.map(({ t0, t1 }) => [(t0 - START) / 1000, (t1 - START) / 1000])).toEqual([
    [0, 60],
    [70, 90],
  ]);
});

test("a full disk ends the sound, never the anchoring", async () => {
  vi.useFakeTimers({ now: START });
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const store = new MadeDropStore();
  store.isFull = true;
  const recording = await anchored(store, 70);
  // The write at 60 s fails and sets lostSound, after which end() tries no more segments. The tap
  // and the placement are still kept.
  expect([recording.lostSound, recording.placedFrom(FROM.anchor), store.sound]).toEqual([true, FROM, []]);
});

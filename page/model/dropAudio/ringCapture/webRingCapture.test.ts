/*
 * Runs WebRingCapture against a hand-made audio system, with no microphone or audio thread. Before
 * each test the browser's audio classes are replaced and the clock is faked. Tests await start,
 * which hangs its handlers on the shared port, track and context, and then call these by hand as
 * the browser would. What reaches the ring, and how often things were stopped or closed, is read
 * from the recorded calls.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CapturedBatch } from "./ringCaptureProcessor.ts";
import { type CaptureRing, WebRingCapture } from "./webRingCapture.ts";

const RATE = 16_000;

/** The browser's side: what the audio thread would post, and how often contexts were closed. */
const port: { onmessage: ((event: { readonly data: CapturedBatch }) => void) | null } = { onmessage: null };
const close = vi.fn(async () => {});
const stopped = vi.fn();
let track: EventTarget;
let stream: MediaStream;
let written: [number[], number][];
let ring: CaptureRing;
let context: { state: string; onstatechange?: () => void };

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
  vi.clearAllMocks();
  track = Object.assign(new EventTarget(), { stop: stopped });
  stream = { getTracks: () => [track], getAudioTracks: () => [track] } as unknown as MediaStream;
  written = [];
  ring = {
    ...{ rate: RATE, beginRun: vi.fn(), endRun: vi.fn() },
    write: (samples, atMs) => written.push([[...samples.slice(0, 4)], atMs]),
  };
  const node = { port, connect: () => {}, disconnect: () => {} };
  // A plain function, since an arrow cannot be called with new; the object it returns becomes the
  // result of new.
  vi.stubGlobal("AudioWorkletNode", function Node() {
    return node;
  });
  vi.stubGlobal("AudioContext", function Context() {
    const createMediaStreamSource = () => ({ connect: () => {} });
    // Already running, so start never calls resume, which this context lacks.
    context = { ...{ audioWorklet: { addModule: async () => {} }, createMediaStreamSource, close }, state: "running" };
    return context;
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("samples go into the ring with the time at which they sounded, until the microphone goes away", async () => {
  const ended = vi.fn();
  await new WebRingCapture(ring, ended).start(stream);
  const batch = new Float32Array(1600);
  batch.set([1, -1, 2, -2]);
  port.onmessage?.({ data: { samples: batch, endMs: 1_000_000 } });
  // The page was busy, and the audio thread hands over in bursts.
  vi.setSystemTime(5_000_000);
  // Heard from 1_000_130, where counting the samples gives 1_000_000: 130 ms apart is within the
  // 500 allowed, so the counted time is written.
  port.onmessage?.({ data: { samples: batch, endMs: 1_000_230 } });
  // Scaled by 32_767 and then clamped: 2 gives 65_534, cut to 32_767, and -2 is cut to -32_768.
  const samples = [32_767, -32_767, 32_767, -32_768];
  expect(written).toEqual([
    [samples, 999_900],
    [samples, 1_000_000],
  ]);
  track.dispatchEvent(new Event("ended"));
  expect([ended, ring.endRun, stopped, close].map((called) => vi.mocked(called).mock.calls.length)).toEqual([
    1, 1, 1, 1,
  ]);
});

test("sound after a device has slept stands at its own time, in a run of its own", async () => {
  await new WebRingCapture(ring, () => {}).start(stream);
  const samples = new Float32Array(1600);
  // The third batch is heard at 1_599_900 where 1_000_100 was due, so the run is ended and another
  // begun.
  for (const endMs of [1_000_000, 1_000_100, 1_600_000, 1_600_100]) port.onmessage?.({ data: { samples, endMs } });
  expect(written.map(([, atMs]) => atMs)).toEqual([999_900, 1_000_000, 1_599_900, 1_600_000]);
  expect([ring.beginRun, ring.endRun].map((called) => vi.mocked(called).mock.calls.length)).toEqual([2, 1]);
});

test("a phone call that takes the sound away ends the capture, which then can begin again", async () => {
  const ended = vi.fn();
  await new WebRingCapture(ring, ended).start(stream);
  context.state = "interrupted";
  context.onstatechange?.();
  // The capture has already let go of its stream, so this second change must not tell ended again.
  context.state = "closed";
  context.onstatechange?.();
  expect([ended, stopped, close].map((called) => called.mock.calls.length)).toEqual([1, 1, 1]);
});

test("a capture that cannot begin leaves no microphone on", async () => {
  vi.stubGlobal("AudioContext", function Context() {
    throw new DOMException("this rate is not supported", "NotSupportedError");
  });
  await expect(new WebRingCapture(ring, () => {}).start(stream)).rejects.toThrow("rate");
  expect(stopped).toHaveBeenCalledOnce();
});

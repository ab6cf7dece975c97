// Records the microphone into the ring in which the moment of the anchor's drop is looked for.
import type { CapturedBatch } from "./ringCaptureProcessor.ts";
import processorUrl from "./ringCaptureProcessor.ts?worker&url";

/** Takes mono samples of 16 bits. */
export interface CaptureRing {
  /** Samples a second. */
  readonly rate: number;
  beginRun(): void;
  endRun(): void;
  /** `atMs`: wall time of the first sample. */
  write(samples: Int16Array, atMs: number): void;
}

/** Samples come in bursts. What is further from the clock was not recorded without a gap: the device has slept. */
const APART_MS = 500;

interface Running {
  readonly context: AudioContext;
  readonly stream: MediaStream;
  readonly node: AudioWorkletNode;
}

export class WebRingCapture {
  private readonly ring: CaptureRing;
  private readonly ended: () => void;
  private running: Running | null = null;
  /** Of the run's first sample: its wall time, null before it came. From then on the samples are counted. */
  private beganMs: number | null = null;
  private samples = 0;

  /** `ended`: the microphone went away. */
  constructor(ring: CaptureRing, ended: () => void) {
    this.ring = ring;
    this.ended = ended;
  }

  /** Takes the microphone over, also when this fails. */
  async start(stream: MediaStream): Promise<void> {
    let context: AudioContext | null = null;
    try {
      context = new AudioContext({ sampleRate: this.ring.rate });
      await context.audioWorklet.addModule(processorUrl);
      const node = new AudioWorkletNode(context, "qm-ring-capture", {
        ...{ numberOfInputs: 1, numberOfOutputs: 1, outputChannelCount: [1] },
        ...{ channelCount: 1, channelCountMode: "explicit" },
      });
      context.createMediaStreamSource(stream).connect(node);
      // It is silent there, but without an output nothing would run.
      node.connect(context.destination);
      if (context.state === "suspended") await context.resume();
      this.stop();
      this.running = { context, stream, node };
      this.beganMs = null;
      this.samples = 0;
      this.ring.beginRun();
      node.port.onmessage = ({ data }) => this.take(data as CapturedBatch);
      for (const track of stream.getAudioTracks()) track.addEventListener("ended", () => this.lost(stream));
      const opened = context;
      // A phone call takes the sound away, and some systems never give it back by themselves.
      opened.onstatechange = () => {
        if (opened.state !== "running") this.lost(stream);
      };
    } catch (error) {
      release(context, stream);
      throw error;
    }
  }

  stop(): void {
    const { running } = this;
    if (!running) return;
    this.running = null;
    running.node.port.onmessage = null;
    running.node.disconnect();
    release(running.context, running.stream);
    this.ring.endRun();
  }

  private lost(stream: MediaStream): void {
    if (this.running?.stream !== stream) return;
    this.stop();
    this.ended();
  }

  private take({ samples, endMs }: CapturedBatch): void {
    const { ring } = this;
    const msOf = (count: number) => (count * 1000) / ring.rate;
    const heardMs = endMs - msOf(samples.length);
    if (this.beganMs !== null && Math.abs(heardMs - this.beganMs - msOf(this.samples)) > APART_MS) {
      ring.endRun();
      ring.beginRun();
      this.beganMs = null;
    }
    if (this.beganMs === null) {
      this.beganMs = heardMs;
      this.samples = 0;
    }
    ring.write(
      Int16Array.from(samples, (sample) => Math.max(-32_768, Math.min(32_767, Math.round(sample * 32_767)))),
      this.beganMs + msOf(this.samples),
    );
    this.samples += samples.length;
  }
}

function release(context: AudioContext | null, stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
  context?.close().catch(() => {});
}

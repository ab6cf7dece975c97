// Records the microphone into the ring in which the moment of the anchor's drop is looked for.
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
      node.port.onmessage = ({ data }) => this.take(data as Float32Array);
      for (const track of stream.getAudioTracks()) track.addEventListener("ended", () => this.lost(stream));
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

  private take(batch: Float32Array): void {
    const { rate } = this.ring;
    this.beganMs ??= Date.now() - (batch.length * 1000) / rate;
    this.ring.write(
      Int16Array.from(batch, (sample) => Math.max(-32_768, Math.min(32_767, Math.round(sample * 32_767)))),
      this.beganMs + (this.samples * 1000) / rate,
    );
    this.samples += batch.length;
  }
}

function release(context: AudioContext | null, stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
  context?.close().catch(() => {});
}

// Runs on the browser's audio thread: collects the microphone's samples, and hands each full batch over.

/** What the audio thread has beside the language itself. */
declare abstract class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void;

export interface CapturedBatch {
  readonly samples: Float32Array;
  /** Wall ms of their end, as this thread knows it: the page's own may be busy for seconds. */
  readonly endMs: number;
}

const BATCH_SAMPLES = 1600;

class RingCaptureProcessor extends AudioWorkletProcessor {
  private batch = new Float32Array(BATCH_SAMPLES);
  private filled = 0;

  process([input]: readonly (readonly Float32Array[])[]): boolean {
    const samples = input?.[0] ?? new Float32Array(0);
    for (let from = 0; from < samples.length; ) {
      const piece = samples.subarray(from, from + BATCH_SAMPLES - this.filled);
      this.batch.set(piece, this.filled);
      this.filled += piece.length;
      from += piece.length;
      if (this.filled < BATCH_SAMPLES) continue;
      const captured: CapturedBatch = { samples: this.batch, endMs: Date.now() };
      this.port.postMessage(captured, [this.batch.buffer]);
      // The memory went with the message.
      this.batch = new Float32Array(BATCH_SAMPLES);
      this.filled = 0;
    }
    return true;
  }
}

registerProcessor("qm-ring-capture", RingCaptureProcessor);

// The browser's audio output for tones. It stays silent until the user has touched the page.
import { renderPcm, SAMPLE_RATE, type ToneScore } from "../../src/sound/toneScore.ts";
import { Listeners, type Release } from "../../storage/listeners.ts";

/**
 * From a tone's start to its sound, seconds: nobody misses them. An output stays open through the night, and silent too it
 * wakes the device as often as this fits into a second.
 */
const LATENCY_S = 0.1;

export interface PlayingTone {
  /** On the output's own clock, seconds. */
  readonly startS: number;
  /** One pass. */
  readonly lengthS: number;
  /** Now, or at a time of the output's clock. `onEnd` is not called. */
  stop(atS?: number): void;
}

export interface ToneOptions {
  readonly level: number;
  /** Once set, the next plays of a score under that name cost no rendering. */
  readonly name: string;
  readonly atS?: number;
  /** It played to its end. A tone that loops has none. */
  readonly onEnd?: () => void;
}

export class ToneOutput {
  private context: AudioContext | undefined;
  private readonly buffers = new Map<string, AudioBuffer>();
  private readonly changes = new Listeners<void>();
  private hasRun = false;

  /** It can be heard. */
  get running(): boolean {
    return this.context?.state === "running";
  }

  /** It has run at least once. */
  get primed(): boolean {
    return this.hasRun;
  }

  onStateChange(hear: () => void): Release {
    return this.changes.add(hear);
  }

  /** Works only while the browser counts the user as present: from a touch, a click or a key. */
  resume(): void {
    this.opened()
      .resume()
      .catch(() => {});
  }

  /** Starts it without a sound. */
  prime(): void {
    this.resume();
    this.play({ notes: [], lengthS: 0.01, loops: false }, { level: 0, name: "silence" });
  }

  /** While the output does not run the tone waits, and begins when it does. */
  protected play(score: ToneScore, { level, name, atS, onEnd }: ToneOptions): PlayingTone {
    const context = this.opened();
    const source = context.createBufferSource();
    const gain = context.createGain();
    source.buffer = this.buffer(context, name, score);
    source.loop = score.loops;
    gain.gain.value = level;
    source.connect(gain).connect(context.destination);
    source.onended = () => {
      gain.disconnect();
      onEnd?.();
    };
    const startS = Math.max(atS ?? 0, context.currentTime);
    source.start(startS);
    return {
      startS,
      lengthS: source.buffer.duration,
      stop(at = 0) {
        source.onended = () => gain.disconnect();
        source.stop(at);
      },
    };
  }

  protected get nowS(): number {
    return this.context?.currentTime ?? 0;
  }

  private opened(): AudioContext {
    if (this.context !== undefined) return this.context;
    const context = new AudioContext({ latencyHint: LATENCY_S });
    context.onstatechange = () => this.stateChanged();
    this.context = context;
    if (this.running) this.stateChanged();
    return context;
  }

  private stateChanged(): void {
    this.hasRun ||= this.running;
    this.changes.tell();
  }

  private buffer(context: AudioContext, name: string, { notes, lengthS }: ToneScore): AudioBuffer {
    const held = this.buffers.get(name);
    if (held !== undefined) return held;
    const pcm = renderPcm(notes, lengthS, 1);
    const buffer = context.createBuffer(1, Math.max(1, pcm.length), SAMPLE_RATE);
    buffer.copyToChannel(
      Float32Array.from(pcm, (sample) => sample / 32_768),
      0,
    );
    this.buffers.set(name, buffer);
    return buffer;
  }
}

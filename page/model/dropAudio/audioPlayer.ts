// Plays recorded sound from a chosen moment on, and tells which moment is heard.
import type { AudioTimeline } from "./audioTimeline.ts";

/** Read and handed to the browser at a time. */
const PIECE_S = 10;
/** Before the first sound, so that it is not cut. */
const LEAD_S = 0.05;
/** Spans that lie no further apart are one sound. */
const JOIN_MS = 200;

interface Playing {
  readonly pieces: { readonly node: AudioBufferSourceNode; readonly whenS: number; readonly t0: number }[];
  isOver: boolean;
}

export class AudioPlayer {
  readonly timeline: AudioTimeline;
  /** It came to an end by itself. */
  private readonly ended: () => void;
  private context: AudioContext | null = null;
  private playing: Playing | null = null;

  constructor(timeline: AudioTimeline, ended: () => void) {
    this.timeline = timeline;
    this.ended = ended;
  }

  get isPlaying(): boolean {
    return this.playing !== null;
  }

  /** The moment that is heard, wall ms; null while nothing plays. */
  get position(): number | null {
    const nowS = this.context?.currentTime ?? 0;
    const pieces = this.playing?.pieces ?? [];
    const piece = pieces.findLast(({ whenS }) => whenS <= nowS) ?? pieces[0];
    return piece ? piece.t0 + Math.max(0, nowS - piece.whenS) * 1000 : null;
  }

  async play(from: number): Promise<void> {
    this.stop();
    const playing: Playing = { pieces: [], isOver: false };
    this.playing = playing;
    try {
      this.context ??= new AudioContext();
      if (this.context.state === "suspended") await this.context.resume();
      await this.schedule(playing, this.context, from);
    } catch (error) {
      console.warn("recorded sound: not played", error);
    }
    if (this.playing !== playing) return;
    this.stop();
    this.ended();
  }

  stop(): void {
    const { playing } = this;
    this.playing = null;
    if (!playing) return;
    playing.isOver = true;
    for (const { node } of playing.pieces) node.stop();
  }

  close(): void {
    this.stop();
    this.timeline.close();
    this.context?.close().catch(() => undefined);
    this.context = null;
  }

  /** One piece is heard while the next one waits: no gap between them. */
  private async schedule(playing: Playing, context: AudioContext, from: number): Promise<void> {
    let at = from;
    let nextS = context.currentTime + LEAD_S;
    let heard = Promise.resolve();
    for (;;) {
      const { spans } = this.timeline;
      const index = spans.findIndex(({ t0, t1 }) => at >= t0 - JOIN_MS && at < t1);
      const piece = index < 0 ? null : await this.timeline.read(index, Math.max(at, spans[index]?.t0 ?? at), PIECE_S);
      if (playing.isOver) return;
      if (!piece || piece.samples.length === 0) break;
      const { samples, rate, t0 } = piece;
      const buffer = context.createBuffer(1, samples.length, rate);
      buffer.copyToChannel(samples, 0);
      const node = new AudioBufferSourceNode(context, { buffer });
      node.connect(context.destination);
      const before = heard;
      heard = new Promise((resolve) => node.addEventListener("ended", () => resolve(), { once: true }));
      const whenS = Math.max(nextS, context.currentTime);
      node.start(whenS);
      playing.pieces.push({ node, whenS, t0 });
      nextS = whenS + buffer.duration;
      // A sample further: the end of one span is the beginning of the next.
      at = t0 + buffer.duration * 1000 + 1;
      await before;
      if (playing.isOver) return;
    }
    await heard;
  }
}

// Records what the boat's instruments say, and what happens to her, beside the track.
import { isRecord, type JsonRecord } from "../../src/json.ts";
import type { ObservationEvent, ObservationSeries } from "../../src/track/observationSeries.ts";
import { dragEvent } from "../../src/track/observations/hostObservations.ts";
import { InstrumentSamples, type SoundedBoat } from "../../src/track/observations/instrumentSamples.ts";
import { joinSeries, TrackObservationRecorder } from "../../src/track/observations/observationRecorder.ts";
import { Listeners } from "../listeners.ts";
import type { ObservationStore } from "./observationStore.ts";

const WRITE_MS = 5000;
/** While the store refuses them, so many series wait: an hour of soundings. */
const MAX_WAITING = 4000;

const isEmpty = ({ frames, depths, events }: ObservationSeries): boolean =>
  frames.length + depths.length + events.length === 0;

export class TrackObservations {
  /** Hears each batch that was stored. */
  readonly stored = new Listeners<ObservationSeries>();
  private readonly store: Pick<ObservationStore, "putObservations">;
  private readonly recorder = new TrackObservationRecorder();
  private readonly samples = new InstrumentSamples();
  private isDragging = false;
  private waiting: ObservationSeries[] = [];
  private timer: ReturnType<typeof setTimeout> | undefined;
  private writes: Promise<void> = Promise.resolve();

  constructor(store: Pick<ObservationStore, "putObservations">) {
    this.store = store;
  }

  /** `instruments` and `drag`: those sections of a new watch state. */
  take(instruments: JsonRecord, drag: unknown, boat: SoundedBoat, t = Date.now()): void {
    for (const sample of this.samples.take(instruments, t, boat)) this.keep(this.recorder.ingest(sample));
    if (!isRecord(drag) || Boolean(drag.dragging) === this.isDragging) return;
    this.isDragging = !this.isDragging;
    this.event(dragEvent(t, this.isDragging));
  }

  event(event: ObservationEvent): void {
    this.keep(this.recorder.event(event));
  }

  /** Adds what was recorded already. */
  keep(series: ObservationSeries): void {
    if (isEmpty(series)) return;
    this.waiting.push(series);
    this.writeLater();
  }

  private writeLater(): void {
    this.timer ??= setTimeout(() => void this.write(), WRITE_MS);
  }

  /** Resolves when every write asked for is done. */
  observationsIdle(): Promise<void> {
    return this.write();
  }

  /** The same, with what the open ten seconds hold: the page is going away. */
  async flush(): Promise<void> {
    this.keep(this.recorder.flush());
    await this.write();
  }

  private write(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.writes = this.writes.then(async () => {
      const waiting = this.waiting;
      this.waiting = [];
      if (waiting.length === 0) return;
      const batch = joinSeries(waiting);
      try {
        await this.store.putObservations(batch);
        this.stored.tell(batch);
      } catch (error) {
        console.warn("track: observations not written yet", error);
        this.waiting = [...waiting, ...this.waiting].slice(-MAX_WAITING);
        this.writeLater();
      }
    });
    return this.writes;
  }
}

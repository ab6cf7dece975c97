// The recorder as a host without a page runs it: instrument readings in, rows to keep out.
import { isRecord, type JsonRecord } from "../../json.ts";
import type { DepthObservation, ObservationEvent, ObservationFrame, ObservationSeries } from "../observationSeries.ts";
import { InstrumentSamples, type SoundedBoat } from "./instrumentSamples.ts";
import { TrackObservationRecorder } from "./observationRecorder.ts";

/**
 * The time stands beside the payload as well as in it, so rows can be placed in time without
 * looking at their kind.
 */
export type ObservationRow = { readonly t: number } & (
  | { readonly kind: "event"; readonly event: ObservationEvent }
  | { readonly kind: "depth"; readonly depth: DepthObservation }
  | { readonly kind: "frame"; readonly frame: ObservationFrame }
);

export interface ObservationInput extends SoundedBoat {
  readonly op?: "reset" | "flush";
  readonly t: number;
  readonly instruments?: JsonRecord;
  readonly drag?: unknown;
}

export class HostObservations {
  private readonly recorder = new TrackObservationRecorder();
  private readonly samples = new InstrumentSamples();
  private isDragging = false;

  /**
   * A reset clears the recorder and the newest readings and gives no rows. A flush hands over what
   * the open window still holds and ignores the rest of the input.
   */
  apply(input: ObservationInput): ObservationRow[] {
    if (input.op === "reset") {
      this.recorder.reset();
      this.samples.reset();
      return [];
    }
    if (input.op === "flush") return rowsOf(this.recorder.flush());
    const { instruments = {}, t, drag } = input;
    // The input itself is passed as the boat, for its draft and transducer depth. A sample can
    // close the window before it, so these rows may be older than the sample.
    const rows = this.samples.take(instruments, t, input).flatMap((sample) => rowsOf(this.recorder.ingest(sample)));
    // Just a change gives an event: dragging true, true, false gives one sounding and one standing
    // down. An input without a drag record leaves the state as it was.
    if (!isRecord(drag) || Boolean(drag.dragging) === this.isDragging) return rows;
    this.isDragging = !this.isDragging;
    return [...rows, ...rowsOf(this.recorder.event(dragEvent(t, this.isDragging)))];
  }
}

export const dragEvent = (t: number, isDragging: boolean): ObservationEvent => ({
  t,
  kind: isDragging ? "alarm-sounded" : "alarm-stood-down",
  alarm: "drag",
});

function rowsOf({ events, depths, frames }: ObservationSeries): ObservationRow[] {
  return [
    ...events.map((event) => ({ t: event.t, kind: "event" as const, event })),
    ...depths.map((depth) => ({ t: depth.t, kind: "depth" as const, depth })),
    ...frames.map((frame) => ({ t: frame.t, kind: "frame" as const, frame })),
  ];
}

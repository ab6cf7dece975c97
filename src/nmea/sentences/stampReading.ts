// Puts every value of a sentence on GPS time.
import { DEVICE_CLOCK_MS, observationAge, type Stamp } from "../../time/freshness.ts";
import { type ObservationClock, pageObservationClock } from "../../time/observationClock.ts";
import { positionFields, sentenceObservationTime } from "../../time/utcLabel.ts";
import { type Draft, type SentenceReading, valuesOf } from "../reading.ts";

export interface StampOptions {
  /** The name of the connection that delivered the sentence. */
  readonly source?: string;
  /** The clock to stamp on; the process's shared one when absent. */
  readonly clock?: ObservationClock;
  /** The receipt on the monotonic clock. */
  readonly monotonicMs?: number;
}

/** Stamps the reading in place, and answers it. */
export function stampReading(reading: Draft<SentenceReading>, options: StampOptions): SentenceReading {
  const clock = options.clock ?? pageObservationClock;
  const m = options.monotonicMs ?? clock.monotonicAt(reading.time);
  const now = clock.now(m);
  if (now) reading.clock = now;
  const values = valuesOf(reading);
  if (values.length === 0) return reading;
  // Every value of a sentence was received at one moment and gets one stamp.
  const stamp = observedStamp(reading, clock, m, options.source ?? "");
  const { observedAt, uncertaintyMs } = stamp;
  if (observedAt === undefined || uncertaintyMs === undefined) {
    for (const value of values) value.time = stamp.time;
    return reading;
  }
  const time = reading.time - (observationAge(stamp, now ?? clock.nowOrDevice(reading.time, m)) ?? 0);
  for (const value of values) {
    value.time = time;
    value.observedAt = observedAt;
    value.uncertaintyMs = uncertaintyMs;
  }
  return reading;
}

/** By the sentence's own UTC, by its receipt less what its receiver takes, or by the clock alone. */
function observedStamp(reading: SentenceReading, clock: ObservationClock, m: number, source: string): Stamp {
  const { time } = reading;
  const { talker, type, fields } = reading.sentence;
  const label = sentenceObservationTime(type, fields, reading.clock?.gpsTime ?? time);
  if (label === undefined) return clock.stamp({ time, wall: time, m });
  const gps = reading.clock ?? clock.at(m);
  const receipt = gps?.gpsTime ?? time;
  const position = positionFields(type, fields);
  // A browser gives its device's own clock for GPS time, and may only claim that much certainty.
  const receiptIsGpsTime = gps !== undefined && gps.uncertaintyMs < DEVICE_CLOCK_MS;
  const answer = clock.sentences.time({ source, talker, type, label, m, receipt, receiptIsGpsTime, position });
  if (answer.at === "label") return clock.stamp({ time, wall: time, m, observedAt: label });
  // Without an own GPS time: it is placed on that once one is known.
  if (answer.at === "device-clock") return { time: time - answer.delayMs };
  const uncertaintyMs = (gps?.uncertaintyMs ?? DEVICE_CLOCK_MS) + answer.uncertaintyMs;
  return { time, observedAt: receipt - answer.delayMs, uncertaintyMs };
}

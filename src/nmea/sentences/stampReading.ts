// Puts every value of a sentence on GPS time.
import { DEVICE_CLOCK_MS, observationAge, type Stamp } from "../../time/freshness.ts";
import { type ObservationClock, pageObservationClock } from "../../time/observationClock.ts";
import { positionFields, sentenceObservationTime } from "../../time/utcLabel.ts";
import type { Draft, InstrumentReading, SentenceReading } from "../reading.ts";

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
  const observed = observedStamp(reading, clock, m, options.source ?? "");
  const { observedAt, uncertaintyMs } = observed;
  if (observedAt === undefined || uncertaintyMs === undefined) return reading;
  const time = reading.time - (observationAge(observed, clock.nowOrDevice(reading.time, m)) ?? 0);
  for (const value of values) {
    value.time = time;
    value.observedAt = observedAt;
    value.uncertaintyMs = uncertaintyMs;
  }
  return reading;
}

function valuesOf(reading: SentenceReading): Draft<InstrumentReading>[] {
  const values: Draft<InstrumentReading>[] = [];
  for (const value of Object.values(reading)) {
    if (typeof value === "object" && "source" in value) values.push(value);
  }
  return values;
}

/** By the sentence's own UTC, by its receipt less what its receiver takes, or by the clock alone. */
function observedStamp({ sentence, time }: SentenceReading, clock: ObservationClock, m: number, source: string): Stamp {
  const { talker, type, fields } = sentence;
  const receipt = { time, wall: time, m };
  const label = sentenceObservationTime(type, fields, clock.now(m)?.gpsTime ?? time);
  if (label === undefined) return clock.stamp(receipt);
  const gps = clock.at(m);
  const position = positionFields(type, fields);
  const answer = clock.sentences.time({
    source,
    talker,
    type,
    label,
    m,
    receipt: gps?.gpsTime ?? time,
    receiptIsGpsTime: gps !== undefined,
    ...(position && { position }),
  });
  if (answer.at === "label") return clock.stamp({ ...receipt, observedAt: label + answer.clockErrorMs });
  return {
    time,
    observedAt: (gps?.gpsTime ?? time) - answer.delayMs,
    uncertaintyMs: (gps?.uncertaintyMs ?? DEVICE_CLOCK_MS) + answer.uncertaintyMs,
  };
}

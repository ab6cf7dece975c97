// How the page looks up tides: after failures ever more seldom.
import { backoffMs } from "../../../src/backoff.ts";
import { TideLookup } from "./tideLookup.ts";
import type { WorkerTides } from "./workerTides.ts";

const RETRY_MS = { first: 5000, cap: 300_000 } as const;

export const tideRetryMs = (failures: number): number => backoffMs(failures, RETRY_MS.first, RETRY_MS.cap);

/** One for each place that is asked for regularly. `settled`: another answer can be had. */
export function newTideLookup(tides: WorkerTides, settled: () => void, keep?: string): TideLookup {
  const lookup = new TideLookup({
    model: (lon, lat, signal) => tides.modelAt(lon, lat, signal, keep),
    retryMs: tideRetryMs,
    settled,
  });
  tides.restarted.add(() => lookup.tryNow());
  return lookup;
}

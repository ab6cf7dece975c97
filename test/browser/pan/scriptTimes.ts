// How long a page's own script ran, out of a trace of its browser.

interface TraceEvent {
  readonly name: string;
  readonly ph: string;
  readonly pid: number;
  readonly tid: number;
  /** Microseconds. */
  readonly ts: number;
  readonly dur: number;
  /** Of the processor: what other programs took meanwhile does not count. */
  readonly tdur?: number;
}

/** What the browser runs script for. */
const SCRIPT: ReadonlySet<string> = new Set([
  "FireAnimationFrame",
  "FunctionCall",
  "TimerFire",
  "HandlePostMessage",
  "EventDispatch",
  "RunMicrotasks",
]);

/** Milliseconds of the processor in each task of the page's thread, the longest first. A frame is one task. */
export function scriptTimes(trace: Buffer): number[] {
  const { traceEvents } = JSON.parse(trace.toString()) as { readonly traceEvents: readonly TraceEvent[] };
  const frame = traceEvents.find(({ name }) => name === "FireAnimationFrame");
  const own = traceEvents.filter(({ ph, pid, tid }) => ph === "X" && pid === frame?.pid && tid === frame.tid);
  const times: number[] = [];
  let [taskEnd, scriptEnd] = [0, 0];
  let ms = 0;
  // Tasks before what they hold.
  for (const { name, ts, dur, tdur = 0 } of own.sort((a, b) => a.ts - b.ts || b.dur - a.dur)) {
    if (name.endsWith("RunTask") && ts >= taskEnd) {
      times.push(ms);
      ms = 0;
      taskEnd = ts + dur;
    } else if (SCRIPT.has(name) && ts >= scriptEnd) {
      // Its task is missing where the trace begins or ends within it.
      if (ts >= taskEnd) {
        times.push(ms);
        ms = 0;
      }
      ms += tdur / 1000;
      scriptEnd = ts + dur;
    }
  }
  return [...times, ms].sort((a, b) => b - a);
}

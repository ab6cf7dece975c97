// What the steps of a core cost the processor.
import { PerformanceObserver } from "node:perf_hooks";
import type { CoreInput } from "../../src/watch/input.ts";
import type { WatchCore } from "../../src/watch/watchState.ts";
import type { MadeDevice } from "./madeDevice.ts";

interface Span {
  readonly startTime: number;
  readonly duration: number;
}

/** Shorter ones are not kept. */
const LONG_MS = 5;

export class StepTimes {
  private readonly long: (Span & { readonly ownMs: number })[] = [];
  private readonly collections: Span[] = [];
  private readonly observer = new PerformanceObserver((list) => {
    for (const { startTime, duration } of list.getEntries()) this.collections.push({ startTime, duration });
  });

  constructor() {
    this.observer.observe({ entryTypes: ["gc"] });
  }

  /** Measures each step that the device's core takes from now on. */
  measure(device: MadeDevice, stepped: (input: CoreInput, tookMs: number) => void = () => {}): void {
    const core = Reflect.get(device, "core") as { step: WatchCore["step"] };
    const step = core.step.bind(core);
    core.step = (input) => {
      const cpu = process.cpuUsage();
      const startTime = performance.now();
      const output = step(input);
      const duration = performance.now() - startTime;
      const { user, system } = process.cpuUsage(cpu);
      // On a busy machine a step may wait for its turn; that is not its own time.
      const ownMs = Math.min(duration, (user + system) / 1000);
      if (ownMs > LONG_MS) this.long.push({ startTime, duration, ownMs });
      stepped(input, duration);
      return output;
    };
  }

  /** Forgets what was measured so far: the first steps compile the code, and make keys. */
  begin(): void {
    this.long.length = 0;
  }

  /** Without the garbage of all the devices that share this process: each has one of its own. */
  async longestMs(): Promise<number> {
    await new Promise((resolve) => setTimeout(resolve, 100));
    this.observer.disconnect();
    const within = ({ startTime, duration }: Span) =>
      this.collections.filter((one) => one.startTime >= startTime && one.startTime < startTime + duration);
    const own = this.long.map((step) => step.ownMs - within(step).reduce((sum, one) => sum + one.duration, 0));
    return Math.max(0, ...own);
  }
}

// What is said aloud as it changes: the depth under the boat, by the core, or the distance measured on the chart.
import { Listeners } from "../../storage/listeners.ts";
import type { CoreHandle } from "../core/coreHandle.ts";
import { SpokenCalloutThrottle, spokenRange } from "../platform/spokenDepth.ts";

export const CALLOUT_SOURCES = ["sounder", "distance"] as const;
export type CalloutSource = (typeof CALLOUT_SOURCES)[number];

export class Callouts {
  readonly changed = new Listeners<void>();
  private chosen: CalloutSource | null = null;
  private distance: number | null = null;
  private readonly throttle: SpokenCalloutThrottle;

  constructor(core: Pick<CoreHandle, "command">) {
    // The core says it where no alarm sounds.
    this.throttle = new SpokenCalloutThrottle((text) => core.command({ type: "speech.speak", text }), {
      now: () => performance.now(),
      age: ({ observedAt }) => observedAt && performance.now() - observedAt,
      setTimer: (run, ms) => window.setTimeout(run, ms),
      clearTimer: (timer) => clearTimeout(timer),
    });
  }

  /** Null: nothing is said. */
  get source(): CalloutSource | null {
    return this.chosen;
  }

  get hasDistance(): boolean {
    return this.distance !== null;
  }

  choose(source: CalloutSource | null): void {
    if (source === this.chosen) return;
    this.chosen = source;
    this.throttle.start();
    this.changed.tell();
    this.sayDistance();
  }

  /** Null while nothing is measured. */
  setDistance(metres: number | null): void {
    const wasThere = this.hasDistance;
    this.distance = metres;
    if (this.hasDistance !== wasThere) this.changed.tell();
    this.sayDistance();
  }

  private sayDistance(): void {
    const { distance, chosen } = this;
    if (chosen !== "distance") return;
    const figure = distance === null ? null : spokenRange(distance);
    if (figure && distance !== null) this.throttle.speakIfChanged(figure, distance, { observedAt: performance.now() });
    else this.throttle.resetValue();
  }
}

// The chart waits a moment for its tide: lines and soundings that were drawn without it change once it is there.
import type { TideState } from "../../../src/tide/tideModel.ts";

const PATIENCE_MS = 500;

export class TidePatience {
  private readonly goOn: () => void;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private isOver = false;

  /** `goOn`: the chart is to be drawn without a tide. */
  constructor(goOn: () => void) {
    this.goOn = goOn;
  }

  /** The tide of other waters is worth as long a wait, however long the last one was. */
  begin(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.isOver = false;
  }

  /** Whether what is shown is to stay as it is. */
  waitsFor(tide: TideState): boolean {
    if (tide.state !== "unknown" || tide.why !== "pending") {
      this.begin();
      return false;
    }
    if (this.isOver) return false;
    this.timer ??= setTimeout(() => {
      this.timer = undefined;
      this.isOver = true;
      this.goOn();
    }, PATIENCE_MS);
    return true;
  }
}

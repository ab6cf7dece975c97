// The time that the chart, its cards and its currents show: the present, or one that the user looks ahead to. Pictures
// and words follow it alone; whatever the watch is told or judges by goes on with the present.
import type { TideModel } from "../../src/tide/tideModel.ts";
import { Listeners, type Release } from "../../storage/listeners.ts";

export interface Preview {
  /** Ms since 1970, true time: the device's clock may be off. */
  readonly at: number;
  /** The tide of the place that the user looks at; null: that of the chart's view. */
  readonly tide: TideModel | null;
}

export class ShownTime {
  private shown: Preview | null = null;
  private readonly changes = new Listeners<void>();

  /** Null: the present is shown. */
  get preview(): Preview | null {
    return this.shown;
  }

  /** Null brings the present back. */
  show(preview: Preview | null): void {
    const { shown } = this;
    if (preview?.at === shown?.at && preview?.tide === shown?.tide) return;
    this.shown = preview;
    this.changes.tell();
  }

  onChange(hear: () => void): Release {
    return this.changes.add(hear);
  }
}

// What is wrong with the view of the depth chart, or what it still lacks: the page tells it in a line.
import { failureLine, type ReasonCounts, reasonsOf } from "../../../src/data/failureWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { FillIndicator } from "./fillIndicator.ts";

export class ViewState {
  /** Its last request failed. */
  isNotDrawn = false;
  private readonly changed: () => void;
  private readonly fill: FillIndicator;
  private failed: ReasonCounts = {};
  /** It was answered with all of its tiles. */
  private isComplete = false;
  private isLoadingHere = false;
  private hazardsOwed = false;
  private isLacking = false;

  constructor(mark: (event: string) => void, changed: () => void) {
    this.changed = changed;
    this.fill = new FillIndicator(mark, changed);
    this.fill.set(true);
  }

  asked(): void {
    this.isComplete = false;
    this.syncFill();
  }

  completed(): void {
    this.isComplete = true;
    this.syncFill();
  }

  /** Some of the screen is plain ground until the answer comes. */
  loadsHere(): void {
    this.isLoadingHere = true;
    this.changed();
  }

  /** `failed`: what could not be read for it. */
  drawn(failed: ReasonCounts = this.failed, isLoadingHere = this.isLoadingHere): void {
    this.isNotDrawn = false;
    this.failed = failed;
    this.isLoadingHere = isLoadingHere;
    this.changed();
  }

  notDrawn(): void {
    this.isNotDrawn = true;
    this.fill.set(false);
    this.changed();
  }

  /** Whether charted hazards are still on their way. */
  setHazardsOwed(owed: boolean): void {
    if (owed === this.hazardsOwed) return;
    this.hazardsOwed = owed;
    this.syncFill();
  }

  /** Whether it shows places that have no chart data. */
  setLacksData(lacks: boolean): void {
    if (lacks === this.isLacking) return;
    this.isLacking = lacks;
    this.changed();
  }

  get lacksData(): boolean {
    return this.isLacking;
  }

  get hasFailed(): boolean {
    return reasonsOf(this.failed).length > 0;
  }

  /** Something is tried again. */
  get isFailing(): boolean {
    return this.isNotDrawn || this.hasFailed;
  }

  get warning(): string {
    if (this.isNotDrawn) return t("map.chartNotDrawn");
    const reasons = reasonsOf(this.failed);
    if (reasons.length > 0) {
      const then = t("map.chartNoDepth");
      return t("data.warningRetrying", { what: failureLine("depth", reasons), then });
    }
    if (this.fill.said && this.isLoadingHere) return t("map.chartLoadingHere");
    if (this.fill.said && this.hazardsOwed) return t("map.chartMarksLoadingHere");
    // Of what is still read nothing can be said.
    return this.isLacking && this.isComplete ? t("map.chartNoDataHere") : "";
  }

  private syncFill(): void {
    this.fill.set(!this.isComplete || this.hazardsOwed);
    this.changed();
  }
}

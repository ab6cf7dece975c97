// Says that the chart is filling, once that takes longer than a moment.
const SAY_MS = 1000;

export class FillIndicator {
  /** Whether that is to be shown. */
  said = false;
  private on = false;
  private readonly mark: (event: string) => void;
  private readonly changed: () => void;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(mark: (event: string) => void, changed: () => void) {
    this.mark = mark;
    this.changed = changed;
  }

  set(on: boolean): void {
    if (on === this.on) return;
    this.on = on;
    this.mark(on ? "filling" : "filled");
    clearTimeout(this.timer);
    if (on) {
      this.timer = setTimeout(() => this.say(true), SAY_MS);
    } else if (this.said) {
      this.say(false);
    }
  }

  private say(said: boolean): void {
    this.said = said;
    this.changed();
  }
}

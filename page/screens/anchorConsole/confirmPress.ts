// A button that acts at its second press: the first one asks, for a few seconds.
import { BackStep } from "../../run/backStack.ts";

/** Long enough to read the word that now stands there, short enough that a later touch asks anew. */
const CONFIRM_MS = 4000;

export class ConfirmPress {
  private readonly changed: () => void;
  private readonly back = new BackStep(() => this.ask(false));
  private timer: ReturnType<typeof setTimeout> | undefined;
  private asking = false;

  /** `changed` draws the button. */
  constructor(changed: () => void) {
    this.changed = changed;
  }

  get isAsking(): boolean {
    return this.asking;
  }

  /** Without `on` the question is taken back, as by Back and by its own end. */
  ask(on: boolean): void {
    clearTimeout(this.timer);
    if (on) this.timer = setTimeout(() => this.ask(false), CONFIRM_MS);
    if (on === this.asking) return;
    this.asking = on;
    this.back.set(on);
    this.changed();
  }

  press(act: () => void): void {
    const isSecond = this.asking;
    this.ask(!isSecond);
    if (isSecond) act();
  }
}

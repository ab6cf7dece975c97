// A press on a button whose words change: it counts only for the words that its user has read.
import { nothing } from "lit-html";
import { Directive, directive, type ElementPart } from "lit-html/directive.js";

/** A slow page hands over its presses late and all at once, and a held key presses again and again. */
const READ_MS = 500;

type Press = () => void;

class SteadyPress extends Directive {
  private button: Element | null = null;
  private words = "";
  private press: Press = () => {};
  /** When the present words came on the screen, on the clock of events; not yet while it is infinite. */
  private shownAt = Number.POSITIVE_INFINITY;
  private frame = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;

  render(_words: string, _press: Press): unknown {
    return nothing;
  }

  override update({ element }: ElementPart, [words, press]: [string, Press]): unknown {
    this.press = press;
    if (this.button === null) {
      this.button = element;
      element.addEventListener("click", ({ timeStamp }) => this.pressed(timeStamp));
      element.addEventListener("keydown", (event) => {
        if (event instanceof KeyboardEvent && event.repeat) event.preventDefault();
      });
    }
    if (words !== this.words) this.waitForReader();
    this.words = words;
    return nothing;
  }

  private pressed(at: number): void {
    const isRead = at - this.shownAt >= READ_MS;
    // A press that came too early was meant for something else, and so is the next of a hand that goes on. What one that
    // counts changes is not on the screen yet: another one still means the old words.
    this.waitForReader();
    if (isRead) this.press();
  }

  private waitForReader(): void {
    const { button } = this;
    clearTimeout(this.timer);
    cancelAnimationFrame(this.frame);
    this.shownAt = Number.POSITIVE_INFINITY;
    button?.setAttribute("aria-disabled", "true");
    // The frame that draws the words has been shown when the next one begins.
    this.frame = requestAnimationFrame(() => {
      this.shownAt = performance.now();
      this.timer = setTimeout(() => button?.removeAttribute("aria-disabled"), READ_MS);
    });
  }
}

/** Stands in the button's tag, in place of `@click`. `words`: what the button says now. */
export const steadyPress = directive(SteadyPress);

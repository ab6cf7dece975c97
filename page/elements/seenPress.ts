// A press counts only on what has been on the screen, under the finger, for long enough to be seen: what has just opened
// there was not meant, nor were words that have just changed. One that came too early starts the wait anew, for the hand
// still goes on with what it did before; only Silence never waits for that. Keys and a mouse's single clicks count at once.
import { nothing } from "lit-html";
import { Directive, directive, type ElementPart } from "lit-html/directive.js";
import { isNear } from "./doubleTap.ts";

/** To see that something else lies under the finger. */
const SEEN_MS = 300;
/** To read what a button says now. */
const READ_MS = 500;

/** Since when something has been on the screen. */
class Sight {
  /** On the clock of events. Not yet while it is infinite. */
  private sinceMs = Number.NEGATIVE_INFINITY;
  private frame = 0;

  /** It is drawn anew: the frame that does so has been shown when the next one begins. */
  renew(shown?: () => void): void {
    cancelAnimationFrame(this.frame);
    this.sinceMs = Number.POSITIVE_INFINITY;
    this.frame = requestAnimationFrame(() => {
      this.sinceMs = performance.now();
      shown?.();
    });
  }

  hadLasted(ms: number, at: number): boolean {
    return at - this.sinceMs >= ms;
  }
}

const isUrgent = (control: Element | null): boolean => control?.matches("[data-urgent]") ?? false;

// What has just opened -------------------------------------------------------------------------------------------------

const CONTROLS = "button, a, input, select, summary, [role=button]";

/** A press on a field's label is one on the field. */
const controlOf = (target: EventTarget | null): Element | null =>
  target instanceof Element ? (target.closest("label") ?? target.closest(CONTROLS)) : null;

const meantBy = (target: EventTarget | null): EventTarget | null => controlOf(target) ?? target;

/** Three seconds, and longer on a page that is held up: what a press opens has come by then. */
const WATCHED_FRAMES = 180;

/** Where a press began, and what has come there since. */
class PressedSpot {
  private readonly at: { readonly x: number; readonly y: number };
  private readonly meant: EventTarget | null;
  private there: EventTarget | null;
  private readonly sight = new Sight();
  private framesLeft = WATCHED_FRAMES;

  constructor({ target, clientX: x, clientY: y }: MouseEvent) {
    this.at = { x, y };
    this.meant = meantBy(target);
    this.there = this.lying();
  }

  end(): void {
    this.framesLeft = 0;
  }

  /** From the end of the press on: what it opens comes now. */
  watch(): void {
    requestAnimationFrame(() => {
      if (this.framesLeft === 0) return;
      this.framesLeft -= 1;
      this.look();
      this.watch();
    });
  }

  /** Not always what is meant: a finger may miss that by some pixels. */
  private lying(): EventTarget | null {
    return meantBy(document.elementFromPoint(this.at.x, this.at.y));
  }

  private look(): void {
    const there = this.lying();
    if (there !== this.there) this.sight.renew();
    this.there = there;
  }

  /** Whoever misses a button, and hits it at once, finds what they pressed first still where it was. */
  isUnseen(event: MouseEvent): boolean {
    const control = controlOf(event.target);
    if (this.framesLeft === 0 || control === null || control === this.meant || !isNear(this.at, event)) return false;
    this.look();
    if (this.sight.hadLasted(SEEN_MS, event.timeStamp)) return false;
    // Of a hand that means what is urgent one press is lost at the most.
    if (isUrgent(control)) this.end();
    else this.sight.renew();
    return true;
  }
}

/** For the whole page. */
export function heedOnlySeen(): void {
  let spot: PressedSpot | null = null;
  /** Of the press that goes on, unless it is void. */
  let pressed: PressedSpot | null = null;
  let byMouse = false;
  let isVoid = false;
  const begun = (event: MouseEvent) => {
    if (!spot?.isUnseen(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    // A slider moves before there is a click: it hears that the touch was none of its own.
    event.target?.dispatchEvent(new PointerEvent("pointercancel"));
    isVoid = true;
    pressed = null;
  };
  const hear = <K extends keyof WindowEventMap>(kind: K, heard: (event: WindowEventMap[K]) => void) =>
    window.addEventListener(kind, heard, true);
  hear("pointerdown", (event) => {
    byMouse = event.pointerType === "mouse";
    isVoid = false;
    pressed = new PressedSpot(event);
    if (!byMouse) begun(event);
  });
  // The system counts a mouse's clicks. After a touch this comes as well.
  hear("mousedown", (event) => {
    if (byMouse && event.detail > 1) begun(event);
  });
  // The touch scrolls.
  hear("pointercancel", () => {
    isVoid = false;
  });
  // For who hears touches.
  hear("touchstart", (event) => {
    if (isVoid) event.stopImmediatePropagation();
  });
  hear("click", (event) => {
    // Keys and scripts press nothing by chance.
    if (event.detail === 0 || !event.isTrusted) return;
    if (pressed) {
      // A touch ends on what lies there by now, though it began on something else.
      isVoid = pressed.isUnseen(event);
      spot?.end();
      spot = pressed;
      spot.watch();
      // A label's click is followed by one on its field.
      pressed = null;
    }
    if (!isVoid) return;
    isVoid = false;
    event.preventDefault();
    event.stopImmediatePropagation();
  });
}

// A button whose words change ------------------------------------------------------------------------------------------

type Press = () => void;

class SteadyPress extends Directive {
  private button: Element | null = null;
  private words = "";
  private press: Press = () => {};
  private readonly sight = new Sight();
  private timer: ReturnType<typeof setTimeout> | undefined;

  render(_words: string, _press: Press): unknown {
    return nothing;
  }

  override update({ element }: ElementPart, [words, press]: [string, Press]): unknown {
    this.press = press;
    if (this.button === null) {
      this.button = element;
      element.addEventListener("click", ({ timeStamp }) => this.pressed(timeStamp));
      // A held key presses again and again.
      element.addEventListener("keydown", (event) => {
        if (event instanceof KeyboardEvent && event.repeat) event.preventDefault();
      });
    }
    if (words !== this.words) this.waitForReader();
    this.words = words;
    return nothing;
  }

  private pressed(at: number): void {
    const isRead = this.sight.hadLasted(READ_MS, at);
    // What a press that counts changes is not on the screen yet: another one still means the old words.
    if (isRead || !isUrgent(this.button)) this.waitForReader();
    if (isRead) this.press();
  }

  private waitForReader(): void {
    const { button } = this;
    clearTimeout(this.timer);
    button?.setAttribute("aria-disabled", "true");
    this.sight.renew(() => {
      this.timer = setTimeout(() => button?.removeAttribute("aria-disabled"), READ_MS);
    });
  }
}

/** Stands in the button's tag, in place of `@click`. `words`: what the button says now. */
export const steadyPress = directive(SteadyPress);

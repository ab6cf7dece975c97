// A finger held on a row. The click that follows it means nothing.
import { nothing } from "lit-html";
import { AsyncDirective, directive } from "lit-html/async-directive.js";
import type { ElementPart } from "lit-html/directive.js";

/** As on the chart. */
const HOLD_MS = 600;
const MOVED_PX = 10;

/** Of the whole page: one finger holds one thing. */
let pending: ReturnType<typeof setTimeout> | undefined;

class LongPress extends AsyncDirective {
  private held: () => void = () => {};
  private listening: AbortController | null = null;
  private element: HTMLElement | null = null;

  render(_held: () => void): unknown {
    return nothing;
  }

  override update({ element }: ElementPart, [held]: [() => void]): unknown {
    this.held = held;
    this.element = element as HTMLElement;
    this.listen();
    return nothing;
  }

  private listen(): void {
    const { element } = this;
    if (this.listening || !element) return;
    this.listening = new AbortController();
    const { signal } = this.listening;
    let start: PointerEvent | null = null;
    let wasLong = false;
    const cancel = () => {
      if (start) clearTimeout(pending);
      start = null;
    };
    element.addEventListener("contextmenu", (event) => event.preventDefault(), { signal });
    element.addEventListener(
      "pointerdown",
      (event) => {
        clearTimeout(pending);
        wasLong = false;
        start = event.isPrimary && event.button === 0 ? event : null;
        if (!start) return;
        pending = setTimeout(() => {
          wasLong = true;
          this.held();
        }, HOLD_MS);
      },
      { signal },
    );
    element.addEventListener(
      "pointermove",
      ({ clientX, clientY }) => {
        if (start && Math.hypot(clientX - start.clientX, clientY - start.clientY) > MOVED_PX) cancel();
      },
      { signal },
    );
    for (const end of ["pointerup", "pointercancel", "pointerleave"] as const) {
      element.addEventListener(end, cancel, { signal });
    }
    const drop = (event: Event) => {
      if (!wasLong) return;
      wasLong = false;
      event.preventDefault();
      event.stopImmediatePropagation();
    };
    element.addEventListener("click", drop, { signal, capture: true });
  }

  protected override disconnected(): void {
    this.listening?.abort();
    this.listening = null;
  }

  protected override reconnected(): void {
    this.listen();
  }
}

/** Stands in the tag of a row. */
export const longPress = directive(LongPress);

// A finger held on a row. The click that follows it means nothing.
import { nothing } from "lit-html";
import { AsyncDirective, directive } from "lit-html/async-directive.js";
import type { ElementPart } from "lit-html/directive.js";

/** As on the chart. */
const HOLD_MS = 600;
const MOVED_PX = 10;

/** Of the whole page: one finger holds one thing. */
let pending: ReturnType<typeof setTimeout> | undefined;

/** Also hears of a finger that was lifted in time while the page was too busy for its clock. */
export function onLongPress(element: EventTarget, held: () => void, signal: AbortSignal): void {
  let start: PointerEvent | null = null;
  let wasLong = false;
  const cancel = () => {
    if (start) clearTimeout(pending);
    start = null;
  };
  const hold = () => {
    cancel();
    wasLong = true;
    held();
  };
  const hear = (type: string, run: (event: PointerEvent) => void, capture = false) =>
    element.addEventListener(type, (event) => run(event as PointerEvent), { signal, capture });
  hear("contextmenu", (event) => event.preventDefault());
  hear("pointerdown", (event) => {
    clearTimeout(pending);
    wasLong = false;
    start = event.isPrimary && event.button === 0 ? event : null;
    if (start) pending = setTimeout(hold, HOLD_MS);
  });
  hear("pointermove", ({ clientX, clientY }) => {
    if (start && Math.hypot(clientX - start.clientX, clientY - start.clientY) > MOVED_PX) cancel();
  });
  hear("pointerup", ({ timeStamp }) => {
    if (start && timeStamp - start.timeStamp >= HOLD_MS) hold();
    else cancel();
  });
  for (const end of ["pointercancel", "pointerleave"]) hear(end, cancel);
  const drop = (event: Event) => {
    if (!wasLong) return;
    wasLong = false;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  hear("click", drop, true);
}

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
    onLongPress(element, () => this.held(), this.listening.signal);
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

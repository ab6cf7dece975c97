// What the system's Back does: the back gesture or key, or Escape, runs the newest handler that is on.

type Handler = () => void;

const handlers: Handler[] = [];

/** The browser's history holds one entry of ours while Back has something to do here. */
let isHeld = false;

function hold(): void {
  if (isHeld || handlers.length === 0) return;
  isHeld = true;
  history.pushState(history.state, "");
}

/** Answers whether there was one to run. A handler that stays on is run again by the next Back. */
function runBack(): boolean {
  const newest = handlers.at(-1);
  newest?.();
  return newest !== undefined;
}

/** Puts a handler on top. Answers how to take it off. */
export function pushBack(handler: Handler): () => void {
  const own = () => handler();
  handlers.push(own);
  hold();
  return () => {
    const at = handlers.indexOf(own);
    if (at >= 0) handlers.splice(at, 1);
  };
}

/** A card, a menu or a question that Back would close. */
export const isAnythingOpen = (): boolean => handlers.length > 0;

/** A handler that is switched on while its card or menu shows. */
export class BackStep {
  private readonly handler: Handler;
  private release: (() => void) | null = null;

  constructor(handler: Handler) {
    this.handler = handler;
  }

  set(on: boolean): void {
    if (on === (this.release !== null)) return;
    this.release?.();
    this.release = on ? pushBack(this.handler) : null;
  }
}

if (typeof window !== "undefined") {
  window.addEventListener("popstate", () => {
    if (!isHeld) return;
    isHeld = false;
    // Everything was closed otherwise since: this Back is meant for the page itself.
    if (runBack()) hold();
    else history.back();
  });
  window.addEventListener("keydown", (event) => {
    if (event.key === "Escape" && !event.defaultPrevented && !event.isComposing && runBack()) event.preventDefault();
  });
}

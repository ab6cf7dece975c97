// What the system's Back does: the back gesture or key, or Escape, runs the newest handler that is on.

type Handler = () => void;

const handlers: Handler[] = [];

/**
 * How many entries of this page lie under the present one in the browser's history. One is enough for a Back to be heard
 * and the page to stay. Each entry keeps its own number.
 */
let depth = 0;

/** An entry keeps its number when the page is loaded anew. */
function keptDepth(): number | null {
  const kept: unknown = history.state;
  return typeof kept === "number" ? kept : null;
}

function hold(): void {
  if (depth > 0 || handlers.length === 0) return;
  history.replaceState(0, "");
  depth = 1;
  history.pushState(depth, "");
}

/** The number of the entry that the browser has come to. */
function arrivedAt(): number {
  const kept = keptDepth();
  if (kept !== null) return kept;
  if (location.hash === "") return 0;
  // A link that was followed in the open page: a new entry above the others, and nobody went back.
  history.replaceState(depth + 1, "");
  return depth + 1;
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
  depth = keptDepth() ?? 0;
  window.addEventListener("popstate", () => {
    const before = depth;
    depth = arrivedAt();
    if (depth >= before) return;
    // Everything was closed otherwise since: this Back is meant for the page itself.
    if (runBack()) hold();
    else history.back();
  });
  window.addEventListener("keydown", (event) => {
    if (event.key === "Escape" && !event.defaultPrevented && !event.isComposing && runBack()) event.preventDefault();
  });
}

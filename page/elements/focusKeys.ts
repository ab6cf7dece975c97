// The keys that move the focus among the buttons of a group, round its ends.

type Step = (at: number, count: number) => number;
type FocusKeys = Readonly<Record<string, Step>>;

const next: Step = (at, count) => (at + 1) % count;
const before: Step = (at, count) => (at <= 0 ? count : at) - 1;

export const ACROSS: FocusKeys = { ArrowRight: next, ArrowLeft: before };
export const DOWN: FocusKeys = { ArrowDown: next, ArrowUp: before };
export const TO_ENDS: FocusKeys = { Home: () => 0, End: (_at, count) => count - 1 };

/** Answers the button that has the focus now; nothing where the key is none of these. */
export function moveFocus(event: KeyboardEvent, keys: FocusKeys, buttons: Iterable<HTMLElement>): HTMLElement | null {
  const step = keys[event.key];
  const all = [...buttons];
  if (!step || all.length === 0) return null;
  event.preventDefault();
  const at = all.findIndex((button) => button.matches(":focus"));
  const focused = all[step(at, all.length)] ?? null;
  focused?.focus();
  return focused;
}

/** For a group of radio buttons: the arrow keys choose the next one. */
export function chooseByKeys(event: KeyboardEvent): void {
  const group = event.currentTarget;
  if (!(group instanceof HTMLElement)) return;
  moveFocus(event, { ...ACROSS, ...DOWN }, group.querySelectorAll<HTMLElement>("[role=radio]"))?.click();
}

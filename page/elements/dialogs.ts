// Small cards over the page: a question, a choice, a form. Back, Escape and a touch beside them close them.
import { html, nothing } from "lit-html";
import { pushBack } from "../run/backStack.ts";
import { View } from "./view.ts";

export interface DialogOptions {
  /** Its heading, which also names it to a screen reader. */
  readonly title: string;
  readonly content: () => unknown;
  /** Called once, however it closes. */
  readonly closed?: () => void;
  readonly className?: string;
}

export interface Dialog {
  readonly view: View;
  close(): void;
}

let layer: HTMLElement | null = null;

/** Where dialogs stand; the page's layout says it once. */
export function setDialogLayer(element: HTMLElement): void {
  layer = element;
}

/** The focus moves into the card and stays there; when it closes it goes back to where it was. */
export function openDialog({ title, content, closed, className = "" }: DialogOptions): Dialog {
  const host = layer ?? document.body;
  const before = document.activeElement;
  const view = new View(() => html`<h2>${title}</h2>${content()}`);
  const { root } = view;
  root.className = `qm-card ${className}`.trim();
  root.setAttribute("role", "dialog");
  root.setAttribute("aria-modal", "true");
  root.setAttribute("aria-label", title);
  root.tabIndex = -1;

  const beside = (event: PointerEvent) => {
    if (event.target instanceof Element && event.target.classList.contains("qm-scrim")) close();
  };
  let isOpen = true;
  function close(): void {
    if (!isOpen) return;
    isOpen = false;
    releaseBack();
    host.removeEventListener("pointerdown", beside);
    view.close();
    root.remove();
    if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true });
    closed?.();
  }
  const releaseBack = pushBack(close);
  host.addEventListener("pointerdown", beside);
  root.addEventListener("keydown", keepFocus);
  view.drawNow();
  host.append(root);
  root.focus({ preventScroll: true });
  return { view, close };
}

const FOCUSABLE = "a[href], button:not(:disabled), input:not(:disabled), select, textarea, [tabindex='0']";

/** Tab goes round within the card. */
function keepFocus(event: KeyboardEvent): void {
  if (event.key !== "Tab" || !(event.currentTarget instanceof HTMLElement)) return;
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (stop) => stop.offsetWidth > 0,
  );
  const [first] = stops;
  const last = stops.at(-1);
  const leaving = event.shiftKey ? first : last;
  const isOutside = document.activeElement === event.currentTarget && event.shiftKey;
  if (document.activeElement !== leaving && !isOutside) return;
  event.preventDefault();
  (event.shiftKey ? last : first)?.focus();
}

export interface Question {
  readonly title: string;
  readonly lead?: string;
  readonly yes: string;
  readonly no: string;
  /** What "yes" does cannot be undone. */
  readonly danger?: boolean;
}

/** Closing it in any other way is a no. */
export function confirmDialog({ title, lead, yes, no, danger = false }: Question): Promise<boolean> {
  return new Promise((resolve) => {
    const answer = (agreed: boolean) => () => {
      resolve(agreed);
      dialog.close();
    };
    const dialog = openDialog({
      title,
      closed: () => resolve(false),
      content: () => html`
        ${lead === undefined ? nothing : html`<p>${lead}</p>`}
        <div class="qm-actions">
          <button type="button" class="qm-button" @click=${answer(false)}>${no}</button>
          <button type="button" class=${danger ? "qm-button danger" : "qm-button primary"} @click=${answer(true)}>${yes}</button>
        </div>
      `,
    });
  });
}

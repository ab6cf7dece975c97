// Small cards over the page: a question, a choice, a form. Back, Escape and a touch beside them close them.
import { html, nothing } from "lit-html";
import { t, type Worded, worded } from "../../src/i18n/index.ts";
import { pushBack } from "../run/backStack.ts";
import { View } from "./view.ts";

export interface DialogOptions {
  /** Its heading, which also names it to a screen reader unless it has a `name`. */
  readonly title: Worded;
  readonly name?: string;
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
const open = new Set<() => void>();

/** Whoever they were put to is not there any more. A question stays unanswered. */
export function closeDialogs(): void {
  for (const close of [...open]) close();
}

/** Where dialogs stand; the page's layout says it once. */
export function setDialogLayer(element: HTMLElement): void {
  layer = element;
}

/**
 * The focus moves into the card, to what is marked with `data-focus`, and stays there; when the card closes it goes back
 * to where it was.
 */
export function openDialog({ title, name, content, closed, className = "" }: DialogOptions): Dialog {
  const host = layer ?? document.body;
  const before = document.activeElement;
  const view = new View(() => {
    const words = worded(title);
    root.setAttribute("aria-label", name ?? words);
    return html`<h2>${words}</h2>${content()}`;
  });
  const { root } = view;
  root.className = `qm-card ${className}`.trim();
  root.setAttribute("role", "dialog");
  root.setAttribute("aria-modal", "true");
  root.tabIndex = -1;

  // The whole touch is over by then: on a scrim that goes with its beginning, the rest of it would press what lies below.
  const beside = ({ target }: Event) => {
    if (target instanceof Element && target.classList.contains("qm-scrim")) close();
  };
  let isOpen = true;
  function close(): void {
    if (!isOpen) return;
    isOpen = false;
    open.delete(close);
    releaseBack();
    host.removeEventListener("click", beside);
    view.close();
    root.remove();
    if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true });
    closed?.();
  }
  open.add(close);
  const releaseBack = pushBack(close);
  host.addEventListener("click", beside);
  root.addEventListener("keydown", keepFocus);
  view.drawNow();
  host.append(root);
  const marked = root.querySelector<HTMLElement>("[data-focus]");
  (marked ?? root).focus({ preventScroll: true });
  // Words are read from their beginning, but a field must be seen by whoever came to fill it in.
  if (marked?.matches("input, select, textarea"))
    (marked.closest("label") ?? marked).scrollIntoView({ block: "nearest" });
  return { view, close };
}

const FOCUSABLE = "a[href], button:not(:disabled), input:not(:disabled), select, textarea, [tabindex='0']";

/** Tab goes round within the card. */
export function keepFocus(event: KeyboardEvent): void {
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
  /** Stands under the lead. */
  readonly body?: () => unknown;
  readonly yes: string;
  /** "Cancel" unless it is given; null: there is nothing to refuse. */
  readonly no?: string | null;
  /** What "yes" does cannot be undone. */
  readonly danger?: boolean;
  /** A third way, which is neither: it runs once the card has closed. */
  readonly also?: { readonly label: string; readonly run: () => void };
  /** Takes the question back. */
  readonly signal?: AbortSignal;
  /** Which button has the focus: "yes", but "no" where there is danger, so that a key held down agrees to nothing. */
  readonly focus?: "yes" | "no";
}

/** Answers null when nobody said yes or no: the card was left, the third way was taken or the question taken back. */
export function confirmDialog(question: Question): Promise<boolean | null> {
  const { title, lead, body, yes, no = t("chrome.cancel"), danger = false, also, signal } = question;
  const { focus = danger ? "no" : "yes" } = question;
  if (signal?.aborted) return Promise.resolve(null);
  return new Promise((resolve) => {
    let answer: boolean | null = null;
    const agree = (agreed: boolean) => () => {
      answer = agreed;
      dialog.close();
    };
    const takeThird = () => {
      dialog.close();
      also?.run();
    };
    const takeBack = () => dialog.close();
    const dialog = openDialog({
      title,
      className: "qm-question",
      closed: () => {
        signal?.removeEventListener("abort", takeBack);
        resolve(answer);
      },
      content: () => html`
        ${lead === undefined ? nothing : html`<p>${lead}</p>`} ${body?.()}
        <div class="qm-actions">
          ${also ? html`<button type="button" class="qm-button" @click=${takeThird}>${also.label}</button>` : nothing}
          ${
            no === null
              ? nothing
              : html`<button type="button" class="qm-button" ?data-focus=${focus === "no"} @click=${agree(false)}>
                  ${no}
                </button>`
          }
          <button
            type="button"
            class=${danger ? "qm-button danger" : "qm-button primary"}
            ?data-focus=${focus === "yes"}
            @click=${agree(true)}
          >
            ${yes}
          </button>
        </div>
      `,
    });
    signal?.addEventListener("abort", takeBack);
  });
}

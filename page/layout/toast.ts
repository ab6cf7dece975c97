// A passing message at the bottom of the chart, with at most one button. A newer one takes its place.
import { html, nothing } from "lit-html";
import { View } from "../elements/view.ts";
import type { PageLayout } from "./pageLayout.ts";

export interface ToastOptions {
  readonly tone?: "info" | "warn";
  readonly action?: { readonly words: string; readonly run: () => void };
  /**
   * Replaces the reckoned time altogether, the least time included.
   */
  readonly ms?: number;
}

/** Long enough to read twice. */
const LEAST_MS = 4000;
/**
 * Comes on top of the least time: 50 letters stay for 4000 + 60 * 50 = 7000 ms.
 */
const PER_LETTER_MS = 60;

export class Toaster {
  private words = "";
  private options: ToastOptions = {};
  private timer: ReturnType<typeof setTimeout> | undefined;
  private readonly view = new View(() => this.template());

  constructor(layout: PageLayout) {
    this.view.root.className = "qm-toast-slot";
    this.view.root.setAttribute("role", "status");
    layout.parts.shell.append(this.view.root);
  }

  /** Answers how to take it away early. */
  show(words: string, options: ToastOptions = {}): () => void {
    // Without this the timer of the message before would take the new one away too soon.
    clearTimeout(this.timer);
    this.words = words;
    this.options = options;
    this.timer = setTimeout(() => this.hide(), options.ms ?? LEAST_MS + PER_LETTER_MS * words.length);
    this.view.draw();
    const { timer } = this;
    // The timer also tells whose message is showing: once a newer `show` has set its own, this
    // does nothing.
    return () => {
      if (this.timer === timer) this.hide();
    };
  }

  /**
   * Empty words are what makes the template draw nothing; the slot itself stays in the shell for
   * the next message.
   */
  private hide(): void {
    clearTimeout(this.timer);
    this.words = "";
    this.view.draw();
  }

  private template(): unknown {
    if (this.words === "") return nothing;
    const { action, tone = "info" } = this.options;
    // Hides first, so that a message which `run` shows is not taken away with this one.
    const press = () => {
      this.hide();
      action?.run();
    };
    const button = action
      ? html`<button type="button" class="qm-link" @click=${press}>${action.words}</button>`
      : nothing;
    return html`<div class="qm-toast" data-tone=${tone}><span>${this.words}</span>${button}</div>`;
  }
}

// What a screen says about the action just taken, and the running of such an action: once at a time, its outcome in words.
import { html } from "lit-html";
import { ref } from "lit-html/directives/ref.js";
import type { StandingOutcome } from "../model/outcome.ts";

export interface StatusAction {
  readonly words: string;
  readonly run: () => void;
}

export class StatusLine {
  private readonly changed: () => void;
  private words: unknown = "";
  private isError = false;
  private actions: readonly StatusAction[] = [];
  /** An action runs: its screen disables what would start another. */
  busy = false;
  /** An action just ended, or could not begin: its user waits to read how. */
  private isAwaited = false;

  /** `changed` draws the screen that holds the line. */
  constructor(changed: () => void) {
    this.changed = changed;
  }

  /** Words may hold nodes, as `richText` gives them, or be worded at each drawing. */
  say(words: unknown, actions: readonly StatusAction[] = []): void {
    this.show(words, actions, false);
  }

  fail(words: unknown, actions: readonly StatusAction[] = []): void {
    this.show(words, actions, true);
  }

  clear(): void {
    this.show("", [], false);
  }

  end(outcome: StandingOutcome | undefined, failed: string): void {
    this.busy = false;
    this.isAwaited = true;
    if (outcome && !outcome.ok) this.fail(outcome.message ?? failed);
    else this.say(outcome?.message ?? "");
  }

  /** It stands in the page while it is empty too: a screen reader tells only the changes of a region that it knows. */
  line(): unknown {
    const buttons = this.actions.map(
      ({ words, run }) => html` <button type="button" class="qm-link" @click=${run}>${words}</button>`,
    );
    const drawn = (line?: Element) => {
      if (!line || !this.isAwaited) return;
      this.isAwaited = false;
      // It may stand below the edge of a low panel. Its words are drawn after it.
      if (this.words !== "") queueMicrotask(() => line.scrollIntoView({ block: "nearest" }));
    };
    const { isError } = this;
    const words = typeof this.words === "function" ? this.words() : this.words;
    return html`<p class="qm-status" role="status" ?data-error=${isError} ${ref(drawn)}>${words}${buttons}</p>`;
  }

  private show(words: unknown, actions: readonly StatusAction[], isError: boolean): void {
    this.words = words;
    this.actions = actions;
    this.isError = isError;
    if (isError) this.isAwaited = true;
    this.changed();
  }
}

/**
 * Runs what a button starts, unless something still runs. `failed` is said when it throws, and when it is refused
 * without words of its own. Answers whether it went well.
 */
export async function runAction(
  line: StatusLine,
  { doing = "", failed }: { readonly doing?: string; readonly failed: string },
  run: () => Promise<StandingOutcome | undefined>,
): Promise<boolean> {
  if (line.busy) return false;
  line.busy = true;
  line.say(doing);
  let outcome: StandingOutcome | undefined;
  try {
    outcome = await run();
  } catch (error) {
    console.warn(`${failed}`, error);
    outcome = { ok: false };
  }
  line.end(outcome, failed);
  return outcome?.ok ?? true;
}

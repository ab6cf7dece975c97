// A menu that opens over the main bar at its button; Back, Escape and a press beside it close it.
import { html, nothing } from "lit-html";
import { Listeners } from "../../storage/listeners.ts";
import { DOWN, moveFocus, TO_ENDS } from "../elements/focusKeys.ts";
import { type IconName, icon } from "../elements/icon.ts";
import { View } from "../elements/view.ts";
import { BackStep } from "../run/backStack.ts";

export interface MenuEntry {
  readonly icon: IconName;
  readonly title: string;
  readonly sub?: string;
  readonly danger?: boolean;
  /** A line above it. */
  readonly apart?: boolean;
  /** An entry whose guard fails does nothing and leaves the menu open. */
  readonly guard?: () => boolean;
  readonly run: () => void;
}

/** Those that are not there now may stand in the list as nothing. */
export type MenuEntries = readonly (MenuEntry | null | false | undefined)[];

export interface MenuContent {
  /** For screen readers. */
  readonly label: () => string;
  /**
   * Asked anew at each drawing, so the list may differ from one to the next.
   */
  readonly entries: () => MenuEntries;
  readonly foot?: () => unknown;
}

export class BarMenu {
  private readonly content: MenuContent;
  /**
   * The first drawing waits for the next frame, when the constructor has set `content`, which the
   * template reads.
   */
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  readonly toggled = new Listeners<void>();
  private readonly back = new BackStep(() => this.close());
  private opener: Element | null = null;
  /**
   * Kept in a field because removing the listener takes the very function that was added. Presses
   * on the opener are left out: closing here would make the click that follows open the menu
   * again.
   */
  private readonly beside = (event: Event) => {
    const { target } = event;
    if (target instanceof Node && !this.root.contains(target) && !this.opener?.contains(target)) this.close();
  };

  constructor(content: MenuContent) {
    this.content = content;
    this.root.className = "qm-menu";
    this.root.setAttribute("role", "menu");
    this.root.hidden = true;
    // The items are looked up at each key, since a drawing may have changed them.
    this.root.addEventListener("keydown", (event) => void moveFocus(event, { ...DOWN, ...TO_ENDS }, this.items()));
  }

  get isOpen(): boolean {
    return !this.root.hidden;
  }

  /** To be called when it would hold something else. */
  draw(): void {
    this.view.draw();
  }

  toggle(opener: Element): void {
    if (this.isOpen) this.close();
    else this.open(opener);
  }

  /**
   * The order matters: a hidden element takes no focus, and the first item can be found only once
   * the entries are drawn, hence `drawNow` and not `draw`.
   */
  private open(opener: Element): void {
    this.opener = opener;
    this.root.hidden = false;
    this.root.setAttribute("aria-label", this.content.label());
    this.view.drawNow();
    this.back.set(true);
    // Listens in the capture phase, so a press is heard even where an element further in stops it
    // from bubbling.
    window.addEventListener("pointerdown", this.beside, true);
    this.items()[0]?.focus({ preventScroll: true });
    this.toggled.tell();
  }

  /**
   * Does nothing when already closed, so `toggled` tells each closing once.
   */
  close(): void {
    if (!this.isOpen) return;
    // Asked before hiding, which can take the focus away from an item. Focus that is already
    // elsewhere stays there.
    const hadFocus = this.root.contains(document.activeElement);
    this.root.hidden = true;
    this.back.set(false);
    window.removeEventListener("pointerdown", this.beside, true);
    if (hadFocus && this.opener instanceof HTMLElement) this.opener.focus({ preventScroll: true });
    this.toggled.tell();
  }

  private items(): NodeListOf<HTMLElement> {
    return this.root.querySelectorAll<HTMLElement>("[role=menuitem]");
  }

  private template(): unknown {
    const entries = this.content.entries().filter((entry) => entry !== null && entry !== false && entry !== undefined);
    return html`${entries.map((entry) => this.entry(entry))}${this.content.foot?.() ?? nothing}`;
  }

  private entry({ icon: name, title, sub, danger = false, apart = false, guard, run }: MenuEntry): unknown {
    const choose = () => {
      if (guard && !guard()) return;
      // Closing comes first, so the focus is back on the opener before `run` starts and whatever
      // `run` focuses keeps it.
      this.close();
      run();
    };
    return html`${apart ? html`<hr />` : nothing}<button
        type="button"
        class="qm-choice"
        role="menuitem"
        ?data-danger=${danger}
        @click=${choose}
      >${icon(name)}<span>${title}${sub === undefined ? nothing : html`<small>${sub}</small>`}</span></button>`;
  }
}

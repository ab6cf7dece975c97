// The chart's menu of what can be done at a point.
import "./contextMenu.css";
import { t } from "../../../src/i18n/index.ts";
import { clamp } from "../../../src/numbers.ts";
import type { ChartMenuEntry } from "../../model/chartMenuEntry.ts";
import { BackStep } from "../../run/backStack.ts";

/** From the pressed point, and from the screen's edges. */
const OFFSET_PX = 4;
const EDGE_PX = 8;

/** Beside the point on the side that has room, and always within the edges. */
function placeAlong(point: number, size: number, room: number): number {
  // With 800 px of room, a card of 200 px at 700 would end at 904, past 792, so it goes before the
  // point, to 496.
  const after = point + OFFSET_PX;
  const start = after + size > room - EDGE_PX ? point - OFFSET_PX - size : after;
  // A card larger than the room would put the upper limit below the lower one; the inner maximum
  // then holds it at the near edge.
  return clamp(start, EDGE_PX, Math.max(EDGE_PX, room - EDGE_PX - size));
}

export class ChartContextMenu {
  /** To be placed in the page once. */
  readonly root = document.createElement("div");
  private readonly card = document.createElement("div");
  private readonly back = new BackStep(() => this.close());
  /**
   * What had the focus before the menu opened, and gets it back on closing.
   */
  private before: Element | null = null;

  /** `reopen`: the menu is asked for anew at another point of the window. */
  constructor(reopen: (x: number, y: number) => void) {
    const { root, card } = this;
    root.className = "qm-ctxmenu-backdrop";
    root.dataset.scrimless = "1";
    root.hidden = true;
    card.className = "qm-ctxmenu";
    card.setAttribute("role", "menu");
    root.append(card);
    const isOutside = ({ target }: Event) => !(target instanceof Node && card.contains(target));
    root.addEventListener("pointerdown", (event) => {
      if (!isOutside(event)) return;
      event.preventDefault();
      event.stopPropagation();
      // A right press is followed by its own menu event, which opens the menu there.
      if (event.button !== 2) this.close();
    });
    // Keeps the browser's own menu away over the card too. Closing first returns the focus, so
    // that the reopened menu remembers the same element again.
    root.addEventListener("contextmenu", (event) => {
      event.preventDefault();
      if (!isOutside(event)) return;
      this.close();
      reopen(event.clientX, event.clientY);
    });
    card.addEventListener("keydown", (event) => this.onKey(event));
    // The place is worked out once, on opening, and would not fit a window of another size.
    window.addEventListener("resize", () => this.close());
    window.addEventListener("blur", () => this.close());
  }

  get isOpen(): boolean {
    return !this.root.hidden;
  }

  get items(): HTMLButtonElement[] {
    return [...this.card.querySelectorAll<HTMLButtonElement>(".qm-ctxmenu-item")];
  }

  /** At a point of the window. */
  open(x: number, y: number, entries: readonly ChartMenuEntry[]): void {
    const { root, card } = this;
    // When an open menu is opened again, the focus may be on an item that is about to be removed,
    // so the earlier element is kept.
    if (!this.isOpen) this.before = document.activeElement;
    card.setAttribute("aria-label", t("cards.menu.chart"));
    card.replaceChildren(...entries.map((entry) => this.button(entry)));
    // Invisible but laid out: the card can be measured once the root is shown, without flashing up
    // in the wrong place.
    card.style.visibility = "hidden";
    card.style.translate = "0 0";
    root.hidden = false;
    this.back.set(true);
    // The point is given in the window, but the card is moved within the root, hence the root's
    // left and top are taken off.
    const { left, top, width, height } = root.getBoundingClientRect();
    const along = placeAlong(x - left, card.offsetWidth, width);
    const down = placeAlong(y - top, card.offsetHeight, height);
    card.style.translate = `${along}px ${down}px`;
    card.style.visibility = "";
    // Comes after the card is visible again, since an invisible element takes no focus.
    this.items[0]?.focus({ preventScroll: true });
  }

  close(): void {
    // Several listeners may close a menu that is closed already; they must not move the focus. The
    // root is hidden before the back step is told, so a call that comes back from there ends here.
    if (!this.isOpen) return;
    const { before } = this;
    this.root.hidden = true;
    this.back.set(false);
    this.card.replaceChildren();
    this.before = null;
    if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true });
  }

  onKey(event: KeyboardEvent): void {
    const { items } = this;
    // -1 when no item has the focus: ArrowDown then leads to the first, ArrowUp to the last. Among
    // three items, ArrowUp from 0 gives 2, and ArrowDown from 2 gives 0.
    const at = items.indexOf(document.activeElement as HTMLButtonElement);
    const targets: Readonly<Record<string, number>> = {
      ArrowDown: (at + 1) % items.length,
      ArrowUp: (at <= 0 ? items.length : at) - 1,
      Home: 0,
      End: items.length - 1,
    };
    const target = targets[event.key];
    // Tab closes the menu instead of moving within it; keys without a target pass on untouched.
    if (event.key !== "Tab" && target === undefined) return;
    event.preventDefault();
    event.stopPropagation();
    if (target === undefined) this.close();
    else items[target]?.focus();
  }

  private button({ label, icon, run }: ChartMenuEntry): HTMLButtonElement {
    const button = document.createElement("button");
    button.type = "button";
    button.className = "qm-ctxmenu-item";
    button.setAttribute("role", "menuitem");
    // Out of the Tab order, yet open to `focus()`, which the arrow keys use.
    button.tabIndex = -1;
    if (icon) {
      icon.classList.add("qm-ctxmenu-ico");
      icon.setAttribute("aria-hidden", "true");
      button.append(icon);
    }
    button.append(label);
    button.addEventListener("click", () => {
      // Closing first gives the focus back before the action runs, so that an action which moves
      // the focus has the last word.
      this.close();
      run();
    });
    return button;
  }
}

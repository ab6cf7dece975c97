// The bar at the bottom of the page, with the ways to everything else: each feature brings its own button.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../src/i18n/index.ts";
import { ACROSS, moveFocus } from "../elements/focusKeys.ts";
import { type IconName, icon } from "../elements/icon.ts";
import { View } from "../elements/view.ts";
import type { BarMenu } from "./barMenu.ts";
import type { PageLayout } from "./pageLayout.ts";
import "./mainBar.css";

/** The places of the buttons, in their order. */
const PLACES = ["aboard", "anchor", "social", "search", "menu"] as const;

export interface BarButtonLook {
  readonly icon: IconName;
  readonly words: string;
  /** What a screen reader says, where the words leave something out. */
  readonly label?: string;
  readonly tip?: string;
  /** A short word or a number; a plain dot where it is empty. */
  readonly badge?: string;
  /** What the button stands for is under way, or keeps watch. */
  readonly tone?: "active" | "armed";
  /** What it opens is open. A menu says that by itself. */
  readonly isOpen?: boolean;
}

export interface BarButton {
  readonly place: (typeof PLACES)[number];
  readonly look: () => BarButtonLook;
  readonly press: (button: Element) => void;
  /** One that `press` may open. */
  readonly menu?: BarMenu;
}

export class MainBar {
  private readonly layout: PageLayout;
  private readonly view = new View(() => this.template());
  private buttons: readonly BarButton[] = [];
  private readonly over: HTMLElement[] = [];

  /** It stands in the layout's foot. */
  constructor(layout: PageLayout) {
    this.layout = layout;
    this.view.root.className = "qm-main";
  }

  /** Shows the button from now on. Call `draw` when it would look otherwise. */
  add(button: BarButton): void {
    this.buttons = [...this.buttons, button].sort((a, b) => PLACES.indexOf(a.place) - PLACES.indexOf(b.place));
    if (button.menu) this.joinMenu(button.menu);
    if (!this.view.root.isConnected) this.layout.parts.foot.append(this.view.root);
    this.draw();
  }

  /** While it is open, the layout keeps it clear of the alarms and the readouts. */
  private joinMenu(menu: BarMenu): void {
    let close = () => {};
    menu.toggled.add(() => {
      close();
      close = menu.isOpen ? this.layout.openPopover({ element: menu.root }) : () => {};
      this.draw();
    });
  }

  /** Keeps a piece in sight over the buttons, on the same ground. */
  standOver(piece: HTMLElement): void {
    this.over.push(piece);
    this.draw();
  }

  draw(): void {
    this.view.draw();
  }

  closeMenus(but?: BarMenu): void {
    for (const { menu } of this.buttons) if (menu !== but) menu?.close();
  }

  private template(): unknown {
    return html`${this.over}
      <div class="qm-main-bar" role="toolbar" aria-label=${t("anchorConsole.taskMenu")} @keydown=${moveAlong}>
        ${repeat(
          this.buttons,
          ({ place }) => place,
          (button) => this.button(button),
        )}
      </div>
      ${this.buttons.map(({ menu }) => menu?.root ?? nothing)}`;
  }

  private button({ place, look, press, menu }: BarButton): unknown {
    const { icon: sign, words, label, tip = "", badge, tone = "", isOpen = false } = look();
    const pressed = ({ currentTarget }: Event) => {
      this.closeMenus(menu);
      if (currentTarget instanceof Element) press(currentTarget);
    };
    return html`<button
      type="button"
      class="qm-bar-button qm-bar-${place} ${tone}"
      aria-haspopup=${menu ? "menu" : nothing}
      aria-expanded=${menu ? isOpen || menu.isOpen : nothing}
      aria-label=${label ?? nothing}
      title=${tip}
      @click=${pressed}
    >${icon(sign)}<span>${words}</span>${badge === undefined ? nothing : html`<i>${badge}</i>`}</button>`;
  }
}

function moveAlong(event: KeyboardEvent): void {
  const bar = event.currentTarget;
  if (bar instanceof HTMLElement) moveFocus(event, ACROSS, bar.querySelectorAll("button"));
}

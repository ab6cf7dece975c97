// The menu: a list of pages, each with what it holds in a line, and each opened in the list's place.
import { html, type TemplateResult } from "lit-html";
import { type MessageKey, t, type Worded, wordsOf } from "../../../src/i18n/index.ts";
import { type IconName, icon } from "../../elements/icon.ts";
import { type Follow, View } from "../../elements/view.ts";
import type { BarButton } from "../../layout/mainBar.ts";
import type { TaskOptions, TaskPanel } from "../../layout/tasks.ts";
import "./settings.css";

export interface MenuPage {
  readonly name: string;
  readonly icon: IconName;
  readonly titleKey: MessageKey;
  /** Something there waits for the user: how many, or an empty text for a plain dot. */
  readonly badge?: () => string | null;
  /** What is chosen there now. */
  readonly summary: () => string;
  /** Gets the rows that lead to the pages under it. */
  readonly template: (pagesUnder: unknown) => TemplateResult;
  readonly follows: readonly Follow[];
  readonly opened?: () => void;
  readonly left?: () => void;
  /** It holds what the user made: such pages stand above the settings. */
  readonly isOwn?: boolean;
  /** The page that leads to it, in place of the menu's list. */
  readonly under?: string;
  /** Pages from anywhere that this one leads to, in this order, in place of those under it. */
  readonly leadsTo?: readonly string[];
  /** In place of `titleKey`, once it is open. */
  readonly title?: () => string;
  /** Whether the list has it when it is opened; always without this. */
  readonly isNeeded?: () => boolean;
  /** A button of its own opens it: it stands in no list. */
  readonly hasOwnButton?: boolean;
}

const ROOT = "menu";

export class MenuPages {
  private readonly tasks: TaskPanel;
  private readonly pages: MenuPage[] = [];
  private shown: View | null = null;

  constructor(tasks: TaskPanel) {
    this.tasks = tasks;
    tasks.addPage(ROOT, () => this.openList());
    tasks.onClose(ROOT, () => this.leave());
  }

  /** The way in, from the main bar. */
  readonly button: BarButton = {
    place: "menu",
    look: () => {
      const badge = this.pages.map((page) => page.badge?.() ?? null).find((one) => one !== null);
      return { icon: "menu", words: t("anchorConsole.menu"), ...(badge !== undefined && { badge }) };
    },
    press: () => this.openList(),
  };

  /** It stands in the menu in the order in which it was added. */
  add(page: MenuPage): void {
    const at = page.isOwn ? this.pages.filter(({ isOwn }) => isOwn).length : this.pages.length;
    this.pages.splice(at, 0, page);
    this.tasks.addPage(page.name, () => this.open(page));
    this.tasks.onClose(page.name, () => {
      this.leave();
      page.left?.();
    });
  }

  private openList(): void {
    const pages = this.pagesUnder(undefined);
    const follows = pages.flatMap((page) => page.follows);
    this.show(ROOT, () => t("menu.title"), new View(() => this.list(pages), { follows }));
  }

  /** `isLed`: a page that is not above it led here, and has it lead back. */
  private open(page: MenuPage, isLed = false): void {
    const pages = page.leadsTo
      ? page.leadsTo.flatMap((name) => this.pages.find((one) => one.name === name) ?? [])
      : this.pagesUnder(page.name);
    const follows = [page, ...pages].flatMap((one) => one.follows);
    const view = new View(() => page.template(this.list(pages, page.leadsTo !== undefined)), { follows });
    view.root.className = "qm-settings";
    const above = this.pages.find(({ name }) => name === page.under);
    const way = isLed ? this.tasks.wayHere : undefined;
    const back = way?.back ?? (above ? () => this.open(above) : () => this.openList());
    const backFrom =
      way?.backFrom ?? (page.hasOwnButton ? undefined : () => (above ? wordsOf(above.titleKey) : t("menu.title")));
    const title = () => page.title?.() ?? wordsOf(page.titleKey);
    this.show(page.name, title, view, backFrom === undefined ? {} : { back, backFrom });
    page.opened?.();
  }

  /** As it is opened: a row that came or went later would put another one under the finger. */
  private pagesUnder(name: string | undefined): readonly MenuPage[] {
    const isShown = ({ under, hasOwnButton, isNeeded }: MenuPage) =>
      under === name && !hasOwnButton && (isNeeded?.() ?? true);
    return this.pages.filter(isShown);
  }

  private show(name: string, title: Worded, view: View, parts?: Pick<TaskOptions, "back" | "backFrom">): void {
    view.drawNow();
    this.tasks.open(name, title, [view.root], { surface: "sheet", ...parts });
    // Whatever was shown before has heard that it was left.
    this.shown = view;
  }

  private leave(): void {
    this.shown?.close();
    this.shown = null;
  }

  private list(pages: readonly MenuPage[], isLed = false): unknown {
    const rows = pages.map(
      (page) => html`<li>
        <button type="button" class="qm-row qm-menu-row" @click=${() => this.open(page, isLed)}>
          ${icon(page.icon)}
          <span><strong>${wordsOf(page.titleKey)}</strong><span>${page.summary()}</span></span>
          ${icon("next")}
        </button>
      </li>`,
    );
    return html`<ul class="qm-rows">${rows}</ul>`;
  }
}

// The frame of the open task: a head with its title and buttons, and the body that the task fills.
import { html, nothing } from "lit-html";
import { t, type Worded, worded } from "../../src/i18n/index.ts";
import { View } from "../elements/view.ts";

export interface TaskPanelOwner {
  back(): void;
  /** Given what the button asks for. */
  fullscreen(on: boolean): void;
  close(): void;
}

export class TaskPanelFrame {
  readonly root = document.createElement("section");
  readonly body = document.createElement("div");
  private readonly owner: TaskPanelOwner;
  private readonly head = document.createElement("header");
  private readonly view = new View(() => this.header(), { root: this.head });

  title: Worded = "";
  private headField: HTMLElement | null = null;
  private isBackShown = false;
  private from: Worded | null = null;
  private mayFill = false;
  private fills = false;

  constructor(owner: TaskPanelOwner) {
    this.owner = owner;
    this.root.className = "qm-panel qm-task-panel collapsed";
    this.root.dataset.ui = "task-panel";
    this.root.setAttribute("role", "region");
    this.root.tabIndex = -1;
    this.head.className = "qm-header qm-task-header";
    this.body.className = "qm-task-body";
    this.root.append(this.head, this.body);
  }

  show(title: Worded, mayFill = false): void {
    this.title = title;
    this.headField = null;
    this.mayFill = mayFill;
    this.fills &&= mayFill;
    this.view.drawNow();
  }

  /** In place of the title, such as the field of a search. */
  setHeadField(field: HTMLElement | null): void {
    this.headField = field;
    this.view.drawNow();
  }

  /** `from`: the name of what the button leads back to. */
  setBack(shown: boolean, from: Worded | null = null): void {
    this.isBackShown = shown;
    this.from = from;
    this.view.drawNow();
  }

  setFullscreen(on: boolean): void {
    if (!this.mayFill) return;
    this.fills = on;
    this.view.drawNow();
  }

  /** Words the head anew. */
  draw(): void {
    this.view.draw();
  }

  /** Where the name of what the way back leads to has no room, the title takes its place. */
  fitHead(): void {
    const back = this.head.querySelector<HTMLElement>(".qm-task-back");
    const from = back?.querySelector<HTMLElement>(".qm-task-from");
    back?.removeAttribute("data-alone");
    if (back && from && from.offsetTop - back.offsetTop >= back.clientHeight - 1)
      back.toggleAttribute("data-alone", true);
  }

  /** Where a button that keeps in sight would cover the fields over it. `leastPx`: for it and a field. */
  markLow(leastPx: number): void {
    this.body.toggleAttribute("data-low", this.body.clientHeight < leastPx);
  }

  /** What stays in sight however low the panel gets. */
  firstRow(): Element | null {
    return this.body.querySelector("[data-least]") ?? this.body.firstElementChild;
  }

  private header(): unknown {
    const { owner } = this;
    const title = worded(this.title);
    const from = this.from === null ? null : worded(this.from);
    this.root.setAttribute("aria-label", title);
    const back = from === null ? t("chrome.back") : t("chrome.backTo", { name: from });
    const fill = this.fills ? t("chrome.backToChart") : t("chrome.fullscreen");
    const close = t("chrome.close");
    return html`
      <button
        type="button"
        class="qm-task-back qm-submenu-back-ico"
        ?hidden=${!this.isBackShown}
        aria-label=${back}
        title=${back}
        @click=${() => owner.back()}
      ><span aria-hidden="true">‹</span>${from === null ? nothing : html`<span class="qm-task-from">${from}</span>`}</button>
      <h2 class="qm-task-title" ?hidden=${this.headField !== null}>${title}</h2>
      ${this.headField ?? nothing}
      <div class="qm-task-actions">
        <button
          type="button"
          class="qm-sheet-close qm-task-fullscreen"
          ?hidden=${!this.mayFill}
          aria-label=${fill}
          title=${fill}
          aria-pressed=${this.fills}
          @click=${() => owner.fullscreen(!this.fills)}
        >⛶</button>
        <button type="button" class="qm-sheet-close" aria-label=${close} title=${close} @click=${() => owner.close()}>✕</button>
      </div>
    `;
  }
}

// Picking several rows of a list: which are picked, and the buttons and the bar that go with it.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import "./lists.css";

/** A further button of the bar. */
export interface SelectionAction {
  readonly words: (count: number) => string;
  readonly run: (ids: readonly string[]) => void;
}

export interface ListSelectionOptions {
  /** The list as it is now. */
  readonly ids: () => readonly string[];
  readonly changed: () => void;
  readonly onDelete: (ids: readonly string[]) => void;
  /** In place of "Delete". */
  readonly deleteWord?: () => string;
  readonly extra?: SelectionAction;
}

export class ListSelection {
  private readonly options: ListSelectionOptions;
  private readonly picked = new Set<string>();
  private isOn = false;

  constructor(options: ListSelectionOptions) {
    this.options = options;
  }

  get selecting(): boolean {
    return this.isOn;
  }

  /** In the list's order, without those that have gone meanwhile. */
  get selected(): readonly string[] {
    return this.options.ids().filter((id) => this.picked.has(id));
  }

  has(id: string): boolean {
    return this.picked.has(id);
  }

  /** An empty list has nothing to pick. */
  enter(id?: string): void {
    const ids = this.options.ids();
    if (ids.length === 0) return;
    this.isOn = true;
    if (id !== undefined && ids.includes(id)) this.picked.add(id);
    this.options.changed();
  }

  exit(): void {
    if (!this.isOn) return;
    this.isOn = false;
    this.picked.clear();
    this.options.changed();
  }

  toggle(id: string): void {
    if (!this.isOn || !this.options.ids().includes(id)) return;
    if (!this.picked.delete(id)) this.picked.add(id);
    this.options.changed();
  }

  /** Picks all, or none when all are picked. */
  toggleAll(): void {
    if (!this.isOn) return;
    const ids = this.options.ids();
    const isAll = this.selected.length === ids.length;
    this.picked.clear();
    if (!isAll) for (const id of ids) this.picked.add(id);
    this.options.changed();
  }

  /** Over the list. */
  head(): unknown {
    const total = this.options.ids().length;
    if (!this.isOn) {
      return html`<div class="qm-list-head">
        <button type="button" class="qm-link" ?disabled=${total === 0} @click=${() => this.enter()}>
          ${t("menu.select")}
        </button>
      </div>`;
    }
    const isAll = total > 0 && this.selected.length === total;
    return html`<div class="qm-list-head">
      <button type="button" class="qm-link" ?disabled=${total === 0} @click=${() => this.toggleAll()}>
        ${t(isAll ? "menu.selectNone" : "menu.selectAll")}
      </button>
      <button type="button" class="qm-link" @click=${() => this.exit()}>${t("chrome.cancel")}</button>
    </div>`;
  }

  /** Under the list, while rows are picked. */
  bar(): unknown {
    if (!this.isOn) return nothing;
    const { onDelete, extra, deleteWord } = this.options;
    const { selected } = this;
    const { length: n } = selected;
    return html`<div class="qm-list-bar">
      <span role="status">${t("chrome.selected", { n })}</span>
      ${
        extra
          ? html`<button type="button" class="qm-button" ?disabled=${n === 0} @click=${() => extra.run(selected)}>
              ${extra.words(n)}
            </button>`
          : nothing
      }
      <button type="button" class="qm-button danger" ?disabled=${n === 0} @click=${() => onDelete(selected)}>
        ${deleteWord?.() ?? t("chrome.delete")} (${n})
      </button>
    </div>`;
  }
}

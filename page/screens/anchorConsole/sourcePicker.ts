// Which GPS a position comes from: the one in use, and the list of all that could be.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import { type AnchorSource, sameSource, sourceKey } from "../../../src/watch/anchor/anchorSource.ts";
import { icon } from "../../elements/icon.ts";
import { View } from "../../elements/view.ts";
import type { SourceItem } from "../../model/anchor/anchoringFacts.ts";
import type { SourceOption } from "../../model/position/anchoringFix.ts";
import type { SourceChip } from "../anchoring/anchoringState.ts";

/**
 * The owner hands in the label, the items and the chosen key through `set`, and gets a key back
 * through `onChoose`. A press doesn't change `chosen` here: the mark moves when the owner calls
 * `set` again.
 */
export class SourcePicker {
  private readonly caption: () => string;
  private readonly onChoose: (key: string) => void;
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  private label = "";
  private chosen: string | null = null;
  private isBest = false;
  private items: readonly SourceItem[] = [];
  private age = "";
  private isOpen = false;

  constructor(caption: () => string, onChoose: (key: string) => void) {
    this.caption = caption;
    this.onChoose = onChoose;
    this.root.className = "qm-picker";
  }

  /** `best`: the chosen one is what the page would choose itself. */
  set(label: string, chosen: string | null, best: boolean, items: readonly SourceItem[]): void {
    this.label = label;
    this.chosen = chosen;
    this.isBest = best;
    this.items = items;
    // An open list closes when the new items leave nothing else to choose, since its button is
    // hidden then too.
    if (!this.hasOthers) this.isOpen = false;
    this.view.draw();
  }

  /** How old the position is, in words. */
  setAge(words: string): void {
    // The same words again cost no redraw.
    if (words === this.age) return;
    this.age = words;
    this.view.draw();
  }

  toggle(): void {
    if (this.isOpen) this.close();
    else this.open();
  }

  open(): void {
    // With nothing else to choose, the list stays closed even when asked to open.
    this.isOpen = this.hasOthers;
    this.view.draw();
  }

  close(): void {
    this.isOpen = false;
    this.view.draw();
  }

  private get hasOthers(): boolean {
    // With `chosen` null any item counts as another one. A single item "a" gives false when "a" is
    // chosen, and true when nothing is.
    return this.items.some(({ key }) => key !== this.chosen);
  }

  private template(): unknown {
    const { label, isOpen } = this;
    const value = this.isBest ? t("anchorTools.best", { name: label }) : label;
    return html`
      <div class="qm-picker-head">
        <span class="qm-picker-caption">${this.caption()}</span>
        <span class="qm-picker-value">${value} <small>${this.age}</small></span>
        <button
          type="button"
          class="qm-button qm-picker-change"
          ?hidden=${!this.hasOthers}
          aria-expanded=${isOpen}
          @click=${() => this.toggle()}
        >${t(isOpen ? "anchorTools.keep" : "anchorTools.change")}</button>
      </div>
      <div class="qm-picker-list" role="listbox" aria-label=${this.caption()} ?hidden=${!isOpen}>
        ${repeat(
          isOpen ? this.items : [],
          ({ key }) => key,
          (item, i) => this.option(item, this.items[i - 1]?.group ?? ""),
        )}
      </div>
    `;
  }

  /**
   * A heading stands wherever the group differs from that of the item before, so items of one
   * group must follow each other: A, A, B gives two headings, but A, B, A gives three.
   */
  private option({ key, title, detail, group }: SourceItem, groupBefore: string): unknown {
    const choose = () => {
      // The list closes with the pressed option in it, so the focus goes to the change button,
      // without scrolling the page. The owner is told last, after the picker has settled.
      this.close();
      this.root.querySelector<HTMLElement>(".qm-picker-change")?.focus({ preventScroll: true });
      this.onChoose(key);
    };
    return html`
      ${group !== "" && group !== groupBefore ? html`<h3 class="qm-picker-group">${group}</h3>` : nothing}
      <button type="button" class="qm-choice" role="option" aria-selected=${key === this.chosen} @click=${choose}>
        <span>${title}<small>${detail}</small></span>
        ${key === this.chosen ? icon("check") : nothing}
      </button>
    `;
  }
}

/** This device's own GPS has no key of its own in the watch. */
const keyOf = (source: AnchorSource): string => sourceKey(source) ?? "self";

/**
 * Turns sources into the picker's string keys and a pressed key back into its source. It shows
 * either the picker, after `set`, or fixed words, after `setReadOnly`; the later call wins.
 */
export class PositionSourceChip implements SourceChip {
  private readonly noteShows: boolean;
  private readonly picker: SourcePicker;
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  private options: readonly SourceOption[] = [];
  private note = "";
  private plain: string | null = null;

  /** `noteShows`: a note is told even where there is nothing to choose. */
  constructor(onChoose: (source: AnchorSource) => void, noteShows = false) {
    this.noteShows = noteShows;
    this.picker = new SourcePicker(
      () => t("anchorTools.positionFrom"),
      (key) => {
        // Looked up among the options of the latest `set`; a key that is no longer there is
        // ignored.
        const option = this.options.find(({ source }) => keyOf(source) === key);
        if (option) onChoose(option.source);
      },
    );
    this.root.className = "qm-source";
    this.root.hidden = true;
  }

  set(options: readonly SourceOption[], current: AnchorSource, note: string | null = null): void {
    this.options = options;
    this.plain = null;
    // Searched among all options, those that are off included, so the label of the source in use
    // still shows when the list leaves it out.
    const chosen = options.find(({ source }) => sameSource(source, current));
    const items = options
      .filter(({ off }) => off === undefined)
      .map(({ source, label, detail = "", group = "" }) => ({ key: keyOf(source), title: label, detail, group }));
    // Null where the current source is off or unknown: no item is marked, and one usable item is
    // enough to offer a change.
    const key = chosen && chosen.off === undefined ? keyOf(chosen.source) : null;
    // The first usable option counts as the best, so the order of `options` matters. With A off,
    // then B and C, B in use is the best; with A in use nothing is, as its key is null.
    this.picker.set(chosen?.label ?? "—", key, key !== null && key === items[0]?.key, items);
    // The current source's reason alone, or those of all options when none matches the current
    // one.
    const reasons = (chosen ? [chosen] : options).map(({ off }) => off);
    const notes = [note, ...reasons].filter((words) => typeof words === "string" && words !== "");
    // Equal words are told once, as when the note and the reason say the same.
    this.note = [...new Set(notes)].join(" · ");
    // Options that are off count here too: one usable and one off still show the chip.
    this.root.hidden = options.length < 2 && !(this.noteShows && this.note !== "");
    this.view.draw();
  }

  /** Words in place of a choice, such as the source that a step was measured with. */
  setReadOnly(words: string, show = true): void {
    this.plain = words;
    // The old note belonged to a choice, and the fixed words have none.
    this.note = "";
    this.picker.close();
    this.root.hidden = !show;
    this.view.draw();
  }

  setAge(words: string): void {
    this.picker.setAge(words);
  }

  private template(): unknown {
    const { plain, note } = this;
    return html`
      <div class="qm-picker-head" data-readonly ?hidden=${plain === null}>
        <span class="qm-picker-caption">${t("anchorTools.positionFrom")}</span>
        <span class="qm-picker-value">${plain}</span>
      </div>
      <div ?hidden=${plain !== null}>${this.picker.root}</div>
      <p class="qm-picker-note" role="status" ?hidden=${note === ""}>${note}</p>
    `;
  }
}

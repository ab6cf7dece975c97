// The search: a field over the list of what was found, and the card of what was picked.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import type { SearchHere, SearchItem, SearchSource } from "../../../src/search/searchItem.ts";
import { icon } from "../../elements/icon.ts";
import { richText } from "../../elements/richText.ts";
import { View } from "../../elements/view.ts";
import type { PageLayout } from "../../layout/pageLayout.ts";
import type { TaskPanel } from "../../layout/tasks.ts";
import type { ChartMenuEntry } from "../../model/chartMenuEntry.ts";
import type { RecentPicks } from "../../model/search/recentPicks.ts";
import { SearchRun } from "../../model/search/searchRun.ts";
import { BackStep } from "../../run/backStack.ts";
import "./search.css";
import { isDestination, keepFocus, resultLine, searchRow, searchZoom } from "./searchRow.ts";

/**
 * Runs the search from the typed text to the picked result, and keeps list, card and pins on the
 * chart in step. Typing goes to the SearchRun, whose changes come back through show, the one place
 * that redraws the views and the pins. While the panel is open the rows are shown; once it is
 * closed, the pick stands alone on its card. Text, scroll position and pick outlive the closing,
 * so that open(true) can return to the same results. Closing is handled in closed, which the task
 * panel calls.
 */
const TASK = "search";
const EXAMPLE = "38 42.5 N 20 43.2 E";

export type PlacedItem = SearchItem & { readonly at: LatLon };

export interface SearchHost {
  readonly tasks: TaskPanel;
  readonly layout: Pick<PageLayout, "holdTaskTall">;
  readonly recent: RecentPicks;
  readonly here: () => SearchHere;
  /** The panel stands beside the chart, which stays in use. */
  readonly isWide: () => boolean;
  /** Numbered in this order, unless the one that was picked stands alone. */
  readonly drawPins: (items: readonly PlacedItem[], isNumbered: boolean, picked: LatLon | null) => void;
  readonly fit: (items: readonly PlacedItem[]) => void;
  readonly fly: (at: LatLon, zoom: number) => void;
  /** What a sailor can do with a place that she found. */
  readonly actions: (item: PlacedItem) => readonly ChartMenuEntry[];
  readonly toggled: () => void;
}

const isPlaced = (item: SearchItem): item is PlacedItem => item.at !== null;

/**
 * Two states matter: isOpen for the list and picked for the choice. On a wide screen both can hold
 * at once, and the actions then stand in the picked row instead of on the card.
 */
export class SearchPanel {
  private readonly host: SearchHost;
  private readonly run: SearchRun;
  private readonly list = new View(() => this.body());
  private readonly head = new View(() => this.fieldLine());
  private readonly cardView = new View(() => this.cardBody());
  /** Of what was picked, while the list is closed. */
  readonly card = this.cardView.root;
  /**
   * One element for the life of the panel, set into the template as a node. Redraws therefore keep
   * its text and its cursor.
   */
  private readonly input = document.createElement("input");
  /**
   * Set while a pick stands with the list closed, so that a step back reopens the results. Opening
   * or leaving the search takes it off.
   */
  private readonly backToResults = new BackStep(() => this.open(true));
  private picked: SearchItem | null = null;
  /** As they stood when the search opened: a pick moves no row under the finger. */
  private lately: readonly SearchItem[] = [];
  /**
   * What the run makes of lately, renewed by show while the panel is open.
   */
  private recent: readonly SearchItem[] = [];
  /** On a phone the results show on the chart, in place of the list. */
  private isMapMode = false;
  /**
   * Saved when the panel closes and used again when it opens on the old results. A fresh search
   * starts at 0.
   */
  private scrollTop = 0;
  isOpen = false;

  constructor(host: SearchHost, sources: readonly SearchSource[]) {
    this.host = host;
    this.run = new SearchRun(sources, host.here, () => this.show());
    this.card.className = "qm-card qm-search-card";
    this.card.setAttribute("role", "group");
    this.card.hidden = true;
    this.head.root.className = "qm-search-field";
    this.head.root.setAttribute("role", "search");
    this.list.root.className = "qm-search";
    this.makeInput();
    // Closing by a pick and closing from elsewhere both have to pass through closed, or the height
    // of the panel and the run would be left as they were.
    host.tasks.onClose(TASK, () => this.closed());
  }

  private makeInput(): void {
    const { input } = this;
    Object.assign(input, { type: "search", autocomplete: "off", autocapitalize: "none", spellcheck: false });
    input.enterKeyHint = "search";
    input.className = "qm-input";
    input.addEventListener("input", () => this.run.run(input.value));
    // An Enter that only ends the composing of a character, as with Japanese input, picks nothing.
    input.addEventListener("keydown", (event) => {
      if (event.key === "Enter" && !event.isComposing) this.entered();
    });
  }

  /** `isBack`: to the results that were left. */
  open(isBack = false): void {
    const { host, input } = this;
    this.isMapMode = false;
    this.picked = null;
    this.backToResults.set(false);
    if (!isBack) {
      input.value = "";
      this.scrollTop = 0;
    }
    host.layout.holdTaskTall(true);
    this.isOpen = true;
    host.tasks.open(TASK, () => t("chrome.search.title"), [this.list.root], { again: () => this.open(true) });
    host.tasks.panel.setHeadField(this.head.root);
    // Taken before the run starts, since show passes it to the run.
    this.lately = host.recent.items;
    this.run.open();
    // With isBack the field still holds the old text, so the same search is run again.
    this.run.run(input.value);
    // Drawn at once, because the scroll position below takes effect only when the rows are there
    // to scroll.
    for (const view of [this.head, this.list]) view.drawNow();
    host.tasks.panel.body.scrollTop = this.scrollTop;
    input.focus();
    // The old text is selected, so that typing replaces it.
    if (isBack) input.select();
    host.toggled();
  }

  /** For one who takes the chart: what was picked goes too. */
  leave(): void {
    // The list is left as it is: if it is open it stays open, now without a picked row. If it is
    // closed, the card and its pin go.
    this.picked = null;
    this.backToResults.set(false);
    this.show();
  }

  blur(): void {
    this.input.blur();
  }

  pickKey(key: string): void {
    // A key that is no longer among the rows is ignored.
    const item = this.rows.find((row) => row.key === key);
    if (item) this.pick(item);
  }

  /**
   * A field that is empty or holds only spaces shows the recent picks, not results. Pins, Enter
   * and the map count go by the same rows.
   */
  private get rows(): readonly SearchItem[] {
    return this.input.value.trim() === "" ? this.recent : this.run.results.rows;
  }

  private closed(): void {
    const { host } = this;
    // Read first, before the height of the panel is released and the views are redrawn.
    this.scrollTop = host.tasks.panel.body.scrollTop;
    this.isOpen = false;
    this.isMapMode = false;
    this.run.close();
    this.blur();
    host.layout.holdTaskTall(false);
    // Needs picked to be set before the panel closes, as pick does. Closed without a pick, there
    // is nothing to step back from.
    this.backToResults.set(this.picked !== null);
    this.show();
    host.toggled();
  }

  /**
   * Enter picks when the choice is clear: a single row, or a position in first place however many
   * follow. With two harbours in the list, or nothing typed, it only leaves the field.
   */
  private entered(): void {
    const [first, second] = this.rows;
    const isMeant = this.input.value.trim() !== "" && (second === undefined || first?.kind === "position");
    if (first && isMeant) this.pick(first);
    else this.blur();
  }

  private pick(item: SearchItem): void {
    const { host } = this;
    host.recent.add(item);
    this.blur();
    const source = this.run.sourceOf(item);
    // A source with its own open takes the item over: no card and no flight follow. It gets a way
    // back to these results.
    if (source?.open) {
      this.picked = null;
      source.open(item, () => this.open(true));
      return;
    }
    // Set before the panel closes, because closed looks at it to arm the step back.
    this.picked = item;
    this.isMapMode = false;
    // On a narrow screen the list makes way for the card. On a wide one it stays, and the show
    // below marks the picked row.
    if (this.isOpen && !host.isWide()) host.tasks.close();
    this.show();
    this.cardView.drawNow();
    if (item.at) host.fly(item.at, searchZoom(item));
  }

  private show(): void {
    const { host, picked, isOpen } = this;
    if (isOpen) this.recent = this.run.present(this.lately);
    for (const view of [this.head, this.list, this.cardView]) view.draw();
    this.card.hidden = isOpen || !picked;
    // Open, the pins are those of the rows, numbered; closed, just the pick, without a number.
    // Items without a position get no pin.
    const shown = isOpen ? this.rows : picked ? [picked] : [];
    const placed = shown.filter(isPlaced);
    host.drawPins(placed, isOpen, picked?.at ?? null);
    // In map mode new results move the chart again. With nothing placed there is nothing to fit,
    // and the chart stays.
    if (this.isMapMode && placed.length > 0) host.fit(placed);
  }

  /**
   * On a wide screen the mode never turns on, as the list has room beside the chart. The chart is
   * still fitted to the results there, because that hangs on the argument and not on the mode.
   */
  private setMapMode(on: boolean): void {
    this.isMapMode = on && !this.host.isWide();
    this.blur();
    this.host.layout.holdTaskTall(!this.isMapMode);
    if (on) this.host.fit(this.rows.filter(isPlaced));
    this.list.draw();
  }

  private clear(): void {
    this.input.value = "";
    // Setting a value from code fires no input event, so the run has to be told.
    this.run.run("");
    this.input.focus();
  }

  private fieldLine(): unknown {
    const { input } = this;
    const clear = t("chrome.search.clearField");
    // The input is no part of the template, so its texts are set by hand at each draw.
    input.placeholder = t("chrome.search.placeholder");
    input.setAttribute("aria-label", t("chrome.search.title"));
    return html`${icon("search")}${input}<button
        type="button"
        class="qm-button icon"
        ?hidden=${input.value === ""}
        aria-label=${clear}
        title=${clear}
        @mousedown=${keepFocus}
        @click=${() => this.clear()}
      >
        ${icon("cross")}
      </button>`;
  }

  private body(): unknown {
    const { rows, picked } = this;
    const placed = rows.filter(isPlaced).length;
    if (this.isMapMode) {
      return html`<div class="qm-search-strip" data-least>
        <span>${t("chrome.search.onMap", { n: placed })}</span>
        <button type="button" class="qm-button" @click=${() => this.setMapMode(false)}>
          ${t("chrome.search.list")}
        </button>
      </div>`;
    }
    const isRecent = this.input.value.trim() === "";
    const here = this.host.here();
    // Counts only items with a position, in row order, to agree with the order in which show
    // passes the pins. If the second of three rows has no position, the rows get 1, 0 and 2.
    let number = 0;
    return html`
      ${isRecent && rows.length > 0 ? this.recentHead() : nothing}
      <ul class="qm-rows" data-least>
        ${repeat(
          rows,
          ({ key }) => key,
          (item) => {
            if (item.at) number += 1;
            const isPicked = item.key === picked?.key;
            const actions = isPicked ? html`<div class="qm-actions">${this.actions(item)}</div>` : nothing;
            const look = { here, number: item.at ? number : 0, isPicked, actions };
            return searchRow(item, look, () => this.pick(item));
          },
        )}
      </ul>
      <div role="status">${this.notes(isRecent)}</div>
      ${
        !isRecent && placed > 0
          ? html`<button type="button" class="qm-button" @mousedown=${keepFocus} @click=${() => this.setMapMode(true)}>
              ${t("chrome.search.showOnMap")}
            </button>`
          : nothing
      }
    `;
  }

  private recentHead(): unknown {
    // The list shown comes from the copy taken at opening, so that is emptied too. Otherwise the
    // forgotten picks would stay in view until the next opening.
    const forget = () => {
      this.host.recent.clear();
      this.lately = [];
      this.show();
    };
    return html`<div class="qm-search-recent">
      <h3>${t("chrome.search.recent")}</h3>
      <button type="button" class="qm-link" @mousedown=${keepFocus} @click=${forget}>
        ${t("chrome.search.clearRecent")}
      </button>
    </div>`;
  }

  /**
   * A text that looks like a position gets the hint on how to write one, in place of the other
   * notes. That nothing was found is said only when no answer is awaited, and the offline note can
   * stand beside it.
   */
  private notes(isRecent: boolean): unknown {
    if (isRecent) return nothing;
    const { rows, looksLikePosition, isWaiting, isOffline } = this.run.results;
    if (looksLikePosition) return html`<p class="qm-line">${t("chrome.search.positionHint", { example: EXAMPLE })}</p>`;
    const query = html`<b>${this.input.value.trim()}</b>`;
    return html`
      ${rows.length === 0 && !isWaiting ? html`<p class="qm-line">${richText("chrome.search.nothingFound", { query })}</p>` : nothing}
      ${isOffline ? html`<p class="qm-line">${t("chrome.search.offline")}</p>` : nothing}
    `;
  }

  private actions(item: SearchItem): unknown {
    if (!isPlaced(item) || !isDestination(item)) return nothing;
    return this.host.actions(item).map(({ label, run }) => {
      // The search gives up its pick, card and pin before the action runs, so whatever the action
      // puts on the chart is not mixed with them.
      const pressed = () => {
        this.leave();
        run();
      };
      return html`<button type="button" class="qm-button" @click=${pressed}>${label}</button>`;
    });
  }

  private cardBody(): unknown {
    const { picked } = this;
    if (!picked) return nothing;
    const close = t("chrome.close");
    return html`
      <div class="qm-search-name"><b>${picked.title}</b><span>${resultLine(picked, this.host.here())}</span></div>
      <div class="qm-search-buttons">
        ${this.actions(picked)}
        <button type="button" class="qm-button" @click=${() => this.open(true)}>${t("chrome.search.list")}</button>
        <button type="button" class="qm-button icon" title=${close} aria-label=${close} @click=${() => this.leave()}>
          ${icon("cross")}
        </button>
      </div>
    `;
  }
}

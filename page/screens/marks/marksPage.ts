// The menu's page of the user's marks.

import { html, nothing, type TemplateResult } from "lit-html";
import { distanceM, type LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { positionTexts } from "../../../src/positionText.ts";
import type { Mark } from "../../../src/route/mark.ts";
import { fmtRange } from "../../../src/units.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { ListSelection } from "../../elements/lists/listSelection.ts";
import { longRows } from "../../elements/lists/longRows.ts";
import type { MarksStore } from "../../model/marks/marksStore.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import { markRow } from "./markRow.ts";

/**
 * Lists the user's marks by distance as a page of the menu, and lets several be chosen for
 * deletion or export. The menu drives it through the object that menuPage returns: opened empties
 * the kept order, the next draw fills it again from the distances of that moment, and left ends
 * the selection. Redraws are asked for by the marks store and by the page's own listeners, which
 * the selection and opened both tell.
 */
export interface MarksPageOptions {
  readonly marks: MarksStore;
  /** From where distances count: the boat, or the middle of the chart. */
  readonly here: () => LatLon;
  readonly planInUse: () => string | null;
  readonly open: (id: string) => void;
  readonly remove: (ids: readonly string[]) => void;
  readonly share: (marks: readonly Mark[]) => void;
}

export class MarksPage {
  private readonly options: MarksPageOptions;
  private readonly changed = new Listeners<void>();
  /** As they stood when the page opened, so that none moves away under a finger. */
  private order: readonly string[] = [];
  private readonly selection: ListSelection;

  constructor(options: MarksPageOptions) {
    this.options = options;
    this.selection = new ListSelection({
      ids: () => this.listed().map(({ id }) => id),
      changed: () => this.changed.tell(),
      onDelete: (ids) => {
        // Selecting ends before the marks go, so the rows are back to plain taps whatever remove
        // does next.
        this.selection.exit();
        options.remove(ids);
      },
      extra: {
        words: (n) => t("plans.exportN", { n }),
        // Filtering the listed marks keeps the order of the screen, and leaves out an id whose
        // mark has gone meanwhile.
        run: (ids) => options.share(this.listed().filter(({ id }) => ids.includes(id))),
      },
    });
  }

  get menuPage(): MenuPage {
    const { marks } = this.options;
    return {
      ...{ name: "marks", icon: "pin", titleKey: "plans.marks", isOwn: true },
      summary: () => {
        const { length: n } = marks.marks;
        return n === 0 ? t("chart.marks.none") : t("plans.import.marks", { n });
      },
      template: () => this.template(),
      follows: [(changed) => marks.onChange(changed), (changed) => this.changed.add(changed)],
      opened: () => {
        // An empty order is the sign for listed() to sort by distance again.
        this.order = [];
        this.changed.tell();
      },
      left: () => this.selection.exit(),
    };
  }

  /** The nearest first; one that came since stands last. */
  private listed(): readonly Mark[] {
    const { marks, here } = this.options;
    const all = marks.marks;
    // This also holds while the store is still empty, so marks that arrive after loading are
    // sorted by distance and not treated as latecomers.
    if (this.order.length === 0) {
      const from = here();
      // Each distance is worked out once before the sort, not again in every comparison.
      const away = new Map(all.map((mark) => [mark.id, distanceM(from, mark)]));
      this.order = all.map(({ id }) => id).sort((a, b) => (away.get(a) ?? 0) - (away.get(b) ?? 0));
    }
    const place = new Map(this.order.map((id, i) => [id, i]));
    const last = this.order.length;
    // With the order b, a and the marks a, b, c, the places are 1, 0 and 2, which gives b, a, c.
    // Several newcomers share the last place, and the stable sort leaves them as the store has
    // them. The copy is needed because sort() would rearrange the store's own array.
    return [...all].sort((a, b) => (place.get(a.id) ?? last) - (place.get(b.id) ?? last));
  }

  private template(): TemplateResult {
    const { marks, here, planInUse, open } = this.options;
    const listed = this.listed();
    // Measured anew at each draw: the figures follow the boat while the order stays, so the two
    // may differ after a while.
    const from = here();
    // Null needs its own check in the rows below: a mark without a plan has a null planId too, and
    // would otherwise count as planned.
    const plan = planInUse();
    const empty = t(marks.loaded ? "chart.marks.none" : "chart.marks.loading");
    return html`
      ${this.selection.head()}
      ${listed.length === 0 ? html`<p class="qm-line" role="status">${empty}</p>` : nothing}
      <ul class="qm-rows">
        ${longRows(
          listed,
          ({ id }) => id,
          (mark) => html`<li>
            ${markRow({
              ...{ mark, selection: this.selection, press: () => open(mark.id) },
              line: `${fmtRange(distanceM(from, mark))} · ${positionTexts(mark).join(" ")}`,
              isPlanned: plan !== null && mark.planId === plan,
            })}
          </li>`,
        )}
      </ul>
      ${this.selection.bar()}
      <p class="qm-hint" role="status">${marks.storeFails ? t("plans.notStored") : t(`data.sync.${marks.syncStatus}`)}</p>
    `;
  }
}

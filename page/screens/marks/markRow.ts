// One mark in a list.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { Mark } from "../../../src/route/mark.ts";
import { icon } from "../../elements/icon.ts";
import type { ListSelection } from "../../elements/lists/listSelection.ts";
import { longPress } from "../../elements/lists/longPress.ts";
import { markIcon } from "../../elements/markIcon.ts";
import "./marks.css";

/**
 * Builds the list row of one mark: its sign, its name and a line of text that the caller supplies.
 * The row is a single button with two modes: a tap normally runs press, but toggles the mark while
 * the given selection is selecting. A long press enters the selection with this mark, and does
 * nothing where no selection is given.
 */
export interface MarkRow {
  readonly mark: Mark;
  /** Under its name. */
  readonly line: string;
  readonly isPlanned: boolean;
  readonly press: () => void;
  readonly selection?: ListSelection;
}

/**
 * An empty name gets the substitute too, which ?? would let through.
 */
export const markName = ({ name }: Mark): string => name || t("marks.unnamed");

export const markSign = (mark: Mark, isPlanned: boolean): unknown =>
  markIcon(mark.icon, t(`marks.icon.${mark.icon}`), isPlanned);

export function markRow({ mark, line, isPlanned, press, selection }: MarkRow): unknown {
  const isSelecting = selection?.selecting ?? false;
  const pressed = () => (isSelecting ? selection?.toggle(mark.id) : press());
  // Outside a selection aria-pressed is nothing, so lit leaves the attribute off and the row is
  // not announced as a toggle.
  return html`<button
    type="button"
    class="qm-row qm-mark-row"
    aria-pressed=${isSelecting ? String(selection?.has(mark.id)) : nothing}
    @click=${pressed}
    ${longPress(() => selection?.enter(mark.id))}
  >
    ${isSelecting ? html`<span class="qm-list-check">${icon("check")}</span>` : nothing}
    ${markSign(mark, isPlanned)}
    <span><strong>${markName(mark)}</strong><span>${line}</span></span>
  </button>`;
}

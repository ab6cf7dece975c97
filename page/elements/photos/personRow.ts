// A person in a list: face, name, badge and a line.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { icon } from "../icon.ts";
import { face } from "./face.ts";

export interface PersonRow {
  readonly name: string;
  /** The face's id. */
  readonly photo: string | null;
  readonly isCaptain?: boolean;
  readonly sub?: string;
  /** In place of a person's, such as that of a boat. */
  readonly picture?: unknown;
  /** Without it the row only tells. */
  readonly open?: () => void;
}

export function personRow({ name, photo, isCaptain = false, sub, picture, open }: PersonRow): unknown {
  const content = html`${picture ?? face(photo, name, { large: true })}
    <span class="qm-person">
      <strong>${name}</strong>${isCaptain ? html` <span class="qm-hint">${t("crew.captain")}</span>` : nothing}
      ${sub ? html`<span class="qm-hint">${sub}</span>` : nothing}
    </span>`;
  if (!open) return html`<div class="qm-row">${content}</div>`;
  return html`<button type="button" class="qm-row" @click=${open}>${content}${icon("next")}</button>`;
}

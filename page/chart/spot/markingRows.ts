// What is charted at a spot, as rows of its card.
import "./markingRows.css";
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { SpotFeature } from "../../model/spot/spotStatus.ts";
import { markPicture } from "../icons/markIcons.ts";
import { alertsBelowFirst } from "../marks/featureCard.ts";

/**
 * Alerts stand above the list, and the rows keep the order they were given in. Without rows not
 * even an empty list is drawn.
 */
export const markingRows = (rows: readonly SpotFeature[], isNight: boolean): unknown =>
  rows.length === 0
    ? nothing
    : html`${alertsBelowFirst(rows).map((alert) => html`<p class="qm-marking-alert">${alert}</p>`)}
        <ul class="qm-markings">
          ${rows.map((row) => markingRow(row, isNight))}
        </ul>`;

/**
 * At night "-dark" is added to the icon's name before its picture is looked up. Parts that are
 * empty leave no element behind.
 */
function markingRow(feature: SpotFeature, isNight: boolean): unknown {
  const { icon, name, title, isNoAnchoring, isHazard, rows, info, source } = feature;
  // Both warnings can apply to one feature; filtering out the empty strings keeps stray dots from
  // the title.
  const notes = [isNoAnchoring ? t("map.noAnchoring") : "", isHazard ? t("map.chartedHazard") : ""].filter(Boolean);
  return html`<li class="qm-marking">
    ${icon ? signOf(`${icon}${isNight ? "-dark" : ""}`) : nothing}
    <div>
      ${name ? html`<strong class="qm-feat-name">${name}</strong>` : nothing}
      <span class="qm-feat-cls">${title}${notes.map((note) => html` · <b>${note}</b>`)}</span>
      ${rows.length > 0 ? html`<span class="qm-feat-desc">${rows.join(" · ")}</span>` : nothing}
      ${info ? html`<span class="qm-feat-desc">${info}</span>` : nothing}
      ${source ? html`<small class="qm-feat-src" translate="no">${source}</small>` : nothing}
    </div>
  </li>`;
}

/** The mark as the chart draws it. */
function signOf(name: string): HTMLCanvasElement | typeof nothing {
  const picture = markPicture(name);
  // A mark without a picture still gets its row, only without the sign.
  if (!picture) return nothing;
  const canvas = document.createElement("canvas");
  // The size is set before drawing, because setting it clears a canvas, and putImageData does not
  // scale.
  canvas.width = picture.width;
  canvas.height = picture.height;
  canvas.className = "qm-marking-sign";
  // The sign is hidden from screen readers, which read the words beside it.
  canvas.setAttribute("aria-hidden", "true");
  canvas.getContext("2d")?.putImageData(picture, 0, 0);
  return canvas;
}

// What is charted at a tapped spot, for its card, with all that is known of it. Texts alone.
import "./spotFeatures.css";
import { html, nothing } from "lit-html";
import { guard } from "lit-html/directives/guard.js";
import type { ChartedObject } from "../../../src/data/charts/chartedObjects.ts";
import { t } from "../../../src/i18n/index.ts";
import type { SpotFeature } from "../../model/spot/spotStatus.ts";
import { markPicture } from "../icons/markIcons.ts";

/** In full. One source for all is named once. */
export function spotFeatureRows(features: readonly SpotFeature[], isNight: boolean): unknown {
  // With no features the whole list is left out, so the card holds no empty ul.
  if (features.length === 0) return nothing;
  return html`<ul class="qm-feats">
    ${features.map((feature, i) => featureRow(feature, isNight, feature.source !== features[i + 1]?.source))}
  </ul>`;
}

/**
 * The caller sets isSourceTold when the next feature has another source, so a run of equal sources
 * is named once, under its last row. Sources A, A, B print A under the second row and B under the
 * third. The last row has no next one to equal, so a source it has is told.
 */
function featureRow(feature: SpotFeature, isNight: boolean, isSourceTold: boolean): unknown {
  const { icon, name, title, isNoAnchoring, isHazard, rows, info, source, object } = feature;
  // An unset flag gives an empty string, which the filter drops; otherwise the template would
  // print a separator with nothing after it.
  const notes = [isNoAnchoring ? t("map.noAnchoring") : "", isHazard ? t("map.chartedHazard") : ""].filter(Boolean);
  // signOf makes a new canvas on every call. The guard keeps the present one until the icon or the
  // night look changes.
  return html`<li class="qm-feat">
    ${guard([icon, isNight], () => (icon ? signOf(`${icon}${isNight ? "-dark" : ""}`) : nothing))}
    <div>
      ${name ? html`<strong class="qm-feat-name">${name}</strong>` : nothing}
      <span class="qm-feat-cls">${title}${notes.map((note) => html` · <b>${note}</b>`)}</span>
      ${rows.length > 0 ? html`<span class="qm-feat-desc">${rows.join(" · ")}</span>` : nothing}
      ${info ? html`<span>${info}</span>` : nothing}
      ${source && isSourceTold ? html`<span class="qm-feat-src" translate="no">${source}</span>` : nothing}
      ${object ? chartObjectList([object]) : nothing}
    </div>
  </li>`;
}

/** By the chart standard's own names, which nobody translates. */
export const chartObjectList = (objects: readonly ChartedObject[]): unknown => html`<div
  class="qm-pick-objects"
  lang="en"
  translate="no"
>
  ${objects.map(
    ({ acronym, name, attributes }) => html`<div class="qm-pick-object">
      ${name} <span class="qm-pick-acronym">${acronym}</span>
      ${
        attributes.length > 0
          ? html`<dl class="qm-pick-attrs">
              ${attributes.map((one) => html`<dt title=${one.acronym}>${one.name}</dt><dd>${one.value}</dd>`)}
            </dl>`
          : nothing
      }
    </div>`,
  )}
</div>`;

/** The mark as the chart draws it. */
function signOf(name: string): HTMLCanvasElement | typeof nothing {
  // A name that has no picture gives a row without a sign, not an empty canvas.
  const picture = markPicture(name);
  if (!picture) return nothing;
  const canvas = document.createElement("canvas");
  canvas.width = picture.width;
  canvas.height = picture.height;
  canvas.className = "qm-feat-sign";
  canvas.setAttribute("aria-hidden", "true");
  // The pixels are copied one to one without scaling, and setting a canvas's width or height
  // clears it, so the size must be set before this.
  canvas.getContext("2d")?.putImageData(picture, 0, 0);
  return canvas;
}

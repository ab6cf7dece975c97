// Two buttons that bring the chart closer and further away, for cold hands and for the keyboard.
import { html } from "lit-html";
import type { Map as MapRenderer } from "maplibre-gl";
import { t } from "../../../src/i18n/index.ts";
import { icon } from "../../elements/icon.ts";
import { View } from "../../elements/view.ts";

/**
 * `as const` keeps each `press` as the literal name of a map method, so that it can index `map`
 * below.
 */
const TOOLS = [
  { sign: "plus", titleKey: "chrome.zoomIn", press: "zoomIn" },
  { sign: "minus", titleKey: "chrome.zoomOut", press: "zoomOut" },
] as const;

/**
 * The click goes along as `originalEvent`, so that listeners to the map's move events can tell a
 * zoom by hand from one by code.
 */
export function zoomTools(map: Pick<MapRenderer, "zoomIn" | "zoomOut">): HTMLElement[] {
  return TOOLS.map(({ sign, titleKey, press }) => {
    const { root } = new View(() => {
      const title = t(titleKey);
      return html`<button class="qm-tool" aria-label=${title} title=${title} @click=${(event: Event) => map[press]({}, { originalEvent: event })}>
        ${icon(sign)}
      </button>`;
    });
    root.dataset.goes = "zoom";
    return root;
  });
}

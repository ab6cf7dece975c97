// Whom the chart thanks for its data: a small button, and a line that closes by itself.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { View } from "../../elements/view.ts";
import type { PageLayout } from "../../layout/pageLayout.ts";
import type { ChartMap } from "../map/chartMap.ts";
import "./mapCredits.css";

const OPEN_MS = 5000;
/** Has a line of its own, in its own language. */
const RENDERER_CREDIT = "Map drawn with MapLibre";

/**
 * Every change goes through `show` or new credits, and each redraws the view. The listeners on the
 * document are not removed, so this is meant to be called once for a page.
 */
export function mountMapCredits(chart: Pick<ChartMap, "onCredits">, layout: Pick<PageLayout, "mount">): void {
  let credits: readonly string[] = [t("chrome.mapCreditsNone")];
  let isOpen = false;
  let wasShown = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const show = (open: boolean) => {
    // Without this, the timer of an earlier opening could close a line that was just opened again.
    clearTimeout(timer);
    if (open) timer = setTimeout(() => show(false), OPEN_MS);
    isOpen = open;
    view.draw();
  };
  const view = new View(
    () => html`<button
        class="qm-attrib-btn"
        aria-expanded=${isOpen}
        aria-label=${t("chrome.mapCredits")}
        title=${t("chrome.mapCredits")}
        @click=${() => show(!isOpen)}
      >©</button>
      <div class="qm-attrib-text" ?hidden=${!isOpen}>
        ${credits.map((credit, i) => html`${i > 0 ? " · " : ""}<span class="qm-attrib-credit">${credit}</span>`)}
        <div class="qm-attrib-powered" lang="en" translate="no">${RENDERER_CREDIT}</div>
      </div>`,
  );
  view.root.className = "qm-attrib";
  view.root.dataset.goes = "info";
  layout.mount("info", view.root, "attrib");

  const touched = ({ target }: Event) => {
    // The button lies inside the root, so a press on it is left to its click. Closing here first
    // would make that click open the line again.
    if (isOpen && !(target instanceof Node && view.root.contains(target))) show(false);
  };
  // Capturing hears the event even if an element below stops it from bubbling.
  for (const event of ["pointerdown", "wheel"]) {
    document.addEventListener(event, touched, { capture: true, passive: true });
  }
  chart.onCredits((told) => {
    credits = told.length > 0 ? told : [t("chrome.mapCreditsNone")];
    view.draw();
    // The line opens by itself once, at the first credits that are not empty; later ones change
    // the text alone.
    if (told.length === 0 || wasShown) return;
    wasShown = true;
    show(true);
  });
}

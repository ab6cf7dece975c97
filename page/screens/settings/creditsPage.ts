// The menu's page of what this build is made of: what each source of data gives, who gives it, and under which licence.
import { html, nothing } from "lit-html";
import { type MessageKey, t } from "../../../src/i18n/index.ts";
import { BUILD_ID } from "../../../src/watch/host/net.ts";
import type { Follow } from "../../elements/view.ts";
import type { MenuPage } from "./menuPages.ts";

interface Source {
  readonly gives: Extract<MessageKey, `chrome.source.${string}`>;
  readonly who: string;
  /** A licence with a name of its own is called by it in every language. */
  readonly licence: string;
}

const publicDomain = "chrome.licence.publicDomain";

/** What is part of the application. Charts, depths, relief and currents come with a release, which says whom to thank. */
const BUILT_IN: readonly Source[] = [
  { gives: "chrome.source.tides", who: "NOAA CO-OPS, Neaps tide database", licence: publicDomain },
  { gives: "chrome.source.magnetic", who: "World Magnetic Model 2025, NOAA NCEI, BGS", licence: publicDomain },
  { gives: "chrome.source.landOutlines", who: "Natural Earth", licence: publicDomain },
  { gives: "chrome.source.lettering", who: "Old Standard, Noto Sans", licence: "SIL Open Font License 1.1" },
  { gives: "chrome.source.engine", who: "MapLibre GL JS", licence: "BSD-3-Clause" },
];

const licenceOf = (licence: string): string => (licence === publicDomain ? t(publicDomain) : licence);

/** `shown`: whom the chart in view thanks. */
export function creditsPage(shown: () => readonly string[], changed: Follow): MenuPage {
  return {
    ...{ name: "credits", icon: "help", titleKey: "menu.credits", follows: [changed] },
    summary: () => BUILD_ID ?? "",
    template: () => html`
      <h3>${t("chrome.mapCredits")}</h3>
      <ul class="qm-rows">
        ${shown().map((who) => html`<li class="qm-row"><span>${who}</span></li>`)}
      </ul>
      ${shown().length === 0 ? html`<p class="qm-hint">${t("chrome.mapCreditsNone")}</p>` : nothing}
      <ul class="qm-rows">
        ${BUILT_IN.map(
          ({ gives, who, licence }) =>
            html`<li class="qm-row"><span><strong>${t(gives)}</strong><br />${who} (${licenceOf(licence)})</span></li>`,
        )}
      </ul>
      <p class="qm-hint">Quillomarn ${BUILD_ID ?? ""}</p>
    `,
  };
}

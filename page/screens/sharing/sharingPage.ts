// The menu's page "Sharing": the links by which others see something of this account.
import { html, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import { trackLinkAddress } from "../../elements/productLinks.ts";
import { readLine } from "../../elements/readLine.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import type { TrackLink, TrackLinks } from "../../model/tracks/trackLinks.ts";
import { shareLink } from "../../platform/linkShare.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import "./sharing.css";

/** `titleOf`: what the list of tracks calls the one of that id. `more`: what else is shared. */
export function sharingPage(
  links: TrackLinks,
  titleOf: (trackId: string) => string | null,
  more: readonly HTMLElement[] = [],
): MenuPage {
  let changed = () => {};
  const status = new StatusLine(() => changed());
  return {
    ...{ name: "sharing", icon: "people", titleKey: "menu.sharing", isOwn: true },
    summary: () => (links.links.length === 0 ? "" : `${t("sharing.links.tracks")}: ${links.links.length}`),
    template: (): TemplateResult => html`<section class="qm-sharing">
      <h3>${t("sharing.links.heading")}</h3>
      <p class="qm-hint">${t("sharing.links.lead")}</p>
      <h4>${t("sharing.links.tracks")}</h4>
      ${trackLinkRows(links, status, titleOf)} ${status.line()} ${more}
    </section>`,
    opened: () => links.read(),
    follows: [
      (hear) => links.onChange(hear),
      (hear) => {
        changed = hear;
        return () => {};
      },
    ],
    left: () => status.clear(),
  };
}

function trackLinkRows(links: TrackLinks, status: StatusLine, titleOf: (trackId: string) => string | null): unknown {
  const words = {
    ...{
      reading: t("sharing.page.reading"),
      failed: t("sharing.links.readFailed"),
      none: t("sharing.links.tracksNone"),
    },
  };
  return html`<ul class="qm-rows">
      ${repeat(
        links.links,
        ({ id }) => id,
        (link) => linkRow(links, link, status, titleOf(link.trip) ?? (link.name || t("sharing.track.title"))),
      )}
    </ul>
    ${readLine(links.readState, links.links.length, words, () => links.read())}`;
}

function linkRow(links: TrackLinks, link: TrackLink, status: StatusLine, title: string): unknown {
  const state = links.state(link);
  const url = trackLinkAddress(link.token);
  const copy = () =>
    runAction(status, { failed: url }, async () => {
      const how = await shareLink({ url, title });
      const said = { shared: "", cancelled: "", copied: t("sharing.link.copied"), refused: url };
      return { ok: true, message: said[how] };
    });
  const stop = () =>
    runAction(status, { failed: t("tracks.linkNotStopped") }, async () => {
      await links.stop(link);
      return undefined;
    });
  const note = { open: "", stopping: t("tracks.linkStopping"), refused: t("tracks.linkNotStopped") }[state];
  return html`<li class="qm-row qm-sharing-link">
    <span><strong>${title}</strong><span>${note}</span></span>
    <button type="button" class="qm-button" aria-label=${`${t("sharing.link.copy")}: ${title}`} @click=${copy}>
      ${t("sharing.link.copy")}
    </button>
    <button
      type="button"
      class="qm-button"
      aria-label=${`${t("sharing.links.stop")}: ${title}`}
      ?disabled=${state === "stopping" || status.busy}
      @click=${stop}
    >
      ${t("sharing.links.stop")}
    </button>
  </li>`;
}

// The links by which others see single tracks.
import { html } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import { trackLinkAddress } from "../../elements/productLinks.ts";
import { readLine } from "../../elements/readLine.ts";
import { runAction, type StatusLine } from "../../elements/statusLine.ts";
import type { TrackLink, TrackLinks } from "../../model/tracks/trackLinks.ts";
import { shareLink } from "../../platform/linkShare.ts";

/** `titleOf`: what the list of tracks calls the one of that id. */
export function trackLinkRows(
  links: TrackLinks,
  status: StatusLine,
  titleOf: (trackId: string) => string | null,
): unknown {
  const words = {
    ...{
      reading: t("sharing.page.reading"),
      failed: t("sharing.links.readFailed"),
      none: t("sharing.links.tracksNone"),
    },
  };
  // The link id is the key of a row, so lit-html moves a row's elements along with its link when
  // the list changes. A title is sought in three steps: what the list of tracks says, the link's
  // own name, then a general word. The `||` lets an empty name count as none.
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
  // If sharing throws, the message is the address itself, so the user still has it to copy by
  // hand.
  const copy = () =>
    runAction(status, { failed: url }, async () => {
      const how = await shareLink({ url, title });
      // Has an entry for each answer of shareLink. Shared and cancelled say nothing more, while a
      // refusal puts the address on the status line, as a failure does.
      const said = { shared: "", cancelled: "", copied: t("sharing.link.copied"), refused: url };
      return { ok: true, message: said[how] };
    });
  const stop = () =>
    runAction(status, { failed: t("tracks.linkNotStopped") }, async () => {
      await links.stop(link);
      return undefined;
    });
  // An open link has no note; the other two states explain why the row is still there after a tap
  // on stop.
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

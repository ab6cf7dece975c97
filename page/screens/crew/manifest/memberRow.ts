// One other device of the crew: how it is heard, how old its position is, and its anchor.
import { html, nothing } from "lit-html";
import { t } from "../../../../src/i18n/index.ts";
import { icon } from "../../../elements/icon.ts";
import { ageText, type CrewRoster, type MemberReach } from "../../../model/crew/crewRoster.ts";
import type { PanelActions } from "../panel/panelState.ts";
import { showMember } from "../sheets/memberSheet.ts";

/** A crew device tells its place at least that often while it lies still. */
const FRESH_MS = 5 * 60_000;

/** Where the device is, in a few short words. */
function whereText(roster: CrewRoster, id: string, link: MemberReach, now: number): string[] {
  // A position older than five minutes is called stale, without its age; at exactly five minutes
  // the age still shows. For a quiet device a fresh position adds no words here, as its row tells
  // for how long it was not heard. Being ashore is told before any of these, except while a device
  // without a position is still connecting.
  const fix = roster.fix(id);
  if (link.kind === "connecting" && !fix) return [t("crew.connecting")];
  const words = roster.ashore(id) ? [t("anchorConsole.ashore")] : [];
  if (!fix) return [...words, t("crew.noPositionYet")];
  if (now - fix.time > FRESH_MS) return [...words, t("crew.positionStale")];
  return link.kind === "quiet" ? words : [...words, t("format.ago", { time: ageText(fix.time, now) })];
}

function anchorLine(roster: CrewRoster, id: string): unknown {
  // A device without an anchor gets no line. Otherwise two choices make up the key of the words: a
  // tied boat with the alarm off gives crew.tiedAlarmOff.
  const anchor = roster.anchor(id);
  if (!anchor) return nothing;
  const key = anchor.tied ? "tiedAlarm" : "anchorAlarm";
  return html`<span class="qm-crew-anchor" ?data-off=${!anchor.on}>${t(`crew.${key}${anchor.on ? "On" : "Off"}`)}</span>`;
}

/**
 * Has no sign for a connecting link, so `linkSign` must return before it looks here. A new kind of
 * link needs an entry.
 */
const LINK_SIGNS = { wifi: "wifi", internet: "globe", quiet: "unheard" } as const;

function linkSign({ kind }: MemberReach): unknown {
  if (kind === "connecting") return nothing;
  const words = t(`crew.heard.${kind}`);
  return html`<span class="qm-crew-link" role="img" aria-label=${words} title=${words}>${icon(LINK_SIGNS[kind])}</span>`;
}

export function memberRow(panel: PanelActions, id: string): unknown {
  const { roster, host } = panel;
  const { showOnChart } = host.actions;
  // One moment for the whole row, so that the age of the position and the time since the device
  // was heard are counted from the same instant.
  const now = Date.now();
  const link = roster.link(id);
  const name = roster.named(id);
  // Needs both a chart to show it on and a known position. The button is only marked as disabled,
  // so it keeps the focus and its label can be read out.
  const canShow = showOnChart !== undefined && roster.fix(id) !== null;
  // Checks again for that reason: a button with just `aria-disabled` still gets clicks.
  const show = () => canShow && showOnChart(id);
  return html`<li class="qm-row qm-crew-device" ?data-quiet=${link.kind === "quiet"}>
    <button
      type="button"
      class="qm-crew-place"
      aria-disabled=${!canShow}
      aria-label=${t(canShow ? "crew.showOnChartLabel" : "crew.noPositionLabel", { name })}
      @click=${show}
    >
      <span class="qm-crew-name" ?data-unnamed=${roster.label(id) === ""}>${roster.device(id)} ${linkSign(link)}</span>
      <span class="qm-hint">${whereText(roster, id, link, now).join(" · ")}</span>
      ${
        link.kind === "quiet" && link.heardAt !== null
          ? html`<span class="qm-hint">${t("crew.notHeardFor", { age: ageText(link.heardAt, now) })}</span>`
          : nothing
      }
      ${anchorLine(roster, id)}
    </button>
    <button
      type="button"
      class="qm-button icon"
      aria-label=${t("crew.moreFor", { name })}
      title=${t("crew.more")}
      @click=${() => showMember(panel, id)}
    >
      ${icon("more")}
    </button>
  </li>`;
}

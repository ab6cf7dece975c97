// What is known of another device of the crew, and what can be done about it.
import { html, nothing } from "lit-html";
import { bearing, distanceM } from "../../../../src/geo.ts";
import { t } from "../../../../src/i18n/index.ts";
import { compassPoint, fmtRange } from "../../../../src/units.ts";
import { confirmDialog } from "../../../elements/dialogs.ts";
import { ageText, isUp } from "../../../model/crew/crewRoster.ts";
import type { PanelActions } from "../panel/panelState.ts";
import { clockGap } from "./clockGap.ts";
import { openCrewSheet } from "./crewSheet.ts";

/**
 * Opens the sheet of one crew device: where it lies, when it was heard, whether its clock is off,
 * and the actions that apply to it now. The content is built anew for each view of the crew, so
 * rows can come and go while the sheet is open. Choosing a row closes the sheet and then runs its
 * action. Handing over the captaincy and removing a device ask first, and send their command only
 * after a yes.
 */
const CORNERS = 8;

/**
 * Falls back in steps: without a fix of the other device there is nothing to tell, and without one
 * of this device only the age is left. The bearing runs from this device to the other, so "north"
 * means that the other lies to the north.
 */
function positionWords({ roster }: PanelActions, id: string, now: number): string {
  const fix = roster.fix(id);
  if (!fix) return t("crew.noPositionYet");
  const age = t("format.ago", { time: ageText(fix.time, now) });
  const own = roster.fix(roster.selfId);
  if (!own) return age;
  const direction = compassPoint(bearing(own.lat, own.lon, fix.lat, fix.lon), CORNERS);
  return t("crew.positionOfYou", { where: `${fmtRange(distanceM(own, fix))} ${direction}`.trim(), age });
}

function heardWords({ roster }: PanelActions, id: string, now: number): string {
  const { kind, heardAt } = roster.link(id);
  // Without a `heardAt` the age counts from `now` to `now`, which is zero.
  const age = ageText(heardAt ?? now, now);
  if (kind === "connecting") return t("crew.heardNotYet");
  if (kind === "quiet") return t("crew.heardNotFor", { age });
  // Any kind but "connecting", "quiet" and "wifi" reads as a link over the internet.
  return `${t(kind === "wifi" ? "crew.overWifi" : "crew.overInternet")} · ${age}`;
}

export function showMember(panel: PanelActions, id: string): void {
  const { showOnChart, watchCamera } = panel.host.actions;
  // The title is read once, at opening, while the content function runs again at each draw.
  openCrewSheet(panel, id, panel.roster.device(id), (close) => {
    // Taken from the panel at each draw: the panel makes a new roster after a new view, so one
    // kept from the opening would go stale.
    const { roster } = panel;
    const now = Date.now();
    const member = roster.member(id);
    const gap = clockGap(panel, id);
    const entry = (words: string, run: () => void, danger = false) => {
      const choose = () => {
        close();
        run();
      };
      return html`<li>
        <button type="button" class=${danger ? "qm-row qm-danger" : "qm-row"} @click=${choose}>${words}</button>
      </li>`;
    };
    const isCaptain = roster.captain === roster.selfId;
    return html`
      <p class="qm-line">
        ${[roster.person(id), roster.captain === id ? t("crew.captain") : ""].filter(Boolean).join(" · ")}
      </p>
      <dl class="qm-facts">
        <dt>${t("crew.position")}</dt>
        <dd>${positionWords(panel, id, now)}</dd>
        <dt>${t("crew.heard")}</dt>
        <dd>${heardWords(panel, id, now)}</dd>
      </dl>
      ${gap === "" ? nothing : html`<p class="qm-crew-warn">${gap}</p>`}
      <ul class="qm-rows">
        ${showOnChart && roster.fix(id) ? entry(t("crew.showOnChart"), () => showOnChart(id)) : nothing}
        ${watchCamera && member?.camera ? entry(t("crew.cam.camera"), () => watchCamera(id)) : nothing}
        ${isCaptain && member ? entry(t("crew.makeCaptain"), () => void makeCaptain(panel, id)) : nothing}
        ${member && !isUp(roster.link(id)) ? entry(t("crew.reconnect"), () => reconnect(panel, id)) : nothing}
        ${member?.removable ? entry(t("crew.removeFromCrew"), () => void remove(panel, id), true) : nothing}
      </ul>
      <div class="qm-actions">
        <button type="button" class="qm-button" data-focus @click=${close}>${t("crew.close")}</button>
      </div>
    `;
  });
}

async function makeCaptain(panel: PanelActions, id: string): Promise<void> {
  const name = panel.roster.named(id);
  const question = { title: t("crew.makeCaptainTitle", { name }), lead: t("crew.makeCaptainLead", { name }) };
  if (await confirmDialog({ ...question, ...panel.untilLeft, yes: t("crew.makeCaptain") }))
    panel.send({ type: "crew.make-captain", id });
}

async function remove(panel: PanelActions, id: string): Promise<void> {
  const name = panel.roster.named(id);
  // An anchor watch that runs on that device puts its own warning before the general words;
  // without one the lead is those words alone.
  const isWatching = panel.roster.anchor(id)?.on === true;
  const stops = isWatching ? [t("crewCore.disband.anchor", { name })] : [];
  const lead = [...stops, t("crew.removeLead", { name })].join(" ");
  const question = { title: t("crew.removeTitle", { name }), lead, ...panel.untilLeft };
  if (await confirmDialog({ ...question, yes: t("crew.remove"), danger: true }))
    panel.send({ type: "crew.remove", id });
}

/** The core tries every way again. */
function reconnect(panel: PanelActions, id: string): void {
  // The command names no device, so the id serves only the notice: its words, and a key such as
  // "reconnect:a1" by which it is dismissed.
  const name = panel.roster.named(id);
  panel.send({ type: "crew.hello" });
  panel.setNotice(name === "" ? t("crew.tryingToReachThem") : t("crew.tryingToReach", { name }), `reconnect:${id}`);
}

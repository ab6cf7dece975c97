// What nobody should rely on: told once on each device, before its first use.
import { html } from "lit-html";
import { t } from "../../src/i18n/index.ts";
import { SHARING } from "../../src/social/sharingRules.ts";
import { WEATHER_ENABLED } from "../../src/sound/alarmSounds.ts";
import { fmtRange } from "../../src/units.ts";
import type { CoreHandle } from "../core/coreHandle.ts";
import { type Dialog, openDialog } from "../elements/dialogs.ts";
import { richText } from "../elements/richText.ts";
import { deviceTexts } from "../platform/deviceTexts.ts";

export const SAFETY_READ_KEY = "quillomarn:safety-read";

const LIMITS = ["depths", "hazards", "tides", "weather", "alarms", "positions", "anchoring"] as const;

/**
 * Builds both text keys from the name: "tides" gives `account.disclaimer.tides` and
 * `account.disclaimer.tidesDetail`. Only "alarms" has a second detail, used when weather is
 * enabled.
 */
function limit(name: (typeof LIMITS)[number]): unknown {
  const detail = name === "alarms" && WEATHER_ENABLED ? "alarmsDetailWeather" : (`${name}Detail` as const);
  return html`<li><b>${t(`account.disclaimer.${name}`)}</b> — ${t(`account.disclaimer.${detail}`)}</li>`;
}

/** Answers whether it was read. An alarm takes it away, as Back does: then it comes again at the next start. */
export function openSafetyNotice(core: Pick<CoreHandle, "onHost">): Promise<boolean> {
  // Asked of storage each time, not remembered: once before opening and once more when the dialog
  // closes.
  const isRead = () => deviceTexts.getItem(SAFETY_READ_KEY) !== null;
  if (isRead()) return Promise.resolve(true);
  return new Promise((resolve) => {
    // The key must be stored before closing, since `closed` reads it to decide the answer. The
    // other way round, a notice that was read would resolve to false.
    const understood = () => {
      deviceTexts.setItem(SAFETY_READ_KEY, "yes");
      dialog.close();
    };
    // Outputs with no alarm pass by. `dialog` is declared below, so an alarm must not be reported
    // while `onHost` is still registering this listener.
    const release = core.onHost(({ alarm }) => {
      if (alarm) dialog.close();
    });
    // Without weather its limit would speak of something that is not there, so six of the seven
    // remain.
    const limits = LIMITS.filter((name) => name !== "weather" || WEATHER_ENABLED);
    const dialog: Dialog = openDialog({
      title: () => t("account.disclaimer.title"),
      name: t("account.disclaimer.label"),
      // The one way out for the button, an alarm and any other closing. It stops listening to the
      // core and answers by what was stored, so only the button's path makes it true.
      closed: () => {
        release();
        resolve(isRead());
      },
      content: () => html`
        <p>${richText("account.disclaimer.lead", {})}</p>
        <ul class="qm-safety-limits">${limits.map(limit)}</ul>
        <p>${richText("account.disclaimer.warn", {})}</p>
        <p>${richText("account.disclaimer.legal", {})}</p>
        <h3>${t("sharing.start.heading")}</h3>
        <p>${t("sharing.start.firstRun", { range: fmtRange(SHARING.nearbyM) })}</p>
        <div class="qm-actions">
          <button type="button" class="qm-button primary" @click=${understood}>${t("account.disclaimer.ok")}</button>
        </div>
      `,
    });
  });
}

// The captain's boat and anchoring settings beside this device's, to choose from.
import { html } from "lit-html";
import { fixed, t, wordsOf } from "../../../../src/i18n/index.ts";
import { PARAM_META } from "../../../../src/settings/boatParams.ts";
import { fmtLen } from "../../../../src/units.ts";
import { openDialog } from "../../../elements/dialogs.ts";
import { icon } from "../../../elements/icon.ts";
import { segments } from "../../../elements/segments.ts";
import type { CaptainKey, CaptainOffer, CaptainValues } from "../../../model/crew/captainSettingsOffer.ts";
import "../crew.css";

const NO_VALUE = "–";

const NAMES = new Map([
  ["gpsAntennaFromBow", "crew.antenna.fromBow"],
  ["gpsAntennaStarboard", "crew.antenna.sideways"],
  ["gpsAntennaHeight", "crew.antenna.height"],
  ["groundAlarmMode", "crew.setting.groundAlarm"],
  ["trueWindFrom", "crew.setting.trueWindFrom"],
]);

const nameOf = (key: CaptainKey): string => wordsOf(NAMES.get(key) ?? `settings.${key}`);

export function settingValueText(key: CaptainKey, value: CaptainValues[CaptainKey]): string {
  if (value === null || value === undefined) return NO_VALUE;
  if (key === "trueWindFrom") return t(value === "gps" ? "crew.trueWind.gps" : "crew.trueWind.instruments");
  if (key === "groundAlarmMode" && (value === "off" || value === "chart" || value === "sounder" || value === "both")) {
    return t(`crew.groundMode.${value}`);
  }
  if (typeof value !== "number") return String(value);
  const digits = Number.isInteger(value) ? 0 : 1;
  const unit = PARAM_META.find((row) => row.key === key)?.unit ?? "m";
  if (unit === "m") return fmtLen(value, digits);
  return unit === ":1" ? `${fixed(value, digits)}:1` : `${fixed(value, digits)} ${unit}`;
}

/** `answer` hears the keys taken, none when the card is left. Answers how to take the offer back. */
export function captainSettingsDialog(
  { reason, keys, captain, mine }: CaptainOffer,
  answer: (taken: readonly CaptainKey[]) => void,
): () => void {
  const taken = new Set<CaptainKey>();
  let answers: readonly CaptainKey[] | null = [];
  const end = (chosen: readonly CaptainKey[] | null) => {
    answers = chosen;
    dialog.close();
  };
  const row = (key: CaptainKey) => {
    const choose = (whose: "captain" | "mine") => {
      if (whose === "captain") taken.add(key);
      else taken.delete(key);
      dialog.view.draw();
    };
    const choices = [
      { value: "captain", words: `${t("crew.prompt.captains")}\n${settingValueText(key, captain[key])}` },
      { value: "mine", words: `${t("crew.prompt.mine")}\n${settingValueText(key, mine[key])}` },
    ] as const;
    return html`<li class="qm-crew-setting">
      <span>${nameOf(key)}</span>
      ${segments(nameOf(key), choices, taken.has(key) ? "captain" : "mine", choose)}
    </li>`;
  };
  const dialog = openDialog({
    title: () => t(reason === "change" ? "crew.prompt.changed" : "crew.prompt.useTitle"),
    content: () => html`
      <p class="qm-crew-eyebrow">${icon("boat")} ${t("crew.prompt.boatSettings")}</p>
      <ul class="qm-rows qm-crew-settings">${keys.map(row)}</ul>
      <p class="qm-hint">${t("crew.prompt.onlyThisDevice")}</p>
      <div class="qm-actions">
        <button type="button" class="qm-button" data-focus @click=${() => end(keys.filter((key) => taken.has(key)))}>
          ${t(taken.size > 0 ? "crew.prompt.apply" : "crew.prompt.keepMine")}
        </button>
        <button type="button" class="qm-button primary" @click=${() => end(keys)}>
          ${t(keys.length > 1 ? "crew.prompt.useAll" : "crew.prompt.useOne")}
        </button>
      </div>
    `,
    closed: () => answers && answer(answers),
  });
  return () => end(null);
}

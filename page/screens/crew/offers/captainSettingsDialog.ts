// The captain's boat and anchoring settings beside this device's, to choose from.
import { html } from "lit-html";
import { fixed, t, wordsOf } from "../../../../src/i18n/index.ts";
import { PARAM_META } from "../../../../src/settings/boatParams.ts";
import { fmtLen, toDisplay } from "../../../../src/units.ts";
import { openDialog } from "../../../elements/dialogs.ts";
import { icon } from "../../../elements/icon.ts";
import { segments } from "../../../elements/segments.ts";
import type { CaptainKey, CaptainOffer, CaptainValues } from "../../../model/crew/captainSettingsOffer.ts";
import "../crew.css";

const NO_VALUE = "–";

/**
 * Keys that have words of their own here; for the others `nameOf` builds the key from the name of
 * the setting.
 */
const NAMES = new Map([
  ["gpsAntennaFromBow", "crew.antenna.fromBow"],
  ["gpsAntennaStarboard", "crew.antenna.sideways"],
  ["gpsAntennaHeight", "crew.antenna.height"],
  ["groundAlarmMode", "crew.setting.groundAlarm"],
  ["trueWindFrom", "crew.setting.trueWindFrom"],
]);

const nameOf = (key: CaptainKey): string => wordsOf(NAMES.get(key) ?? `settings.${key}`);

/** `decimals`: whole figures have none, and others one, unless they are given. */
export function settingValueText(key: CaptainKey, value: CaptainValues[CaptainKey], decimals?: number): string {
  // Only a missing value gets the dash. Zero, false and an empty text go on.
  if (value === null || value === undefined) return NO_VALUE;
  if (key === "trueWindFrom") return t(value === "gps" ? "crew.trueWind.gps" : "crew.trueWind.instruments");
  if (key === "groundAlarmMode" && (value === "off" || value === "chart" || value === "sounder" || value === "both")) {
    return t(`crew.groundMode.${value}`);
  }
  if (typeof value !== "number") return String(value);
  // A number without a unit in the table is taken as a length in metres.
  const unit = PARAM_META.find((row) => row.key === key)?.unit ?? "m";
  const figure = unit === "m" ? toDisplay(value) : value;
  // Judged by the figure as it is shown, after rounding to one decimal. In feet 2.1336 m is 7.0
  // and reads 7 ft, while 2 m is 6.56, rounds to 6.6 and keeps its decimal.
  const digits = decimals ?? (Number.isInteger(Number(figure.toFixed(1))) ? 0 : 1);
  // Takes the value in metres, not `figure`: `fmtLen` converts it itself, and would do so twice.
  if (unit === "m") return fmtLen(value, digits);
  if (unit === "s") return t("format.sec", { n: value });
  return unit === ":1" ? `${fixed(value, digits)}:1` : `${fixed(value, digits)} ${unit}`;
}

/** Both values, told apart: a draft typed in feet is 2.13 m beside 2.1 m. */
export function settingTexts(key: CaptainKey, { captain, mine }: Pick<CaptainOffer, "captain" | "mine">) {
  // Writes both values with the same rule, so it can simply be run again with more decimals.
  const texts = (decimals?: number) => [captain, mine].map((values) => settingValueText(key, values[key], decimals));
  const [theirs, own] = texts();
  // If the short texts are alike, both are written with two decimals: 2.1336 and 2.1 both read 2.1
  // m at first, then 2.13 m and 2.10 m. Values shown as words ignore the decimals and stay as they
  // are.
  return theirs === own ? texts(2) : [theirs, own];
}

/** `answer` hears the keys taken, none when the card is left. Answers how to take the offer back. */
export function captainSettingsDialog(
  { reason, keys, captain, mine }: CaptainOffer,
  answer: (taken: readonly CaptainKey[]) => void,
): () => void {
  // The keys for which the captain's value is chosen. It starts empty, so this device's own values
  // are preselected.
  const taken = new Set<CaptainKey>();
  // What is told when the dialog closes. It starts as the empty list, so leaving the card takes
  // nothing; null means that nothing is told at all.
  let answers: readonly CaptainKey[] | null = [];
  // Stores the choice before closing, because `closed` reads it.
  const end = (chosen: readonly CaptainKey[] | null) => {
    answers = chosen;
    dialog.close();
  };
  // Choosing only changes the set and draws again, which also changes the words on the first
  // button. Nothing is told until the dialog ends.
  const row = (key: CaptainKey) => {
    const choose = (whose: "captain" | "mine") => {
      if (whose === "captain") taken.add(key);
      else taken.delete(key);
      dialog.view.draw();
    };
    const [theirs, own] = settingTexts(key, { captain, mine });
    const choices = [
      { value: "captain", words: `${t("crew.prompt.captains")}\n${theirs}` },
      { value: "mine", words: `${t("crew.prompt.mine")}\n${own}` },
    ] as const;
    return html`<li class="qm-crew-setting">
      <span>${nameOf(key)}</span>
      ${segments(nameOf(key), choices, taken.has(key) ? "captain" : "mine", choose)}
    </li>`;
  };
  const dialog = openDialog({
    title: () => t(reason === "change" ? "crew.prompt.changed" : "crew.prompt.useTitle"),
    // The first button hands over the taken keys in the order of the offer, not in the order they
    // were tapped. With none taken it reads as keeping the own values and gives an empty list. The
    // second takes every key, whatever was chosen in the rows.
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
    // An empty list is truthy, so leaving the card is answered too; only null keeps silent.
    closed: () => answers && answer(answers),
  });
  // Taking the offer back closes the card without an answer, so the caller does not mistake it for
  // a no from the user.
  return () => end(null);
}

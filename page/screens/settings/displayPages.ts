// Units, language and how the page looks.
import { html, nothing, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { durationText } from "../../../src/i18n/dateWords.ts";
import { lang, t, wordsOf } from "../../../src/i18n/index.ts";
import { LANGS, type Lang } from "../../../src/i18n/languages.ts";
import { UI_SIZE } from "../../../src/settings/pagePrefs.ts";
import { AVG_WINDOWS, DISTANCE_UNITS, LABEL, LENGTH_UNITS, SPEED_UNITS, type Units } from "../../../src/units.ts";
import { languageName } from "../../elements/languageName.ts";
import type { PageSettings } from "../../model/pageSettings.ts";
import type { ThemeMode } from "../../platform/themeMode.ts";
import { checkRow, choiceRow, type SettingSliders } from "./settingRows.ts";

/**
 * What the language field needs from whoever loads the words. The answers are functions, asked
 * anew at each draw, since a choice may change or fail to load between two draws.
 */
export interface PageLanguage {
  /** Nothing while the page follows the device. */
  readonly chosen: () => Lang | null;
  readonly ofDevice: () => Lang;
  /**
   * Null goes back to following the device.
   */
  readonly choose: (lang: Lang | null) => void;
  /** The language whose words did not load when it was chosen last. */
  readonly missing: () => Lang | null;
}

/**
 * The units share one generic row, which ties each key to its own kind of value, so a speed unit
 * cannot be offered for a length.
 */
export function unitsPage(settings: PageSettings, language: PageLanguage): TemplateResult {
  const { units } = settings.prefs;
  const row = <Key extends keyof Units>(
    key: Key,
    values: readonly Units[Key][],
    words: (value: Units[Key]) => string,
  ) => {
    const label = wordsOf(`settings.units.${key}`);
    const choices = values.map((value) => ({ value, words: words(value) }));
    // Units are stored as one record, so the others are copied along; writing the changed key
    // alone would drop them.
    const choose = (value: Units[Key]) => settings.setPrefs({ units: { ...units, [key]: value } });
    return choiceRow(label, choices, units[key], choose);
  };
  // The averaging window is a choice among the units too: "live" has a word of its own, and the
  // other windows are turned into numbers and told as durations.
  return html`
    ${row("length", LENGTH_UNITS, (unit) => LABEL[unit])} ${row("distance", DISTANCE_UNITS, (unit) => LABEL[unit])}
    ${row("speed", SPEED_UNITS, (unit) => LABEL[unit])}
    ${row("avg", AVG_WINDOWS, (window) => (window === "live" ? t("settings.units.live") : durationText(Number(window))))}
    ${languageField(language)}
  `;
}

function languageField({ chosen, ofDevice, choose, missing }: PageLanguage): unknown {
  const now = chosen();
  const notLoaded = missing();
  const onChange = ({ target }: Event) => {
    // The empty value of the first option is in no list of languages, so `find` yields undefined
    // and null is passed on: follow the device.
    if (target instanceof HTMLSelectElement) choose(LANGS.find((one) => one === target.value) ?? null);
  };
  // `live` compares with what the select shows at the moment, not with what was drawn last.
  // Without it, a choice that did not take effect would stay visible, because the drawn value had
  // not changed.
  return html`<label class="qm-field">
    ${t("settings.language")}
    <select class="qm-input" .value=${live(now ?? "")} @change=${onChange}>
      <option value="" ?selected=${now === null}>${t("settings.deviceLanguage", { name: languageName(ofDevice()) })}</option>
      ${LANGS.map((one) => html`<option value=${one} lang=${one} ?selected=${one === now}>${languageName(one)}</option>`)}
    </select>
  </label>
    <p class="qm-status" role="status" data-error>
      ${notLoaded && t("settings.languageMissing", { name: languageName(notLoaded) })}
    </p>`;
}

/**
 * Tells length, distance, speed and then the language in use, which may be the device's. The
 * averaging window is left out.
 */
export function unitsSummary({ prefs }: PageSettings): string {
  const { length, distance, speed } = prefs.units;
  return [...[length, distance, speed].map((unit) => LABEL[unit]), languageName(lang())].join(" · ");
}

const MODES = ["day", "night", "auto"] as const;

/** `hasOwnBar`: the device has a bar of buttons beside the page. */
export function displayPage(
  settings: PageSettings,
  theme: ThemeMode,
  sliders: SettingSliders,
  hasOwnBar: boolean,
): TemplateResult {
  const { hideNavigationBar, uiSize } = settings.prefs;
  const modes = MODES.map((value) => ({ value, words: t(`chrome.theme.${value}`) }));
  // The theme is read from and set on `theme`, while the size and the navigation bar are page
  // preferences. The bar's check box is offered only where the device has such a bar.
  return html`
    ${choiceRow(t("settings.theme"), modes, theme.mode, (mode) => theme.setMode(mode))}
    ${sliders.row({
      ...{ key: "uiSize", label: t("settings.uiSize"), range: UI_SIZE, value: uiSize },
      words: (size) => `${size} %`,
      set: (size) => settings.setPrefs({ uiSize: size }),
    })}
    ${hasOwnBar ? checkRow(t("settings.hideNavigationBar"), hideNavigationBar, (on) => settings.setPrefs({ hideNavigationBar: on })) : nothing}
  `;
}

/**
 * Takes the mode from the theme and not from the preferences, so both have to be passed: "auto"
 * with a size of 110 gives the word for auto, then "110 %".
 */
export const displaySummary = ({ prefs }: PageSettings, { mode }: ThemeMode): string =>
  `${t(`chrome.theme.${mode}`)} · ${prefs.uiSize} %`;

// Joins the menu's pages of settings, and applies what they say of the page's own look and language.

import { html } from "lit-html";
import type { LanguageMessage } from "../../../src/compute/computeMessages.ts";
import type { Lang } from "../../../src/i18n/languages.ts";
import { onUnits } from "../../../src/units.ts";
import { Listeners } from "../../../storage/listeners.ts";
import type { CorePlace } from "../../core/coreHandle.ts";
import { type Follow, redrawAll } from "../../elements/view.ts";
import { lookForNewerBuild } from "../../platform/appUpdater.ts";
import { chosenLang, deviceLang } from "../../platform/pageLang.ts";
import { phoneSettings } from "../../platform/phoneSettings.ts";
import { type ConnectedMode, InstrumentPage } from "../../screens/instruments/instrumentPage.ts";
import { AlarmPage, alarmSummary, followSquallSight } from "../../screens/settings/alarmPage.ts";
import { anchoringPage, anchoringSummary, boatPage, boatSummary } from "../../screens/settings/boatPages.ts";
import { chartPage, chartSummary } from "../../screens/settings/chartPage.ts";
import {
  displayPage,
  displaySummary,
  type PageLanguage,
  unitsPage,
  unitsSummary,
} from "../../screens/settings/displayPages.ts";
import { recordSoundRow } from "../../screens/settings/recordSoundRow.ts";
import { SettingSliders } from "../../screens/settings/settingRows.ts";
import { choosePageLang, wordsForWorkers } from "../../start/pageWords.ts";
import type { PageParts } from "../pageParts.ts";

/**
 * Names just the parts these pages use, plus the workers, of which no more is asked than a way to
 * post a language message.
 */
interface SettingParts
  extends Pick<
    PageParts,
    "settings" | "dropAudio" | "depthCorrections" | "instruments" | "instrumentParts" | "menu" | "watch" | "theme"
  > {
  /** Words its reasons in the page's language. */
  readonly workers: { readonly compute: { post(message: LanguageMessage): void } };
}

/**
 * TCP and UDP need raw sockets, which a browser page does not have; that is why the list for the
 * page below has just "signalk".
 */
const NETWORK_MODES = ["tcp", "signalk", "udp", "n2k-raw"] as const;
/** What each host can connect to. */
const MODES: Readonly<Record<CorePlace, readonly ConnectedMode[]>> = {
  page: ["signalk"],
  service: NETWORK_MODES,
  phone: [...NETWORK_MODES, "usb", "bluetooth-spp", "ble-uart"],
};

export function joinLook({ settings, theme }: Pick<PageParts, "settings" | "theme">): void {
  const apply = () => {
    const { uiSize, chartLook } = settings.prefs;
    // `uiSize` is a percentage and the style wants a factor: 110 becomes "1.1".
    document.documentElement.style.setProperty("--qm-size", String(uiSize / 100));
    theme.setLook(chartLook);
  };
  settings.onChange(apply);
  // Applied once at the join as well, so saved preferences hold from the start and not from the
  // next change.
  apply();
}

export function joinSettingPages({
  menu,
  settings,
  dropAudio,
  depthCorrections,
  instruments,
  instrumentParts,
  watch,
  theme,
  workers,
}: SettingParts): void {
  // Any template may tell a length or a speed.
  onUnits(redrawAll);
  // Carries changes that the settings do not tell of, such as a language that could not be loaded.
  // The pages below hear it through `follows`, so one `changed` redraws whichever is open.
  const ownChanges = new Listeners<void>();
  const changed = () => ownChanges.tell();
  const sliders = new SettingSliders(changed);
  const alarms = new AlarmPage(settings, watch, sliders, changed);
  // The choice of connections follows from where the core runs, which is read once here.
  const connection = new InstrumentPage(instruments, settings, MODES[watch.core.where], changed);
  // The language whose words could not be had at the last choice, or null; the units page reads it
  // through `language.missing`.
  let missingLang: Lang | null = null;
  const language: PageLanguage = {
    chosen: chosenLang,
    ofDevice: deviceLang,
    missing: () => missingLang,
    choose: async (lang) => {
      // Cleared before the attempt, so a new choice does not keep the complaint about an earlier
      // one.
      missingLang = null;
      if (!(await choosePageLang(lang))) {
        // A choice of null means the device's language, so that is the one named as missing. The
        // page is redrawn to say so, a newer build is looked for, and neither the workers nor the
        // settings are told of a language that did not load.
        missingLang = lang ?? deviceLang();
        changed();
        void lookForNewerBuild();
        return;
      }
      // Comes after the choice has succeeded, so the words sent are those of the new language. The
      // empty change of preferences that follows alters no value; it serves to have the settings
      // tell their listeners.
      workers.compute.post(wordsForWorkers());
      // The watch words its alarms in it too.
      settings.setPrefs({});
    },
  };
  // Shared by the pages below. Each entry takes a listener and returns what ends it, and pages
  // that depend on more add their own behind these.
  const follows: readonly Follow[] = [
    (hear) => settings.onChange(hear),
    (hear) => ownChanges.add(hear),
    (hear) => theme.onChange(hear),
  ];

  menu.add({
    ...{ name: "instruments", icon: "gauge", titleKey: "menu.instruments" },
    // `instrumentParts` is read at each draw, so parts that other joins push after this call still
    // appear.
    template: () => html`${connection.template()} ${instrumentParts}`,
    summary: () => instruments.line,
    follows: [...follows, (hear) => instruments.onChange(hear)],
    opened: () => connection.opened(),
  });
  menu.add({
    ...{ name: "alarms", icon: "bell", titleKey: "menu.alarms" },
    // Outside a phone there may be no `phoneSettings`; the template then draws nothing in its
    // place, and its entry in `follows` returns an empty release.
    template: () => html`${phoneSettings?.lines()} ${alarms.template()}`,
    follows: [
      ...follows,
      (hear) => followSquallSight(watch.core, hear),
      (hear) => phoneSettings?.changed.add(hear) ?? (() => {}),
    ],
    summary: () => alarmSummary(settings),
    // Leaving the page stops what the alarm page has running, which a redraw by itself would not
    // do.
    left: () => alarms.stop(),
  });
  menu.add({
    ...{ name: "boat", icon: "boat", titleKey: "menu.boat", follows },
    summary: () => boatSummary(settings),
    template: () => boatPage(settings, sliders, depthCorrections),
  });
  menu.add({
    ...{ name: "anchoring", icon: "anchor", titleKey: "menu.anchoring" },
    summary: () => anchoringSummary(settings),
    follows: [
      ...follows,
      (hear) => dropAudio.setting.onChange.add(hear),
      (hear) => dropAudio.capture.changed.add(hear),
    ],
    // The row for recording a sound depends on the chosen setting and on the capture, hence the
    // two further entries in `follows` above.
    template: () => anchoringPage(settings, sliders, recordSoundRow(dropAudio)),
  });
  menu.add({
    ...{ name: "chart", icon: "chart", titleKey: "menu.chart", follows },
    summary: () => chartSummary(settings),
    // The menu hands in the pages that belong under this one, and they are drawn after the chart's
    // own settings.
    template: (pagesUnder) => html`${chartPage(settings, sliders)} ${pagesUnder}`,
  });
  menu.add({
    ...{ name: "units", icon: "ruler", titleKey: "menu.units", follows },
    summary: () => unitsSummary(settings),
    template: () => unitsPage(settings, language),
  });
  menu.add({
    ...{ name: "display", icon: "sun", titleKey: "menu.display", follows },
    summary: () => displaySummary(settings, theme),
    // The last argument tells the display page whether the core runs on a phone.
    template: () => displayPage(settings, theme, sliders, watch.core.where === "phone"),
  });
}

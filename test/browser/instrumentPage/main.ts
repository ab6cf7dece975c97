// The menu and the boat's instruments over the page's own watch core, without a chart.
import "../layoutPage/chart.css";
import { joinInstruments } from "../../../page/app/device/joinInstruments.ts";
import { joinLook, joinSettingPages } from "../../../page/app/device/joinSettingPages.ts";
import type { CoreHandle } from "../../../page/core/coreHandle.ts";
import { openWatch } from "../../../page/core/openWatch.ts";
import { MainBar } from "../../../page/layout/mainBar.ts";
import { PageLayout } from "../../../page/layout/pageLayout.ts";
import { TaskPanel } from "../../../page/layout/tasks.ts";
import { CoreSettings } from "../../../page/model/coreSettings.ts";
import { DropAudio } from "../../../page/model/dropAudio/dropAudio.ts";
import { PageSettings } from "../../../page/model/pageSettings.ts";
import { ThemeMode } from "../../../page/platform/themeMode.ts";
import { MenuPages } from "../../../page/screens/settings/menuPages.ts";
import { loadPageWords } from "../../../page/start/pageWords.ts";
import { NAMESPACES } from "../../../src/i18n/en/index.ts";
import { useEnglish } from "../../../src/i18n/index.ts";

/**
 * Assembles the menu, the settings and the instruments around a watch core on an otherwise bare
 * page, and hands the core and the layout to the tests through window. Words are loaded before
 * anything is built that shows them. One settings object is shared by the core, the instruments,
 * the look and the menu pages, so a change made in the menu reaches them through it.
 */
declare global {
  interface Window {
    core: CoreHandle;
    layout: PageLayout;
  }
}

useEnglish(Object.values(NAMESPACES));
await loadPageWords();
const watch = openWatch();
const settings = new PageSettings();
const theme = new ThemeMode();
const layout = new PageLayout(document.body);
const menu = new MenuPages(new TaskPanel(layout));
new CoreSettings(watch.core, settings, watch.speaker);
const instruments = joinInstruments(watch, settings);
joinLook({ settings, theme });
const workers = { compute: { post: () => {} } };
joinSettingPages({
  menu,
  settings,
  dropAudio: new DropAudio(),
  depthCorrections: [],
  instruments,
  instrumentParts: [],
  watch,
  theme,
  workers,
});
new MainBar(layout).add(menu.button);
window.core = watch.core;
window.layout = layout;

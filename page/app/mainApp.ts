// The application: its words, the watch, and the screens on the page's layout.
import { onSkippedRow } from "../../src/data/skippedRows.ts";
import { NAMESPACES } from "../../src/i18n/en/index.ts";
import { useEnglish } from "../../src/i18n/index.ts";
import { isFiniteNumber } from "../../src/numbers.ts";
import { letCoreRefresh } from "../backend/backendClient.ts";
import { type CoreHandle, isWatching } from "../core/coreHandle.ts";
import { openWatch } from "../core/openWatch.ts";
import { tellSight } from "../core/tabInSight.ts";
import { markWatch } from "../core/watchMark.ts";
import { tellWatchTitle } from "../core/watchTitle.ts";
import { PageLayout } from "../layout/pageLayout.ts";
import { StatusStack } from "../layout/statusStack.ts";
import { accountStore } from "../model/account/accountStore.ts";
import { ThreadOpener } from "../model/chat/threadOpener.ts";
import { openSafetyNotice } from "../notices/safetyNotice.ts";
import { startNotices } from "../notices/startNotices.ts";
import { whatsNew } from "../notices/whatsNew.ts";
import { AppUpdater, registerServiceWorker } from "../platform/appUpdater.ts";
import { nativeHost } from "../platform/nativeHost.ts";
import { ThemeMode } from "../platform/themeMode.ts";
import { PlainScreen } from "../screens/plainScreen/plainScreen.ts";
import { isWatchSet } from "../start/deviceWatch.ts";
import { takeEarlyWorkers } from "../start/earlyChart.ts";
import { loadPageWords } from "../start/pageWords.ts";
import type { AppWatch } from "../start/signInGate.ts";
import { mountChartScreen } from "./chartScreen.ts";
import { isIdle, offerUpdate } from "./device/offerUpdate.ts";
import type { ChartScreen } from "./pageParts.ts";
import { keepRecords } from "./pageRecords.ts";

/** Waters without a chart never show one. */
const FIRST_CHART_MS = 20_000;

/** Keeping the whole page for later takes the network's time, which the first chart needs more. */
function firstChart(chart: ChartScreen | null): Promise<void> {
  // Three things can end the wait: there is no chart at all, the first image is shown, or 20
  // seconds have passed.
  return new Promise((resolve) => {
    if (!chart) return resolve();
    const shown = () => {
      release();
      resolve();
    };
    const release = chart.depth.shownImages.add(shown);
    // The timer is not cleared when an image comes first. It then runs `shown` a second time,
    // where `resolve` has no further effect because a promise settles only once.
    setTimeout(shown, FIRST_CHART_MS);
  });
}

/** Nobody who looks after a running watch wants to read. */
const watchesAlready = (core: CoreHandle): Promise<boolean> =>
  new Promise((resolve) => {
    // Answers from the next state that the core tells, and listens for that one only: the
    // subscription is let go before the promise resolves.
    const release = core.onWatchState(() => {
      release();
      resolve(isWatching(core));
    });
  });

/** Puts the application into the page. Answers its watch, which the sign-in gate leaves in sight. */
export async function startApplication(): Promise<AppWatch> {
  // English is in place before the page's words are loaded. A failed load is only logged, so the
  // start goes on without them.
  useEnglish(Object.values(NAMESPACES));
  onSkippedRow((line) => console.warn(line));
  await loadPageWords().catch((error) => {
    console.warn("language words did not load:", error);
  });
  const watch = openWatch();
  const { core, service } = watch;
  // The listeners on the core are joined here, before the first `await` after `openWatch`, so no
  // wait of the start lies between opening the watch and recording it.
  const records = keepRecords(core);
  letCoreRefresh(core);
  markWatch(core);
  tellSight(core);
  tellWatchTitle(core);
  const threads = new ThreadOpener();
  const notices = startNotices({
    core,
    service,
    account: accountStore,
    // The window is brought to the front first, because a notice may be answered while another
    // window has the focus.
    openThread: (thread) => {
      window.focus();
      threads.open(thread);
    },
  });
  // The theme is passed on only where there is a service. A failed call is dropped, and the page
  // keeps its theme regardless.
  const theme = new ThemeMode((record) => {
    service?.call("theme.set", record).catch(() => {});
  });
  const layout = new PageLayout(document.body);
  // There is a native host only in some surroundings. The height comes from outside the page, so
  // anything but a finite number is ignored.
  const keyboard = nativeHost?.on("keyboard", ({ height }) => {
    if (isFiniteNumber(height)) layout.keyboard.setNative(height);
  });
  keyboard?.catch(() => {});
  const status = new StatusStack(layout);
  const plain = new PlainScreen({ layout, watch, theme, status });
  const chart = mountChartScreen({
    ...{ layout, watch, theme, status, plain, records, notices, threads },
    workers: takeEarlyWorkers(),
  });
  // Without a chart the plain screen stays as what shows the watch.
  if (chart) plain.yieldToChart();
  await layout.settle().catch((error) => console.warn(error));
  // Becomes false when a watch already runs, and the notice is then not opened at all. Otherwise
  // it takes the answer of `openSafetyNotice`.
  const safetyTold = watchesAlready(core).then((watches) => !watches && openSafetyNotice(core));
  // Not awaited: the caller gets its watch at once, while the updater and the service worker may
  // wait up to 20 seconds for the chart.
  void firstChart(chart).then(async () => {
    const updater = new AppUpdater(() => isIdle(watch));
    offerUpdate(updater, core, status);
    void registerServiceWorker(updater);
    // The watch is asked about again, since one may have been started while the chart loaded or
    // the safety notice stood open. The news opens only if the notice gave a true answer and still
    // no watch runs.
    if ((await safetyTold) && !(await watchesAlready(core))) whatsNew.openIfNew();
  });
  // The gate gets two functions and not the core itself: one to ask whether a watch is set, one to
  // hear of changes.
  return { active: () => isWatchSet(core), subscribe: (changed) => core.onWatchState(changed) };
}

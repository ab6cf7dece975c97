// Joins what is charted with the chart: marks, hazards, limits, and what a tap on them tells.
import { backoffMs } from "../../../src/backoff.ts";
import type { Bbox } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { keelDraftM } from "../../../src/settings/boatParams.ts";
import { ChartMarks } from "../../chart/features/chartMarks.ts";
import { dotTaps } from "../../chart/features/dotTaps.ts";
import { serveMarkTiles } from "../../chart/marks/markTileProtocol.ts";
import { OfficialCharts } from "../../chart/official/officialCharts.ts";
import { reworded } from "../../elements/view.ts";
import { officialChartsPage } from "../../screens/settings/officialChartsPage.ts";
import type { ChartScreen } from "../pageParts.ts";
import { joinChartNames } from "./joinChartNames.ts";
import { joinEngraving } from "./joinEngraving.ts";

/**
 * Milliseconds: ten seconds at first, ten minutes at most.
 */
const UNREAD_MS = { first: 10_000, cap: 10 * 60_000 } as const;

export function joinChartMarks(screen: ChartScreen): void {
  const { chart, compute, markTiles: client, menu, settings, tasks, workers, follow, status, layout } = screen;
  serveMarkTiles(client);
  const marks = chart.add(new ChartMarks(chart));
  const setKeel = () => marks.sources.setKeel(keelDraftM(settings.params));
  chart.onReady(setKeel);
  settings.onChange(setKeel);
  // Free mode is set before the move, so the view goes to the tapped place and is no longer tied
  // to what it followed.
  const leadTo = (lon: number, lat: number, zoom: number) => {
    follow.setMode("free");
    follow.goTo(lon, lat, zoom);
  };
  chart.tapOrder.addThings("hazard-dot", dotTaps(chart.map, leadTo));
  const official = chart.add(
    new OfficialCharts({
      water: () => chart.water,
      isWaterAwaited: () => chart.isWaterAwaited,
      unit: () => settings.prefs.units.length,
      landShade: () => settings.prefs.landShade,
    }),
  );
  // This callback uses `official` and `marks`, which is why both are made before the names. Room
  // is made for the signs before the mark sources hear that they moved.
  const names = joinChartNames(screen, client, () => {
    official.namesMoved();
    marks.makeRoomFor(chart.signs);
    marks.sources.signsMoved();
  });
  // Asked anew at each use, because the order depends on the part of the chart in view at that
  // moment.
  const inOrder = () => official.nearestTo(chart.viewBbox());
  const show = ({ bounds }: { readonly bounds: Bbox }) => {
    follow.setMode("free");
    chart.map.fitBounds([...bounds], { padding: { ...layout.openChartPadding() } });
  };
  // The page is closed and the layout settled first, since `show` reads the padding of the open
  // chart when it fits the bounds.
  const showFromMenu = async (shown: { readonly bounds: Bbox }) => {
    tasks.close();
    await layout.settle();
    show(shown);
  };
  menu.add(officialChartsPage(inOrder, showFromMenu, (hear) => compute.chartsChanged.add(hear)));
  /** Who asked for official charts alone must not take other depths for theirs. */
  const tellCover = () => {
    // Without the wish for official charts alone the cover is null, which also clears the words.
    // With it, "none" says that the whole view is off the charts, "part" that some of it is, and
    // any other cover says nothing.
    const cover = settings.prefs.asCharted ? official.coverOf(chart.viewBbox()) : null;
    const words = cover === "none" ? t("chart.offChart.all") : cover === "part" ? t("chart.offChart.part") : null;
    // The list may be empty; then the notice has no button.
    const [nearest] = inOrder();
    const press = nearest ? { title: t("chart.offChart.nearest"), run: () => show(nearest) } : null;
    status.show("off chart", words, "warn", press);
  };
  // Marks, names and tide are restricted only if the user wants official charts alone and one is
  // in view. With the wish on and none in view, `isOfficialOnly` is false and they stay as they
  // are elsewhere. `setApart` follows the view alone, whatever the wish.
  const applyPrefs = () => {
    const isOfficialOnly = settings.prefs.asCharted && official.isInView;
    official.setAsCharted(settings.prefs.asCharted);
    marks.setOfficialOnly(isOfficialOnly);
    names.setOfficialOnly(isOfficialOnly);
    screen.tide.setOfficialOnly(isOfficialOnly);
    marks.setApart(official.isInView);
    official.apply();
    tellCover();
  };
  chart.settled.add(tellCover);
  reworded.add(tellCover);
  workers.compute.onMessage((answer) => {
    // Other answers, and a manifest answer that carries no manifest, leave the present release in
    // place.
    if (answer.type !== "manifest" || !answer.manifest) return;
    official.setRelease(answer.manifest);
    tellCover();
  });
  // What is in view feeds `applyPrefs`, so the settings are applied again whenever this is told,
  // not only when the user changes them.
  official.viewed.add((isInView) => {
    chart.setOfficialShown(isInView);
    applyPrefs();
  });
  chart.onReady(applyPrefs);
  settings.onChange(applyPrefs);
  let fails = 0;
  // Looks for tiles that could not be read and, if there are some, tells `released`, whose
  // listeners load again. `fails` counts such rounds in a row: two make the next wait use a count
  // of 3, and a round without any sets it back to 0. Offline, the count stays as it is and only
  // the timer goes on.
  const readAgain = () => {
    if (navigator.onLine) {
      const isUnread = client.takeUnread();
      fails = isUnread ? fails + 1 : 0;
      if (isUnread) client.released.tell();
    }
    setTimeout(readAgain, backoffMs(fails + 1, UNREAD_MS.first, UNREAD_MS.cap));
  };
  readAgain();
  const credit = () => void client.credits().then((names) => chart.setMarkCredits(names));
  chart.onReady(credit);
  // Also told by `readAgain`, so a retry and a new release reload the marks and the official
  // charts the same way.
  client.released.add(() => {
    credit();
    marks.sources.reload();
    official.reload();
  });
  joinEngraving(screen, client);
}

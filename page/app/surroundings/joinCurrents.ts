// Joins the tidal currents: their arrows on the chart, and the card of a station.
import { t } from "../../../src/i18n/index.ts";
import type { CurrentStation } from "../../../src/tide/currents/currentStations.ts";
import { CurrentsLayer } from "../../chart/currents/currentsLayer.ts";
import { CURRENTS_LAYER, CurrentMarks } from "../../chart/overlays/currentMarks.ts";
import { iconElement } from "../../elements/icon.ts";
import { readCurrentStations } from "../../model/currents/readCurrentStations.ts";
import { tideTimeOf } from "../../model/tide/tideTime.ts";
import { queueFrameJob } from "../../run/frameJobs.ts";
import { CurrentCard } from "../../screens/currents/currentCard.ts";
import type { ChartScreen } from "../pageParts.ts";

/**
 * Wires a layer of current marks and one station card to the chart and to the time the page shows.
 * A tap on a mark and a menu entry open a station by the same path. A time picked on the card goes
 * into the shared shown time, and its change comes back as a queued refresh of the marks.
 * Refreshes are skipped until the chart is ready and while the page is hidden.
 */
const EVERY_MS = 60_000;

export function joinCurrents(screen: ChartScreen): void {
  const { chart, compute, layout, menuEntries, settings, shownTime, tide, toaster, watch } = screen;
  const trueTime = tideTimeOf(watch.core);
  const now = () => trueTime(Date.now());
  const resized = () => layout.queueFit("card of a current");
  // The picked time ends with the card, so the chart goes back to now.
  const close = () => {
    card.hide();
    shownTime.show(null);
    resized();
  };
  const card = new CurrentCard(close, {
    now,
    onPick: (at) => shownTime.show(at === null ? null : { at, tide: null }),
    onScrub: (on) => layout.setGesture("current", on),
    onMaximize: (on) => {
      card.view.setMaximized(on);
      resized();
    },
  });
  layout.mount("card", card.view.root, "current");
  const layer = new CurrentsLayer({
    ...{ chart, card, now, read: readCurrentStations },
    marks: chart.add(new CurrentMarks()),
    // Read anew at each call, so without a picked time the refresh of every minute moves the marks
    // on.
    shownAt: () => shownTime.preview?.at ?? now(),
  });
  const open = (station: CurrentStation) => {
    tide.opening.tell();
    layer.showCard(station);
    resized();
  };

  const refresh = () => {
    if (chart.ready && document.visibilityState === "visible") layer.refresh();
  };
  chart.onReady(() => {
    chart.tapOrder.addThings(CURRENTS_LAYER, {
      hitsAt: (point) =>
        layer.stationsAt(point).map((station) => {
          const { id, lat, lon, name: label } = station;
          return { key: `current ${id}`, label, lat, lon, select: () => open(station) };
        }),
    });
    refresh();
  });
  chart.settled.add(refresh);
  shownTime.onChange(() => queueFrameJob(refresh));
  settings.onChange(refresh);
  compute.chartsChanged.add(() => layer.released());
  document.addEventListener("visibilitychange", refresh);
  setInterval(refresh, EVERY_MS);

  // A station near the place gives an entry that opens its card. With no station but a note, the
  // same entry shows the note as a toast; with neither there is no entry.
  menuEntries.push((at) => {
    const station = layer.stationNear(at);
    const note = station ? null : layer.noStationNote(at);
    if (!station && note === null) return [];
    const run = () => (station ? open(station) : toaster.show(note ?? ""));
    return [{ label: t("cards.current.nowCap"), icon: iconElement("current"), run }];
  });
}

// Joins the card of a tide with the chart, which then shows the time that is chosen on it, and the line that says so.
import { clockFromNow, offsetText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { STAY_DEFAULT_H } from "../../../src/watch/tide/tideRecords.ts";
import { Listeners } from "../../../storage/listeners.ts";
import type { ShownBoat } from "../../chart/frame/shownBoat.ts";
import type { ChartMap } from "../../chart/map/chartMap.ts";
import { TideSpot } from "../../chart/overlays/tideSpot.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import { reworded } from "../../elements/view.ts";
import type { PageLayout } from "../../layout/pageLayout.ts";
import type { StatusStack } from "../../layout/statusStack.ts";
import type { PageSettings } from "../../model/pageSettings.ts";
import { nearestNamedPlace } from "../../model/search/namesNear.ts";
import type { ShownTime } from "../../model/shownTime.ts";
import { TideAtPlace, type TideTarget } from "../../model/tide/tideAtPlace.ts";
import { tideTimeOf } from "../../model/tide/tideTime.ts";
import { timeHere } from "../../model/timeHere.ts";
import { BackStep } from "../../run/backStack.ts";
import { TideTimeline } from "../../screens/timeline/tideTimeline.ts";
import type { ComputeLink } from "./joinComputeWorker.ts";

/**
 * Ties together the place whose tide is read, the timeline card and the time the chart shows. A
 * pick on the card sets the shown time; its listener then sets the pick on the card and rewrites
 * the status line, so a time set elsewhere reaches both as well. Tide data go the other way: a
 * change at the place fills the card anew and gives a running preview the new model. Closing lets
 * go of the place, its spot on the chart and the preview together.
 */
const MINUTE_MS = 60_000;
const REFRESH_MS = 20_000;

export interface ChartTide {
  /** A card with a time to choose is about to open. */
  readonly opening: Listeners<void>;
  open(place: TideTarget): void;
  /** The official chart alone is shown: its depths stay those of low water. */
  setOfficialOnly(on: boolean): void;
}

interface TideParts {
  readonly boat: ShownBoat;
  readonly chart: ChartMap;
  readonly layout: PageLayout;
  readonly settings: PageSettings;
  readonly shownTime: ShownTime;
  readonly status: StatusStack;
  readonly core: CoreHandle;
  readonly compute: Pick<ComputeLink, "tides">;
}

export function tideOnChart(parts: TideParts): ChartTide {
  const { boat, chart, layout, settings, shownTime, status, core, compute } = parts;
  const trueTime = tideTimeOf(core);
  const now = () => trueTime(Date.now());
  const spot = new TideSpot(chart.map);
  const tide: TideAtPlace = new TideAtPlace({
    ...{ now, model: compute.tides.modelAt, nearest: nearestNamedPlace },
    boat: () => boat.place,
    // Wrapped in a function because show is declared further down and can't be read yet.
    changed: () => show(),
  });
  // Sets the back step anew at each change of size, so that after back has made a large card
  // small, another back can still close it.
  const setMaximized = (on: boolean) => {
    card.setMaximized(on);
    back.set(tide.isOpen);
    layout.queueFit("size of the tide's card");
  };
  // The tide is closed before setMaximized runs, because that reads tide.isOpen to decide whether
  // a back step remains.
  const close = () => {
    tide.close();
    card.root.hidden = true;
    spot.set(null);
    setMaximized(false);
    shownTime.show(null);
  };
  const card = new TideTimeline({
    now,
    // The time travels with the model of the card's own place; a pick of null ends the preview.
    onPick: (at) => shownTime.show(at === null ? null : { at, tide: tide.model }),
    onScrub: (on) => layout.setGesture("tide", on),
    onClose: close,
    onMaximize: setMaximized,
  });
  const back = new BackStep(() => (card.isMaximized ? setMaximized(false) : close()));
  card.root.hidden = true;
  layout.mount("card", card.root, "tide");

  // While the new tide loads, a running preview is left as it is, so the chart doesn't jump to now
  // and back. A curve then keeps the chosen time and swaps the model; any other outcome ends the
  // preview. With this card closed the preview is not touched, since the card of a current sets
  // one too.
  const show = () => {
    card.setPlace(tide.name);
    card.setData(tide.data);
    const { preview } = shownTime;
    if (!preview || !tide.isOpen || tide.data.kind === "loading") return;
    // The boat may have come to other waters.
    shownTime.show(tide.data.kind === "curve" ? { at: preview.at, tide: tide.model } : null);
  };

  let isOfficialOnly = false;
  const showLine = () => {
    const { preview } = shownTime;
    if (preview) {
      const time = clockFromNow(timeHere(preview.at), timeHere(now()));
      // Minutes from now, positive for a time ahead: a pick 5,400,000 ms ahead gives 90. It
      // shrinks as the clock goes on, which is why the timer below writes the line again.
      const offset = offsetText((preview.at - now()) / MINUTE_MS);
      const words = [t("cards.tide.preview"), time, offset, ...(isOfficialOnly ? [t("cards.tide.chartStaysLow")] : [])];
      const press = { title: t("cards.tide.backToNow"), run: () => shownTime.show(null) };
      status.show("tide shown", words.join(" · "), "warn", press);
    } else {
      // Without a preview only the official chart has something to say; otherwise the words are
      // null.
      const words = isOfficialOnly ? `${t("cards.tide.officialChart")} · ${t("cards.tide.officialLowTide")}` : null;
      status.show("tide shown", words, "note");
    }
  };
  shownTime.onChange(() => {
    card.setPick(shownTime.preview?.at ?? null);
    showLine();
  });
  // Anchorages are judged by the lowest water of a stay.
  const showStay = () => card.setStay(settings.prefs.layers.heat === false ? null : STAY_DEFAULT_H);
  settings.onChange(showStay);
  showStay();
  reworded.add(() => {
    showLine();
    if (!tide.isOpen) return;
    show();
    card.refresh();
  });
  // The line is renewed even when this card is closed, as a preview may come from another card.
  // The tide and the card are renewed only while the card is open and the page visible.
  setInterval(() => {
    if (shownTime.preview) showLine();
    if (!tide.isOpen || document.visibilityState !== "visible") return;
    tide.refresh();
    card.refresh();
  }, REFRESH_MS);

  const opening = new Listeners<void>();
  return {
    opening,
    open: (place) => {
      // Told before the place changes, so that listeners act before this card comes up.
      opening.tell();
      tide.open(place);
      // Shown anew it lies on top of the other cards.
      card.root.hidden = true;
      card.root.hidden = false;
      spot.set(place === "boat" ? null : place);
      back.set(true);
      layout.queueFit("the tide's card");
    },
    setOfficialOnly: (on) => {
      isOfficialOnly = on;
      showLine();
    },
  };
}

// The card of a station of tidal currents: how its current runs over the coming hours.
import { t } from "../../../src/i18n/index.ts";
import { courseText } from "../../../src/route/legWords.ts";
import type { CurrentStation } from "../../../src/tide/currents/currentStations.ts";
import { type CurrentWindow, currentSpeedText, kindOfCurrent } from "../../model/currents/currentWindow.ts";
import { CARD_STEP_MS, levelAt, type TimelineData } from "../../model/tide/timelineData.ts";
import { BackStep } from "../../run/backStack.ts";
import { TideTimeline, type TimelineCallbacks } from "../timeline/tideTimeline.ts";
import type { TimelineFlavor } from "../timeline/timelineFlavor.ts";

/** The time shown is that of now when it differs by no more. */
const NOW_MS = 60_000;

/**
 * The kind is found from kn alone and comes first, because slack water is told without speed or
 * direction. Flood and ebb then take the bearing of their own side of the station.
 */
export function currentWords({ floodDir, ebbDir }: Pick<CurrentStation, "floodDir" | "ebbDir">, kn: number): string {
  const kind = kindOfCurrent(kn);
  if (kind === "slack") return t("cards.current.slackWater");
  const speed = currentSpeedText(kn);
  return kind === "flood"
    ? t("cards.current.floodToward", { speed, bearing: courseText(floodDir, null) })
    : t("cards.current.ebbToward", { speed, bearing: courseText(ebbDir, null) });
}

/**
 * The speeds carry no times, so the place in the list gives them: index 0 lies at from, index 3 at
 * from plus three times CARD_STEP_MS. The window must therefore be sampled at that step. Floods
 * become highs and ebbs lows of the curve, while slacks go into a list of bare times.
 */
export function currentCurveData(station: CurrentStation, { from, speeds, events }: CurrentWindow): TimelineData {
  // A function, so the words are looked up when the source is asked for and not when the curve is
  // built.
  const type = () =>
    station.kind === "harmonic"
      ? t("compute.current.harmonic")
      : t("compute.current.offsets", { name: station.ref.name });
  return {
    ...{ kind: "curve", lat: station.lat, lon: station.lon },
    source: () => t("cards.current.station", { type: type() }),
    // Predictions of currents do not age.
    ...{ staleDays: 0, staleLimitDays: 1 },
    points: speeds.map((h, i) => ({ t: from + i * CARD_STEP_MS, h })),
    extremes: events.flatMap(({ kind, t: at, kn }) =>
      kind === "slack" ? [] : [{ kind: kind === "flood" ? "high" : "low", t: at, h: kn } as const],
    ),
    slacks: events.flatMap(({ kind, t: at }) => (kind === "slack" ? [at] : [])),
  };
}

/**
 * An open card is one that has a station. The window is kept only to notice when a different one
 * arrives.
 */
export class CurrentCard {
  readonly view: TideTimeline;
  private readonly back: BackStep;
  private station: CurrentStation | null = null;
  private window: CurrentWindow | null = null;

  constructor(close: () => void, callbacks: Omit<TimelineCallbacks, "onClose">) {
    // The flavor is built before there is a station. Its functions read the field when they are
    // called, so they find the station shown by then.
    this.view = new TideTimeline({ ...callbacks, onClose: close }, this.flavor());
    this.view.root.hidden = true;
    // A step back first asks to leave the maximized view; the card closes only when it is not
    // maximized.
    this.back = new BackStep(() => (this.view.isMaximized ? callbacks.onMaximize(false) : close()));
  }

  get isOpen(): boolean {
    return this.station !== null;
  }

  get stationId(): string | null {
    return this.station?.id ?? null;
  }

  show(station: CurrentStation, shownAt: number, now: number, window: CurrentWindow): void {
    const { view } = this;
    // Calls for the station already shown skip this part, so an update leaves the card as large as
    // the person made it.
    if (station.id !== this.station?.id) {
      view.setPlace(station.name);
      view.setMaximized(false);
      // Shown anew it lies on top of the other cards.
      view.root.hidden = true;
    }
    this.station = station;
    // Windows are compared by identity. One that was changed in place would not be drawn, and
    // another station needs a window object of its own, since the curve also carries the station's
    // place and source.
    if (window !== this.window) view.setData(currentCurveData(station, window));
    this.window = window;
    // A shown time 30 s from now gives null, one 90 s away is picked. Exactly 60 s still counts as
    // now.
    view.setPick(Math.abs(shownAt - now) > NOW_MS ? shownAt : null);
    view.root.hidden = false;
    this.back.set(true);
    view.refresh();
  }

  hide(): void {
    this.view.root.hidden = true;
    this.back.set(false);
    // With station and window forgotten, the next show() sets place and curve again, even for the
    // same station.
    this.station = null;
    this.window = null;
  }

  private flavor(): TimelineFlavor {
    return {
      caption: (isPreview) => t(isPreview ? "cards.current.previewCap" : "cards.current.nowCap"),
      value: (kn) => currentSpeedText(kn),
      // Where the curve has no level at that time, 0 kn is put into words; without a station the
      // reading is empty.
      reading: (curve, at) => (this.station ? currentWords(this.station, levelAt(curve, at) ?? 0) : ""),
      spoken: (time, current) => `${time}, ${current}`,
      zero: true,
      sideWords: () => [t("cards.current.flood"), t("cards.current.ebb")],
    };
  }
}

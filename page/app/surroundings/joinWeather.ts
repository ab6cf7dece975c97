// Joins the weather on the chart: the wind that drifts over it, and storm cells with their ways and times.
import { t } from "../../../src/i18n/index.ts";
import { fetchWithDeadlines } from "../../../storage/blocks/fetchWithDeadlines.ts";
import { type ShownStorms, WeatherRadar } from "../../chart/overlays/weatherRadar.ts";
import { WindParticles } from "../../chart/wind/windParticles.ts";
import { reworded } from "../../elements/view.ts";
import { tideTimeOf } from "../../model/tide/tideTime.ts";
import { clockHere } from "../../model/timeHere.ts";
import { RadarPicture, type StormPicture } from "../../model/weather/radarPicture.ts";
import type { ChartScreen } from "../pageParts.ts";

/**
 * Puts two independent layers over the chart: wind that follows the boat's readings, and storms
 * read over the network for the view. A storm answer replaces both the drawn storms and the status
 * line, unless a newer read has begun or the layer was switched off meanwhile. Switching off
 * clears the layer and forgets the last read, so switching on reads at once.
 */
const EVERY_MS = 300_000;
const DEADLINES = { firstByteMs: 15_000, idleMs: 15_000, totalMs: 60_000 };
/**
 * 8 × 1,048,576 = 8,388,608 bytes, the limit for a single fetch.
 */
const MAX_BYTES = 8 * 2 ** 20;
const LINE = "weather radar";

export function joinWeather(screen: ChartScreen): void {
  joinWind(screen);
  joinRadar(screen);
}

function joinWind({ boat, chart, settings }: ChartScreen): void {
  const wind = chart.add(new WindParticles());
  const show = () => wind.show(settings.prefs.layers.wind === true);
  settings.onChange(show);
  show();
  boat.windChanged.add((now) => {
    // A wind without a direction is passed as null, even if its speed is known.
    wind.setWind(now?.fromDeg === undefined ? null : { fromDeg: now.fromDeg, speedKt: now.speedKt });
  });
}

function joinRadar({ chart, settings, status, watch }: ChartScreen): void {
  const layer = chart.add(new WeatherRadar());
  const trueTime = tideTimeOf(watch.core);
  const radar = new RadarPicture({
    now: () => trueTime(Date.now()),
    text: async (url, range) => {
      const {
        ok,
        status: code,
        bytes,
      } = await fetchWithDeadlines(url, undefined, DEADLINES, {
        ...{ maxBytes: MAX_BYTES, cache: "no-cache", range },
      });
      // An answer without bytes counts as a failure too, even when its status is fine.
      if (!ok || !bytes) throw new Error(`${url}: HTTP ${code}`);
      return new TextDecoder().decode(bytes);
    },
  });
  const isOn = () => settings.prefs.layers.radar === true;
  // Stands for "not read since it was switched on": any time minus this is infinite, so a read is
  // due at once.
  let readMs = Number.NEGATIVE_INFINITY;
  let asked = 0;
  let last: "read" | "none" | "failed" = "read";
  const tell = () => {
    const words = { read: null, none: t("map.weather.none"), failed: t("map.weather.unavailable") } as const;
    status.show(LINE, words[last], "note");
  };
  reworded.add(tell);
  const read = async () => {
    if (!isOn() || !chart.ready || document.visibilityState !== "visible") return;
    // Taken at the start and only past the guards: a failed read also waits the full interval,
    // while a skipped one stays due.
    readMs = performance.now();
    asked += 1;
    // Reads can overlap when the view moves quickly. If read 2 starts while read 1 is under way,
    // asked is 2 and the answer to 1 is dropped, however late it comes.
    const own = asked;
    const answer = await radar.read(chart.viewBbox());
    if (own !== asked || !isOn()) return;
    if (answer.kind === "read") layer.setStorms(shownStorms(answer.picture));
    // An old picture would tell of a storm that has gone on.
    else layer.setStorms(null);
    last = answer.kind;
    tell();
  };
  const apply = () => {
    if (isOn()) {
      if (readMs === Number.NEGATIVE_INFINITY) void read();
      return;
    }
    readMs = Number.NEGATIVE_INFINITY;
    layer.setStorms(null);
    layer.setRadarImages([]);
    last = "read";
    tell();
  };
  const readLater = () => {
    if (performance.now() - readMs >= EVERY_MS) void read();
  };
  chart.onReady(apply);
  settings.onChange(apply);
  // Another view may lie in other tiles; those that are held are not read again.
  chart.settled.add(() => void read());
  document.addEventListener("visibilitychange", readLater);
  // Looks every 60 seconds but reads only once 300 have passed, so a read that fell due while the
  // page was hidden needn't wait another whole interval.
  setInterval(readLater, EVERY_MS / 5);
}

const shownStorms = ({ cores, paths }: StormPicture): ShownStorms => ({
  cores,
  paths: paths.map(({ points, atMs, warns }) => ({ points, warns, label: clockHere(atMs) })),
});

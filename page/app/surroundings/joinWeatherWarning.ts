// Joins the squall warning: its words under the readouts, its row in the log, and its switch once it is off.
import { logAlarmRow } from "../../../storage/alarmLog/alarmLog.ts";
import { ShownWarning, WEATHER_LINE } from "../../model/weather/shownWarning.ts";
import type { PageParts } from "../pageParts.ts";

export function joinWeatherWarning({ records, settings, status, watch: { core } }: PageParts): void {
  const weather = new ShownWarning({
    log: (kind) => {
      records.observations.event({ t: Date.now(), kind, alarm: "weather" });
      logAlarmRow(kind, "web", { alarm: "weather" });
    },
    switchedOff: () => settings.setParams({ squallAlarm: "off" }),
    changed: () =>
      status.show(WEATHER_LINE, weather.warning ?? weather.status, weather.warning === null ? "note" : "warn"),
  });
  core.onEvent((event) => weather.hear(event));
}

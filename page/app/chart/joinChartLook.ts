// Joins how the chart looks: by day and night, and as the settings say.
import { t } from "../../../src/i18n/index.ts";
import { reworded } from "../../elements/view.ts";
import type { ChartScreen } from "../pageParts.ts";

const SWITCHED = ["contours", "seamarks", "marks", "ais"] as const;

export function joinChartLook({ chart, settings, status, theme }: ChartScreen): void {
  theme.onChange(() => chart.setTheme(theme.theme));
  // Hands over what can be set before the chart is ready. Every length unit other than "m" counts
  // as feet.
  const paint = () => {
    const { units, basemap, landShade, chartLook } = settings.prefs;
    chart.setLook(chartLook);
    chart.feet = units.length !== "m";
    chart.setBasemap(basemap);
    chart.setLandShade(landShade);
  };
  const apply = () => {
    const { layers } = settings.prefs;
    paint();
    // A layer that the settings do not mention is visible; only an explicit false hides it.
    for (const layer of SWITCHED) chart.setLayerVisible(layer, layers[layer] !== false);
  };
  // The first depths would be painted twice.
  paint();
  // Layer visibility waits for the chart to be ready, then `apply` runs again at each change of
  // settings.
  chart.onReady(apply);
  settings.onChange(apply);
  // Remembered so that `reworded` can say the notice again without a new failure; null takes it
  // away.
  let lacksImagery = false;
  const tellImagery = () => status.show("imagery", lacksImagery ? t("chart.imageryFailed") : null);
  reworded.add(tellImagery);
  chart.imageryFails.add((fails) => {
    lacksImagery = fails;
    tellImagery();
  });
}

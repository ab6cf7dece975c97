// Joins the words on the chart, names of places and labels of marks, and what stands ashore.
import { lang } from "../../../src/i18n/index.ts";
import { shallowWaterM } from "../../../src/settings/shallowWater.ts";
import { LandmarkLayers } from "../../chart/ashore/landmarkLayers.ts";
import { StructureLayers } from "../../chart/ashore/structureLayers.ts";
import { NameLayers } from "../../chart/lettering/nameLayers.ts";
import { onNewSigns } from "../../chart/lettering/roomForSigns.ts";
import type { MarkTileClient } from "../../chart/marks/markTileClient.ts";
import { reworded } from "../../elements/view.ts";
import type { ChartScreen } from "../pageParts.ts";

/** `moved`: names may stand elsewhere now. */
export function joinChartNames(
  { chart, settings }: ChartScreen,
  client: MarkTileClient,
  moved: () => void,
): NameLayers {
  // Raised by `readAnew`, so that `charts()` differs from the last one even when the shallow depth
  // is the same.
  let edition = 0;
  // Built at each call, so the shallow depth follows the present settings and not those at the
  // time of joining.
  const charts = () => ({ edition, regions: null, shallowM: shallowWaterM(settings.params, settings.prefs) });
  const names = chart.add(new NameLayers((name, pixelRatio) => client.lettering(name, pixelRatio), charts()));
  chart.add(new StructureLayers(() => chart.landShade));
  chart.add(new LandmarkLayers(chart.depth));
  const apply = () => {
    names.setFeet(settings.prefs.units.length !== "m");
    names.setCharts(charts());
  };
  chart.taggedNames.add((tagged) => names.setTagged(tagged));
  chart.onReady(apply);
  settings.onChange(apply);
  const readAnew = () => {
    edition += 1;
    apply();
  };
  client.released.add(readAnew);
  // The client learns of the signs before the names are read anew, so that the new reading can
  // take them into account. The caller hears of it last.
  onNewSigns(chart, (signs) => {
    client.makeRoomFor(signs);
    readAnew();
    moved();
  });
  let worded = lang();
  reworded.add(() => {
    // `reworded` may be told while the language is the same; reading all the names again would
    // then be for nothing.
    if (lang() === worded) return;
    worded = lang();
    // The client must hear of the new words before `readAnew`, or the names would be asked for
    // while it still holds the old ones.
    client.wordsChanged();
    readAnew();
  });
  return names;
}

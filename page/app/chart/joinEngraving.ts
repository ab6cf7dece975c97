// Joins what makes an engraved chart a sheet: its frame, and rose and title for those who want them.
import { Engraving } from "../../chart/engraving/engraving.ts";
import { Neatline } from "../../chart/engraving/neatline.ts";
import { OrnamentLayers } from "../../chart/engraving/ornamentLayers.ts";
import type { MarkTileClient } from "../../chart/marks/markTileClient.ts";
import type { ChartScreen } from "../pageParts.ts";

/** How often to look whether the boat has come under the rose. */
const LOOK_MS = 500;

export function joinEngraving(screen: ChartScreen, client: MarkTileClient): void {
  const { chart, depth, layout, settings, frameSteps } = screen;
  chart.add(new Neatline(chart, layout));
  const layers = chart.add(new OrnamentLayers());
  const engraving = new Engraving({
    ...{ chart, layout, layers },
    place: (request) => client.decoration(request),
    islandsIn: (box, zoom) => client.islandsIn(box, zoom),
  });
  const apply = () => engraving.set(settings.prefs.traditionalParts);
  chart.add({ name: "engraving", recolour: apply });
  settings.onChange(apply);
  depth.shownImages.add(() => engraving.soon());
  let lookedMs = 0;
  frameSteps.push({
    name: "room for the boat",
    run: ({ timeMs }) => {
      if (timeMs - lookedMs < LOOK_MS) return false;
      lookedMs = timeMs;
      engraving.makeRoom();
      return false;
    },
  });
}

// Charted marks, hazards and limits on the map, in the inks of its look.

import { inkEnding } from "../icons/iconInks.ts";
import { drawMissingMarks } from "../icons/markIcons.ts";
import type { ChartGroup, ChartHost, ChartLook } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { limitPaint } from "./limitPaint.ts";
import { AREA_LAYERS, DANGER_LAYERS, LIMIT_LAYERS, LINE_LAYERS, markLayers, SYMBOL_ICONS } from "./markLayers.ts";
import { MarkSources } from "./markSources.ts";

export class ChartMarks implements ChartGroup {
  readonly name = "charted marks";
  readonly sources: MarkSources;
  private readonly host: ChartHost;

  constructor(host: ChartHost) {
    this.host = host;
    this.sources = new MarkSources(host.map);
  }

  addLayers(host: ChartHost): void {
    drawMissingMarks(host.map);
    this.sources.add();
    for (const layer of markLayers()) host.addLayer(layer);
  }

  recolour(look: ChartLook): void {
    const { map } = this.host;
    const ending = inkEnding(look.theme, look.traditional);
    for (const [layer, icon] of Object.entries(SYMBOL_ICONS)) {
      const image = ending === "" ? icon : ["concat", icon, ending];
      const before: unknown = map.getLayoutProperty(layer, "icon-image");
      if (JSON.stringify(before) !== JSON.stringify(image)) map.setLayoutProperty(layer, "icon-image", image);
    }
    const { limit, danger, line, shoal } = limitPaint(look);
    for (const id of LIMIT_LAYERS) setPaint(map, id, limit);
    for (const id of DANGER_LAYERS) setPaint(map, id, danger);
    for (const id of LINE_LAYERS) setPaint(map, id, line);
    for (const id of AREA_LAYERS) setPaint(map, id, shoal);
  }
}

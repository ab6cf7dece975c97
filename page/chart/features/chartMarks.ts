// Charted marks, hazards and limits on the map, in the inks of its look.

import type { ExpressionSpecification, FilterSpecification } from "maplibre-gl";
import type { StandingSign } from "../../../src/chart/markTiles/standingSign.ts";
import { inkEnding } from "../icons/iconInks.ts";
import { drawMissingMarks } from "../icons/markIcons.ts";
import type { ChartGroup, ChartHost, ChartLook } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { limitPaint } from "./limitPaint.ts";
import {
  AREA_LAYERS,
  DANGER_LAYERS,
  IS_OFFICIAL,
  isClearOf,
  LIMIT_LAYERS,
  LINE_LAYERS,
  markLayers,
  SYMBOL_ICONS,
} from "./markLayers.ts";
import { MarkSources } from "./markSources.ts";

/** Beside official marks the others stand back a little, so that nobody takes one for the other. */
const OPEN_OPACITY = 0.65;
const apart = (isApart: boolean): unknown => (isApart ? ["case", IS_OFFICIAL, 1, OPEN_OPACITY] : 1);

/** Of the layers that an official chart may have for itself. Hazards stay, whoever tells of them. */
const ownFilters = (): { readonly id: string; readonly filter: FilterSpecification }[] =>
  markLayers().flatMap((layer) =>
    "filter" in layer && layer.filter && !layer.id.startsWith("hazard-") && !DANGER_LAYERS.includes(layer.id)
      ? [{ id: layer.id, filter: layer.filter }]
      : [],
  );

export class ChartMarks implements ChartGroup {
  readonly name = "charted marks";
  readonly sources: MarkSources;
  private readonly host: ChartHost;
  private isOfficialOnly = false;
  private isApart = false;
  private circles: readonly StandingSign[] = [];

  constructor(host: ChartHost) {
    this.host = host;
    this.sources = new MarkSources(host.map);
  }

  addLayers(host: ChartHost): void {
    drawMissingMarks(host.map);
    this.sources.add();
    for (const layer of markLayers()) host.addLayer(layer);
    if (this.isOfficialOnly || this.circles.length > 0) this.filterMarks();
    if (this.isApart) this.fadeMarks();
  }

  /** Official charts are in view, or no longer. Dangers stay as they are, whoever tells of them. */
  setApart(isApart: boolean): void {
    if (isApart === this.isApart) return;
    this.isApart = isApart;
    this.fadeMarks();
  }

  private fadeMarks(): void {
    const opacity = apart(this.isApart);
    for (const id of Object.keys(SYMBOL_ICONS)) {
      if (!id.startsWith("hazard-")) setPaint(this.host.map, id, { "icon-opacity": opacity });
    }
  }

  /** Marks of official charts alone. */
  setOfficialOnly(on: boolean): void {
    if (on === this.isOfficialOnly) return;
    this.isOfficialOnly = on;
    this.filterMarks();
  }

  /** Of all signs on the chart, the circles of a watch alone take room from charted ones. */
  makeRoomFor(signs: readonly StandingSign[]): void {
    const circles = signs.filter(({ radiusM }) => radiusM !== undefined);
    if (JSON.stringify(circles) === JSON.stringify(this.circles)) return;
    this.circles = circles;
    this.filterMarks();
  }

  private filterMarks(): void {
    const { map } = this.host;
    const also: ExpressionSpecification[] = this.circles.map(isClearOf);
    if (this.isOfficialOnly) also.push(IS_OFFICIAL);
    for (const { id, filter } of ownFilters()) {
      const wanted = also.length > 0 ? (["all", filter, ...also] as FilterSpecification) : filter;
      if (map.getLayer(id)) map.setFilter(id, wanted);
    }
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

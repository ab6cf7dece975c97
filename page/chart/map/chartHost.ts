// What the chart map gives to everything that draws on it, and what it asks of each group of layers.
import type { GeoJSON } from "geojson";
import type { CustomLayerInterface, LayerSpecification, Map as MapRenderer } from "maplibre-gl";
import type { StandingSign } from "../../../src/chart/markTiles/standingSign.ts";
import type { Bbox } from "../../../src/geo.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import type { Release } from "../../../storage/listeners.ts";
import type { IdleTaskQueue } from "../frame/idleTasks.ts";

/** A point of the map's container, in CSS pixels. */
export interface ScreenPoint {
  readonly x: number;
  readonly y: number;
}

/** How far aerial imagery lies under the chart. */
export type ImageryCover = "none" | "land" | "all";

/** A line's colour, and that of the wider one under it which sets it off from any ground. */
export interface LinePalette {
  readonly core: string;
  readonly casing: string;
}

/** What every layer is painted for. */
export interface ChartLook {
  readonly theme: Theme;
  /** The look of an engraved paper chart. */
  readonly traditional: boolean;
  readonly cover: ImageryCover;
  /** The own vessel's. */
  readonly vessel: LinePalette;
}

/** What the anchor is shown by: other layers are quieted for it. */
export type AnchorFocus = "circle" | "heat";

/** What an overlay that draws into the map's own sources needs. */
export interface OverlayHost {
  readonly map: MapRenderer;
  /**
   * Sets a source's data. While the camera moves it is held until the move ends, unless it fills an empty source.
   * `then` runs once the data has landed, and never when it equals what is shown. With `append`, features are added to
   * what the source holds, each in the place of one with its id. Without such a source nothing happens. Answers whether
   * the chart is drawn anew.
   */
  put(sourceId: string, data: GeoJSON, then?: () => void, append?: boolean): boolean;
  /** Where boats and this device are drawn: labels keep clear of them. */
  labelObstacles(): readonly ScreenPoint[];
  /** Where other vessels are. Their own names keep clear of those of the others. */
  vesselPoints(): readonly ScreenPoint[];
  focus(focus: AnchorFocus | null): void;
}

/** The map as its groups of layers see it. */
export interface ChartHost extends OverlayHost {
  readonly look: ChartLook;
  /** For what words and ornaments cost the page: it runs while the chart lies still, one task after the other. */
  readonly art: IdleTaskQueue;
  /** The first load has finished. Before, operations act only on what exists. */
  readonly ready: boolean;
  /** Once the first load has finished; at once when it has. */
  onReady(run: () => void): void;

  /** Hears which focus the anchor takes or leaves. */
  onFocus(hear: (focus: AnchorFocus | null) => void): Release;

  /** An empty GeoJSON source, unless it exists. */
  addSource(sourceId: string): void;
  /** What of a group stands on the chart now: the chart's names make room for it. */
  stand(group: string, signs: readonly StandingSign[]): void;
  /** At its place of `LAYER_ORDER`, unless it exists. */
  addLayer(layer: LayerSpecification | CustomLayerInterface): void;
  /** Whether a layer is wanted. It shows while its source holds something and nothing else hides it. */
  setVis(layerId: string, on: boolean): void;

  viewBbox(): Bbox;
  /** At the middle of the view, or at a latitude. */
  metresPerPx(lat?: number): number;
  /** A test for positions in the view grown by `margin`, a fraction of its size. */
  inView(margin: number): (lon: number, lat: number) => boolean;
  /** The true bearing that points up the screen. */
  upScreenDeg(): number;
}

/**
 * One kind of thing on the chart, with its sources and layers. Given to `ChartMap.add`, which runs `addLayers` once when
 * the map has loaded and `recolour` right after it and with every new look. A group that throws is named in the console;
 * the others go on.
 */
export interface ChartGroup {
  readonly name: string;
  addLayers?(host: ChartHost): void;
  recolour?(look: ChartLook): void;
  /** The tide, or what the boat calls shallow, is another. */
  waterChanged?(): void;
  /** Where it draws what no label may cover. */
  obstacles?(): readonly ScreenPoint[];
  /** Other vessels that it shows: nothing ornamental stands on them. */
  vesselPoints?(): readonly ScreenPoint[];
  /** Where those aboard are heading, from one end to the other. */
  courseLines?(): readonly (readonly [ScreenPoint, ScreenPoint])[];
  /** Takes away all that it draws, keeping its layers. */
  clear?(): void;
}

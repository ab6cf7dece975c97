// The position that the watch judges: a ring, a line to it from the circle's middle, and its label.
import type { GeoJSON } from "geojson";
import { Marker } from "maplibre-gl";
import { deltaLon, type LatLon } from "../../../src/geo.ts";
import { clamp } from "../../../src/numbers.ts";
import type { SourceFixMark } from "../../model/anchor/sourceFixMark.ts";
import type { Insets } from "../../model/insets.ts";
import type { AnchorFocus, ChartHost, ScreenPoint } from "../map/chartHost.ts";
import { lineFeature, pointFeature } from "../map/features.ts";
import { EMPTY } from "../map/overlaySources.ts";
import { project } from "../map/project.ts";
import { mapSize } from "../renderer/rendererInside.ts";
import { SOURCE_LINE, SOURCE_MARK, SOURCE_RING } from "./anchorLayers.ts";
import { pinDiameter } from "./anchorSymbol.ts";

/**
 * Drawn with the same ring as the judged position, but without a line or a label.
 */
export interface HeatMark {
  readonly at: LatLon;
  readonly silent: boolean;
  readonly device: string | null;
}

const GAP_PX = 4;
const EDGE_PX = 4;
/**
 * From the middle of the position to the nearest edge of its label: past the ring, half its stroke
 * and its casing, then the gap.
 */
const OUTER_PX = SOURCE_RING.radius + SOURCE_RING.width / 2 + SOURCE_RING.casing + GAP_PX;

export class SourceMark {
  private readonly host: ChartHost;
  private readonly focus: () => AnchorFocus | null;
  private readonly openChart: () => Insets;
  /** What panels and tools cover. Measured when the chart has come to rest, not while it moves. */
  private covered: Insets | null = null;
  private readonly marker: Marker;
  private readonly element = document.createElement("div");
  /**
   * A mark asked for while the focus is elsewhere is kept here, and drawn once drawSource runs
   * with the focus on the circle.
   */
  private asked: SourceFixMark | null = null;
  private drawn: SourceFixMark | null = null;
  private heat: HeatMark | null = null;
  private heatDrawn: HeatMark | null = null;
  private size: { readonly text: string; readonly width: number; readonly height: number } | null = null;

  constructor(host: ChartHost, focus: () => AnchorFocus | null, openChart: () => Insets) {
    this.host = host;
    this.focus = focus;
    this.openChart = openChart;
    this.element.className = "qm-source-label";
    this.element.hidden = true;
    // The map's centre only gives the marker a place to start from; the element stays hidden until
    // a label is placed.
    this.marker = new Marker({ element: this.element, anchor: "center" })
      .setLngLat(host.map.getCenter())
      .addTo(host.map);
    // The marker follows its position by itself, but its offset is in pixels and depends on where
    // anchor and position now lie on the screen, so it is worked out again with each move.
    host.map.on("move", () => {
      if (this.drawn) this.placeSourceLabel();
    });
    host.map.on("moveend", () => {
      this.covered = null;
      if (this.drawn) this.placeSourceLabel();
    });
  }

  /** The crew device whose position is drawn here: it needs no mark of its own. */
  get device(): string | null {
    // At most one of the two is set, as drawSource picks by focus.
    return this.drawn?.device ?? this.heatDrawn?.device ?? null;
  }

  setSourceMark(mark: SourceFixMark | null): void {
    this.asked = mark;
    this.drawSource();
  }

  setHeatMark(mark: HeatMark | null): boolean {
    this.heat = mark;
    return this.drawSource();
  }

  /** Answers whether the chart is drawn anew. */
  drawSource(): boolean {
    const focus = this.focus();
    const heat = focus === "heat" ? this.heat : null;
    const mark = focus === "circle" ? this.asked : null;
    const before = this.drawn;
    this.heatDrawn = heat;
    this.drawn = mark;
    // Both puts stand in an array so that both run: joined by ||, a changed ring would keep the
    // line from being written.
    const isDrawn = [
      this.host.put(SOURCE_MARK, heat ? pointFeature(heat.at, { silent: heat.silent, heat: true }) : spotOf(mark)),
      this.host.put(SOURCE_LINE, lineOf(mark)),
    ].includes(true);
    if (isDrawn || before?.label !== mark?.label) this.writeLabel(mark);
    return isDrawn;
  }

  private writeLabel(mark: SourceFixMark | null): void {
    const { label = "", silent = false } = mark ?? {};
    if (this.element.textContent !== label) this.element.textContent = label;
    this.element.classList.toggle("silent", silent);
    this.covered = null;
    this.placeSourceLabel();
  }

  /** Just beyond the position, on the far side of the anchor, and where nothing covers it. */
  private placeSourceLabel(): void {
    const { drawn, element, host } = this;
    if (!drawn?.label) {
      element.hidden = true;
      return;
    }
    // Has to come before hidden is set below, because measuring may unhide the element.
    const { width, height } = this.sizeOf(drawn.label);
    const anchor = project(host.map, drawn.anchor.lon, drawn.anchor.lat);
    const fix = project(host.map, drawn.at.lon, drawn.at.lat);
    this.covered ??= this.openChart();
    const centre = labelCentre(anchor, fix, { width, height }, mapSize(host.map), this.covered);
    const pin = pinDiameter();
    // Two boxes overlap when their middles are closer than half their summed sizes on both axes.
    // With a label 60 px wide and a pin of 44, that is less than 52 px across.
    const isOverAnchor =
      Math.abs(centre.x - anchor.x) < (width + pin) / 2 && Math.abs(centre.y - anchor.y) < (height + pin) / 2;
    element.hidden = isOverAnchor;
    if (isOverAnchor) return;
    this.marker.setLngLat([drawn.at.lon, drawn.at.lat]).setOffset([centre.x - fix.x, centre.y - fix.y]);
  }

  /** Measured once for each text. */
  private sizeOf(text: string) {
    if (this.size?.text === text) return this.size;
    // A hidden element has no layout and would measure 0.
    this.element.hidden = false;
    const { offsetWidth: width, offsetHeight: height } = this.element;
    const size = { text, width, height };
    // A width of 0 is not kept, so the next call measures again.
    if (width > 0) this.size = size;
    return size;
  }
}

const spotOf = (mark: SourceFixMark | null): GeoJSON => (mark ? pointFeature(mark.at, { silent: mark.silent }) : EMPTY);

function lineOf(mark: SourceFixMark | null): GeoJSON {
  if (!mark) return EMPTY;
  const { anchor, at, silent, isOutside } = mark;
  // Never the long way round the world.
  const end = [anchor.lon + deltaLon(anchor.lon, at.lon), at.lat];
  // The end may lie past 180 degrees: from 179 to -179 it is written as 181.
  return lineFeature([[anchor.lon, anchor.lat], end], { silent, isOutside });
}

interface Size {
  readonly width: number;
  readonly height: number;
}

/** Where a label stands beside the judged position. All in pixels of the map. */
export function labelCentre(
  anchor: ScreenPoint,
  fix: ScreenPoint,
  label: Size,
  map: Size,
  covered: Insets,
): ScreenPoint {
  const length = Math.hypot(fix.x - anchor.x, fix.y - anchor.y);
  // Under half a pixel the direction means nothing, and at 0 it would divide by zero: the label
  // then goes straight below, as y grows downwards.
  const [dx, dy] = length < 0.5 ? [0, 1] : [(fix.x - anchor.x) / length, (fix.y - anchor.y) / length];
  // Half of what the label measures along the direction is added, so that its edge and not its
  // middle keeps the distance. For a direction of (0.6, 0.8) and a label of 60 by 20 that is (36 +
  // 16) / 2 = 26 px beyond OUTER_PX.
  const away = OUTER_PX + (Math.abs(dx) * label.width + Math.abs(dy) * label.height) / 2;
  const centre = { x: fix.x + dx * away, y: fix.y + dy * away };
  const isInside = fix.x >= 0 && fix.y >= 0 && fix.x <= map.width && fix.y <= map.height;
  // With the position off the map the label goes off with it; held inside the edge, it would stand
  // there beside nothing.
  if (!isInside) return centre;
  const within = (value: number, size: number, from: number, to: number) => {
    const least = from + EDGE_PX + size / 2;
    // Where the open chart is narrower than the label, the upper bound would fall below the lower
    // one. The left or top edge then wins: a label of 100 px between 0 and 80 gets 54 for both
    // bounds.
    return clamp(value, least, Math.max(least, to - EDGE_PX - size / 2));
  };
  const { top, right, bottom, left } = covered;
  const besideX = OUTER_PX + label.width / 2;
  const besideY = OUTER_PX + label.height / 2;
  // Beyond the boat, else below, above or beside her: near the edge of the open chart it would slide over her.
  const places = [
    centre,
    { x: centre.x, y: fix.y + besideY },
    { x: centre.x, y: fix.y - besideY },
    { x: fix.x + besideX, y: centre.y },
    { x: fix.x - besideX, y: centre.y },
  ].map(({ x, y }) => ({
    x: within(x, label.width, left, map.width - right),
    y: within(y, label.height, top, map.height - bottom),
  }));
  // It is enough to be far from the position on one axis. The gap may be used up by the clamping,
  // but the ring and its casing stay uncovered.
  const isClear = ({ x, y }: ScreenPoint) =>
    Math.max(Math.abs(x - fix.x) - label.width / 2, Math.abs(y - fix.y) - label.height / 2) >= OUTER_PX - GAP_PX;
  // The order of places is the order of preference. If clamping pushes all of them over the ring,
  // the unclamped place is taken: keeping off the ring counts for more than staying in the open
  // chart.
  return places.find(isClear) ?? centre;
}

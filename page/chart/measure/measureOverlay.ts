// What a measurement draws on the chart: a line, its ends, which can be dragged, a leader from the boat, and the figure.
import "./measure.css";
import type { Feature } from "geojson";
import { Marker } from "maplibre-gl";
import type { LatLon } from "../../../src/geo.ts";
import { clamp } from "../../../src/numbers.ts";
import { type Box, overlaps } from "../../layout/box.ts";
import type { Insets } from "../../model/insets.ts";
import { guardMarkerDrag } from "../anchor/markerDrag.ts";
import { casedLine, recolourCasedLine } from "../map/casedLine.ts";
import type { ChartGroup, ChartHost, ChartLook, ScreenPoint } from "../map/chartHost.ts";
import { kindIs, lineFeature } from "../map/features.ts";
import { EMPTY } from "../map/overlaySources.ts";
import { project } from "../map/project.ts";

/**
 * The names are also the keys of `MeasurePicture`, through which each end finds its place.
 */
export const MEASURE_ENDS = ["a", "b"] as const;
export type MeasureEnd = (typeof MEASURE_ENDS)[number];

/**
 * A whole picture, not a change to the last one: whatever is left out disappears from the chart.
 */
export interface MeasurePicture {
  readonly a?: LatLon;
  readonly b?: LatLon;
  /**
   * Given apart from the ends, as it may run beyond them, out to the edges of the view.
   */
  readonly segment?: readonly [LatLon, LatLon];
  /** From the boat. */
  readonly leader?: readonly [LatLon, LatLon];
  /**
   * Without words the label is hidden, even if `labelAt` is given.
   */
  readonly readout?: string;
  readonly labelAt?: LatLon;
}

/**
 * The tool needs `how`, because it ties an end to the boat only when it is let go.
 */
type EndMoved = (end: MeasureEnd, at: LatLon, how: "drag" | "dragend") => void;

const SOURCE = "measure-src";
/** The figure stands beside its point, so that a finger on the point leaves it in sight. */
const BESIDE_PX = 18;
/** Between the figure and what stands beside it. */
const CLEAR_PX = 4;

interface Size {
  readonly width: number;
  readonly height: number;
}

/**
 * How far the middle of the label's lower edge lies from its point: above it where the chart is open, else below, and
 * beside what lies on the chart there. `blocks`: in pixels of the view.
 */
export function measureLabelOffset(
  point: ScreenPoint,
  label: Size,
  view: Size,
  covered: Insets,
  blocks: readonly Box[] = [],
): [x: number, y: number] {
  // A point out of sight keeps its label with it; clamping would leave a figure at the edge of the
  // view with nothing beside it.
  const isSeen = point.x >= 0 && point.y >= 0 && point.x <= view.width && point.y <= view.height;
  if (!isSeen) return [0, -BESIDE_PX];
  const half = label.width / 2;
  // The range for the label's middle that keeps both its sides off the covered strips. `least`
  // exceeds `most` when the label is wider than the open chart, and then it stays centred on its
  // point.
  const [least, most] = [covered.left + half, view.width - covered.right - half];
  const x = least > most ? 0 : clamp(point.x, least, most) - point.x;
  // Offsets are to the lower edge, so going below has to add the label's height. For a point 30 px
  // under the panel's edge that is 18 + 24 = 42 with a label 24 high.
  const [above, below] = [-BESIDE_PX, Math.max(BESIDE_PX, covered.top - point.y) + label.height];
  const hasRoom = point.y - BESIDE_PX - label.height >= covered.top;
  const boxAt = ([byX, byY]: readonly [number, number]): Box => {
    const [middle, bottom] = [point.x + byX, point.y + byY];
    return { left: middle - half, right: middle + half, top: bottom - label.height, bottom };
  };
  const isFree = (offset: readonly [number, number]) => !blocks.some((block) => overlaps(block, boxAt(offset)));
  const usual = [x, hasRoom ? above : below] as [number, number];
  if (isFree(usual)) return usual;
  // Every block offers a place on its left and its right, at both heights, besides the usual
  // column. Sides outside `least` to `most` are dropped, so dodging a block never pushes the label
  // under a side panel.
  const others = [above, below].flatMap((byY) => {
    const sides = blocks.flatMap(({ left, right }) => [left - half - CLEAR_PX, right + half + CLEAR_PX]);
    const middles = [point.x + x, ...sides.filter((middle) => middle >= least && middle <= most)];
    return middles.map((middle): [number, number] => [middle - point.x, byY]);
  });
  // The candidates are made without regard to top and bottom, so that is tested here.
  const isInView = (offset: readonly [number, number]) => {
    const { top, bottom } = boxAt(offset);
    return top >= covered.top && bottom <= view.height - covered.bottom;
  };
  // Nearness counts sideways only. The sort is stable and the places above come first, so above
  // wins over below at the same shift.
  const [best] = others
    .filter((offset) => isInView(offset) && isFree(offset))
    .sort((one, other) => Math.abs(one[0]) - Math.abs(other[0]));
  // With no free place left, covering a block is accepted rather than losing the figure.
  return best ?? usual;
}

/**
 * Lines go through one map source, while ends and label are markers made on first need and from
 * then on hidden, not removed. The overlay does no measuring: a drag is reported through `moved`,
 * and the owner answers with a new picture.
 */
export class MeasureOverlay implements ChartGroup {
  readonly name = "measure";
  private host: ChartHost | undefined;
  private readonly moved: EndMoved;
  private readonly covered: () => Insets;
  private readonly blocks: () => readonly Box[];
  private readonly ends = new Map<MeasureEnd, Marker>();
  private label: Marker | undefined;
  /**
   * The end under the finger. A picture drawn meanwhile leaves its marker where the drag has put
   * it.
   */
  private held: MeasureEnd | null = null;

  /** `covered`: what panels take of the chart; `blocks`: all that lies on it, in the window. */
  constructor(moved: EndMoved, covered: () => Insets, blocks: () => readonly Box[]) {
    this.moved = moved;
    this.covered = covered;
    this.blocks = blocks;
  }

  addLayers(host: ChartHost): void {
    // Until this is set, pictures are dropped and not kept, so one given earlier has to be given
    // again.
    this.host = host;
    host.addSource(SOURCE);
    const { core, casing } = host.look.vessel;
    const line = casedLine({
      id: "measure-line",
      source: SOURCE,
      filter: kindIs("segment"),
      layout: { "line-cap": "round" },
      casing: { "line-color": casing, "line-width": 5, "line-opacity": 0.9 },
      core: { "line-color": core, "line-width": 2 },
    });
    for (const layer of line) host.addLayer(layer);
    host.addLayer({
      id: "measure-leader",
      type: "line",
      source: SOURCE,
      filter: kindIs("leader"),
      paint: { "line-color": core, "line-width": 2, "line-dasharray": [2, 1.5] },
    });
  }

  /**
   * Uses the layer ids from `addLayers`; the two must stay in step. Before the layers exist there
   * is nothing to recolour.
   */
  recolour({ vessel: { core, casing } }: ChartLook): void {
    const map = this.host?.map;
    if (!map) return;
    recolourCasedLine(map, "measure-line", core, casing);
    map.setPaintProperty("measure-leader", "line-color", core);
  }

  setDistanceOverlay(picture: MeasurePicture): void {
    const { host } = this;
    if (!host) return;
    const { segment, leader, readout = "", labelAt } = picture;
    const features: Feature[] = [];
    if (segment) features.push(lineFeature(segment, { kind: "segment" }));
    if (leader) features.push(lineFeature(leader, { kind: "leader" }));
    // The source is written even without features, or the previous line would stay on the chart.
    host.put(SOURCE, features.length > 0 ? { type: "FeatureCollection", features } : EMPTY);
    for (const end of MEASURE_ENDS) this.placeEnd(end, picture[end]);
    this.placeLabel(readout, labelAt);
  }

  clearDistanceMeasure(): void {
    this.setDistanceOverlay({});
  }

  /** It lies on the boat, and goes with her. */
  setMeasureSnapped(end: MeasureEnd, on: boolean): void {
    // Does nothing for an end without a marker, so the picture with that end has to be set first.
    this.ends.get(end)?.getElement().classList.toggle("snapped", on);
  }

  clear(): void {
    this.clearDistanceMeasure();
  }

  private placeEnd(end: MeasureEnd, at: LatLon | undefined): void {
    let marker = this.ends.get(end);
    // Clearing must not create markers for ends that were never placed.
    if (!marker && !at) return;
    marker ??= this.makeEnd(end);
    marker.getElement().hidden = at === undefined;
    // The finger has it.
    if (at && this.held !== end) marker.setLngLat([at.lon, at.lat]);
  }

  private makeEnd(end: MeasureEnd): Marker {
    const element = document.createElement("div");
    element.className = "qm-handle qm-measure-end";
    const marker = this.mount(new Marker({ element, anchor: "center", draggable: true }));
    guardMarkerDrag(marker, {
      start: () => {
        this.held = end;
      },
      drag: (at) => this.moved(end, at, "drag"),
      end: (at) => {
        // Released before `moved` is called: the picture drawn in answer can then put the marker
        // on the boat if the end snapped to her. In the other order it would stay where the finger
        // left it.
        this.held = null;
        this.moved(end, at, "dragend");
      },
    });
    this.ends.set(end, marker);
    return marker;
  }

  private placeLabel(words: string, at: LatLon | undefined): void {
    if (!this.label && !at) return;
    this.label ??= this.makeLabel();
    const element = this.label.getElement();
    // Visibility and words are settled before the size is read below, since the offset depends on
    // the label as it will be shown.
    element.hidden = at === undefined || words === "";
    // Written only on a change, to spare the `status` region needless updates that a screen reader
    // might announce.
    if (element.textContent !== words) element.textContent = words;
    const map = this.host?.map;
    if (!at || !map) return;
    const chart = map.getContainer();
    const { clientWidth: width, clientHeight: height } = chart;
    const size = { width: element.offsetWidth, height: element.offsetHeight };
    const point = project(map, at.lon, at.lat);
    // Blocks come in window coordinates, the point in those of the chart. With the chart starting
    // at 50, a block at 90 becomes 40.
    const { left: x, top: y } = chart.getBoundingClientRect();
    const blocks = this.blocks().map(({ left, top, right, bottom }) => {
      return { left: left - x, top: top - y, right: right - x, bottom: bottom - y };
    });
    this.label.setOffset(measureLabelOffset(point, size, { width, height }, this.covered(), blocks));
    this.label.setLngLat([at.lon, at.lat]);
  }

  private makeLabel(): Marker {
    const element = document.createElement("div");
    element.className = "qm-measure-label";
    element.setAttribute("role", "status");
    // The "bottom" anchor is what `measureLabelOffset` reckons with: its offsets move the middle
    // of the lower edge.
    return this.mount(new Marker({ element, anchor: "bottom" }));
  }

  private mount(marker: Marker): Marker {
    // A marker needs a position before it is added to the map; the centre serves until the caller
    // sets the real one.
    const { map } = this.host ?? {};
    return map ? marker.setLngLat(map.getCenter()).addTo(map) : marker;
  }
}

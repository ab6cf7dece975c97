// The minutes written at the ticks of a course line.
import { type Map as MapRenderer, Marker } from "maplibre-gl";
import "./courseLabels.css";
import { project } from "../map/project.ts";
import { type MinuteTicks, minutesText } from "./courseLine.ts";
import type { CourseSegment } from "./courseLineLayer.ts";
import { LabelPainter } from "./labelPainter.ts";

/** Pairs of minutes, each for boats that move more slowly on the screen than those of the one before. */
const PAIRS = [
  [1, 2],
  [2, 5],
  [5, 10],
  [10, 20],
  [30, 60],
  [60, 120],
  [120, 360],
] as const;
const FIRST_PAIR = 2;
/** How far the first tick lies from the boat: a pair is taken from `near` on, and kept while between `keep`. */
const TICK_PX = { near: 48, keep: [36, 180] } as const;
const GAP_PX = 4;
const APART_PX = 4;

interface Label {
  readonly element: HTMLElement;
  readonly marker: Marker;
  tick: CourseSegment | null;
}

interface Box {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

const overlap = (a: Box, b: Box, apart: number): boolean =>
  Math.abs(a.x - b.x) < (a.width + b.width) / 2 + apart && Math.abs(a.y - b.y) < (a.height + b.height) / 2 + apart;

/** The pair of minutes for a scale, which changes only when the one before no longer serves. */
export function pickPair(pxPerMinute: number, before: number): number {
  const first = (pair: number) => (PAIRS[pair]?.[0] ?? 0) * pxPerMinute;
  const [least, most] = TICK_PX.keep;
  if (first(before) >= least && first(before) <= most) return before;
  const pair = PAIRS.findIndex((_, i) => first(i) >= TICK_PX.near);
  return pair < 0 ? PAIRS.length - 1 : pair;
}

export class CourseLabels implements MinuteTicks {
  private readonly map: MapRenderer;
  private readonly painter = new LabelPainter();
  private readonly own: boolean;
  private labels: readonly Label[] = [];
  private readonly sizes = new Map<string, { readonly width: number; readonly height: number }>();
  private pair = FIRST_PAIR;
  private hidden = false;

  /** `own`: the own vessel's, which stay when the chart's other markings are hidden. */
  constructor(map: MapRenderer, own = false) {
    this.map = map;
    this.own = own;
  }

  /** Makes the labels, once. */
  ensure(): void {
    if (this.labels.length > 0) return;
    const { map } = this;
    this.labels = (PAIRS[FIRST_PAIR] ?? []).map((minutes) => {
      const element = document.createElement("div");
      element.className = this.own ? "qm-cog-label qm-own-cog-label" : "qm-cog-label";
      element.hidden = true;
      this.painter.paint(element, minutesText(minutes));
      const marker = new Marker({ element, anchor: "center" }).setLngLat(map.getCenter()).addTo(map);
      // It only repeats what the line shows.
      element.removeAttribute("aria-label");
      element.setAttribute("aria-hidden", "true");
      return { element, marker, tick: null };
    });
    const repaint = () => this.repaint();
    const looks = new MutationObserver(repaint);
    looks.observe(document.documentElement, { attributeFilter: ["data-theme", "data-chart-look", "class"] });
    document.fonts.addEventListener("loadingdone", repaint);
    map.on("remove", () => {
      looks.disconnect();
      document.fonts.removeEventListener("loadingdone", repaint);
    });
    this.loadPainter();
  }

  setHidden(hidden: boolean): void {
    if (hidden === this.hidden) return;
    this.hidden = hidden;
    this.place();
  }

  clearTicks(): void {
    for (const label of this.labels) label.tick = null;
  }

  pickMinutes(pxPerMinute: number): readonly [near: number, far: number] {
    this.pair = pickPair(pxPerMinute, this.pair);
    return PAIRS[this.pair] ?? PAIRS[FIRST_PAIR];
  }

  setTick(index: 0 | 1, segment: CourseSegment, text: string): void {
    const label = this.labels[index];
    if (!label) return;
    label.tick = segment;
    this.painter.paint(label.element, text);
  }

  /** The later minute first: the other one gives way. */
  place(): void {
    let before: Box | null = null;
    for (const label of this.labels.toReversed()) {
      const box = this.boxOf(label);
      const isShown = box !== null && (before === null || !overlap(box, before, APART_PX));
      label.element.hidden = !isShown;
      if (!isShown || !label.tick) continue;
      const [lon, lat] = label.tick[1];
      const end = project(this.map, lon, lat);
      label.marker.setLngLat([lon, lat]).setOffset([box.x - end.x, box.y - end.y]);
      before = box;
    }
  }

  /** Beyond the tick's end, in its direction; null where no tick is to be seen. */
  private boxOf({ element, tick }: Label): Box | null {
    if (this.hidden || !tick) return null;
    const [start, end] = tick.map(([lon, lat]) => project(this.map, lon, lat));
    if (!start || !end) return null;
    const length = Math.hypot(end.x - start.x, end.y - start.y);
    if (length === 0) return null;
    const [ux, uy] = [(end.x - start.x) / length, (end.y - start.y) / length];
    const { width, height } = this.sizeOf(element);
    const away = GAP_PX + (Math.abs(ux) * width + Math.abs(uy) * height) / 2;
    return { x: end.x + ux * away, y: end.y + uy * away, width, height };
  }

  /** Measured once for each thing painted. */
  private sizeOf(element: HTMLElement) {
    const key = element.dataset.key ?? "";
    const known = this.sizes.get(key);
    if (known) return known;
    const { hidden } = element;
    element.hidden = false;
    const size = { width: element.offsetWidth, height: element.offsetHeight };
    element.hidden = hidden;
    if (size.width > 0) this.sizes.set(key, size);
    return size;
  }

  private repaint(): void {
    this.sizes.clear();
    for (const { element } of this.labels) this.painter.paint(element, element.dataset.text ?? "");
    this.place();
    this.loadPainter();
  }

  private loadPainter(): void {
    // Without its letters the labels stay as they are.
    this.painter.load()?.then(
      () => this.repaint(),
      () => {},
    );
  }
}

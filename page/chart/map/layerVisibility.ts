// Which layers show: those that are wanted, hold something, and are not quieted for what matters more.
import type { Map as MapRenderer } from "maplibre-gl";
import type { AnchorFocus } from "./chartHost.ts";

/** Layers that the user switches together. Names end as those of `LAYER_ORDER`. */
const GROUPS = {
  ais: ["ais-*"],
  marks: ["user-mark-*"],
  destinations: ["destination-*"],
  posts: ["posts"],
  /** Buoys, beacons and lights with their labels. Dangers and limits stay. */
  seamarks: [
    ...["feat-osm-pt", "feat-osm-flare", "feat-osm-sector", "feat-osm-mark-label"],
    ...["feat-pt", "feat-flare", "feat-sector", "aid-dot"],
  ],
  /** Piers and quays: aerial imagery shows them better. */
  structures: ["feat-osm-struct*", "feat-struct*"],
} as const;

export type LayerGroup = keyof typeof GROUPS;

/** While the anchor shows where the boat is held, her own way and course only hide it. */
const QUIETED: Readonly<Record<AnchorFocus, readonly string[]>> = {
  circle: ["vessel-trail*", "vessel-predictor"],
  heat: ["vessel-trail*", "vessel-predictor", "ops-track*", "ops-anchor-line*"],
};
/** The past way of the own boat is on the chart: the live one would run over it. */
const OWN_TRAIL = ["vessel-trail*"];

/** What the spread callout shows as buttons is not to be seen twice. */
const SPREAD_LAYERS = [
  "official-*",
  "charted-*",
  "feat-*",
  "aid-dot",
  "hazard-*",
  "user-mark-*",
  "destination-*",
  "posts",
  "current-*",
  "search-*",
  "ais-*",
  "peer-*",
  "social-*",
  "track-anchor",
  "viewed-track-*",
];
const SPREAD_MARKERS = ["qm-anchor-pin", "qm-cog-label", "qm-social-label", "qm-source-label", "qm-tide-spot"];

const matches = (patterns: readonly string[], id: string): boolean =>
  patterns.some((pattern) => (pattern.endsWith("*") ? id.startsWith(pattern.slice(0, -1)) : id === pattern));

export class LayerVisibility {
  private readonly map: MapRenderer;
  private readonly wanted = new Map<string, boolean>();
  private noise: ReadonlySet<string> = new Set();
  private focus: AnchorFocus | null = null;
  private viewsOwnTrack = false;
  /** Layers by the overlay source that they are drawn from, bottom up. */
  private layersOf = new Map<string, string[]>();
  private readonly filled = new Map<string, boolean>();
  private readonly off = new Set<LayerGroup>();
  /** While the spread is open: what hidden layers showed before. */
  private spread: Map<string, string> | null = null;

  constructor(map: MapRenderer) {
    this.map = map;
  }

  /** To be called when layers or sources were added. `holds` tells whether a new source has features. */
  index(holds: (sourceId: string) => boolean): void {
    this.layersOf = new Map();
    for (const id of this.map.getLayersOrder()) {
      const layer = this.map.getLayer(id);
      if (!layer) continue;
      const { source } = layer;
      const isOverlay = source && this.map.getSource(source)?.type === "geojson";
      if (!isOverlay) continue;
      this.layersOf.set(source, [...(this.layersOf.get(source) ?? []), id]);
      if (!this.wanted.has(id)) this.wanted.set(id, this.isVisible(id) && !this.isSwitchedOff(id));
      if (!this.filled.has(source)) this.filled.set(source, holds(source));
    }
    this.syncNoise();
    for (const id of this.wanted.keys()) this.apply(id);
  }

  layersFrom(sourceId: string): readonly string[] {
    return this.layersOf.get(sourceId) ?? [];
  }

  isFilled(sourceId: string): boolean {
    return this.filled.get(sourceId) ?? false;
  }

  setFilled(sourceId: string, isFilled: boolean): void {
    if (this.filled.get(sourceId) === isFilled) return;
    this.filled.set(sourceId, isFilled);
    for (const id of this.layersFrom(sourceId)) this.apply(id);
  }

  /** A layer that comes late is switched like those that were there. */
  added(layerId: string): void {
    if (this.isSwitchedOff(layerId)) this.setVis(layerId, false);
  }

  setVis(layerId: string, on: boolean): void {
    this.wanted.set(layerId, on);
    this.apply(layerId);
  }

  /** Forgets a layer that was removed. */
  forget(layerId: string): void {
    this.wanted.delete(layerId);
  }

  setGroup(group: LayerGroup, on: boolean): void {
    if (on) this.off.delete(group);
    else this.off.add(group);
    for (const id of this.map.getLayersOrder()) if (matches(GROUPS[group], id)) this.setVis(id, on);
  }

  setFocus(focus: AnchorFocus | null): void {
    this.focus = focus;
    this.syncNoise();
  }

  setViewsOwnTrack(on: boolean): void {
    this.viewsOwnTrack = on;
    this.syncNoise();
  }

  /** Applies the rule to the layers that became quiet or are so no more. */
  private syncNoise(): void {
    const quieted = [...(this.focus ? QUIETED[this.focus] : []), ...(this.viewsOwnTrack ? OWN_TRAIL : [])];
    const before = this.noise;
    this.noise = new Set(this.map.getLayersOrder().filter((id) => matches(quieted, id)));
    for (const id of new Set([...before, ...this.noise])) {
      if (before.has(id) !== this.noise.has(id)) this.apply(id);
    }
  }

  apply(layerId: string): void {
    const layer = this.map.getLayer(layerId);
    if (!layer) return;
    if (this.spread && matches(SPREAD_LAYERS, layerId)) {
      if (!this.spread.has(layerId)) this.spread.set(layerId, this.shownAs(layerId));
      this.write(layerId, "none");
      return;
    }
    const isEmpty = layer.source !== undefined && this.filled.get(layer.source) === false;
    const isShown = this.wanted.get(layerId) !== false && !this.noise.has(layerId) && !isEmpty;
    this.write(layerId, isShown ? "visible" : "none");
  }

  /** Hides the chart's markings until the answered function is called. */
  hideMarkings(): () => void {
    const { map } = this;
    const hidden = new Map<string, string>();
    this.spread = hidden;
    const hide = () => {
      for (const id of map.getLayersOrder()) if (matches(SPREAD_LAYERS, id)) this.apply(id);
    };
    hide();
    map.on("styledata", hide);
    const container = map.getContainer();
    const rule = document.createElement("style");
    const markers = SPREAD_MARKERS.map((name) => `.${name}`).join();
    rule.textContent = `.qm-spread-open :is(${markers}):not(.qm-own-cog-label) { visibility: hidden !important; }`;
    container.append(rule);
    container.classList.add("qm-spread-open");
    return () => {
      map.off("styledata", hide);
      if (this.spread === hidden) this.spread = null;
      for (const [id, before] of hidden) {
        if (!map.getLayer(id)) continue;
        if (this.wanted.has(id) || this.noise.has(id)) this.apply(id);
        else this.write(id, before);
      }
      container.classList.remove("qm-spread-open");
      rule.remove();
    };
  }

  private isSwitchedOff(layerId: string): boolean {
    return [...this.off].some((group) => matches(GROUPS[group], layerId));
  }

  private shownAs(layerId: string): string {
    return this.map.getLayoutProperty(layerId, "visibility") ?? "visible";
  }

  private isVisible(layerId: string): boolean {
    return this.shownAs(layerId) !== "none";
  }

  private write(layerId: string, visibility: string): void {
    if (this.shownAs(layerId) !== visibility) this.map.setLayoutProperty(layerId, "visibility", visibility);
  }
}

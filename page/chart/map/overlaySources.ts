// The one way of data into the chart's overlays: held back while the camera moves, and dropped when it says nothing new.
import type { Feature, FeatureCollection, GeoJSON } from "geojson";
import type { GeoJSONSource, Map as MapRenderer } from "maplibre-gl";
import type { LayerVisibility } from "./layerVisibility.ts";
import { DrawnPicture, type SeenView } from "./seenChange.ts";

/** Written often with the same data. Whoever waits for its data to land is not among them: what is dropped never lands. */
const DEDUPED: ReadonlySet<string> = new Set([
  "ornament-src",
  "rhumb-src",
  "vessel-src",
  "peer-src",
  "peer-label-src",
  "social-src",
  "hazard-src",
  "viewed-track-src",
  "track-anchor-src",
  "destination-src",
  "post-src",
  "user-mark-src",
  "search-src",
  "current-src",
  "current-label-src",
  "measure-src",
]);

/** What the user drags, and where the boat is: these move with the camera. */
const LIVE: ReadonlySet<string> = new Set([
  "vessel-src",
  "anchor-pin-src",
  "move-src",
  "marks-src",
  "stern-src",
  "measure-src",
  "probe-src",
  "route-line-src",
  "route-point-src",
  "save-area-src",
]);

/** What moves with the boat, in each second of a night at anchor. It is drawn when it would look different. */
const WITH_BOAT: ReadonlySet<string> = new Set([
  "vessel-src",
  "vessel-trail-tail-src",
  "crew-trail-src",
  "peer-src",
  "peer-label-src",
  "ops-src",
  "ops-source-src",
  "ops-source-line-src",
]);

export const EMPTY: FeatureCollection = { type: "FeatureCollection", features: [] };

function holdsFeatures(data: GeoJSON): boolean {
  return data.type === "FeatureCollection" ? data.features.length > 0 : data.type === "Feature";
}

interface Held {
  readonly data: GeoJSON;
  readonly then: (() => void) | undefined;
}

export class OverlaySources {
  private readonly map: MapRenderer;
  private readonly visibility: LayerVisibility;
  private readonly view: SeenView;
  private readonly asked = new Map<string, string>();
  private readonly held = new Map<string, Held>();
  private readonly shown = new Map<string, GeoJSON>();
  /** What looks the same as what is shown, from here. */
  private readonly unseen = new Map<string, Held>();
  private readonly withBoat = new Map<string, DrawnPicture>();
  /** Sources that are set again once they have loaded. */
  private readonly rewrite = new Map<string, () => void>();

  constructor(map: MapRenderer, visibility: LayerVisibility, view: SeenView) {
    this.map = map;
    this.view = view;
    this.visibility = visibility;
    map.on("moveend", () => this.flushHeld());
  }

  holds(sourceId: string): boolean {
    const data = this.shown.get(sourceId);
    return data !== undefined && holdsFeatures(data);
  }

  /** Answers whether the chart is drawn anew for it, now or once the camera rests. */
  put(sourceId: string, data: GeoJSON, then?: () => void, append = false): boolean {
    if (!this.source(sourceId)) return false;
    if (append && data.type === "FeatureCollection") {
      this.append(sourceId, data.features);
      then?.();
      return true;
    }
    if (DEDUPED.has(sourceId)) {
      const text = JSON.stringify(data);
      if (text === this.asked.get(sourceId)) return false;
      this.asked.set(sourceId, text);
    }
    const fills = holdsFeatures(data) && !this.visibility.isFilled(sourceId);
    if (this.map.isMoving() && !LIVE.has(sourceId) && !fills) {
      this.held.set(sourceId, { data, then });
      return true;
    }
    this.held.delete(sourceId);
    return this.land(sourceId, { data, then });
  }

  private land(sourceId: string, told: Held): boolean {
    const fillsOrEmpties = this.holds(sourceId) !== holdsFeatures(told.data);
    if (!fillsOrEmpties && this.withBoat.get(sourceId)?.looksAs(this.view, told.data)) {
      this.unseen.set(sourceId, told);
      return false;
    }
    this.setSource(sourceId, told.data);
    told.then?.();
    return true;
  }

  /** Sets data now. Layers show before their first features land, and hide after the last ones went. */
  setSource(sourceId: string, data: GeoJSON): void {
    const source = this.source(sourceId);
    if (!source) return;
    this.unseen.delete(sourceId);
    const isFilled = holdsFeatures(data);
    if (isFilled) this.visibility.setFilled(sourceId, true);
    this.setAgainOnceLoaded(sourceId);
    this.shown.set(sourceId, data);
    if (WITH_BOAT.has(sourceId)) this.withBoat.set(sourceId, new DrawnPicture(data));
    source.setData(data);
    if (!isFilled) this.visibility.setFilled(sourceId, false);
  }

  private flushHeld(): void {
    // Nearer, or elsewhere, it may look different.
    const held = new Map([...this.unseen, ...this.held]);
    this.held.clear();
    for (const [sourceId, told] of held) this.land(sourceId, told);
  }

  private append(sourceId: string, features: readonly Feature[]): void {
    // What is held comes first: the new features belong to it.
    const held = this.held.get(sourceId) ?? this.unseen.get(sourceId);
    this.held.delete(sourceId);
    this.asked.delete(sourceId);
    if (held) {
      this.setSource(sourceId, held.data);
      held.then?.();
    }
    if (features.length === 0) return;
    const ids = new Set(features.map(({ id }) => id));
    const before = featuresOf(this.shown.get(sourceId) ?? EMPTY).filter(({ id }) => id === undefined || !ids.has(id));
    const data: FeatureCollection = { type: "FeatureCollection", features: [...before, ...features] };
    // The renderer can only add to a source whose features all have ids.
    if (!data.features.every(({ id }) => id !== undefined)) {
      this.setSource(sourceId, data);
      return;
    }
    this.visibility.setFilled(sourceId, true);
    this.withBoat.delete(sourceId);
    this.shown.set(sourceId, data);
    this.source(sourceId)?.updateData({ add: [...features] });
  }

  /** Lettering that is set into a source before its first data landed may stay away. */
  private setAgainOnceLoaded(sourceId: string): void {
    const { map, rewrite } = this;
    const pending = rewrite.get(sourceId);
    if (pending) map.off("sourcedata", pending);
    rewrite.delete(sourceId);
    if (map.isSourceLoaded(sourceId) || !this.isLettered(sourceId)) return;
    const again = () => {
      if (!this.source(sourceId) || !map.isSourceLoaded(sourceId)) return;
      map.off("sourcedata", again);
      rewrite.delete(sourceId);
      const data = this.shown.get(sourceId);
      if (data) this.source(sourceId)?.setData(data);
    };
    rewrite.set(sourceId, again);
    map.on("sourcedata", again);
  }

  private isLettered(sourceId: string): boolean {
    return this.visibility
      .layersFrom(sourceId)
      .some((id) => this.map.getLayer(id)?.type === "symbol" && this.map.getLayoutProperty(id, "text-field"));
  }

  private source(sourceId: string): GeoJSONSource | undefined {
    const source = this.map.getSource<GeoJSONSource>(sourceId);
    return source?.type === "geojson" ? source : undefined;
  }
}

function featuresOf(data: GeoJSON): readonly Feature[] {
  if (data.type === "FeatureCollection") return data.features;
  return data.type === "Feature" ? [data] : [];
}

// The plans on the chart: it draws what it is given, and tells which waypoint or leg lies under a finger.
import type { Feature } from "geojson";
import type { MapGeoJSONFeature } from "maplibre-gl";
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import type { Plan } from "../../../src/route/planRecord.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import type { RouteView } from "../../model/routes/routeView.ts";
import { queueFrameJob } from "../../run/frameJobs.ts";
import type { ChartGroup, ChartHost, ChartLook, ScreenPoint } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { lineFeature } from "../map/features.ts";
import { project } from "../map/project.ts";
import { looksSame } from "../map/seenChange.ts";
import { courseFeatures, routeFeatures } from "./routeFeatures.ts";
import { routeImage } from "./routeImages.ts";
import { LEG_HITS, ROUTE_LAYERS, ROUTE_LINES, ROUTE_POINTS, routeColours, WAYPOINTS } from "./routeLayers.ts";

const NEAR_PX = 6;
/**
 * Bounds the size of the pictures on very dense screens.
 */
const MOST_RATIO = 3;

export interface WaypointHit extends LatLon {
  readonly planId: string;
  readonly stopId: string;
}

export interface LegHit {
  readonly planId: string;
  readonly from: string;
  readonly to: string;
}

/**
 * What routeFeatures made of a plan, with what it was made from: the plan object, and the rest of
 * the view as a key.
 */
interface Built {
  readonly route: Plan;
  readonly key: string;
  readonly features: readonly Feature[];
}

/** A plan as it would be if the finger let go of this stop now. */
interface Preview {
  readonly route: Plan;
  readonly stopId: string;
}

type Drawn = Map<Feature["id"], Feature>;

/**
 * Works in two stages, each with a memory. featuresOf reuses the features of a plan that has not
 * changed, and write sends the map just what differs from the features it already has. A drag goes
 * round the first stage and writes the touched features directly, once a frame job runs.
 */
export class RouteLayer implements ChartGroup {
  readonly name = "routes";
  private host: ChartHost | null = null;
  private theme: Theme = "night";
  private views: readonly RouteView[] = [];
  private preview: Preview | null = null;
  /**
   * The course as last drawn, which may lag a little behind the one last told.
   */
  private course: RouteView["course"];
  private readonly built = new Map<string, Built>();
  /**
   * What each source holds now. It must change together with every put, or later differences are
   * taken against the wrong state.
   */
  private readonly drawn: Readonly<Record<string, Drawn>> = { [ROUTE_LINES]: new Map(), [ROUTE_POINTS]: new Map() };
  private readonly previewJob = () => this.drawPreview();

  addLayers(host: ChartHost): void {
    this.host = host;
    // Sources come first, since a layer refers to its source by name.
    for (const source of [ROUTE_LINES, ROUTE_POINTS]) host.addSource(source);
    for (const layer of ROUTE_LAYERS) host.addLayer(layer);
    const { map } = host;
    // The pictures are made on demand: a feature names an image, the map misses it, and its id
    // says what to draw. Ids that are not of routes are left to others.
    map.on("styleimagemissing", ({ id }) => {
      if (map.hasImage(id)) return;
      // A ratio of 0.8 becomes 1 and one of 4 becomes 3. The same number goes to addImage, so the
      // picture keeps its size in CSS pixels.
      const pixelRatio = Math.min(MOST_RATIO, Math.max(1, devicePixelRatio));
      const image = routeImage(id, pixelRatio);
      if (image) map.addImage(id, image, { pixelRatio });
    });
  }

  recolour({ theme }: ChartLook): void {
    this.theme = theme;
    const { host } = this;
    if (!host) return;
    for (const [id, colour] of Object.entries(routeColours(theme))) setPaint(host.map, id, { "line-color": colour });
    // Paint alone is not enough: the image ids in the features carry the theme, so these must be
    // made anew.
    this.draw();
  }

  /** Each plan in one view. */
  set(views: readonly RouteView[]): void {
    this.views = views;
    this.draw();
  }

  /** While a waypoint is dragged; null once the plan itself has changed, or has not. */
  setPreview(preview: Preview | null): void {
    const hadPreview = this.preview !== null;
    this.preview = preview;
    // Moves of the finger wait for a frame, while the end of a drag draws at once. A job that is
    // still queued then finds no preview and does nothing. Null after null draws nothing.
    if (preview) queueFrameJob(this.previewJob);
    else if (hadPreview) this.draw();
  }

  /** The nearest first. */
  pointsAt({ x, y }: ScreenPoint, radiusPx = NEAR_PX): readonly WaypointHit[] {
    const { host } = this;
    if (!host) return [];
    const box: [[number, number], [number, number]] = [
      [x - radiusPx, y - radiusPx],
      [x + radiusPx, y + radiusPx],
    ];
    const away = ({ lat, lon }: LatLon) => {
      const at = project(host.map, lon, lat);
      return Math.hypot(at.x - x, at.y - y);
    };
    // A hit whose plan or stop has left the views since the map last drew is dropped.
    return this.found(WAYPOINTS, box)
      .flatMap(({ properties: { id, route } }) => this.hitOf(route, id) ?? [])
      .sort((a, b) => away(a) - away(b));
  }

  /** Of this plan. Where an alternate lies over the way itself, the way is meant. */
  legAt({ x, y }: ScreenPoint, planId: string): LegHit | undefined {
    const legs = this.found(LEG_HITS, [x, y]).filter(({ properties }) => properties.route === planId);
    // Takes the first leg that is not an alternate, and falls back to the first alternate. With b
    // to m and b to c both under the finger, b to c is meant.
    const leg = legs.find(({ properties }) => !properties.alternate) ?? legs[0];
    return leg && { planId, from: String(leg.properties.from), to: String(leg.properties.to) };
  }

  clear(): void {
    this.set([]);
  }

  private found(
    layerId: string,
    where: [number, number] | [[number, number], [number, number]],
  ): readonly MapGeoJSONFeature[] {
    const map = this.host?.map;
    // Empty before addLayers, and while the map does not have the layer.
    return map?.getLayer(layerId) ? map.queryRenderedFeatures(where, { layers: [layerId] }) : [];
  }

  /** The map rounds what it draws: the place is the plan's own. */
  private hitOf(planId: unknown, stopId: unknown): WaypointHit | undefined {
    const stops = this.views.find(({ route }) => route.id === planId)?.route.graph.stops;
    const stop = stops?.find(({ id }) => id === stopId);
    return stop && { planId: String(planId), stopId: stop.id, lat: stop.lat, lon: stop.lon };
  }

  private draw(): void {
    if (!this.host) return;
    const shown = new Set(this.views.map(({ route }) => route.id));
    // Forgets plans that are gone, so the memory does not grow. A Map may lose keys while it is
    // walked.
    for (const id of this.built.keys()) if (!shown.has(id)) this.built.delete(id);
    // One course is kept for the layer, from the first view that has one. When no view has one
    // this becomes undefined, and the line goes.
    this.course = this.seenCourse(this.views.find(({ course }) => course)?.course);
    const { course } = this;
    const features = this.views.flatMap((view) => [
      ...this.featuresOf(view),
      ...(view.course && course ? courseFeatures({ ...view, course }) : []),
    ]);
    this.write(features, true);
  }

  /** A boat that swings at anchor moves it all night: the drawn one stays while nobody could tell them apart. */
  private seenCourse(told: RouteView["course"]): RouteView["course"] {
    const { host, course: drawn } = this;
    if (!host || !told || !drawn) return told;
    // Compared with the drawn course, not with the one told last. Small moves so add up, and a
    // slow drift is drawn as soon as it can be seen.
    return looksSame(host, lineFeature(drawn), lineFeature(told)) ? drawn : told;
  }

  private featuresOf(view: RouteView): readonly Feature[] {
    const { route, target, selectedId, working, unchecked } = view;
    // The dragged shape is not remembered, so the entry of the real plan survives and serves again
    // if the drag is called off.
    if (this.preview?.route.id === route.id) return routeFeatures({ ...view, route: this.preview.route }, this.theme);
    // A word of the page's language stands on alternates.
    const key = JSON.stringify([target, selectedId, working, unchecked, this.theme, t("plans.alternate")]);
    const before = this.built.get(route.id);
    // The plan is compared as an object: a changed plan has to arrive as a new one.
    if (before?.route === route && before.key === key) return before.features;
    const features = routeFeatures(view, this.theme);
    this.built.set(route.id, { route, key, features });
    return features;
  }

  private drawPreview(): void {
    const { preview } = this;
    const view = this.views.find(({ route }) => route.id === preview?.route.id);
    if (preview && view) {
      // Only the features around the dragged stop are made, so the others must stay: hence false.
      this.write(routeFeatures({ ...view, route: preview.route }, this.theme, preview.stopId), false);
    }
  }

  /** `isAll`: what is not among the features goes. */
  private write(features: readonly Feature[], isAll: boolean): void {
    // Each source is handled by itself, so a change of points does not send the lines again.
    for (const [source, drawn] of Object.entries(this.drawn)) {
      const own = features.filter(({ geometry }) => (geometry.type === "Point") === (source === ROUTE_POINTS));
      // A partial update cannot take features away, so another count or an unknown id means a full
      // write. Three lines with one changed send that one; a fourth line sends all four. Ids that
      // a preview added are noticed here too.
      const isOtherSet = isAll && (own.length !== drawn.size || own.some(({ id }) => !drawn.has(id)));
      // With nothing remembered, all the features below count as changed and are sent.
      if (isOtherSet) drawn.clear();
      const changed = own.filter((feature) => {
        const before = drawn.get(feature.id);
        // Reused features are the same objects and skip the costly comparison as text.
        return feature !== before && JSON.stringify(feature) !== JSON.stringify(before);
      });
      for (const feature of changed) drawn.set(feature.id, feature);
      // An emptied source has no changed features but must still be written, so the set is asked
      // about as well.
      if (!isOtherSet && changed.length === 0) continue;
      this.host?.put(source, { type: "FeatureCollection", features: changed }, undefined, !isOtherSet);
    }
  }
}

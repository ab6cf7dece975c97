// A past track that is looked at, and the places where the boat lay at anchor before.
import type { Position } from "geojson";
import type { LineLayerSpecification } from "maplibre-gl";
import type { LatLon } from "../../../src/geo.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { casedLine } from "../map/casedLine.ts";
import type { ChartGroup, ChartHost, ChartLook, ScreenPoint } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { kindIs, pointFeature } from "../map/features.ts";
import type { LayerVisibility } from "../map/layerVisibility.ts";
import { EMPTY } from "../map/overlaySources.ts";
import { project } from "../map/project.ts";
import type { TapHit, TappableThings } from "../map/tapOrder.ts";
import { addAnchorIcon } from "../overlays/anchorIcon.ts";
import { OWN_TRACK_STYLE } from "../ownShip/trailLayers.ts";

/**
 * setAt is not drawn on the chart, yet an anchor without a finite one is left out by
 * setTrackAnchors, just as one without a position.
 */
export interface TrackAnchor extends LatLon {
  readonly id: string;
  /** Wall ms. */
  readonly setAt: number;
}

interface AnchorTaps {
  label(anchor: TrackAnchor): string;
  select(id: string): void;
}

const TRACK = "viewed-track-src";
const ANCHORS = "track-anchor-src";
const ANCHOR_ICON = "track-anchor-icon";

/** About an anchor, for a finger. */
const REACH_PX = 22;

/** The uppermost layer of what can be tapped. */
export const TRACK_ANCHORS = "track-anchor";

type LinePaint = NonNullable<LineLayerSpecification["paint"]>;

/** Somebody else's: it must not be taken for the own one. */
const OTHERS_STYLE: Readonly<Record<"core" | "casing", LinePaint>> = {
  core: { "line-width": 2.4, "line-opacity": 0.9 },
  casing: { "line-width": 5, "line-opacity": 0.7 },
};
/**
 * A dash of one line width and a gap of none: an unbroken line.
 */
const SOLID = [1, 0];

/**
 * One source holds the track with its marks and another the anchors; addLayers must have run
 * before setViewedTrack, which does nothing without a host. Colours come from recolour alone, as
 * the layers are added without them.
 */
export class ViewedTrack implements ChartGroup, TappableThings {
  readonly name = "viewed track";
  private readonly visibility: Pick<LayerVisibility, "setViewsOwnTrack">;
  private host: ChartHost | null = null;
  /**
   * Of the track shown last. Kept so that a change of the chart's look paints the same track in
   * its own style again.
   */
  private isOwn = false;
  /**
   * Those that passed the check in setTrackAnchors, so a finger finds what was handed to the chart
   * and nothing else.
   */
  private anchors: readonly TrackAnchor[] = [];
  /** What a tap on an anchor does. */
  anchorTaps: AnchorTaps | null = null;

  constructor(visibility: Pick<LayerVisibility, "setViewsOwnTrack">) {
    this.visibility = visibility;
  }

  hitsAt({ x, y }: ScreenPoint): readonly TapHit[] {
    const { host, anchorTaps } = this;
    if (!host || !anchorTaps) return [];
    return this.anchors.flatMap((anchor) => {
      const { id, lat, lon } = anchor;
      // Worked out anew at each tap, as the map may have moved since the anchors were set.
      const at = project(host.map, lon, lat);
      // A circle about the anchor: a tap 12 px beside and 16 px below it is 20 px away and hits,
      // one 20 px beside and 10 px below is over 22 and misses. Where anchors lie close together,
      // each within reach is answered.
      const isHit = Math.hypot(at.x - x, at.y - y) <= REACH_PX;
      const select = () => anchorTaps.select(id);
      return isHit ? [{ key: `anchoring ${id}`, label: anchorTaps.label(anchor), lat, lon, select }] : [];
    });
  }

  addLayers(host: ChartHost): void {
    this.host = host;
    for (const source of [TRACK, ANCHORS]) host.addSource(source);
    const line = casedLine({
      id: "viewed-track",
      source: TRACK,
      filter: kindIs("track"),
      layout: { "line-join": "round", "line-cap": "round" },
      core: {},
      casing: {},
    });
    for (const layer of line) host.addLayer(layer);
    // All three kinds come from the track's source and are told apart by the "kind" that
    // setViewedTrack gives each feature.
    for (const [kind, radius] of [
      ["post", 4],
      ["start", 5],
      ["end", 6],
    ] as const) {
      host.addLayer({
        id: `viewed-track-${kind}`,
        type: "circle",
        source: TRACK,
        filter: kindIs(kind),
        paint: { "circle-radius": radius, "circle-stroke-width": 2.4 },
      });
    }
    // Put in before the layer that names it; recolour hands over the same icon again with the
    // colours of the look.
    addAnchorIcon(host.map, ANCHOR_ICON);
    host.addLayer({
      id: TRACK_ANCHORS,
      type: "symbol",
      source: ANCHORS,
      layout: { "icon-image": ANCHOR_ICON, "icon-size": 0.8, "icon-allow-overlap": true },
    });
  }

  recolour({ vessel: { core, casing } }: ChartLook): void {
    const map = this.host?.map;
    if (!map) return;
    const style = this.isOwn ? OWN_TRACK_STYLE : OTHERS_STYLE;
    // OTHERS_STYLE has no dashes of its own, so the unbroken line must be set outright, or the
    // dashes of an own track shown before could stay on the layer.
    const dashes = this.isOwn ? [...OWN_TRACK_STYLE.core["line-dasharray"]] : SOLID;
    setPaint(map, "viewed-track", { ...style.core, "line-color": core, "line-dasharray": dashes });
    setPaint(map, "viewed-track-case", { ...style.casing, "line-color": casing });
    // The end is full, where the boat came to; the start is open.
    setPaint(map, "viewed-track-start", { "circle-color": casing, "circle-stroke-color": core });
    for (const id of ["viewed-track-end", "viewed-track-post"]) {
      setPaint(map, id, { "circle-color": core, "circle-stroke-color": casing });
    }
    addAnchorIcon(map, ANCHOR_ICON, core, casing);
  }

  /** `isOwn`: the own live trail is hidden meanwhile. */
  setViewedTrack(segments: readonly (readonly Position[])[], posts: readonly Position[] = [], isOwn = false): void {
    const { host } = this;
    if (!host) return;
    // A line needs two points. Segments of 3, 1 and 2 points give two lines, but the lone point
    // still counts among the six from which start and end are taken.
    const lines = segments.filter(({ length }) => length > 1).map((points) => [...points]);
    const points = segments.flat();
    const [start, end] = [points[0], points.at(-1)];
    // isOwn is set before recolour, which reads it; a track of the same kind as the last needs no
    // new paint.
    if (isOwn !== this.isOwn) {
      this.isOwn = isOwn;
      this.recolour(host.look);
    }
    // An own track without points has nothing to show in place of the live trail, so that trail is
    // not hidden for it.
    this.visibility.setViewsOwnTrack(isOwn && points.length > 0);
    // Without a point in any segment the posts are not drawn either.
    if (!start || !end) {
      host.put(TRACK, EMPTY);
      return;
    }
    const geometry = { type: "MultiLineString", coordinates: lines } as const;
    const mark = ([lon = 0, lat = 0]: Position, kind: string) => pointFeature({ lon, lat }, { kind });
    host.put(TRACK, {
      type: "FeatureCollection",
      features: [
        { type: "Feature", properties: { kind: "track" }, geometry },
        ...posts.map((post) => mark(post, "post")),
        mark(start, "start"),
        mark(end, "end"),
      ],
    });
  }

  setTrackAnchors(anchors: readonly TrackAnchor[] | null): void {
    const valid = (anchors ?? []).filter((anchor) => [anchor.lon, anchor.lat, anchor.setAt].every(isFiniteNumber));
    this.anchors = valid;
    const features = valid.map(({ id, lon, lat }) => pointFeature({ lon, lat }, { kind: "track-anchor", id }));
    this.host?.put(ANCHORS, { type: "FeatureCollection", features });
  }

  /**
   * The setters do the whole work: the style goes back to that of others, the live trail is no
   * longer held back, and both sources are emptied.
   */
  clear(): void {
    this.setViewedTrack([]);
    this.setTrackAnchors(null);
  }
}

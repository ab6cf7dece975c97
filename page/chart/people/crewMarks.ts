// The crew's other devices on the chart, with their names and the ways that they went.
import type { Feature, Position } from "geojson";
import type { ExpressionSpecification } from "maplibre-gl";
import { type LatLon, localDestination } from "../../../src/geo.ts";
import { type LabelBox, placeNameLabels } from "../labels/nameLabels.ts";
import { casedLine, recolourCasedLine } from "../map/casedLine.ts";
import type { ChartGroup, ChartHost, ChartLook, ScreenPoint } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { lineFeature, pointFeature, shapeIs } from "../map/features.ts";
import { project } from "../map/project.ts";
import { CREW_TRAIL } from "../ownShip/trailLayers.ts";
import { mapSize } from "../renderer/rendererInside.ts";

export interface PeerMark extends LatLon {
  /** Degrees true. */
  readonly heading: number | null;
  readonly name: string;
  /** How old the position is, where that matters. */
  readonly ageText: string;
  readonly stale: boolean;
}

const PEERS = "peer-src";
const LABELS = "peer-label-src";
/**
 * Metres on the ground, so the heading line grows on the screen as the map is zoomed in.
 */
const HEADING_M = 18;
/**
 * Half the side of the square kept free about an obstacle: a vessel at y 225 blocks 211 to 239.
 */
const OBSTACLE_PX = 14;
/**
 * Also turns label offsets from pixels into ems, the unit of MapLibre's text-offset: 13 pixels
 * become 1. Text size and offsets therefore have to share this constant.
 */
const FONT_PX = 13;

/** Of a mark whose position is old, half. */
export const fadedWhenStale = (opacity: number): ExpressionSpecification => [
  "case",
  ["get", "stale"],
  opacity / 2,
  opacity,
];

const aboutPoint = ({ x, y }: ScreenPoint): LabelBox => ({
  left: x - OBSTACLE_PX,
  right: x + OBSTACLE_PX,
  top: y - OBSTACLE_PX,
  bottom: y + OBSTACLE_PX,
});

/**
 * Holds the last peers given and lays their names out again whenever the map comes to rest. Marks
 * and names go to separate sources, the trails to one that addTrailLayers adds.
 */
export class CrewMarks implements ChartGroup {
  readonly name = "crew devices";
  private host: ChartHost | null = null;
  private peers: readonly PeerMark[] = [];
  /**
   * What the last drawing was made from, as JSON. Empty at first, which no real value equals, so
   * the first call to setPeers with a host draws.
   */
  private drawnFor = "";

  addLayers(host: ChartHost): void {
    this.host = host;
    for (const source of [PEERS, LABELS]) host.addSource(source);
    // Heading lines and dots share one source; the filters on shape keep them apart.
    const lines = casedLine({
      id: "peer-heading",
      source: PEERS,
      filter: shapeIs("LineString"),
      layout: { "line-cap": "round" },
      casing: { "line-width": 5, "line-opacity": fadedWhenStale(0.9) },
      core: { "line-width": 2.4, "line-opacity": fadedWhenStale(1) },
    });
    for (const layer of lines) host.addLayer(layer);
    host.addLayer({
      id: "peer-dot",
      type: "circle",
      source: PEERS,
      filter: shapeIs("Point"),
      paint: {
        "circle-radius": 5,
        "circle-stroke-width": 2,
        "circle-opacity": fadedWhenStale(1),
        "circle-stroke-opacity": fadedWhenStale(1),
      },
    });
    // placeNameLabels has already chosen which names show and where. Overlap is allowed so that
    // MapLibre does not drop some of them by its own collision rules.
    host.addLayer({
      id: "peer-label",
      type: "symbol",
      source: LABELS,
      layout: {
        "text-field": ["get", "label"],
        "text-size": FONT_PX,
        "text-anchor": ["get", "anchor"],
        "text-offset": ["get", "offset"],
        "text-allow-overlap": true,
        "text-ignore-placement": true,
      },
      paint: { "text-halo-width": 2, "text-opacity": fadedWhenStale(1) },
    });
    // Where a name finds room depends on the view.
    host.map.on("moveend", () => this.setPeers(this.peers));
  }

  /**
   * The layers are added without colours of their own, so this has to run after addLayers; before
   * it there is no map and nothing happens.
   */
  recolour({ vessel: { core, casing } }: ChartLook): void {
    const map = this.host?.map;
    if (!map) return;
    recolourCasedLine(map, "peer-heading", core, casing);
    setPaint(map, "peer-dot", { "circle-color": core, "circle-stroke-color": casing });
    setPaint(map, "peer-label", { "text-color": core, "text-halo-color": casing });
  }

  /** Answers whether anything was redrawn. */
  setPeers(peers: readonly PeerMark[]): boolean {
    const { host } = this;
    if (!host) return false;
    // Kept even when nothing is redrawn below, because the handler for moveend passes these peers
    // in again.
    this.peers = peers;
    const { map } = host;
    const { width, height } = mapSize(map);
    // With no peers the view does not matter: null keeps the key the same, so moving an empty
    // chart redraws nothing.
    const view = peers.length === 0 ? null : [map.getZoom(), map.getBearing(), width, height];
    // Names are laid out anew when a device has moved by a pixel.
    const places = peers.map(({ lon, lat, ...rest }) => {
      const { x, y } = project(map, lon, lat);
      return [Math.round(x), Math.round(y), rest];
    });
    // `rest` carries name, heading, age and staleness, so a change in one of them redraws even
    // where the device stands still.
    const drawnFor = JSON.stringify([view, places]);
    if (drawnFor === this.drawnFor) return false;
    this.drawnFor = drawnFor;
    // Both calls sit in an array so that both run; joined with `||`, the second would be skipped
    // once the first answered true.
    return [
      host.put(PEERS, { type: "FeatureCollection", features: peers.flatMap(peerFeatures) }),
      host.put(LABELS, { type: "FeatureCollection", features: this.peerLabelFeatures(peers) }),
    ].includes(true);
  }

  private peerLabelFeatures(peers: readonly PeerMark[]): Feature[] {
    const { host } = this;
    if (!host) return [];
    // Other labels and the vessels are treated alike, as squares about a point.
    const obstacles = [...host.labelObstacles(), ...host.vesselPoints()].map(aboutPoint);
    const labels = placeNameLabels(peers, ({ lon, lat }) => project(host.map, lon, lat), obstacles);
    return labels.flatMap(({ hidden, text, anchor, offset, stale, ...at }) =>
      hidden ? [] : [pointFeature(at, { label: text, anchor, offset: offset.map((px) => px / FONT_PX), stale })],
    );
  }

  /** Each with its own colour. */
  setCrewTracks(tracks: readonly { readonly colour: string; readonly points: readonly Position[] }[]): void {
    // A single point makes no line, so shorter tracks are left out.
    const features = tracks
      .filter(({ points }) => points.length > 1)
      .map(({ colour, points }) => lineFeature(points, { colour }));
    this.host?.put(CREW_TRAIL, { type: "FeatureCollection", features });
  }

  /**
   * Runs through the normal setters, so the remembered key follows and the same peers are drawn
   * again when they come back.
   */
  clear(): void {
    this.setPeers([]);
    this.setCrewTracks([]);
  }
}

/**
 * A device without a heading gets its dot alone. Staleness goes on both features, since both
 * layers fade by it.
 */
function peerFeatures({ lon, lat, heading, stale }: PeerMark): Feature[] {
  const point = pointFeature({ lon, lat }, { stale });
  if (heading === null) return [point];
  const ahead = localDestination(lat, lon, HEADING_M, heading);
  return [lineFeature([{ lon, lat }, ahead], { stale }), point];
}

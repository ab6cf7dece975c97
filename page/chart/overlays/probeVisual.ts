// A spot that is looked at: its swing circle, how the boat would lie there, and a dot.
import type { Feature } from "geojson";
import { distanceM, type LatLon, localDestination } from "../../../src/geo.ts";
import { casedLine } from "../map/casedLine.ts";
import type { ChartHost, OverlayHost } from "../map/chartHost.ts";
import { VESSEL_PALETTE } from "../map/chartPalette.ts";
import { circleFeature, kindIs, lineFeature, pointFeature, polygonFeature } from "../map/features.ts";
import { hullCorners } from "../ownShip/hullOutline.ts";
import { ANCHOR_ICON, addAnchorIcon } from "./anchorIcon.ts";

const PROBE_SOURCE = "probe-src";

/**
 * Layers added later lie on top: the circle's fill, then the ghost's fill, the lines, the anchor
 * and last the dot. All of them read one source, and the kind of a feature decides which layers
 * draw it.
 */
export function addProbeLayers(host: ChartHost): void {
  const { core, casing } = VESSEL_PALETTE.day;
  const source = PROBE_SOURCE;
  host.addSource(source);
  // Puts the picture on the map before the probe-anchor layer names it.
  addAnchorIcon(host.map);
  const dashes = [2, 1.5];
  host.addLayer({
    id: "probe-fill",
    type: "fill",
    source,
    filter: kindIs("circle"),
    paint: { "fill-color": ["get", "color"], "fill-opacity": 0.16 },
  });
  // Only built here; they are added after the ghost's fill, so that the hull's outline is not
  // tinted by it.
  const lines = [
    ...casedLine({
      id: "probe-ghost",
      source,
      filter: kindIs("ghost"),
      layout: { "line-join": "round" },
      casing: { "line-color": casing, "line-width": 3.4, "line-opacity": 0.7 },
      core: { "line-color": core, "line-width": 1.2, "line-opacity": 0.8 },
    }),
    ...casedLine({
      id: "probe-line",
      source,
      filter: kindIs("circle"),
      casing: { "line-color": casing, "line-width": 5.5, "line-opacity": 0.95, "line-dasharray": [...dashes] },
      core: { "line-color": ["get", "color"], "line-width": 2.3, "line-opacity": 0.95, "line-dasharray": [...dashes] },
    }),
    ...casedLine({
      id: "probe-rode",
      source,
      filter: kindIs("rode"),
      casing: { "line-color": casing, "line-width": 3, "line-opacity": 0.7 },
      core: { "line-color": core, "line-width": 1, "line-opacity": 0.85 },
    }),
  ];
  host.addLayer({
    id: "probe-ghost-fill",
    type: "fill",
    source,
    filter: kindIs("ghost"),
    paint: { "fill-color": core, "fill-opacity": 0.12 },
  });
  for (const line of lines) host.addLayer(line);
  host.addLayer({
    id: "probe-anchor",
    type: "symbol",
    source,
    filter: kindIs("anchor"),
    layout: {
      "icon-image": ANCHOR_ICON,
      "icon-size": 0.8,
      "icon-allow-overlap": true,
      "icon-ignore-placement": true,
    },
  });
  host.addLayer({
    id: "probe-point",
    type: "circle",
    source,
    filter: kindIs("spot"),
    paint: {
      "circle-radius": 6,
      "circle-color": ["get", "color"],
      "circle-stroke-width": 2,
      "circle-stroke-color": "#fff",
    },
  });
}

/** How the boat would lie: from the spot to her stern, her length, and where the wind blows her, degrees true. */
interface ProbeGhost {
  /**
   * Metres from the spot, where the anchor is drawn, to the stern; the bow is nearer by loa.
   */
  readonly sternM: number;
  readonly loa: number;
  readonly downwindDeg: number;
}

export interface Probe extends LatLon {
  /** The swing circle's; null: there is none, nor a ghost in it. */
  readonly radiusM: number | null;
  /** Of the verdict. */
  readonly color: string;
  /**
   * Without a dot and without a radius there is nothing to draw, and set clears instead.
   */
  readonly hasDot?: boolean;
  readonly ghost?: ProbeGhost;
}

/**
 * Compares by value, since a caller may build a new ghost each time. Two missing ghosts are equal,
 * and a missing one differs from any with numbers.
 */
const equalGhosts = (a?: ProbeGhost, b?: ProbeGhost): boolean =>
  a === b || (a?.sternM === b?.sternM && a?.loa === b?.loa && a?.downwindDeg === b?.downwindDeg);

/**
 * With sternM 40 and loa 12 the hull's middle lies 34 m downwind of the spot and its bow 28 m,
 * where the rode ends. The hull is turned by 180 degrees from downwind, so she points back at her
 * anchor.
 */
function ghostFeatures(spot: LatLon, { sternM, loa, downwindDeg }: ProbeGhost): Feature[] {
  const downwind = (distance: number) => localDestination(spot.lat, spot.lon, distance, downwindDeg);
  // Held at 0 or more, so a stern nearer than her length does not put the rode's end upwind of the
  // spot.
  const bow = downwind(Math.max(0, sternM - loa));
  return [
    polygonFeature(hullCorners(downwind(sternM - loa / 2), downwindDeg + 180, loa), { kind: "ghost" }),
    lineFeature([spot, bow], { kind: "rode" }),
    pointFeature(spot, { kind: "anchor" }),
  ];
}

export class ProbeVisual {
  private readonly host: OverlayHost & Pick<ChartHost, "metresPerPx">;
  /**
   * What the source now holds; null when it was emptied or never filled.
   */
  private drawn: Probe | null = null;

  constructor(host: OverlayHost & Pick<ChartHost, "metresPerPx">) {
    this.host = host;
  }

  /** Answers whether anything changed. */
  set(probe: Probe): boolean {
    const { radiusM, color, hasDot, ghost } = probe;
    // Before addProbeLayers has run there is nowhere to draw. The probe is not remembered then, so
    // the same one can be set again later.
    if (!this.host.map.getSource(PROBE_SOURCE)) return false;
    if (radiusM === null && !hasDot) return this.clear();
    // Leaves drawn as it was. Later probes are thus compared with what is on the screen, and many
    // small moves add up until they reach a pixel.
    if (this.drawn && this.looksAs(this.drawn, probe)) return false;
    const features: Feature[] = [];
    if (radiusM !== null) {
      features.push(circleFeature(probe, radiusM, { kind: "circle", color }));
      // A ghost is drawn only along with its circle.
      if (ghost) features.push(...ghostFeatures(probe, ghost));
    }
    if (hasDot) features.push(pointFeature(probe, { kind: "spot", color }));
    this.host.put(PROBE_SOURCE, { type: "FeatureCollection", features });
    this.drawn = probe;
    return true;
  }

  clear(): boolean {
    // Already empty, so the source is not written again and the answer is that nothing changed.
    if (!this.drawn) return false;
    this.drawn = null;
    this.host.put(PROBE_SOURCE, { type: "FeatureCollection", features: [] });
    return true;
  }

  /** Differences under a pixel do not show. */
  private looksAs(a: Probe, b: Probe): boolean {
    // Metres at the present scale: at 4 m to the pixel a radius going from 50 to 53 m is not
    // redrawn, but one going to 54 is. Closer in, the same 3 m can be enough. A radius that
    // appears or vanishes always counts as a change.
    const pixel = this.host.metresPerPx(b.lat);
    const isSameSize =
      a.radiusM === null || b.radiusM === null ? a.radiusM === b.radiusM : Math.abs(a.radiusM - b.radiusM) < pixel;
    return (
      a.color === b.color &&
      a.hasDot === b.hasDot &&
      isSameSize &&
      equalGhosts(a.ghost, b.ghost) &&
      distanceM(a, b) < pixel
    );
  }
}

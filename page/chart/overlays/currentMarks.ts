// Tidal currents on the chart: an arrow at each station, with its speed.
import type { Feature, FeatureCollection } from "geojson";
import type { StandingSign } from "../../../src/chart/markTiles/standingSign.ts";
import { MAP_FONT } from "../lettering/mapFonts.ts";
import type { ChartGroup, ChartHost, ChartLook } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { CURRENT_COLOURS, currentArrowId, currentArrowImage } from "./currentArrow.ts";
import { IMAGE_RATIO } from "./drawnImage.ts";
import { barbedArrowImage } from "./markerImages.ts";

/**
 * Both sources are given the same collection by setCurrents; one feeds the arrows and the other
 * the speeds.
 */
const ARROW_SOURCE = "current-src";
const LABEL_SOURCE = "current-label-src";
export const CURRENTS_LAYER = "current-arrow";
const LABEL_LAYER = "current-label";
const LABEL_FROM_ZOOM = 7;
/** Room that the chart's names leave for either. */
const SIGN_PX = 30;
/**
 * CSS pixels from the station down to the middle of the room kept for its speed.
 */
const SPEED_BELOW_PX = 38;

const BARBED = "current-barbed";

/** A printed chart tells the flood by its feathers, and needs no second colour. */
export const currentIcon = ({ theme, traditional }: Pick<ChartLook, "theme" | "traditional">): unknown => {
  // Evaluated by the map for each feature: a kind of ebb in the night theme gives
  // current-ebb-night, which must equal an id from currentArrowId.
  const own = ["concat", "current-", ["get", "kind"], `-${theme}`];
  // Only the flood changes to the barbed picture; ebb and slack fall through to the plain name.
  return traditional ? ["match", ["get", "kind"], "flood", `${BARBED}-${theme}`, own] : own;
};

export class CurrentMarks implements ChartGroup {
  readonly name = "tidal currents";
  private host: ChartHost | null = null;
  /**
   * Kept even while there is no host, so that currents set before the layers exist are drawn once
   * addLayers runs.
   */
  private data: FeatureCollection = { type: "FeatureCollection", features: [] };

  addLayers(host: ChartHost): void {
    this.host = host;
    const { map } = host;
    for (const theme of ["day", "night"] as const) {
      for (const kind of ["flood", "ebb", "slack"] as const) {
        const id = currentArrowId(kind, theme);
        // The map refuses a second image under the same id, so pictures it already has are left
        // alone. Both themes are added at once, which lets recolour switch by name without drawing
        // anything.
        if (!map.hasImage(id)) map.addImage(id, currentArrowImage(kind, theme), { pixelRatio: IMAGE_RATIO });
      }
      const { flood, halo } = CURRENT_COLOURS[theme];
      const barbed = `${BARBED}-${theme}`;
      if (map.hasImage(barbed)) continue;
      map.addImage(barbed, barbedArrowImage(flood, halo, IMAGE_RATIO), { pixelRatio: IMAGE_RATIO });
    }
    for (const source of [ARROW_SOURCE, LABEL_SOURCE]) host.addSource(source);
    // No icon-image is given here: recolour sets it, and the arrows do not appear before that. A
    // feature without a rot is drawn unturned.
    host.addLayer({
      id: CURRENTS_LAYER,
      type: "symbol",
      source: ARROW_SOURCE,
      layout: {
        "icon-rotate": ["coalesce", ["get", "rot"], 0],
        "icon-rotation-alignment": "map",
        "icon-allow-overlap": true,
        "icon-ignore-placement": true,
      },
    });
    // Text offsets are in ems, 12 pixels each at this size. A slack label starts 18 pixels below
    // its station; the others start 26.4 below it under 1 kn, 33.6 from 1 kn on and 39.6 from 3 kn
    // on. Text and halo colours come from recolour.
    host.addLayer({
      id: LABEL_LAYER,
      type: "symbol",
      source: LABEL_SOURCE,
      minzoom: LABEL_FROM_ZOOM,
      layout: {
        "text-field": ["get", "label"],
        "text-font": [MAP_FONT],
        "text-size": 12,
        "text-anchor": "top",
        // Clear of the arrow, which is turned any way.
        "text-offset": [
          "case",
          ["==", ["get", "kind"], "slack"],
          ["literal", [0, 1.5]],
          ["step", ["get", "kn"], ["literal", [0, 2.2]], 1, ["literal", [0, 2.8]], 3, ["literal", [0, 3.3]]],
        ],
        "text-allow-overlap": true,
        "text-ignore-placement": true,
      },
      paint: { "text-halo-width": 1.5 },
    });
    // Fills the new sources with whatever was set last, or with the empty collection.
    this.setCurrents(this.data);
  }

  recolour(look: ChartLook): void {
    const map = this.host?.map;
    // Setting a property of a layer the map lacks is an error, so a call before addLayers does
    // nothing.
    if (!map?.getLayer(CURRENTS_LAYER)) return;
    const { flood, ebb, slack, halo } = CURRENT_COLOURS[look.theme];
    map.setLayoutProperty(CURRENTS_LAYER, "icon-image", currentIcon(look));
    setPaint(map, LABEL_LAYER, {
      "text-color": ["match", ["get", "kind"], "flood", flood, "ebb", ebb, slack],
      "text-halo-color": halo,
    });
  }

  /** An empty collection clears them. */
  setCurrents(data: FeatureCollection): void {
    this.data = data;
    for (const source of [ARROW_SOURCE, LABEL_SOURCE]) this.host?.put(source, data);
    // The signs are replaced together with the data, so the room kept for them always belongs to
    // the currents last set.
    this.host?.stand(this.name, data.features.flatMap(signsOf));
  }
}

/** The arrow, which is turned any way, and its speed below it. */
function signsOf({ geometry }: Feature): StandingSign[] {
  if (geometry.type !== "Point") return [];
  const [lon = 0, lat = 0] = geometry.coordinates;
  // Two signs for each station, both 15 pixels to either side: one on the station and one with a
  // rise of -38, which is below it.
  return [0, SPEED_BELOW_PX].map((below) => ({ lon, lat, halfPx: SIGN_PX / 2, risePx: -below }));
}

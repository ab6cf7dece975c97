// The weather on the chart: images of the rain, storm cells with their ways and times, and lightning.
import type { Feature } from "geojson";
import type { ImageSource } from "maplibre-gl";
import type { LatLon } from "../../../src/geo.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import type { ChartGroup, ChartHost, ChartLook } from "../map/chartHost.ts";
import { kindIs, lineFeature, pointFeature } from "../map/features.ts";
import { EMPTY } from "../map/overlaySources.ts";
import { drawnImage } from "./drawnImage.ts";

/** One image of the rain, stretched between its corners from the upper left on, clockwise. */
export interface RadarImage {
  /**
   * Names the image's source and layer, so two images with the same grid share one layer, and a
   * new url for a known grid replaces the old picture.
   */
  readonly grid: string;
  readonly url: string;
  readonly corners: ConstructorParameters<typeof ImageSource>[1]["coordinates"];
}

export interface ShownStorms {
  readonly cores: readonly { readonly line: readonly LatLon[]; readonly warns: boolean }[];
  /** `label`: when it gets to the end of its way. */
  readonly paths: readonly { readonly points: readonly LatLon[]; readonly label: string; readonly warns: boolean }[];
}

const DRAWING = "radar-src";
const FLASHES = "radar-flash-src";
const FLASH = "radar-flash";
const FLASH_PX = 18;
/**
 * Corners in a square of 18 that follow the starting point at 10.5, 1, which drawFlash sets
 * itself.
 */
const FLASH_POINTS = [
  [4, 10],
  [8.5, 10],
  [7, 17],
  [14, 7.5],
  [9.5, 7.5],
] as const;
const OPACITY = { usual: 0.55, alternate: 0.8 } as const;
const COLOURS: Readonly<Record<Theme, string>> = { day: "#a3148c", night: "#d977c9" };
const HALOS: Readonly<Record<Theme, string>> = { day: "#ffffff", night: "rgb(10,15,22)" };
/**
 * The start of the id of every rain layer and its source. imageLayers finds them by it, so no
 * other layer may have an id that begins this way.
 */
const IMAGE = "radar-img-";

/**
 * Makes a new array at each call, so the two line layers do not share one. What warns is drawn 2.2
 * wide, anything else 1.2.
 */
const widthOf = (): ["case", ["get", "warns"], 2.2, 1.2] => ["case", ["get", "warns"], 2.2, 1.2];

export class WeatherRadar implements ChartGroup {
  readonly name = "weather radar";
  private host: ChartHost | undefined;

  addLayers(host: ChartHost): void {
    this.host = host;
    host.addSource(DRAWING);
    host.addSource(FLASHES);
    // The picture has to be on the map before the radar-flash layer names it.
    drawnImage(host.map, FLASH, FLASH_PX, FLASH_PX, drawFlash);
    host.addLayer({
      ...{ id: "radar-core-line", type: "line", source: DRAWING, filter: kindIs("core") },
      paint: { "line-width": widthOf(), "line-opacity": 0.9 },
    });
    host.addLayer({
      ...{ id: "radar-path", type: "line", source: DRAWING, filter: kindIs("path") },
      layout: { "line-cap": "round" },
      paint: { "line-width": widthOf(), "line-opacity": 0.85, "line-dasharray": [2, 2] },
    });
    // A lower sort key is placed first, so where flashes collide the one with the lower age keeps
    // its place. The picture of 18 pixels is shown at 12.6 up to zoom 5, 15.3 at zoom 10 and 18
    // from zoom 14 on.
    host.addLayer({
      ...{ id: "radar-flash", type: "symbol", source: FLASHES },
      layout: {
        "icon-image": FLASH,
        "icon-size": ["interpolate", ["linear"], ["zoom"], 5, 0.7, 10, 0.85, 14, 1],
        "icon-padding": 1,
        "symbol-sort-key": ["get", "age"],
      },
      paint: { "icon-opacity": ["coalesce", ["get", "o"], 1] },
    });
    // The offset of 1.4 ems at size 13 sets the text 18.2 pixels below the end of the path.
    host.addLayer({
      ...{ id: "radar-window", type: "symbol", source: DRAWING, filter: kindIs("window") },
      layout: {
        "text-field": ["get", "label"],
        "text-font": ["Noto Sans Regular"],
        "text-size": 13,
        "text-offset": [0, 1.4],
        "text-allow-overlap": true,
        "text-ignore-placement": true,
      },
      paint: { "text-halo-width": 1.6 },
    });
  }

  /**
   * The lines and labels get their colours only here, as addLayers gives none. Without a host the
   * calls are skipped.
   */
  recolour({ theme }: ChartLook): void {
    const { map } = this.host ?? {};
    const colour = COLOURS[theme];
    map?.setPaintProperty("radar-core-line", "line-color", colour);
    map?.setPaintProperty("radar-path", "line-color", colour);
    map?.setPaintProperty("radar-window", "text-color", colour);
    map?.setPaintProperty("radar-window", "text-halo-color", HALOS[theme]);
  }

  /** Null: the weather is not shown. */
  setStorms(storms: ShownStorms | null): void {
    // With null both lists count as empty, so the drawing is emptied; the rain images are not
    // touched.
    const features: Feature[] = (storms?.cores ?? []).map(({ line, warns }) =>
      lineFeature(line, { kind: "core", warns }),
    );
    for (const { points, label, warns } of storms?.paths ?? []) {
      features.push(lineFeature(points, { kind: "path", warns }));
      // A path without points has no end, and so gets no label.
      const end = points.at(-1);
      if (end) features.push(pointFeature(end, { kind: "window", label }));
    }
    this.host?.put(DRAWING, features.length > 0 ? { type: "FeatureCollection", features } : EMPTY);
  }

  /** Those that are not among them stay hidden, to be used again. */
  setRadarImages(images: readonly RadarImage[] | null, isAlternate = false): void {
    const { host } = this;
    if (!host) return;
    if (!images) {
      this.removeRadarImages();
      return;
    }
    const shown = new Set(images.map(({ grid }) => IMAGE + grid));
    for (const { grid, url, corners: coordinates } of images) {
      const id = IMAGE + grid;
      // A known grid keeps its source and gets the new picture and corners; only a new grid adds
      // one.
      const source = host.map.getSource<ImageSource>(id);
      if (source) source.updateImage({ url, coordinates });
      else host.map.addSource(id, { type: "image", url, coordinates });
      host.addLayer({
        ...{ id, type: "raster", source: id },
        paint: { "raster-fade-duration": 0, "raster-resampling": "linear" },
      });
      // Set at each call and not with the layer's paint, so that a change of isAlternate also
      // reaches layers made earlier.
      host.map.setPaintProperty(id, "raster-opacity", isAlternate ? OPACITY.alternate : OPACITY.usual);
    }
    // Goes through all rain layers on the map, not just those given, and so also shows again one
    // that was hidden before.
    for (const id of this.imageLayers()) {
      host.map.setLayoutProperty(id, "visibility", shown.has(id) ? "visible" : "none");
    }
  }

  removeRadarImages(): void {
    const { map } = this.host ?? {};
    for (const id of this.imageLayers()) {
      // The layer goes before its source, because the map does not remove a source that a layer
      // still uses.
      map?.removeLayer(id);
      map?.removeSource(id);
    }
  }

  private imageLayers(): readonly string[] {
    // Asks the map instead of keeping a list, so there is no second record to fall out of step.
    // The filter gives a new array, which removeRadarImages can walk while it takes layers away.
    return (this.host?.map.getLayersOrder() ?? []).filter((id) => id.startsWith(IMAGE));
  }
}

function drawFlash(canvas: OffscreenCanvasRenderingContext2D): void {
  canvas.beginPath();
  canvas.moveTo(10.5, 1);
  for (const [x, y] of FLASH_POINTS) canvas.lineTo(x, y);
  canvas.closePath();
  canvas.fillStyle = "#ffd23f";
  canvas.strokeStyle = "#5b3a00";
  // Filled first, so that the dark outline lies whole on top of the yellow.
  canvas.fill();
  canvas.stroke();
}

// Compass rose, title and rhumb lines as the map shows them: pictures at places, and thin lines that meet in the rose.
import type { LineString, MultiPolygon } from "geojson";
import type { FilterSpecification, Map as MapRenderer } from "maplibre-gl";
import { ENG_PALETTE } from "../../../src/chart/style/palettes.ts";
import { type LatLon, latOfMercY, lonOfMercX, mercX, mercY } from "../../../src/geo.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import type { ChartGroup, ChartHost, ChartLook } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";

const ORNAMENTS = ["rose", "cartouche"] as const;
export type Ornament = (typeof ORNAMENTS)[number];

const SOURCE = "ornament-src";
const RHUMB_SOURCE = "rhumb-src";
const RHUMB_LAYER = "rhumb-lines";
const layerOf = (which: Ornament): string => `ornament-${which}`;
const imageOf = (which: Ornament): string => `qm-${layerOf(which)}`;
const FADE_MS = 300;
/** Deep ones alone lie there: rose and title keep off the others. */
const FIGURES = ["official-sounding-engraved", "charted-sounding-engraved"];

const RHUMBS = 32;
/** Every fourth line is a main one. */
const MAIN_EVERY = 4;
const RHUMB_ALPHA: Readonly<Record<Theme, readonly [main: number, other: number]>> = {
  day: [0.36, 0.28],
  night: [0.26, 0.2],
};
/** A line reaches over so many screens: the camera may move a little before they are drawn anew. */
const REACH_SCREENS = 3;

export interface RhumbOrigin {
  readonly at: LatLon;
  /** Half the rose, in pixels: no line crosses it. */
  readonly radiusPx: number;
}

interface OrnamentPicture {
  readonly data: ImageData;
  readonly pixelRatio: number;
}

export class OrnamentLayers implements ChartGroup {
  readonly name = "ornaments";
  private map: MapRenderer | null = null;
  private host: ChartHost | null = null;
  private readonly places = new Map<Ornament, LatLon>();
  private isFaded = false;
  private readonly ownFilters = new Map<string, FilterSpecification>();
  private cover = "null";
  private readonly images = new Map<Ornament, OrnamentPicture>();
  private readonly drawings = new Map<Ornament, { readonly key: string; readonly drawn: Promise<void> }>();

  addLayers(host: ChartHost): void {
    this.host = host;
    this.map = host.map;
    for (const id of [SOURCE, RHUMB_SOURCE]) host.addSource(id);
    host.addLayer({
      id: RHUMB_LAYER,
      type: "line",
      source: RHUMB_SOURCE,
      paint: { "line-width": 0.6, "line-opacity-transition": { duration: FADE_MS, delay: 0 } },
    });
    for (const which of ORNAMENTS) {
      const isRose = which === "rose";
      host.addLayer({
        id: layerOf(which),
        type: "symbol",
        source: SOURCE,
        filter: ["==", ["get", "kind"], which],
        layout: {
          "icon-image": imageOf(which),
          "icon-allow-overlap": true,
          "icon-ignore-placement": true,
          "icon-padding": 0,
          "icon-pitch-alignment": "viewport",
          // North stays north; words stay upright.
          "icon-rotation-alignment": isRose ? "map" : "viewport",
        },
        paint: { "icon-opacity-transition": { duration: FADE_MS, delay: 0 } },
      });
    }
    for (const which of this.images.keys()) this.writeImage(which);
    this.writePlaces();
  }

  recolour({ theme }: ChartLook): void {
    if (!this.map) return;
    const [main, other] = RHUMB_ALPHA[theme];
    setPaint(this.map, RHUMB_LAYER, {
      "line-color": ["rgba", ...ENG_PALETTE[theme].ink, ["case", ["get", "main"], main, other]],
    });
  }

  /** Nothing where the key stays the same. A picture that is there later than a newer one is dropped. */
  draw(which: Ornament, key: string, make: () => Promise<OrnamentPicture>): Promise<void> {
    const before = this.drawings.get(which);
    if (before?.key === key) return before.drawn;
    const isNewest = () => this.drawings.get(which) === drawing;
    const drawn = make().then(
      (picture) => {
        if (isNewest()) this.setImage(which, picture);
      },
      (error: unknown) => {
        if (isNewest()) this.drawings.delete(which);
        throw error;
      },
    );
    const drawing = { key, drawn };
    this.drawings.set(which, drawing);
    return drawn;
  }

  private setImage(which: Ornament, picture: OrnamentPicture): void {
    const isNew = !this.images.has(which);
    this.images.set(which, picture);
    this.writeImage(which);
    if (isNew) this.writePlaces();
  }

  private writeImage(which: Ornament): void {
    const image = this.images.get(which);
    const { map } = this;
    if (!map || !image) return;
    const id = imageOf(which);
    if (map.hasImage(id)) map.removeImage(id);
    map.addImage(id, image.data, { pixelRatio: image.pixelRatio });
  }

  /** Null takes it away. */
  setPlace(which: Ornament, at: LatLon | null): void {
    const before = this.places.get(which);
    if (before?.lat === at?.lat && before?.lon === at?.lon) return;
    if (at) this.places.set(which, at);
    else this.places.delete(which);
    this.writePlaces();
  }

  private writePlaces(): void {
    const shown = [...this.places].filter(([which]) => this.images.has(which));
    this.host?.put(SOURCE, {
      type: "FeatureCollection",
      features: shown.map(([kind, { lon, lat }]) => ({
        type: "Feature",
        properties: { kind },
        geometry: { type: "Point", coordinates: [lon, lat] },
      })),
    });
  }

  /** Null: nothing of the chart is covered. A figure that their edge cuts would be another depth: 40 m read as 4. */
  setCover(cover: MultiPolygon | null): void {
    const { map } = this;
    const text = JSON.stringify(cover);
    if (!map || text === this.cover) return;
    for (const layer of FIGURES) {
      if (!map.getLayer(layer)) continue;
      const own = this.ownFilters.get(layer) ?? map.getFilter(layer);
      if (!own) continue;
      this.ownFilters.set(layer, own);
      map.setFilter(layer, cover ? (["all", own, ["!", ["within", cover]]] as FilterSpecification) : own);
    }
    this.cover = text;
  }

  /** With the lines: without the rose they would meet in nothing, for as long as the next place is looked for. */
  setFaded(isFaded: boolean): void {
    const { map } = this;
    if (isFaded) this.setCover(null);
    if (!map || isFaded === this.isFaded) return;
    this.isFaded = isFaded;
    const opacity = isFaded ? 0 : 1;
    for (const which of ORNAMENTS) setPaint(map, layerOf(which), { "icon-opacity": opacity });
    setPaint(map, RHUMB_LAYER, { "line-opacity": opacity });
  }

  setOrigin(origin: RhumbOrigin | null): void {
    const { map, host } = this;
    if (!map || !host) return;
    host.put(RHUMB_SOURCE, { type: "FeatureCollection", features: origin ? rhumbLines(map, origin) : [] });
  }
}

/** Straight on the screen, for they are drawn in the map's own projection. */
function rhumbLines(map: MapRenderer, { at, radiusPx }: RhumbOrigin) {
  const worldPx = 512 * 2 ** map.getZoom();
  const { clientWidth, clientHeight } = map.getCanvas();
  const reach = (REACH_SCREENS * Math.hypot(clientWidth, clientHeight)) / worldPx;
  const [x, y] = [mercX(at.lon), mercY(at.lat)];
  return Array.from({ length: RHUMBS }, (_, i) => {
    const angle = (2 * Math.PI * i) / RHUMBS;
    const end = (length: number) => {
      const row = Math.min(1, Math.max(0, y - length * Math.cos(angle)));
      return [lonOfMercX(x + length * Math.sin(angle)), latOfMercY(row)];
    };
    const geometry: LineString = { type: "LineString", coordinates: [end(radiusPx / worldPx), end(reach)] };
    return { type: "Feature" as const, properties: { main: i % MAIN_EVERY === 0 }, geometry };
  });
}

// The heat map's picture, laid over the box that it was worked out for.
import type { ImageSource } from "maplibre-gl";
import type { Bbox } from "../../../src/geo.ts";
import { RASTER_PAINT } from "../renderer/baseStyle.ts";
import { paintAsWash } from "../renderer/washedLayers.ts";
import type { ChartGroup, ChartHost, ChartLook } from "./chartHost.ts";
import type { ImageTextures } from "./imageTextures.ts";

const SOURCE = "heat-src";
const LAYER = "heat";
/** The depths under it stay readable. */
const OPACITY = 0.42;
/** One pixel that shows nothing. */
const BLANK =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==";

/** Where that lies: a picture must have some extent. */
const NOWHERE: Bbox = [0, 0, 0.001, 0.001];

type Corners = Parameters<ImageSource["setCoordinates"]>[0];

const cornersOf = ([west, south, east, north]: Bbox): Corners => [
  [west, north],
  [east, north],
  [east, south],
  [west, south],
];

export class HeatRaster implements ChartGroup {
  readonly name = "heat map";
  private readonly textures: ImageTextures;
  private host: ChartHost | null = null;
  private url: string | null = null;

  constructor(textures: ImageTextures) {
    this.textures = textures;
  }

  addLayers(host: ChartHost): void {
    this.host = host;
    host.map.addSource(SOURCE, { type: "image", url: BLANK, coordinates: cornersOf(NOWHERE) });
    this.textures.follow(SOURCE);
    host.addLayer({
      id: LAYER,
      type: "raster",
      source: SOURCE,
      layout: { visibility: "none" },
      // Each cell has a verdict of its own: between two there is none.
      paint: { ...RASTER_PAINT, "raster-opacity": OPACITY, "raster-resampling": "nearest" },
    });
  }

  recolour({ theme }: ChartLook): void {
    if (this.host) paintAsWash(this.host.map, LAYER, theme);
  }

  /** `image`: a PNG. */
  updateHeat(bbox: Bbox, image: Uint8Array<ArrayBuffer>): void {
    this.show(URL.createObjectURL(new Blob([image], { type: "image/png" })), bbox);
  }

  clear(): void {
    if (this.url) this.show(null, NOWHERE);
  }

  private show(url: string | null, bbox: Bbox): void {
    const before = this.url;
    this.url = url;
    this.host?.map.getSource<ImageSource>(SOURCE)?.updateImage({ url: url ?? BLANK, coordinates: cornersOf(bbox) });
    // The picture before may still be on its way into the map.
    if (before) setTimeout(() => URL.revokeObjectURL(before), 10_000);
  }
}

// The map's sources of charted things. Other editions make other addresses, so that the map asks for them anew.
import type { Map as MapRenderer, VectorTileSource } from "maplibre-gl";
import {
  servedFeatureSource,
  servedHazardDotSource,
  servedHazardDotUrl,
  servedTileUrl,
} from "../../../src/chart/markTiles/markTileUrl.ts";

export const FEATURE_SOURCES = { official: "feat-src", osm: "feat-osm-src" } as const;
export const LAND_SOURCE = "land-feat-src";
export const DOT_SOURCE = "hazard-dot-src";

export class MarkSources {
  private readonly map: MapRenderer;
  private edition = 0;
  private signsEdition = 0;
  private keelM = 0;

  constructor(map: MapRenderer) {
    this.map = map;
  }

  add(): void {
    const { map, edition, keelM } = this;
    map.addSource(FEATURE_SOURCES.official, servedFeatureSource("official", edition));
    map.addSource(FEATURE_SOURCES.osm, servedFeatureSource("osm", edition));
    map.addSource(LAND_SOURCE, servedFeatureSource("land", edition));
    map.addSource(DOT_SOURCE, servedHazardDotSource(edition, keelM));
  }

  /** How deep the boat reaches decides from how far out a hazard is shown. */
  setKeel(keelM: number): void {
    if (keelM === this.keelM) return;
    this.keelM = keelM;
    this.setTiles(DOT_SOURCE, servedHazardDotUrl(this.edition, keelM));
  }

  /** Names of landmarks do not look out from under the signs of places. */
  signsMoved(): void {
    this.signsEdition += 1;
    this.setTiles(LAND_SOURCE, servedTileUrl("features", "land", this.landEdition));
  }

  private get landEdition(): string {
    return `${this.edition}.${this.signsEdition}`;
  }

  /** What is charted changed, or some of it could not be read. */
  reload(): void {
    this.edition += 1;
    this.setTiles(FEATURE_SOURCES.official, servedTileUrl("features", "official", this.edition));
    this.setTiles(FEATURE_SOURCES.osm, servedTileUrl("features", "osm", this.edition));
    this.setTiles(LAND_SOURCE, servedTileUrl("features", "land", this.landEdition));
    this.setTiles(DOT_SOURCE, servedHazardDotUrl(this.edition, this.keelM));
  }

  private setTiles(sourceId: string, url: string): void {
    this.map.getSource<VectorTileSource>(sourceId)?.setTiles([url]);
  }
}

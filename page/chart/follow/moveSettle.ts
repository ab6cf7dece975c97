// Tells when the map has come to rest. A camera that follows the boat moves with every frame: those moves are gathered.
import type { Map as MapRenderer } from "maplibre-gl";
import { deltaLon } from "../../../src/geo.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";

/** After the last move of a camera that follows. */
const QUIET_MS = 400;
/** Since listeners were told last: more than this is told at once. */
const CHANGED = { zoom: 0.25, bearingDeg: 10, ofView: 0.1 } as const;

export class MoveSettle {
  private readonly map: MapRenderer;
  private readonly rested = new Listeners<void>();
  private last: { readonly lng: number; readonly lat: number; readonly zoom: number; readonly bearing: number };
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(map: MapRenderer) {
    this.map = map;
    this.last = this.view;
    map.on("moveend", (event) => {
      const isFollowing = "follow" in event && event.follow === true;
      if (!isFollowing || this.moved()) this.tell();
      else {
        clearTimeout(this.timer);
        this.timer = setTimeout(() => this.tell(), QUIET_MS);
      }
    });
  }

  add(hear: () => void): Release {
    return this.rested.add(hear);
  }

  private get view() {
    const { lng, lat } = this.map.getCenter();
    return { lng, lat, zoom: this.map.getZoom(), bearing: this.map.getBearing() };
  }

  private moved(): boolean {
    const { lng, lat, zoom, bearing } = this.last;
    const { clientWidth, clientHeight } = this.map.getCanvas();
    const [before, now] = [this.map.project([lng, lat]), this.map.project(this.map.getCenter())];
    return (
      Math.abs(this.map.getZoom() - zoom) > CHANGED.zoom ||
      Math.abs(deltaLon(bearing, this.map.getBearing())) > CHANGED.bearingDeg ||
      Math.hypot(before.x - now.x, before.y - now.y) > CHANGED.ofView * Math.min(clientWidth, clientHeight)
    );
  }

  private tell(): void {
    clearTimeout(this.timer);
    this.last = this.view;
    this.rested.tell();
  }
}

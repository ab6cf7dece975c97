// Tells when the map has come to rest. A camera that follows the boat moves with every frame: those moves are gathered.
import type { Map as MapRenderer } from "maplibre-gl";
import { deltaLon } from "../../../src/geo.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";

/** After the last move of a camera that follows. */
const QUIET_MS = 400;
/** Since listeners were told last: more than this is told at once, as a part of the view. */
const FAR = { zoom: 0.25, bearingDeg: 10, ofView: 0.1 } as const;
/** Less is not told at all: a boat that swings at her anchor would have the chart painted anew all night. */
const LEAST = { zoom: 0.01, bearingDeg: 1, ofView: 0.01 } as const;

export class MoveSettle {
  private readonly map: MapRenderer;
  private readonly ended = new Listeners<void>();
  private readonly rested = new Listeners<void>();
  private last: MoveSettle["view"];
  private timer: ReturnType<typeof setTimeout> | undefined;
  private isDue = false;

  constructor(map: MapRenderer) {
    this.map = map;
    this.last = this.view;
    map.on("moveend", (event) => {
      const isFollowing = "follow" in event && event.follow === true;
      if (!isFollowing || this.hasMoved(FAR)) this.tell();
      else {
        clearTimeout(this.timer);
        this.timer = setTimeout(() => {
          if (this.hasMoved(LEAST)) this.tell();
        }, QUIET_MS);
      }
    });
  }

  /** After the frame that ended the move: together they take as long as a frame may. */
  add(hear: () => void): Release {
    return this.rested.add(hear);
  }

  /** In that frame: for what asks a worker for the picture of the new view. */
  addFirst(hear: () => void): Release {
    return this.ended.add(hear);
  }

  private get view() {
    const { map } = this;
    const centre = map.getCenter();
    // Panels push it about on the screen, and the chart with it.
    return { centre, at: map.project(centre), zoom: map.getZoom(), bearing: map.getBearing() };
  }

  private hasMoved(by: typeof FAR | typeof LEAST): boolean {
    const { centre, at, zoom, bearing } = this.last;
    const { clientWidth, clientHeight } = this.map.getCanvas();
    const now = this.map.project(centre);
    return (
      Math.abs(this.map.getZoom() - zoom) > by.zoom ||
      Math.abs(deltaLon(bearing, this.map.getBearing())) > by.bearingDeg ||
      Math.hypot(at.x - now.x, at.y - now.y) > by.ofView * Math.min(clientWidth, clientHeight)
    );
  }

  private tell(): void {
    clearTimeout(this.timer);
    this.last = this.view;
    this.ended.tell();
    if (this.isDue) return;
    this.isDue = true;
    setTimeout(() => {
      this.isDue = false;
      this.rested.tell();
    });
  }
}

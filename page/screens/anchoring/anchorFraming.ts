// Keeps the circle and the boat in the part of the chart that the panels leave open.
import { distanceM, type LatLon, localDestination, metresFrom, offsetMetres } from "../../../src/geo.ts";
import type { ChartCircle } from "../../model/anchor/placingPicture.ts";
import type { Insets } from "../../model/insets.ts";
import type { FlowContext } from "./anchoringState.ts";

const SETTLE_PASSES = 8;
const MOST_ZOOM = 18;
const FIT_MS = 350;
/** The smallest radius, in pixels, at which a circle can be read, and what its lower edge needs for its label. */
const LEAST_CIRCLE_PX = 40;
const BELOW_PX = 24;
/** In a smaller one, the handle could not be told from the anchor. */
export const LEAST_WORK_PX = 44;
const FIT_MARGIN_PX = 24;
const KEEP_MARGIN_PX = 36;
const LEAST_ROOM_PX = 24;
const LEAST_VIEW_PX = 80;
const VIEW_MARGIN_PX = 8;
/** For the hull of a boat that left her circle: she lies beyond her GPS. Less than any framing leaves her. */
const BOAT_MARGIN_PX = 28;
/** A boat that left her circle goes on: the chart leaves her this share of her way, and moves less often. */
const GOES_ON = 0.15;
/** A following camera this near shows the boat where she lies. */
const FOLLOWS_M = 25;

export class AnchorFraming {
  private readonly flow: FlowContext;
  private waiting: (() => void) | null = null;
  /** The one that waits may find nothing to do: a boat that leaves her circle does not wait for that. */
  private givesWay = false;
  /** What the window, its bars and the readouts left for the chart at the last fit. */
  private room = { window: "", chart: "" };
  /** Circle and boat were in the open chart when the watch last spoke. */
  private wasInSight = false;

  constructor(flow: FlowContext) {
    this.flow = flow;
  }

  /**
   * Once the panels have come to rest. A newer framing takes the place of one that waits, but never waits anew: on a slow
   * page the next would always come before the last was done.
   */
  async whenSettled(frame: () => void, givesWay = false): Promise<void> {
    const isWaiting = this.waiting !== null;
    this.waiting = frame;
    this.givesWay = givesWay;
    if (isWaiting) return;
    // A layout that does not come to rest is framed as it stands.
    await this.flow.layout.settle(SETTLE_PASSES).catch(() => undefined);
    const due = this.waiting;
    this.waiting = null;
    due();
  }

  /** @param forWatch by what the watch judges, else by where she is now */
  frameCircleNow(forWatch: boolean): void {
    const { watch, camera, follow, layout } = this.flow;
    const { circle, anchor, radius, swingRadius, judgedFix } = watch.state;
    const centre = circle ?? anchor;
    if (!centre) return;
    const boat = (forWatch ? judgedFix : null) ?? this.flow.boatPlace() ?? judgedFix;
    if (forWatch && boat && follow.mode !== "free" && distanceM(camera.centre, boat) > FOLLOWS_M)
      follow.setMode("free");
    const shown = forWatch ? radius : Math.max(swingRadius, radius);
    const padding = layout.openChartPadding(FIT_MARGIN_PX);
    const { width, height } = openSize(layout.openChartPadding());
    const roomPx = Math.min(width, height) / 2;
    const points = [...squareOf({ centre, radius: shown }), ...(boat ? [goingOn(boat, centre, radius)] : [])];
    const reach = Math.max(shown, boat ? distanceM(boat, centre) + shown : 0);
    const zoomAt = (px: number) => camera.zoom + Math.log2((camera.metresPerPx(centre.lat) * px) / reach);
    if (roomPx >= LEAST_CIRCLE_PX + BELOW_PX) {
      follow.setMode("free");
      const below = { ...padding, bottom: padding.bottom + BELOW_PX };
      const leastZoom = zoomAt(LEAST_CIRCLE_PX) - 0.01;
      if (camera.fit(points, below, { maxZoom: MOST_ZOOM, ms: FIT_MS, leastZoom })) {
        follow.placed();
        return;
      }
    }
    // Too little room for all of it: at least its size can be seen.
    const zoom = Math.min(MOST_ZOOM, zoomAt(roomPx));
    if (!(roomPx > 0) || !Number.isFinite(zoom)) return;
    if (follow.mode === "free") {
      camera.easeTo({ centre, zoom }, 0);
      const { x, y } = camera.project(centre);
      const { top, left } = layout.openChartPadding();
      camera.panBy(x - left - width / 2, y - top - height / 2);
    } else camera.easeTo({ zoom }, 0);
    follow.placed();
  }

  /** Brings the circle of the open placing screen into the open chart, at a size at which it can be worked on. */
  showScreenCircle(): void {
    void this.whenSettled(() => {
      const { camera, follow, layout, screenCircle } = this.flow;
      if (!screenCircle || leastSide(layout.openChartPadding()) < LEAST_VIEW_PX) return;
      const insets = layout.openChartPadding(KEEP_MARGIN_PX);
      const { centre, radius } = screenCircle;
      if (leastSide(insets) < LEAST_VIEW_PX) {
        // No room for all of it: at least the anchor can be seen.
        if (isInside(camera.project(centre), insets)) return;
        follow.setMode("free");
        camera.easeTo({ centre }, FIT_MS);
        follow.placed();
        return;
      }
      const isSmall = radius / camera.metresPerPx(centre.lat) < LEAST_WORK_PX;
      if (!isSmall && this.isInOpenChart(screenCircle, insets)) return;
      follow.setMode("free");
      camera.fit(squareOf(screenCircle), insets, { maxZoom: isSmall ? MOST_ZOOM : camera.zoom, ms: FIT_MS });
      follow.placed();
    });
  }

  /** The watch's circle or the boat lies outside the open chart. */
  get isWatchedHidden(): boolean {
    const { flow } = this;
    const boat = flow.watch.state.judgedFix ?? flow.boatPlace();
    const areIn = this.circleInOpenChart(flow.layout.openChartPadding(VIEW_MARGIN_PX), boat);
    const { circle, anchor, radius } = flow.watch.state;
    const centre = circle ?? anchor;
    if (!areIn || !boat || !centre || distanceM(boat, centre) <= radius) return areIn === false;
    return !isInside(flow.camera.project(boat), flow.layout.openChartPadding(BOAT_MARGIN_PX));
  }

  /** Brings both into the open chart, unless they are there or another framing is about to. */
  showWatched(): void {
    if (!this.waiting || this.givesWay) void this.whenSettled(() => this.isWatchedHidden && this.frameCircleNow(true));
  }

  /** To be called while the chart stands still: what is in sight now stays so when the chart gets another size. */
  noteSight(): void {
    const { flow, room } = this;
    if (!flow.layout.sheetOpen && roomOf(flow).window === room.window) this.wasInSight = !this.isWatchedHidden;
  }

  /**
   * After each fit of the page: a phone may have been turned, or a bar may have grown over the boat. What happens under a
   * page of the menu counts once that is closed.
   */
  pageFitted(): void {
    const { flow, room: before } = this;
    const { follow, watch } = flow;
    if (flow.layout.sheetOpen) return;
    const room = roomOf(flow);
    if (room.window === before.window && room.chart === before.chart) return;
    this.room = room;
    if (before.window === "") return;
    const isTurned = room.window !== before.window;
    if (flow.screenCircle) {
      if (isTurned) this.showScreenCircle();
    } else if (!watch.state.anchor || (follow.isTaken && !this.wasInSight)) return;
    // Where nobody has moved the chart since it was framed, it is framed for its new size.
    else if (isTurned && !follow.isTaken && follow.mode === "free")
      void this.whenSettled(() => this.frameCircleNow(true));
    else this.showWatched();
  }

  /** Nothing without a circle. */
  circleInOpenChart(insets: Insets, boat = this.flow.boatPlace()): boolean | null {
    const { circle, anchor, radius } = this.flow.watch.state;
    const centre = circle ?? anchor;
    if (!centre) return null;
    const isBoatIn = !boat || isInside(this.flow.camera.project(boat), insets);
    return isBoatIn && this.isInOpenChart({ centre, radius }, insets);
  }

  private isInOpenChart({ centre, radius }: ChartCircle, insets: Insets): boolean {
    const { camera } = this.flow;
    const { x, y } = camera.project(centre);
    const px = radius / camera.metresPerPx(centre.lat);
    return isInside({ x: x - px, y: y - px }, insets) && isInside({ x: x + px, y: y + px }, insets);
  }

  /** Any panel closes, and the bars take other places: a circle that was in sight stays so. */
  keepCircleInSight(): void {
    if (this.circleInOpenChart(this.flow.layout.openChartPadding())) this.frameFolded();
  }

  /** A task of the anchoring closed: a circle that slid out of sight under it comes back. */
  frameFolded(): void {
    void this.whenSettled(() => {
      const { flow } = this;
      const { watch, layout, camera } = flow;
      const centre = watch.state.circle ?? watch.state.anchor;
      if (flow.review || layout.taskOpen || !centre) return;
      const isOnScreen = isInside(camera.project(centre), { top: 0, right: 0, bottom: 0, left: 0 });
      if (isOnScreen && !this.circleInOpenChart(layout.openChartPadding(VIEW_MARGIN_PX))) this.frameCircleNow(false);
    }, true);
  }

  keepInOpenChart(point: LatLon, other: LatLon | null = null): void {
    const { camera, follow, layout } = this.flow;
    const insets = layout.openChartPadding(KEEP_MARGIN_PX);
    const { width, height } = openSize(insets);
    if (width < LEAST_ROOM_PX || height < LEAST_ROOM_PX) return;
    const p = camera.project(point);
    const q = other && camera.project(other);
    const x = overshoot(p.x, q?.x ?? null, insets.left, insets.left + width);
    const y = overshoot(p.y, q?.y ?? null, insets.top, insets.top + height);
    if (x === 0 && y === 0) return;
    follow.setMode("free");
    camera.panBy(x, y);
  }

  /** What Set would give now. */
  backingDownCircle(): ChartCircle | null {
    const placed = this.flow.placeAnchor();
    return placed && { centre: placed.anchor, radius: placed.radius };
  }
}

function squareOf({ centre, radius }: ChartCircle): LatLon[] {
  return [0, 90, 180, 270].map((bearing) => localDestination(centre.lat, centre.lon, radius, bearing));
}

function goingOn(boat: LatLon, centre: LatLon, radius: number): LatLon {
  if (distanceM(boat, centre) <= radius) return boat;
  const [east, north] = metresFrom(centre, boat);
  return offsetMetres(boat, east * GOES_ON, north * GOES_ON);
}

function roomOf({ layout }: FlowContext): { readonly window: string; readonly chart: string } {
  return { window: `${innerWidth}x${innerHeight}`, chart: JSON.stringify(layout.openChartPadding()) };
}

function openSize({ top, right, bottom, left }: Insets): { readonly width: number; readonly height: number } {
  return { width: innerWidth - left - right, height: innerHeight - top - bottom };
}

function leastSide(insets: Insets): number {
  const { width, height } = openSize(insets);
  return Math.min(width, height);
}

function isInside({ x, y }: { readonly x: number; readonly y: number }, { top, right, bottom, left }: Insets): boolean {
  return x >= left && x <= innerWidth - right && y >= top && y <= innerHeight - bottom;
}

/** How far the first lies beyond an edge, or both where there is room for both. */
function overshoot(p: number, q: number | null, low: number, high: number): number {
  const both = q !== null && Math.abs(p - q) <= high - low ? [p, q] : [p];
  const [first, last] = [Math.min(...both), Math.max(...both)];
  if (first < low) return first - low;
  return last > high ? last - high : 0;
}

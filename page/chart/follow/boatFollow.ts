// Who moves the camera: the user, or the boat and this device in one of the ways that the button steps through.
import type { Map as MapRenderer } from "maplibre-gl";
import { DEG, deltaLon, distanceM, type LatLon, latOfMercY, mercY, metresPerPx } from "../../../src/geo.ts";
import { clamp } from "../../../src/numbers.ts";
import type { FollowMode, FollowModeName } from "../../model/followMode.ts";
import type { Insets } from "../../model/insets.ts";
import { LEAST_SEEN } from "../map/seenChange.ts";
import { TouchMoves } from "./touchMoves.ts";

/** After the user moved the camera it is left alone for so long. */
const HOLD_MS = 1000;
const SAME_PADDING_PX = 1;
/** Under way, no screen shows a smaller move. */
const LEAST_PX = 0.25;
const LEAST_ZOOM = 0.01;
/** Course up, the boat stands lower by this part of the open chart: there is more to see ahead. */
const DROP = 0.2;
/** Between the lowered boat and the edge below her. */
const BELOW_PX = 64;
/** With each position the camera goes so much of the way to the zoom that shows boat and device. */
const FRAMING_STEP = 0.25;
const TURN_BACK_MS = 300;
const AROUND_CIRCLE_PX = 24;
const LEAST_ROOM_PX = 40;

const SIDES = ["top", "right", "bottom", "left"] as const;
const BOAT_MODES = ["north", "cog"] as const;
/** What the button steps through, and what it adds once this device has a place of its own. */
const CYCLE: readonly FollowModeName[] = BOAT_MODES;
const CYCLE_WITH_ME: readonly FollowModeName[] = [...BOAT_MODES, "me", "me-boat"];

type BoatMode = (typeof BOAT_MODES)[number];
/** "lent": the chart is framed round her anchor, and follows her again when she leaves it. */
export type KeptFollow = BoatMode | "free" | "lent";

const isBoatMode = (mode: string | null): mode is BoatMode => mode === "north" || mode === "cog";

interface Circle extends LatLon {
  readonly radiusM: number;
}

export interface BoatFollowOptions {
  readonly map: MapRenderer;
  /** The chart that panels leave open, from the window's edges. */
  readonly openChart: () => Insets;
  readonly onMode: (mode: FollowModeName) => void;
  /** How the camera is to follow when the page opens again. */
  readonly onKept?: (mode: KeptFollow) => void;
  /** The anchor's circle, if there is one: the camera leaves room for it once. */
  readonly keepInView?: () => Circle | null;
}

interface Target extends LatLon {
  readonly bearing: number;
  readonly zoom?: number | undefined;
}

/** What the last frame told. */
interface Followed {
  readonly boat: LatLon | null;
  readonly cog: number | null;
}

export class BoatFollow implements FollowMode {
  isTaken = false;
  private readonly options: BoatFollowOptions;
  private readonly map: MapRenderer;
  private now: FollowModeName = "free";
  private lastFollow: FollowModeName = "north";
  private lastBoat: BoatMode = "north";
  private kept: KeptFollow | null = null;
  private me: LatLon | null = null;
  private last: Followed = { boat: null, cog: null };
  private heldUntilMs = 0;
  private leastPx: number = LEAST_PX;
  /** It was freed by a task, and not by the user. */
  private isLent = false;
  private hasRoomForCircle = false;

  constructor(options: BoatFollowOptions) {
    this.options = options;
    this.map = options.map;
    const { map } = this;
    map.on("dragstart", ({ originalEvent }) => {
      // Two fingers that turn or zoom always move the chart a little as well.
      if (originalEvent && "touches" in originalEvent && originalEvent.touches.length > 1 && this.now !== "free")
        return;
      this.takenByUser();
    });
    // Movements that the page makes by itself have no such event.
    map.on("zoomstart", ({ originalEvent }) => {
      if (!originalEvent) return;
      this.isTaken = true;
      this.userMoved();
    });
    for (const name of ["wheel", "mousedown", "touchstart"] as const) map.on(name, () => this.hold());
    new TouchMoves(map.getCanvasContainer(), () => {
      if (this.now !== "free") this.takenByUser();
    });
  }

  private takenByUser(): void {
    this.hold();
    this.setMode("free");
    this.isLent = false;
    this.isTaken = true;
  }

  private hold(): void {
    this.heldUntilMs = performance.now() + HOLD_MS;
  }

  get mode(): FollowModeName {
    return this.now;
  }

  setMode(mode: FollowModeName): void {
    const before = this.now;
    if (mode === before) return;
    this.now = mode;
    this.isLent = mode === "free";
    if (mode !== "free") this.heldUntilMs = 0;
    if (mode === "cog" || before === "cog") this.hasRoomForCircle = false;
    if (isBoatMode(mode)) this.lastBoat = mode;
    // Two fingers turn and zoom about whom the camera follows.
    if (mode === "free") this.map.touchZoomRotate.enable();
    else this.map.touchZoomRotate.enable({ around: "center" });
    if (before === "cog") this.plainPadding();
    this.options.onMode(mode);
  }

  cycle(boat: LatLon | null): void {
    const modes = this.me ? CYCLE_WITH_ME : CYCLE;
    const at = modes.indexOf(this.now);
    const again = modes.includes(this.lastFollow) ? this.lastFollow : this.lastBoat;
    const next = this.now === "free" ? again : (modes[(at + 1) % modes.length] ?? "north");
    this.setMode(next);
    this.lastFollow = next;
    this.isLent = false;
    this.isTaken = true;
    const { map } = this;
    if (boat) this.jump(this.target(boat, this.last.cog));
    else if (next !== "cog" && map.getBearing() !== 0) map.easeTo({ bearing: 0, duration: TURN_BACK_MS });
  }

  resume(): void {
    if (!isBoatMode(this.now)) this.setMode(this.lastBoat);
  }

  giveBack(): void {
    if (this.isLent) this.resume();
  }

  frame(boat: LatLon | null, cog: number | null, me: LatLon | null, isAtRest = false): boolean {
    this.me = me;
    this.leastPx = isAtRest ? LEAST_SEEN.px : LEAST_PX;
    this.last = { boat, cog };
    this.keep();
    if (!me && (this.now === "me" || this.now === "me-boat")) this.setMode(this.lastBoat);
    if (this.now === "free" || performance.now() < this.heldUntilMs || this.isMoved()) return false;
    if (!boat && !me) return false;
    const target = this.target(boat ?? me ?? { lat: 0, lon: 0 }, cog);
    const zoom = this.map.getZoom();
    const isFraming = this.now === "me-boat" && target.zoom !== undefined && Math.abs(target.zoom - zoom) > 0.02;
    return this.follow(isFraming ? { ...target, zoom: zoom + FRAMING_STEP * ((target.zoom ?? zoom) - zoom) } : target);
  }

  /** As an earlier page kept it. */
  begin(kept: string | null): void {
    if (isBoatMode(kept)) this.setMode(kept);
    if (kept !== "lent") return;
    this.resume();
    this.setMode("free");
  }

  /** Any other task that has the camera ends with the page. */
  private keep(): void {
    const isAnchored = Boolean(this.options.keepInView?.());
    const free = this.isLent ? (isAnchored ? "lent" : this.lastBoat) : "free";
    const kept = this.now === "free" ? free : this.lastBoat;
    if (kept === this.kept) return;
    this.kept = kept;
    this.options.onKept?.(kept);
  }

  /** A jump would end the user's gesture under the fingers, however long it takes. */
  private isMoved(): boolean {
    const { map } = this;
    return map.isEasing() || map.isZooming() || map.isRotating();
  }

  private target(boat: LatLon, cog: number | null): Target {
    const { now, me } = this;
    if (now === "me" && me) return { ...me, bearing: 0 };
    if (now === "me-boat" && me) return this.both(boat, me);
    return { lat: boat.lat, lon: boat.lon, bearing: now === "cog" ? (cog ?? 0) : 0, zoom: this.zoomForCircle(boat) };
  }

  /** As close as the open chart shows both. */
  private both(boat: LatLon, me: LatLon): Target {
    const { top, right, bottom, left } = this.options.openChart();
    const across = deltaLon(boat.lon, me.lon);
    const [boatY, meY] = [mercY(boat.lat), mercY(me.lat)];
    const widthPx = Math.max(1, innerWidth - left - right - 4 * AROUND_CIRCLE_PX);
    const heightPx = Math.max(1, innerHeight - top - bottom - 4 * AROUND_CIRCLE_PX);
    const worldPx = 1 / Math.max(Math.abs(across) / 360 / widthPx, Math.abs(boatY - meY) / heightPx);
    const middle = { lon: boat.lon + across / 2, lat: latOfMercY((boatY + meY) / 2), bearing: 0 };
    const zoom = Math.log2(worldPx / 512);
    return Number.isFinite(zoom) ? { ...middle, zoom: Math.min(zoom, this.map.getMaxZoom()) } : middle;
  }

  /** Answers whether the camera moved. */
  private follow(target: Target): boolean {
    const { map } = this;
    const { lng, lat } = map.getCenter();
    const leastM = this.leastPx * metresPerPx(lat, map.getZoom());
    const { clientWidth, clientHeight } = map.getCanvas();
    const leastTurn = LEAST_PX / Math.hypot(clientWidth, clientHeight) / DEG;
    const isThere =
      distanceM({ lon: lng, lat }, target) < leastM &&
      Math.abs(deltaLon(map.getBearing(), target.bearing)) <= leastTurn &&
      this.hasPadding(this.followPadding()) &&
      (target.zoom === undefined || Math.abs(target.zoom - map.getZoom()) < LEAST_ZOOM);
    if (!isThere) this.jump(target);
    return !isThere;
  }

  /** Marked as its own, for whoever hears of moves. */
  private jump({ lon, lat, bearing, zoom }: Target): void {
    const camera = { center: [lon, lat] as [number, number], bearing, padding: this.followPadding() };
    this.map.jumpTo({ ...camera, ...(zoom !== undefined && { zoom }) }, { follow: true });
  }

  /** Nothing unless the anchor's circle would leave the chart. The user's own zoom is never undone. */
  private zoomForCircle(boat: LatLon): number | undefined {
    const circle = this.hasRoomForCircle ? null : (this.options.keepInView?.() ?? null);
    if (!circle) return undefined;
    const { width, height } = this.openPx();
    const roomPx = Math.min(width, height - 2 * this.dropPx()) / 2 - AROUND_CIRCLE_PX;
    const reachM = distanceM(boat, circle) + circle.radiusM;
    if (roomPx < LEAST_ROOM_PX || !Number.isFinite(reachM) || reachM <= 0) return undefined;
    const zoom = this.map.getZoom();
    const reachPx = reachM / metresPerPx(boat.lat, zoom);
    if (reachPx <= roomPx) return undefined;
    this.hasRoomForCircle = true;
    return zoom - Math.log2(reachPx / roomPx);
  }

  goTo(lon: number, lat: number, zoom: number): void {
    this.setMode("free");
    this.isLent = false;
    this.isTaken = true;
    this.map.jumpTo({ center: [lon, lat], zoom, padding: this.pad(this.options.openChart()) });
  }

  placed(): void {
    this.isTaken = false;
    this.hasRoomForCircle = true;
  }

  userMoved(): void {
    this.hasRoomForCircle = true;
  }

  fitted(): void {
    if (this.map.isMoving()) return;
    const { boat, cog } = this.last;
    if (this.now === "cog" && boat && performance.now() >= this.heldUntilMs) this.follow(this.target(boat, cog));
    else this.plainPadding();
  }

  /** From the window's edges to those of the map. */
  pad({ top, right, bottom, left }: Insets): Insets {
    const box = this.map.getContainer().getBoundingClientRect();
    const inside = (inset: number, gap: number) => Math.max(0, Math.round(inset - gap));
    return {
      top: inside(top, box.top),
      right: inside(right, innerWidth - box.right),
      bottom: inside(bottom, innerHeight - box.bottom),
      left: inside(left, box.left),
    };
  }

  /** The chart stays where it is: only what later movements centre in changes. */
  plainPadding(): Insets {
    const padding = this.pad(this.options.openChart());
    if (!this.hasPadding(padding)) {
      const { clientWidth, clientHeight } = this.map.getCanvas();
      const middle = this.map.unproject([
        (padding.left + clientWidth - padding.right) / 2,
        (padding.top + clientHeight - padding.bottom) / 2,
      ]);
      this.map.jumpTo({ center: middle, padding });
    }
    return padding;
  }

  /** What the camera keeps free while it follows: above a lowered boat, twice as much as she stands lower. */
  private followPadding(): Insets {
    const padding = this.pad(this.options.openChart());
    return { ...padding, top: padding.top + 2 * this.dropPx() };
  }

  private dropPx(): number {
    if (this.now !== "cog") return 0;
    const { height } = this.openPx();
    return Math.round(clamp(DROP * height, 0, Math.max(0, height / 2 - BELOW_PX)));
  }

  private openPx(): { readonly width: number; readonly height: number } {
    const { top, right, bottom, left } = this.options.openChart();
    return { width: Math.max(0, innerWidth - left - right), height: Math.max(0, innerHeight - top - bottom) };
  }

  private hasPadding(padding: Insets): boolean {
    const now = this.map.getPadding();
    return SIDES.every((side) => Math.abs((now[side] ?? 0) - padding[side]) <= SAME_PADDING_PX);
  }
}

// The distance tool: between two points, off a line, and to the nearest shore. It lends its line to whoever needs a quay.
import { distanceM, type LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { courseBetween } from "../../../src/route/legWords.ts";
import { fmtRange } from "../../../src/units.ts";
import { Listeners } from "../../../storage/listeners.ts";
import type { FrameField } from "../depth/depthLayer.ts";
import type { ScreenPoint } from "../map/chartHost.ts";
import { lineAcrossView, nearestOnLine } from "./acrossView.ts";
import type { MeasureEnd, MeasureOverlay } from "./measureOverlay.ts";
import { nearestShore } from "./nearestShore.ts";

export const MEASURE_MODES = ["two", "line", "shore"] as const;
export type MeasureMode = (typeof MEASURE_MODES)[number];

export interface MeasuredLine {
  readonly a: LatLon;
  readonly b: LatLon;
}

/** What became of an end that was moved. */
export interface EndMove {
  readonly handled: boolean;
  readonly snapped: boolean;
  /** The end that goes with the boat. */
  readonly attached: MeasureEnd | null;
}

type ShoreResult =
  | { readonly kind: "hit"; readonly boat: LatLon; readonly hit: LatLon; readonly distanceM: number }
  | { readonly kind: "miss"; readonly boat: LatLon; readonly radiusM: number }
  | { readonly kind: "unavailable"; readonly boat: LatLon };

/** The chart under the measurement, in CSS pixels of its container. */
export interface MeasuredView {
  project(at: LatLon): ScreenPoint;
  unproject(point: ScreenPoint): LatLon;
  size(): { readonly width: number; readonly height: number };
  metresPerPx(lat: number): number;
  /** Null before the first frame. */
  field(): FrameField | null;
  /** Of the screen, in CSS pixels. */
  readonly devicePixel: number;
}

export interface MeasureToolOptions {
  readonly overlay: Pick<MeasureOverlay, "setDistanceOverlay" | "clearDistanceMeasure" | "setMeasureSnapped">;
  readonly view: MeasuredView;
  /** Null while she is not heard. */
  readonly boat: () => LatLon | null;
}

/** Around the boat, in pixels of the screen. */
const SHORE_RADIUS = 512;
const SNAP_PX = 16;
/** The line ends this far from the view's edges. */
const EDGE_PX = 8;

interface QuayLine {
  line: MeasuredLine | null;
  readonly moved: (line: MeasuredLine) => void;
}

export class MeasureTool {
  readonly changed = new Listeners<void>();
  /** Hears each new figure, null while nothing is measured. */
  readonly read = new Listeners<number | null>();
  private readonly options: MeasureToolOptions;
  private openMode: MeasureMode | null = null;
  private ends: { a?: LatLon; b?: LatLon } = {};
  private attached: MeasureEnd | null = null;
  private followed: LatLon | null = null;
  private shore: ShoreResult | null = null;
  private pointer: LatLon | null = null;
  private quay: QuayLine | null = null;
  private readM: number | null = null;

  constructor(options: MeasureToolOptions) {
    this.options = options;
  }

  /** Null while it is put away. */
  get mode(): MeasureMode | null {
    return this.openMode;
  }

  /** What it shows now, in metres; null while it measures nothing. */
  get distanceM(): number | null {
    return this.readM;
  }

  /** The line of its own that stands on the chart. */
  get placedLine(): MeasuredLine | null {
    const { a, b } = this.ends;
    return this.openMode === "line" && a && b ? { a, b } : null;
  }

  /** Whether the next tap on the chart places an end. */
  get takesTaps(): boolean {
    return this.quay === null && (this.openMode === "two" || this.openMode === "line");
  }

  open(mode: MeasureMode): void {
    this.openMode = mode;
    this.ends = {};
    this.attached = null;
    this.pointer = null;
    this.measureShore();
    this.changed.tell();
  }

  close(): void {
    this.openMode = null;
    this.ends = {};
    this.attached = null;
    this.pointer = null;
    this.measureShore();
    this.changed.tell();
  }

  /** The first tap places one end, every later one the other. */
  tap(at: LatLon): void {
    this.moveMeasureEnd(this.ends.a ? "b" : "a", at, "tap");
  }

  /** Where the mouse is while the second point is still to come. */
  hover(at: LatLon | null): void {
    if (this.openMode !== "two" || !this.ends.a || this.ends.b) return;
    this.pointer = at;
    this.refreshMeasure();
  }

  moveMeasureEnd(end: MeasureEnd, at: LatLon, how: "tap" | "drag" | "dragend"): EndMove {
    const { quay } = this;
    if (quay?.line) {
      quay.line = { ...quay.line, [end]: at };
      this.refreshMeasure();
      quay.moved({ ...quay.line });
      return { handled: true, snapped: false, attached: null };
    }
    const isPlaceable = end === "a" || this.ends.a !== undefined;
    if (!this.takesTaps || !isPlaceable) return { handled: false, snapped: false, attached: this.attached };
    const boat = this.options.boat();
    const snapped = boat !== null && this.isOnBoat(at, boat);
    if (this.attached === end) this.attached = null;
    this.ends = { ...this.ends, [end]: snapped ? boat : at };
    this.pointer = null;
    // While it is dragged over her it would stick to her.
    if (snapped && how !== "drag") {
      this.attached = end;
      this.followed = boat;
    }
    this.refreshMeasure();
    this.options.overlay.setMeasureSnapped(end, snapped);
    return { handled: true, snapped, attached: this.attached };
  }

  private isOnBoat(at: LatLon, boat: LatLon): boolean {
    const { project } = this.options.view;
    const [point, ship] = [project(at), project(boat)];
    return Math.hypot(point.x - ship.x, point.y - ship.y) <= SNAP_PX;
  }

  /** She moved, or the chart did. */
  follow(): void {
    if (this.quay || !this.openMode) return;
    if (this.openMode === "shore") {
      this.measureShore();
      return;
    }
    const boat = this.options.boat();
    if (this.attached && boat && boat !== this.followed) {
      this.followed = boat;
      this.ends = { ...this.ends, [this.attached]: boat };
    }
    this.refreshMeasure();
  }

  measureShore(): void {
    const boat = this.options.boat();
    this.shore = this.openMode === "shore" && boat ? this.shoreFrom(boat) : null;
    this.refreshMeasure();
  }

  private shoreFrom(boat: LatLon): ShoreResult {
    const { view } = this.options;
    const field = view.field();
    const found = field && nearestShore(field, view.project(boat), view.devicePixel, SHORE_RADIUS);
    if (!found) return { kind: "unavailable", boat };
    if (found.kind === "miss") return { kind: "miss", boat, radiusM: found.radiusPx * view.metresPerPx(boat.lat) };
    const hit = view.unproject(found.point);
    return { kind: "hit", boat, hit, distanceM: found.inside ? 0 : distanceM(boat, hit) };
  }

  // Lent -------------------------------------------------------------------------------------------------------------

  /** Shows somebody else's line, whose ends the user drags. `moved` hears of each change. */
  beginQuayLine(line: MeasuredLine | null, moved: (line: MeasuredLine) => void): void {
    this.quay = { line, moved };
    for (const end of ["a", "b"] as const) this.options.overlay.setMeasureSnapped(end, false);
    this.refreshMeasure();
  }

  endQuayLine(): void {
    this.quay = null;
    this.options.overlay.clearDistanceMeasure();
    this.refreshMeasure();
  }

  // Drawn ------------------------------------------------------------------------------------------------------------

  refreshMeasure(): void {
    this.readM = null;
    this.draw();
    this.read.tell(this.readM);
  }

  private draw(): void {
    const { overlay } = this.options;
    if (this.quay) {
      const { line } = this.quay;
      if (line) overlay.setDistanceOverlay({ ...line, segment: [line.a, line.b] });
      else overlay.clearDistanceMeasure();
      return;
    }
    if (this.openMode === "two") this.drawTwo();
    else if (this.openMode === "line") this.drawLine();
    else if (this.openMode === "shore") this.drawShore();
    else overlay.clearDistanceMeasure();
    if (this.attached) overlay.setMeasureSnapped(this.attached, true);
  }

  private drawTwo(): void {
    const { overlay } = this.options;
    const { a, b } = this.ends;
    if (!a) {
      overlay.clearDistanceMeasure();
      return;
    }
    const other = b ?? this.pointer;
    if (!other) {
      overlay.setDistanceOverlay({ a, readout: t("chart.distance.tapSecond"), labelAt: a });
      return;
    }
    this.readM = distanceM(a, other);
    const readout = `${fmtRange(this.readM)} · ${courseBetween(a, other, new Date())}`;
    overlay.setDistanceOverlay({ a, ...(b && { b }), segment: [a, other], readout, labelAt: b ?? a });
  }

  private drawLine(): void {
    const { overlay, view } = this.options;
    const { a, b } = this.ends;
    if (!a || !b) {
      if (a) overlay.setDistanceOverlay({ a, readout: t("chart.distance.tapSecond"), labelAt: a });
      else overlay.clearDistanceMeasure();
      return;
    }
    const ends = [view.project(a), view.project(b)] as const;
    const across = lineAcrossView(...ends, view.size(), EDGE_PX);
    const segment = across ? ([view.unproject(across[0]), view.unproject(across[1])] as const) : ([a, b] as const);
    const boat = this.options.boat();
    if (!boat) {
      overlay.setDistanceOverlay({ a, b, segment, readout: t("anchorTools.boatPositionUnknown"), labelAt: b });
      return;
    }
    const nearest = view.unproject(nearestOnLine(view.project(boat), ends));
    this.readM = distanceM(boat, nearest);
    const readout = t("chart.distance.toLine", { dist: fmtRange(this.readM) });
    overlay.setDistanceOverlay({ a, b, segment, leader: [boat, nearest], readout, labelAt: nearest });
  }

  private drawShore(): void {
    const { overlay, view } = this.options;
    const { shore } = this;
    if (!shore) {
      const { width, height } = view.size();
      const labelAt = view.unproject({ x: width / 2, y: height / 2 });
      overlay.setDistanceOverlay({ readout: t("anchorTools.boatPositionUnknown"), labelAt });
      return;
    }
    const { boat } = shore;
    if (shore.kind === "hit") {
      this.readM = shore.distanceM;
      const readout = t("chart.distance.toShore", { dist: fmtRange(shore.distanceM) });
      // The shore itself is often at the edge of the view, under the buttons.
      const [ship, hit] = [view.project(boat), view.project(shore.hit)];
      const labelAt = view.unproject({ x: (ship.x + hit.x) / 2, y: (ship.y + hit.y) / 2 });
      overlay.setDistanceOverlay({ leader: [boat, shore.hit], readout, labelAt });
    } else if (shore.kind === "miss") {
      overlay.setDistanceOverlay({
        readout: t("chart.distance.noShore", { dist: fmtRange(shore.radiusM) }),
        labelAt: boat,
      });
    } else overlay.setDistanceOverlay({ readout: t("chart.distance.shoreUnavailable"), labelAt: boat });
  }
}

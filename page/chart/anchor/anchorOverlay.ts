// Everything about the boat's anchor on the chart. Each call replaces what was shown for its part.
import type { Feature } from "geojson";
import type { StandingSign } from "../../../src/chart/markTiles/standingSign.ts";
import { bearing, distanceM, type LatLon, localDestination } from "../../../src/geo.ts";
import { clamp } from "../../../src/numbers.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import { isOutside } from "../../../src/watch/anchor/anchorWatchLine.ts";
import { Listeners } from "../../../storage/listeners.ts";
import type { AnchoringOverlay, MovePicture } from "../../model/anchor/placingPicture.ts";
import type { SourceFixMark } from "../../model/anchor/sourceFixMark.ts";
import type { Insets } from "../../model/insets.ts";
import type { AnchorFocus, ChartGroup, ChartHost, ChartLook, ScreenPoint } from "../map/chartHost.ts";
import { circleFeature, lineFeature, pointFeature } from "../map/features.ts";
import { EMPTY } from "../map/overlaySources.ts";
import { project } from "../map/project.ts";
import {
  addAnchorLayers,
  MARKS,
  OPS,
  PIN,
  recolourAnchor,
  STERN,
  type SternGhost,
  sternGhostFeatures,
} from "./anchorLayers.ts";
import { type AnchorDrag, AnchorMove, type MoveTrack } from "./anchorMove.ts";
import { AnchorSymbol, addSymbolLayers, drawSymbols, pinDiameter } from "./anchorSymbol.ts";
import { type HeatMark, SourceMark } from "./sourceMark.ts";
import { type ShownSwingHeat, SwingHeatLayer } from "./swingHeatLayer.ts";
import "./anchorOverlay.css";

/** The anchor as the watch has it. */
interface AnchorPicture {
  readonly anchor: LatLon;
  /** The alarm's circle: its middle may lie off the anchor. */
  readonly centre: LatLon;
  readonly radiusM: number;
  /** As the chain allows. */
  readonly anchorRadiusM: number;
  /**
   * Points are pairs with the longitude first, the newest last.
   */
  readonly track: MoveTrack;
  /** She lies outside her alarm's circle. */
  readonly isOutside: boolean;
  readonly dragging: boolean;
  readonly alarmOn: boolean;
}

interface PositionMarks {
  readonly marks: MoveTrack;
  readonly circle: (LatLon & { readonly radiusM: number }) | null;
}

interface SternPicture {
  readonly taps: readonly LatLon[];
  readonly line: readonly LatLon[] | null;
  readonly ghost: SternGhost | null;
}

/** Circles that differ by less are one. */
const SAME_M = 0.05;

/** What the core's view of the watch shows on the chart. */
export function anchorPictureOf(view: DragView, track: MoveTrack): AnchorPicture | null {
  const { anchor, circle, radius, swingRadius, dragging, alarmOff } = view;
  if (!anchor) return null;
  // Without a circle of its own the alarm is centred on the anchor. The two radii stay apart,
  // since the alarm may be set wider or narrower than the chain allows.
  const alarm = { centre: circle ?? anchor, radiusM: radius, anchorRadiusM: swingRadius };
  // A missing `alarmOff` counts as an alarm that is on.
  return { anchor, ...alarm, track, isOutside: isOutside(view), dragging, alarmOn: alarmOff !== true };
}

/**
 * Made together in addLayers, so either all of them exist or none.
 */
interface Parts {
  readonly host: ChartHost;
  readonly symbol: AnchorSymbol;
  readonly move: AnchorMove;
  readonly source: SourceMark;
  readonly heat: SwingHeatLayer;
}

export class AnchorOverlay implements ChartGroup, AnchoringOverlay {
  readonly name = "anchor";
  readonly drags = new Listeners<AnchorDrag>();
  private readonly isBoatAt: (point: ScreenPoint) => boolean;
  private readonly openChart: () => Insets;
  /**
   * Null until addLayers has run. Calls before that are dropped and not remembered, so they have
   * to be made again afterwards.
   */
  private parts: Parts | null = null;
  private shown: AnchorPicture | null = null;
  /**
   * The key of the picture that was last put, by which setAnchorViz skips an equal one.
   */
  private drawn = "";
  /**
   * What the host was last told, and what the source's mark reads through its callback.
   */
  private focus: AnchorFocus | null = null;
  /** A berth with the stern to a quay is planned: the boat's course would run right through it. */
  private hasBerth = false;

  /**
   * @param isBoatAt a tap there means the boat, though the anchor lies under her
   * @param openChart what panels and tools leave free
   */
  constructor(isBoatAt: (point: ScreenPoint) => boolean, openChart: () => Insets) {
    this.isBoatAt = isBoatAt;
    this.openChart = openChart;
  }

  addLayers(host: ChartHost): void {
    // This adds the PIN source too, so it must come before the symbol's layers that draw from it.
    addAnchorLayers(host);
    addSymbolLayers(host, PIN);
    // Both callbacks run later, on a drag, when `parts` has been set. While the layers are being
    // added, updateAnchorPin would return at once.
    const move = new AnchorMove(
      host,
      () => this.updateAnchorPin(),
      (drag) => this.drags.tell(drag),
    );
    const source = new SourceMark(host, () => this.focus, this.openChart);
    this.parts = { host, move, source, symbol: new AnchorSymbol(host), heat: new SwingHeatLayer(host) };
    const resized = () => {
      move.resize();
      this.updateAnchorPin();
    };
    // The pin's diameter depends on the page, whose size can change through a class or style on
    // the root element without any resize of the map.
    new MutationObserver(resized).observe(document.documentElement, { attributeFilter: ["class", "style"] });
    host.map.on("resize", resized);
    this.updateAnchorPin();
  }

  recolour(look: ChartLook): void {
    const map = this.parts?.host.map;
    if (!map) return;
    recolourAnchor(map, look);
    drawSymbols(map, look);
  }

  /** A tap here means the anchor. */
  isAt(point: ScreenPoint): boolean {
    const { host, move } = this.parts ?? {};
    // While markings are hidden, nobody can mean it.
    if (!host || !this.shown || move?.mode || host.map.getContainer().classList.contains("qm-spread-open"))
      return false;
    const { x, y } = project(host.map, this.shown.anchor.lon, this.shown.anchor.lat);
    // Measured in screen pixels against the symbol's radius, so the target is the same at each
    // zoom. Where boat and anchor overlap, the boat wins.
    return Math.hypot(x - point.x, y - point.y) <= pinDiameter() / 2 && !this.isBoatAt(point);
  }

  // The watch --------------------------------------------------------------------------------------------------------

  setAnchorViz(picture: AnchorPicture | null): void {
    const { host } = this.parts ?? {};
    if (!host) return;
    const drawn = picture ? keyOf(picture) : "";
    // The watch may send the same state again and again. An equal picture ends here, before the
    // source is rebuilt and names are made to give way.
    if (drawn === this.drawn && !this.shown === !picture) return;
    const data = picture ? ({ type: "FeatureCollection", features: watchFeatures(picture) } as const) : EMPTY;
    host.put(OPS, data);
    this.drawn = drawn;
    // Set before the calls below, as the symbol, the focus and the alarm's state are read from it.
    this.shown = picture;
    const circle = picture && { ...picture.centre, radiusM: picture.radiusM, halfPx: pinDiameter() / 2 };
    // Names keep clear of the circle and of the way to a boat outside it. An empty list gives the
    // room back when the anchor is gone.
    host.stand(this.name, picture && circle ? [circle, ...draggedWay(picture)] : []);
    this.updateAnchorPin();
    this.syncFocus();
  }

  setSourceMark(mark: SourceFixMark | null): void {
    this.parts?.source.setSourceMark(mark);
  }

  /** The crew device that is drawn as the judged position. */
  get sourceMarkDevice(): string | null {
    return this.parts?.source.device ?? null;
  }

  /** The boat's mark in it is set apart: she moves on while the heat stays. */
  setSwingHeat(heat: ShownSwingHeat | null): void {
    const { heat: layer, source } = this.parts ?? {};
    if (!layer || !source) return;
    // The layer comes first because syncFocus asks it whether heat is shown.
    layer.set(heat);
    // The boat's mark is drawn by another part and would otherwise outlive the heat it belongs to.
    if (!heat) source.setHeatMark(null);
    this.syncFocus();
  }

  /** Answers whether it was redrawn. */
  setSwingHeatMark(mark: HeatMark): boolean {
    return this.parts?.source.setHeatMark(mark) ?? false;
  }

  inSwingHeat(place: LatLon): boolean {
    return this.parts?.heat.holds(place) ?? false;
  }

  private updateAnchorPin(): void {
    const { symbol, move } = this.parts ?? {};
    if (!symbol || !move) return;
    const { shown } = this;
    const { pinAt } = move;
    const isOutside = shown?.isOutside ?? false;
    // While the pin is dragged, the symbol stands at the pin and not at the anchor of the watch.
    // Its radius is that of the planned picture, or failing that the one the chain allows.
    if (pinAt) {
      const radiusM = move.picture?.radiusM ?? shown?.anchorRadiusM ?? 0;
      symbol.updateAnchorPin({ at: pinAt, radiusM, isOutside, isMoving: true });
    } else {
      // A null picture goes through as null, which tells the symbol that there is no anchor.
      symbol.updateAnchorPin(shown && { at: shown.anchor, radiusM: shown.anchorRadiusM, isOutside, isMoving: false });
    }
  }

  private syncFocus(): void {
    const { host, heat, move, source } = this.parts ?? {};
    if (!host) return;
    // A planned berth or a circle being moved comes before all else. An alarm that is on claims
    // the circle as long as no heat is shown: with both, the focus is "heat", and with a berth as
    // well it is "circle".
    const isCircle = this.hasBerth || move?.mode === "circle" || (!heat?.isShown && this.shown?.alarmOn === true);
    const focus = isCircle ? "circle" : heat?.isShown ? "heat" : null;
    // The host hears of changes alone, though this runs after nearly every update.
    if (focus !== this.focus) {
      this.focus = focus;
      host.focus(focus);
    }
    // Drawn even when the focus is the same, because the circle or the heat around the mark may
    // have changed. It comes after the assignment above, since the mark reads the focus.
    source?.drawSource();
  }

  // The anchor placed by hand ----------------------------------------------------------------------------------------

  setAnchorMoving(on: boolean, mode: "anchor" | "circle" = "anchor"): void {
    // The pin starts from the watch's anchor and, when moving ends, goes back to it.
    this.parts?.move.setAnchorMoving(on, mode, this.shown?.anchor ?? null);
    // The mode has just changed, and with it whether the symbol follows the pin and which focus
    // holds.
    this.updateAnchorPin();
    this.syncFocus();
  }

  setAnchorMoveViz(picture: MovePicture | null): void {
    this.parts?.move.setAnchorMoveViz(picture);
  }

  setMoveTrack(track: MoveTrack | null): void {
    this.parts?.move.setMoveTrack(track);
  }

  setRadiusHandle(at: LatLon | null, words = "", isOnLeft = false): void {
    this.parts?.move.setRadiusHandle(at, words, isOnLeft);
  }

  hideRadiusHandle(): void {
    this.setRadiusHandle(null);
  }

  setMarkViz(picture: PositionMarks | null): void {
    // Marks are pairs with the longitude first, while pointFeature wants named fields. Without a
    // picture both lists are empty and the source is cleared.
    const features = picture?.marks.map(([lon, lat]) => pointFeature({ lon, lat }, { kind: "mark" })) ?? [];
    const fit: Feature[] = picture?.circle
      ? [
          circleFeature(picture.circle, picture.circle.radiusM, { kind: "fit" }),
          pointFeature(picture.circle, { kind: "centre" }),
        ]
      : [];
    this.parts?.host.put(MARKS, { type: "FeatureCollection", features: [...fit, ...features] });
  }

  setSternViz(picture: SternPicture | null): void {
    // The default fills in for a missing picture. `line` and `ghost` may then be undefined as well
    // as null, and both mean nothing to draw.
    const { taps = [], line, ghost } = picture ?? {};
    const features: Feature[] = taps.map((tap) => pointFeature(tap, { kind: "tap" }));
    if (line) features.push(lineFeature(line, { kind: "line" }));
    if (ghost) features.push(...sternGhostFeatures(ghost));
    this.parts?.host.put(STERN, { type: "FeatureCollection", features });
    // Noted before syncFocus, which lets a berth outrank the heat.
    this.hasBerth = ghost !== null && ghost !== undefined;
    this.syncFocus();
  }
}

function keyOf({ track, ...picture }: AnchorPicture): string {
  // A long track is not written out: its length and last point stand for it. This suits a track
  // that grows at its end. A change in its middle that keeps both is not seen as new.
  return JSON.stringify([picture, track.length, track.at(-1)]);
}

/** Names make room for her way in such steps: they would jump about if they did so each time she moves. */
const DRAGGED = { ofRadius: 0.5, deg: 15, most: 8 } as const;

/** From the circle to a boat that drags: the line to her runs there. */
export function draggedWay({ centre, radiusM, track, isOutside }: AnchorPicture): StandingSign[] {
  // The boat is where her track ends. Without a track she is taken to be at the centre, which
  // gives a distance of 0 and no signs.
  const [lon, lat] = track.at(-1) ?? [centre.lon, centre.lat];
  const stepM = DRAGGED.ofRadius * radiusM;
  // A radius of 0 would make the step 0 and the division below endless.
  if (!isOutside || stepM <= 0) return [];
  // With a radius of 40 m the step is 20 m, and a boat 100 m from the centre gets (100 - 40) / 20
  // = 3 signs. At most 8 are made, which here reach 200 m from the centre.
  const count = clamp(Math.ceil((distanceM(centre, { lon, lat }) - radiusM) / stepM), 0, DRAGGED.most);
  // Rounded to the nearest 15°, so the signs lie up to 7.5° off her true bearing but hold still
  // while she swings a little.
  const towards = Math.round(bearing(centre.lat, centre.lon, lat, lon) / DRAGGED.deg) * DRAGGED.deg;
  // Each sign sits in the middle of its step with half a step as its radius, so they touch without
  // gaps. In the example they lie at 50, 70 and 90 m and cover 40 to 100 m.
  return Array.from({ length: count }, (_, i) => ({
    ...localDestination(centre.lat, centre.lon, radiusM + (i + 0.5) * stepM, towards),
    radiusM: stepM / 2,
    halfPx: 0,
  }));
}

export function watchFeatures(picture: AnchorPicture): Feature[] {
  const { anchor, centre, radiusM, anchorRadiusM, track, isOutside, dragging, alarmOn } = picture;
  // The layers filter and colour by these names: `off` picks the solid or the dashed line,
  // `dragging` the fill and `isOutside` the colour.
  const alarm = { kind: "alarm", isOutside, dragging, off: !alarmOn };
  const features: Feature[] = [circleFeature(centre, radiusM, alarm)];
  // The chain's circle gets its own line when either its middle or its radius differs. Otherwise
  // two lines would lie on top of each other.
  const isApart = distanceM(anchor, centre) > SAME_M || Math.abs(radiusM - anchorRadiusM) > SAME_M;
  if (isApart) features.push(circleFeature(anchor, anchorRadiusM, { kind: "anchor" }));
  if (track.length > 1) features.push(lineFeature(track, { kind: "track" }));
  return features;
}

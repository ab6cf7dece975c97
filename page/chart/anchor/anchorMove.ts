// The anchor or its circle while the user moves them: a pin and a handle to drag, and the circle as it would be.
import type { Feature } from "geojson";
import { Marker } from "maplibre-gl";
import { distanceM, type LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import type { MovePicture } from "../../model/anchor/placingPicture.ts";
import type { ChartHost } from "../map/chartHost.ts";
import { circleFeature, lineFeature, pointFeature } from "../map/features.ts";
import { EMPTY } from "../map/overlaySources.ts";
import { MOVE } from "./anchorLayers.ts";
import { pinDiameter } from "./anchorSymbol.ts";
import { guardMarkerDrag } from "./markerDrag.ts";

export type MoveTrack = readonly (readonly [lon: number, lat: number])[];

/** The user drags the anchor's pin, or the handle on its circle. */
export interface AnchorDrag {
  readonly handle: "anchor" | "radius";
  readonly at: LatLon;
  readonly isEnd: boolean;
}

/**
 * These travel inside the rode's feature, so they are the same by day and by night.
 */
const BEYOND_RODE = "#c0563a";
const WITHIN_RODE = "#f4b740";

export class AnchorMove {
  /** The anchor itself is moved, or this device's circle about it. */
  mode: "anchor" | "circle" | null = null;
  picture: MovePicture | null = null;
  private readonly host: ChartHost;
  private readonly changed: () => void;
  private readonly dragged: (drag: AnchorDrag) => void;
  private track: MoveTrack | null = null;
  /**
   * What the source was last given. New pictures are compared with this and not with the one
   * before, so that many steps below a pixel add up and are drawn in the end.
   */
  private drawn: { readonly picture: MovePicture; readonly track: MoveTrack | null } | null = null;
  private pin: Marker | null = null;
  private timeMark: Marker | null = null;
  private handle: { readonly marker: Marker; readonly words: HTMLElement } | null = null;
  /**
   * While this is set, the marker belongs to the user's pointer and setRadiusHandle does not move
   * it.
   */
  private isHandleHeld = false;

  /** `changed` runs while the pin is dragged: the anchor's symbol goes with it. */
  constructor(host: ChartHost, changed: () => void, dragged: (drag: AnchorDrag) => void) {
    this.host = host;
    this.changed = changed;
    this.dragged = dragged;
  }

  get pinAt(): LatLon | null {
    // In circle mode the pin is a handle for the circle, and its place must not be taken for the
    // anchor's.
    if (!this.pin || this.mode !== "anchor") return null;
    const { lng: lon, lat } = this.pin.getLngLat();
    return { lon, lat };
  }

  /** `anchor`: where the pin begins. */
  setAnchorMoving(on: boolean, mode: "anchor" | "circle", anchor: LatLon | null): void {
    this.mode = on ? mode : null;
    const pin = this.ensurePin();
    const element = pin.getElement();
    // In circle mode the pin stays where it was until a candidate places it. When moving ends, it
    // goes back to the given anchor.
    const at = on && mode === "circle" ? null : anchor;
    if (at) pin.setLngLat([at.lon, at.lat]);
    pin.setDraggable(on);
    element.classList.toggle("moving", on);
    element.classList.toggle("circle-handle", on && mode === "circle");
    element.hidden = !on;
    this.resize();
  }

  resize(): void {
    if (this.pin) this.pin.getElement().style.fontSize = `${pinDiameter()}px`;
  }

  private ensurePin(): Marker {
    // Made at the first need and then kept, so that the drag's listeners are attached once.
    if (this.pin) return this.pin;
    const element = document.createElement("div");
    element.className = "qm-anchor-pin";
    element.hidden = true;
    const pin = this.mount(new Marker({ element, anchor: "center", draggable: true }));
    guardMarkerDrag(pin, {
      start: () => {},
      drag: (at) => {
        // The symbol follows first, then the drag is told, so hearers find the chart already in
        // step with the pin.
        this.changed();
        this.dragged({ handle: "anchor", at, isEnd: false });
      },
      end: (at) => {
        this.changed();
        this.dragged({ handle: "anchor", at, isEnd: true });
      },
    });
    this.pin = pin;
    return pin;
  }

  setAnchorMoveViz(picture: MovePicture | null): void {
    // Runs before the returns below, so the time's mark is also hidden when there is no picture.
    this.showTimeMark(picture?.at ?? null);
    this.picture = picture;
    if (!picture) {
      // The source is emptied once: with nothing drawn there is nothing to clear.
      if (this.drawn) this.host.put(MOVE, EMPTY);
      this.drawn = null;
      return;
    }
    const { candidate } = picture;
    // The pin follows even a step below a pixel, for which the features are not drawn again.
    if (this.mode && candidate && this.pin) this.pin.setLngLat([candidate.lon, candidate.lat]);
    const { track } = this;
    // The track is compared by identity. A track altered in place would not be noticed, so callers
    // hand over a new array.
    if (this.drawn?.track === track && this.looksAs(this.drawn.picture, picture)) return;
    this.changed();
    this.host.put(MOVE, { type: "FeatureCollection", features: pictureFeatures(picture, track) });
    this.drawn = { picture, track };
  }

  setMoveTrack(track: MoveTrack | null): void {
    this.track = track;
    // The same picture goes through again, and the new track is what makes it be redrawn. Without
    // a picture, the track waits for the next one.
    if (this.picture) this.setAnchorMoveViz(this.picture);
  }

  private looksAs(a: MovePicture, b: MovePicture): boolean {
    // Metres per pixel change with latitude, so they are taken at the place that matters most in
    // the new picture.
    const middle = b.candidate ?? b.at ?? b.boat ?? b.origin;
    const pixelM = this.host.metresPerPx(middle?.lat);
    // Two places are alike when less than a pixel apart, or when both are missing. At 0.5 m per
    // pixel, a shift of 0.4 m is not drawn.
    const isNear = (one: LatLon | null | undefined, other: LatLon | null | undefined) =>
      one && other ? distanceM(one, other) < pixelM : !one === !other;
    return (
      a.beyondRode === b.beyondRode &&
      Math.abs(a.radiusM - b.radiusM) < pixelM &&
      isNear(a.candidate, b.candidate) &&
      isNear(a.origin, b.origin) &&
      isNear(a.boat, b.boat) &&
      isNear(a.at, b.at)
    );
  }

  private showTimeMark(at: LatLon | null): void {
    // Made when a time is first picked. Later calls hide or move the same marker.
    if (at && !this.timeMark) {
      const element = document.createElement("div");
      element.className = "qm-track-at";
      this.timeMark = this.mount(new Marker({ element, anchor: "center" }));
    }
    if (!this.timeMark) return;
    this.timeMark.getElement().hidden = at === null;
    if (at) this.timeMark.setLngLat([at.lon, at.lat]);
  }

  /** Without a place it is hidden, unless the user holds it. */
  setRadiusHandle(at: LatLon | null, words = "", isOnLeft = false): void {
    // Nothing needs hiding before the handle was first shown, so none is made for it.
    if (!at && !this.handle) return;
    const { marker, words: label } = this.ensureHandle();
    const element = marker.getElement();
    if (label.textContent !== words) label.textContent = words;
    if (!at) {
      // A handle that vanished under the finger would break off the drag.
      element.hidden = !this.isHandleHeld;
      return;
    }
    element.title = t("map.radiusHandle");
    element.classList.toggle("lbl-left", isOnLeft);
    element.hidden = false;
    if (!this.isHandleHeld) marker.setLngLat([at.lon, at.lat]);
  }

  private ensureHandle() {
    if (this.handle) return this.handle;
    const element = document.createElement("div");
    element.className = "qm-handle qm-radius-handle";
    const words = document.createElement("span");
    element.append(words);
    const marker = this.mount(new Marker({ element, anchor: "center", draggable: true }));
    guardMarkerDrag(marker, {
      start: () => {
        this.isHandleHeld = true;
      },
      drag: (at) => this.dragged({ handle: "radius", at, isEnd: false }),
      end: (at) => {
        // Released before the end is told, so that an answering call to setRadiusHandle can
        // already move or hide the handle.
        this.isHandleHeld = false;
        this.dragged({ handle: "radius", at, isEnd: true });
      },
    });
    this.handle = { marker, words };
    return this.handle;
  }

  private mount(marker: Marker): Marker {
    // A marker needs a position before it joins the map. The map's middle serves until the real
    // place is set.
    return marker.setLngLat(this.host.map.getCenter()).addTo(this.host.map);
  }
}

function pictureFeatures(
  { candidate, radiusM, origin, boat, beyondRode, at }: MovePicture,
  track: MoveTrack | null,
): Feature[] {
  const features: Feature[] = [];
  if (candidate) features.push(circleFeature(candidate, radiusM));
  if (origin) features.push(pointFeature(origin, { kind: "origin" }));
  if (track && track.length > 1) features.push(lineFeature(track, { kind: "track" }));
  // The rode needs both ends, and its colour tells whether the boat lies beyond it.
  if (candidate && boat) {
    features.push(lineFeature([boat, candidate], { kind: "rode", color: beyondRode ? BEYOND_RODE : WITHIN_RODE }));
  }
  // Where the boat was at a picked time, the pin does not stand for the anchor.
  if (candidate && at) features.push(pointFeature(candidate, { kind: "cand" }));
  return features;
}

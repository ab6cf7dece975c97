// The dots of the own fix and of this device.
import type { LatLon } from "../../../src/geo.ts";
import type { ScreenPoint } from "../map/chartHost.ts";
import { project } from "../map/project.ts";
import { GlOverlayLayer, type Surface, scissorAbout } from "./glOverlayLayer.ts";

/**
 * Radii and casing are in the same pixels as ScreenPoint; drawDot multiplies them by the surface's
 * ratio, so at ratio 2 the own dot gets a core of 12 and a casing out to 16.
 */
const OWN_PX = 6;
const PHONE_PX = 5.5;
const CASING_PX = 2;
/** What a finger hits. */
const REACH_PX = 14;

interface Dot {
  at: LatLon | null;
  isHidden: boolean;
}

export class OwnDotLayer extends GlOverlayLayer {
  protected readonly glName = "own dots";
  /**
   * gl_FragCoord counts from the bottom and uAt from the top, hence the flip with uHeight. `cover`
   * fades the outer edge over one pixel, `ring` is 1 where the core colour shows, and the colour
   * leaves multiplied by its alpha.
   */
  protected readonly fragmentSource = `#version 300 es
precision highp float;
uniform vec2 uAt;
uniform float uHeight;
uniform float uRadius;
uniform float uHole;
uniform float uCasing;
uniform float uAlpha;
uniform vec3 uCore;
uniform vec3 uCasingColour;
out vec4 colour;
void main() {
  float from = distance(vec2(gl_FragCoord.x, uHeight - gl_FragCoord.y), uAt);
  float cover = clamp(uRadius + uCasing + 0.5 - from, 0.0, 1.0);
  float ring = clamp(uRadius + 0.5 - from, 0.0, 1.0) * clamp(from - uHole + 0.5, 0.0, 1.0);
  colour = vec4(mix(uCasingColour, uCore, ring), 1.0) * cover * uAlpha;
}`;
  private readonly own: Dot = { at: null, isHidden: false };
  private readonly phone: Dot = { at: null, isHidden: false };
  private ownAlpha = 1;

  constructor() {
    super("vessel-dot");
  }

  /**
   * Null takes the dot away. Hiding is kept apart from the position, so a new fix does not bring
   * back a hidden dot.
   */
  setOwn(at: LatLon | null): void {
    this.own.at = at;
    this.map?.triggerRepaint();
  }

  /** Its course is drawn as a line of its own. */
  setPhone(at: LatLon | null): void {
    this.phone.at = at;
    this.map?.triggerRepaint();
  }

  setOwnHidden(isHidden: boolean): void {
    this.own.isHidden = isHidden;
    this.map?.triggerRepaint();
  }

  setOwnAlpha(alpha: number): void {
    this.ownAlpha = alpha;
    this.map?.triggerRepaint();
  }

  /**
   * Works from the same screen state as draw, so a dot that is hidden or has no position cannot be
   * hit. A distance equal to the radius still counts.
   */
  pointAt({ x, y }: ScreenPoint, radius = REACH_PX): boolean {
    const { ownDot, phoneDot } = this.screenState();
    return [ownDot, phoneDot].some((dot) => dot !== null && Math.hypot(dot.x - x, dot.y - y) <= radius);
  }

  private screenState() {
    const { own, phone } = this;
    return { ownDot: this.onScreen(own), phoneDot: this.onScreen(phone) };
  }

  private onScreen({ at, isHidden }: Dot): ScreenPoint | null {
    return this.map && at && !isHidden ? project(this.map, at.lon, at.lat) : null;
  }

  protected draw(surface: Surface): void {
    const { ownDot, phoneDot } = this.screenState();
    // This device is a ring: the boat's own dot is full.
    if (phoneDot) this.drawDot(surface, phoneDot, PHONE_PX, PHONE_PX / 2, 1);
    // Drawn second, so it covers the ring where both meet. A hole of 0 would leave `ring` at 0.5
    // in the very centre; -1 gives 1.5 there at ratio 1, clamped to 1.
    if (ownDot) this.drawDot(surface, ownDot, OWN_PX, -1, this.ownAlpha);
  }

  private drawDot(surface: Surface, { x, y }: ScreenPoint, radius: number, hole: number, alpha: number): void {
    const { gl, ratio, height } = surface;
    const at = [x * ratio, y * ratio] as const;
    // The extra pixel leaves room for the soft edge, which reaches half a pixel beyond the casing.
    if (!scissorAbout(surface, [at], (radius + CASING_PX + 1) * ratio)) return;
    gl.uniform2fv(this.u("uAt"), at);
    gl.uniform1f(this.u("uHeight"), height);
    gl.uniform1f(this.u("uRadius"), radius * ratio);
    gl.uniform1f(this.u("uHole"), hole * ratio);
    gl.uniform1f(this.u("uCasing"), CASING_PX * ratio);
    gl.uniform1f(this.u("uAlpha"), alpha);
    gl.uniform3fv(this.u("uCore"), this.core);
    gl.uniform3fv(this.u("uCasingColour"), this.casing);
    gl.drawArrays(gl.TRIANGLES, 0, 3);
  }
}

// A course line with its minute ticks: a dark or light core on a casing, so that it shows on any ground.
import type { Position } from "../../../src/data/geojson.ts";
import { project } from "../map/project.ts";
import { GlOverlayLayer, type Surface, scissorAbout } from "./glOverlayLayer.ts";

export type CourseSegment = readonly [from: Position, to: Position];
/** Pixels of the map's container. */
type ScreenSegment = readonly [from: readonly [x: number, y: number], to: readonly [x: number, y: number]];

/** The line and four ticks. */
const MAX_SEGMENTS = 5;
const CASING_PX = 6.8;
const CORE_PX = 3.2;
const ALPHA = 0.96;

/**
 * Keeps its segments as longitude and latitude and projects them anew at each draw, so a moved map
 * needs no new call of set. Each segment is one instance of a four-cornered strip, from which the
 * fragment shader cuts a line with round ends.
 */
export class CourseLineLayer extends GlOverlayLayer {
  protected readonly glName = "own-ship COG line";
  /**
   * vAt counts pixels along and across the segment from its start, and the strip reaches uReach
   * beyond it on all sides. A segment without length gets a made-up direction, as dividing by its
   * length would fail. The last line turns y over, because clip space counts upwards.
   */
  protected override readonly vertexSource = `#version 300 es
uniform vec4 uSegments[${MAX_SEGMENTS}];
uniform vec2 uSize;
uniform float uReach;
out vec2 vAt;
flat out float vLength;
void main() {
  vec4 segment = uSegments[gl_InstanceID];
  vec2 way = segment.zw - segment.xy;
  vLength = length(way);
  vec2 along = vLength > 0.0 ? way / vLength : vec2(1.0, 0.0);
  vAt = vec2((gl_VertexID & 1) == 0 ? -uReach : vLength + uReach, gl_VertexID < 2 ? -uReach : uReach);
  vec2 at = segment.xy + along * vAt.x + vec2(-along.y, along.x) * vAt.y;
  gl_Position = vec4(at.x / uSize.x * 2.0 - 1.0, 1.0 - at.y / uSize.y * 2.0, 0.0, 1.0);
}`;
  /**
   * The edge fades over one pixel: with uHalf 3.4, cover is full up to 2.9 from the line and gone
   * at 3.9. The colour is multiplied by its cover, as the blending set in render expects.
   */
  protected readonly fragmentSource = `#version 300 es
precision highp float;
uniform vec3 uColour;
uniform float uHalf;
uniform float uAlpha;
uniform vec2 uDash;
in vec2 vAt;
flat in float vLength;
out vec4 colour;
void main() {
  float beyond = max(max(-vAt.x, vAt.x - vLength), 0.0);
  float cover = clamp(uHalf + 0.5 - length(vec2(beyond, vAt.y)), 0.0, 1.0);
  if (uDash.x > 0.0) {
    float at = mod(vAt.x, uDash.x + uDash.y);
    cover *= clamp(min(at, uDash.x - at) + 0.5, 0.0, 1.0);
  }
  colour = vec4(uColour, 1.0) * cover * uAlpha;
}`;
  /** On and off, CSS pixels. */
  private readonly dash: readonly [on: number, off: number] | null;
  private segments: readonly CourseSegment[] = [];

  constructor(id = "vessel-predictor", dash: readonly [on: number, off: number] | null = null) {
    super(id);
    this.dash = dash;
  }

  /** The first is the line itself, the others are ticks. */
  set(segments: readonly CourseSegment[]): void {
    // The shader's array has room for no more than this.
    this.segments = segments.slice(0, MAX_SEGMENTS);
    this.map?.triggerRepaint();
  }

  projected(): ScreenSegment[] {
    const { map } = this;
    if (!map) return [];
    const on = ([lon, lat]: Position) => {
      const { x, y } = project(map, lon, lat);
      return [x, y] as const;
    };
    return this.segments.map(([from, to]) => [on(from), on(to)]);
  }

  protected draw(surface: Surface): void {
    const segments = this.projected();
    if (segments.length === 0) return;
    const { gl, ratio, width, height } = surface;
    const ends = segments.flat().map(([x, y]) => [x * ratio, y * ratio] as const);
    // Without this box the scissor would keep whatever was set before.
    if (!scissorAbout(surface, ends, (CASING_PX / 2 + 1) * ratio)) return;

    const [on, off] = this.dash ?? [0, 0];
    // Always the full length of the uniform array; unused places stay zero and are not drawn,
    // since the instance count is that of the segments.
    const coordinates = new Float32Array(MAX_SEGMENTS * 4);
    coordinates.set(ends.flat());
    gl.uniform4fv(this.u("uSegments"), coordinates);
    gl.uniform2f(this.u("uSize"), width, height);
    // Must exceed half the casing plus the half pixel of fading, or the strip would cut off the
    // soft edge: at ratio 2 it is 8.3 against 7.3.
    gl.uniform1f(this.u("uReach"), (CASING_PX / 2) * ratio + 1.5);
    gl.uniform1f(this.u("uAlpha"), ALPHA);
    // Without a dash both are zero, which the shader takes as a solid line.
    gl.uniform2f(this.u("uDash"), on * ratio, off * ratio);
    // All casings come first, then all cores, so that no tick's casing cuts across the core of the
    // line.
    for (const [widthPx, colour] of [
      [CASING_PX, this.casing],
      [CORE_PX, this.core],
    ] as const) {
      gl.uniform1f(this.u("uHalf"), (widthPx / 2) * ratio);
      gl.uniform3fv(this.u("uColour"), colour);
      gl.drawArraysInstanced(gl.TRIANGLE_STRIP, 0, 4, segments.length);
    }
  }
}

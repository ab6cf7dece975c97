// The wind, drifting over the chart as streaks: the stronger it is, the faster they go.
import "./wind.css";
import { MercatorCoordinate } from "maplibre-gl";
import { CustomGlLayer } from "../gpu/customGlLayer.ts";
import { type ColourParts, parseColourText } from "../gpu/glColour.ts";
import { compileProgram, type UniformLookup, uniformLookup } from "../gpu/glProgram.ts";
import type { ChartHost, ChartLook } from "../map/chartHost.ts";
import { Particles } from "./particles.ts";
import { FLOATS, HALO_PX, StreakStrip, TAIL_PX } from "./streakStrip.ts";
import {
  type CameraSample,
  isSameView,
  type RigidShift,
  SPEED_PX,
  viewShift,
  type WindField,
  type WindView,
  windView,
} from "./windView.ts";

/**
 * Positions come in CSS pixels of the view that the strip was built for; the turn and the move
 * bring them to the present one. The y axis is flipped, as clip space counts upwards and the
 * screen downwards.
 */
const VERTEX = `#version 300 es
uniform vec2 uSize;
uniform mat2 uTurn;
uniform vec2 uMove;
in vec2 aPos;
in vec4 aShape;
out vec4 vShape;
void main() {
  vec2 at = uTurn * aPos + uMove;
  vShape = aShape;
  gl_Position = vec4(at.x / uSize.x * 2.0 - 1.0, 1.0 - at.y / uSize.y * 2.0, 0.0, 1.0);
}`;
/**
 * `vShape` holds the way across, half the width, the way ahead of the head, and the opacity, the
 * first three in device pixels. Along the body the way ahead is 0, so the distance is the one from
 * the middle line; before the head it grows and rounds the end. The 0.5 spreads each edge over one
 * pixel: right at half the width the core is half covered. The halo fills what the core leaves,
 * and the colour goes out already multiplied by its alpha.
 */
const FRAGMENT = `#version 300 es
precision highp float;
uniform vec3 uCore;
uniform vec3 uHalo;
uniform vec2 uAlpha;
uniform float uHaloPx;
in vec4 vShape;
out vec4 colour;
void main() {
  float away = length(vShape.xz);
  float core = clamp(vShape.y + 0.5 - away, 0.0, 1.0) * uAlpha.x * vShape.w;
  float halo = clamp(vShape.y + uHaloPx + 0.5 - away, 0.0, 1.0) * uAlpha.y * vShape.w * (1.0 - core);
  colour = vec4(uCore * core + uHalo * halo, core + halo);
}`;

/** Of the core and its halo. */
const ALPHAS = { day: [0.75, 0.5], night: [0.6, 0.45], imagery: [0.85, 0.55] } as const;
type WindTheme = keyof typeof ALPHAS;

/** The map draws all of itself for each frame of the wind. */
const PUMP_MS = 40;
const LEAST_STEP_MS = 33;
/**
 * After a long gap between frames the particles move on by this much at most, instead of leaping
 * over the whole gap.
 */
const LONGEST_STEP_S = 0.1;
const FIRST_STEP_S = 1 / 30;
const FRAMES_KEPT = 240;

const STILL: RigidShift = { turn: [1, 0, 0, 1], move: [0, 0] };

/**
 * `sync` decides whether the layer is in the map and whether the pump runs; the map then calls
 * `render`, which steps the particles or reuses the strip already uploaded. The map also draws for
 * reasons of its own, so the drift goes by elapsed time and not by the number of frames.
 */
export class WindParticles extends CustomGlLayer {
  readonly id = "wind";
  readonly name = "wind";
  protected readonly glName = "wind";
  private host: ChartHost | undefined;
  private readonly particles = new Particles();
  private readonly strip = new StreakStrip();
  private field: WindField | null = null;
  private isWanted = false;
  private prog: WebGLProgram | null = null;
  private vao: WebGLVertexArrayObject | null = null;
  private buffer: WebGLBuffer | null = null;
  private uniforms: UniformLookup = () => null;
  private pump: ReturnType<typeof setInterval> | undefined;
  /**
   * The view and ratio that the strip was built for, not those last drawn. Shifts are measured
   * from here, so small errors do not add up over a long pan.
   */
  private previous: { readonly view: WindView; readonly ratio: number } | null = null;
  private steppedMs: number | null = null;
  private theme: WindTheme = "day";
  private core: ColourParts = [0.15, 0.3, 0.4];
  private halo: ColourParts = [1, 1, 1];
  private readonly counts = { moved: 0, builds: 0, uploads: 0 };
  private readonly frames: number[] = [];

  addLayers(host: ChartHost): void {
    this.host = host;
    document.addEventListener("visibilitychange", () => this.sync());
    this.sync();
  }

  recolour({ cover, theme }: ChartLook): void {
    // Imagery over the whole chart goes before the theme; without it, whatever is not day counts
    // as night.
    this.theme = cover === "all" ? "imagery" : theme === "day" ? "day" : "night";
    const style = getComputedStyle(document.documentElement);
    const read = (part: string) => parseColourText(style.getPropertyValue(`--wind-${this.theme}-${part}`).trim());
    this.core = read("core") ?? this.core;
    this.halo = read("halo") ?? this.halo;
  }

  /** Null while the true wind is not known. */
  setWind(field: WindField | null): void {
    // Only the coming or going of the wind changes whether the layer is needed. A new strength or
    // direction is picked up by the next `render`.
    const wasThere = this.field !== null;
    this.field = field;
    if ((field !== null) !== wasThere) this.sync();
  }

  show(on: boolean): void {
    this.isWanted = on;
    this.sync();
  }

  /** In the map only while there is something to see: a resting chart draws nothing. */
  private sync(): void {
    const { host } = this;
    if (!host) return;
    const isLive = this.isWanted && this.field !== null && document.visibilityState === "visible";
    const isThere = host.map.getLayer(this.id) !== undefined;
    // Cleared before anything is decided, so that repeated calls never leave two pumps running.
    clearInterval(this.pump);
    this.pump = undefined;
    if (!isLive) {
      if (isThere) host.map.removeLayer(this.id);
      return;
    }
    if (!isThere) {
      // Forgets the last step, so that the time out of the map is not drifted through: the first
      // frame back takes the fixed first step.
      this.steppedMs = null;
      host.addLayer(this);
    }
    this.pump = setInterval(() => host.map.triggerRepaint(), PUMP_MS);
  }

  protected build(gl: WebGL2RenderingContext): void {
    // Emptied before compiling: should that throw, `render` finds no program and draws nothing.
    // Without a previous view the next frame builds and uploads again, which the new and still
    // empty buffer needs.
    this.prog = null;
    this.previous = null;
    const prog = compileProgram(gl, FRAGMENT, this.glName, VERTEX);
    this.prog = prog;
    this.uniforms = uniformLookup(gl, prog);
    this.vao = gl.createVertexArray();
    this.buffer = gl.createBuffer();
    gl.bindVertexArray(this.vao);
    gl.bindBuffer(gl.ARRAY_BUFFER, this.buffer);
    for (const [name, size, offset] of [
      ["aPos", 2, 0],
      ["aShape", 4, 8],
    ] as const) {
      // Must fit the order in which `StreakStrip.push` writes: six floats, 24 bytes to a corner,
      // with the position in the first 8 and the shape in the other 16.
      const place = gl.getAttribLocation(prog, name);
      gl.enableVertexAttribArray(place);
      gl.vertexAttribPointer(place, size, gl.FLOAT, false, 4 * FLOATS, offset);
    }
    gl.bindVertexArray(null);
    gl.bindBuffer(gl.ARRAY_BUFFER, null);
  }

  protected free(gl: WebGL2RenderingContext): void {
    gl.deleteProgram(this.prog);
    gl.deleteVertexArray(this.vao);
    gl.deleteBuffer(this.buffer);
    [this.prog, this.vao, this.buffer] = [null, null, null];
  }

  render(context: WebGLRenderingContext | WebGL2RenderingContext): void {
    const { field, map, prog } = this;
    const gl = context as WebGL2RenderingContext;
    if (!field || !map || !prog || gl.isContextLost()) return;
    const startedMs = performance.now();
    const { clientWidth } = map.getContainer();
    // Taken from the drawing buffer itself: 2880 device pixels over a container of 1440 give 2.
    // Width and height divided by it are CSS pixels, the unit of the camera's points.
    const ratio = gl.drawingBufferWidth / Math.max(1, clientWidth);
    const [width, height] = [gl.drawingBufferWidth / ratio, gl.drawingBufferHeight / ratio];
    if (width < 1 || height < 1) return;
    this.frame(gl, windView(cameraOf(map), width, height, field), ratio, startedMs);
    // Time on the processor for stepping, building and issuing the calls; what the graphics card
    // does afterwards is not in it.
    this.frames.push(performance.now() - startedMs);
    if (this.frames.length > FRAMES_KEPT) this.frames.shift();
  }

  private frame(gl: WebGL2RenderingContext, view: WindView, ratio: number, nowMs: number): void {
    const { previous } = this;
    const seconds = this.stepSeconds(nowMs);
    const isSameRatio = previous?.ratio === ratio;
    // Between two steps the strip is kept if it still fits. The ratio has to be the same, because
    // the strip's widths and its soft margin were worked out with it.
    if (seconds === 0 && previous && isSameRatio) {
      if (isSameView(previous.view, view)) {
        this.draw(gl, view, ratio, false, STILL);
        return;
      }
      // Another size changes which streaks are in sight and where particles live, so it needs a
      // new build even if the camera only moved.
      const isSameSize = previous.view.w === view.w && previous.view.h === view.h;
      const shift = isSameSize ? viewShift(previous.view, view) : null;
      if (shift) {
        this.counts.moved += 1;
        this.draw(gl, view, ratio, false, shift);
        return;
      }
    }
    // Also reached with 0 seconds, when a zoom or a resize comes between two steps: the streaks
    // are then built for the new view without waiting for the next step.
    this.particles.step(view, seconds);
    this.previous = { view, ratio };
    this.strip.clear();
    this.particles.streaks(view, TAIL_PX, (points, count, opacity) => {
      // Particles also live to windward of the screen; streaks with no point near it are left out
      // of the upload.
      if (isSeen(points, count, view)) this.strip.add(points, count, opacity, ratio);
    });
    this.counts.builds += 1;
    this.draw(gl, view, ratio, true, STILL);
  }

  private stepSeconds(nowMs: number): number {
    const last = this.steppedMs;
    // Frames less than 31 ms after the last step answer 0 and leave its time standing, so nothing
    // is lost: with frames at 16 and 33 ms, the first gives 0 and the second the full 0.033 s.
    if (last !== null && nowMs - last < LEAST_STEP_MS - 2) return 0;
    this.steppedMs = nowMs;
    return last === null ? FIRST_STEP_S : Math.min(LONGEST_STEP_S, (nowMs - last) / 1000);
  }

  private draw(gl: WebGL2RenderingContext, view: WindView, ratio: number, isNew: boolean, shift: RigidShift): void {
    const { strip, uniforms: u } = this;
    if (strip.vertices === 0) return;
    const [alpha, haloAlpha] = ALPHAS[this.theme];
    gl.useProgram(this.prog);
    gl.bindVertexArray(this.vao);
    gl.bindBuffer(gl.ARRAY_BUFFER, this.buffer);
    // A strip that is merely shifted is still in the buffer, so a pan costs a few uniforms and no
    // upload.
    if (isNew) {
      gl.bufferData(gl.ARRAY_BUFFER, strip.floats, gl.STREAM_DRAW);
      this.counts.uploads += 1;
    }
    gl.uniform2f(u("uSize"), view.w, view.h);
    gl.uniformMatrix2fv(u("uTurn"), false, shift.turn);
    gl.uniform2f(u("uMove"), ...shift.move);
    gl.uniform3fv(u("uCore"), this.core);
    gl.uniform3fv(u("uHalo"), this.halo);
    gl.uniform2f(u("uAlpha"), alpha, haloAlpha);
    gl.uniform1f(u("uHaloPx"), HALO_PX * ratio);
    // The context is shared with the map, so each state that the streaks depend on is set here,
    // whatever was drawn before.
    gl.disable(gl.DEPTH_TEST);
    gl.disable(gl.STENCIL_TEST);
    gl.disable(gl.CULL_FACE);
    gl.enable(gl.BLEND);
    // The shader's colours are already multiplied by their alpha; multiplying here once more would
    // darken the edges.
    gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, strip.vertices);
    gl.bindVertexArray(null);
    gl.bindBuffer(gl.ARRAY_BUFFER, null);
  }

  stats() {
    // Sorted as a copy: `frames` has to stay in order of time, as `render` drops the oldest from
    // its front.
    const sorted = [...this.frames].sort((a, b) => a - b);
    const { length } = sorted;
    return {
      ...{ running: this.pump !== undefined, field: this.field, particles: this.particles.count },
      ...{ speedPx: (this.field?.speedKt ?? 0) * SPEED_PX, tailPx: TAIL_PX, streaks: this.strip.streaks },
      ...{ ...this.counts, frames: length, maxMs: sorted.at(-1) ?? 0 },
      meanMs: length === 0 ? 0 : sorted.reduce((sum, ms) => sum + ms, 0) / length,
      p95Ms: sorted[Math.min(length - 1, Math.floor(0.95 * length))] ?? 0,
    };
  }
}

function cameraOf(map: NonNullable<WindParticles["map"]>): CameraSample {
  const centre = map.getCenter();
  const { x, y } = MercatorCoordinate.fromLngLat(centre);
  // The world is 512 × 2^zoom pixels wide, so the step is 64 pixels on screen at each zoom, for
  // example 1/8 of the world at zoom 0. A step of fixed size would drown in rounding far out or
  // leave the screen close in.
  const step = 64 / (512 * 2 ** map.getZoom());
  const on = (wx: number, wy: number) => {
    const point = map.project(new MercatorCoordinate(wx, wy).toLngLat());
    return [point.x, point.y] as const;
  };
  return { centre: on(x, y), world: [x, y], step, east: on(x + step, y), south: on(x, y + step) };
}

/**
 * Tests the points and not the pieces between them. The 4 pixels allow for the width: at a ratio
 * of 1 a head reaches 1.2 + 1.1 + 1 = 3.3 pixels from its point.
 */
function isSeen(points: Float32Array, count: number, { w, h }: WindView): boolean {
  for (let i = 0; i < count; i++) {
    const [x = 0, y = 0] = [points[2 * i], points[2 * i + 1]];
    if (x >= -4 && x <= w + 4 && y >= -4 && y <= h + 4) return true;
  }
  return false;
}

// Boats drawn by their hulls, each on a casing.
import type { Map as MapRenderer } from "maplibre-gl";
import type { IconPart } from "../callout/symbolIcon.ts";
import type { ColourParts } from "../gpu/glColour.ts";
import type { LinePalette, ScreenPoint } from "../map/chartHost.ts";
import { project } from "../map/project.ts";
import { mapSize } from "../renderer/rendererInside.ts";
import { channelsOf, GlOverlayLayer, type Surface, scissorAbout } from "./glOverlayLayer.ts";
import { hullOutline, hullShape, type OutlinePoint, outlineDistance, type PlacedBoat } from "./hullOutline.ts";

export interface HullBoat {
  readonly boat: PlacedBoat;
  /** For whoever taps it; the own ship has none. */
  readonly id?: string;
  /** The layer's colours when absent. */
  readonly palette?: LinePalette;
  /** 0 to 1. */
  readonly alpha?: number;
}

const CASING_PX = 2;

/**
 * Colours are parsed once, when the boats are set; the shape stays empty until the first draw.
 */
interface DrawnBoat extends HullBoat {
  readonly colours: { readonly core: ColourParts; readonly casing: ColourParts } | null;
  /** About her position, as long as the view keeps its scale. */
  shape: readonly OutlinePoint[];
}

/**
 * Each boat is drawn by a triangle over the whole buffer, narrowed to the hull by the scissor box.
 * setBoats stores the boats, shapeBoats gives them their pixel shapes, and draw adds the projected
 * position, so panning alone costs no new shapes.
 */
export class HullLayer extends GlOverlayLayer {
  protected readonly glName = "own-ship boat";
  /**
   * Finds the distance to the nearest of the five edges and flips its sign at each edge crossed,
   * so it is negative inside. With a casing of 2, the ink is pure core from -0.5 inwards and pure
   * casing from 0.5 outwards, and cover fades out between 1.5 and 2.5. The 5 has to match the
   * number of corners in SHAPE.
   */
  protected readonly fragmentSource = `#version 300 es
precision highp float;
uniform vec2 uHull[5];
uniform float uHeight;
uniform float uCasing;
uniform float uAlpha;
uniform vec3 uCore;
uniform vec3 uCasingColour;
out vec4 colour;
void main() {
  vec2 at = vec2(gl_FragCoord.x, uHeight - gl_FragCoord.y);
  float nearest = 1e20;
  float side = 1.0;
  for (int i = 0; i < 5; i++) {
    vec2 a = uHull[i];
    vec2 b = uHull[(i + 4) % 5];
    vec2 edge = b - a;
    vec2 to = at - a;
    vec2 off = to - edge * clamp(dot(to, edge) / dot(edge, edge), 0.0, 1.0);
    nearest = min(nearest, dot(off, off));
    bvec3 crosses = bvec3(at.y >= a.y, at.y < b.y, edge.x * to.y > edge.y * to.x);
    if (all(crosses) || all(not(crosses))) side = -side;
  }
  float outside = side * sqrt(nearest);
  float cover = clamp(uCasing + 0.5 - outside, 0.0, 1.0);
  vec3 ink = mix(uCasingColour, uCore, clamp(0.5 - outside, 0.0, 1.0));
  colour = vec4(ink, 1.0) * cover * uAlpha;
}`;
  private boats: readonly DrawnBoat[] = [];
  /**
   * Zoom and bearing the shapes were made for; empty means they must be made again.
   */
  private shapedFor = "";
  /**
   * The colours as texts, which drawnAs hands on; the base class keeps only the parsed channels.
   */
  private palette: LinePalette = { core: "#000000", casing: "#ffffff" };

  constructor(id = "vessel-boat") {
    super(id);
  }

  set(boat: PlacedBoat | null, alpha = 1): void {
    this.setBoats(boat ? [{ boat, alpha }] : []);
  }

  setBoats(boats: readonly HullBoat[]): void {
    // Asked before the boats are replaced: one that leaves the view needs a repaint too, to wipe
    // it off.
    const wasSeen = this.isSeen();
    this.boats = boats.map((boat) => ({
      ...boat,
      colours: boat.palette ? { core: channelsOf(boat.palette.core), casing: channelsOf(boat.palette.casing) } : null,
      shape: [],
    }));
    // The new boats have empty shapes. With the old key, an unchanged zoom would leave them empty,
    // and scissorAbout would turn them all away.
    this.shapedFor = "";
    if (wasSeen || this.isSeen()) this.map?.triggerRepaint();
  }

  /** Boats that sail anywhere else leave the chart alone. */
  private isSeen(): boolean {
    const { map } = this;
    if (!map) return false;
    const { width, height } = mapSize(map);
    return this.boats.some(({ boat }) => {
      const { x, y } = project(map, boat.lon, boat.lat);
      // Reaches half a view beyond each edge, which leaves room for a hull that shows while its
      // position lies outside.
      return Math.abs(x - width / 2) <= width && Math.abs(y - height / 2) <= height;
    });
  }

  get shown(): PlacedBoat | null {
    return this.boats[0]?.boat ?? null;
  }

  /** The first boat's points on the screen, from the bow to starboard. */
  get outline(): readonly OutlinePoint[] {
    const { map, shown } = this;
    return map && shown ? hullOutline(map, shown) : [];
  }

  /** The id of the boat that is nearest to a point and not farther than `radius`. */
  boatAt({ x, y }: ScreenPoint, radius: number): string | null {
    const { map } = this;
    let nearest: string | null = null;
    let least = radius;
    for (const { boat, id } of map ? this.boats : []) {
      if (id === undefined || !map) continue;
      const distance = outlineDistance(hullOutline(map, boat), x, y);
      // Among equals the earlier boat wins, as when a point lies within two hulls and both
      // distances are 0. The second half lets in a first boat at exactly the radius.
      if (distance < least || (distance === least && nearest === null)) {
        nearest = id;
        least = distance;
      }
    }
    return nearest;
  }

  /**
   * The outline is about the boat's position, not placed on the screen. Null when no boat has this
   * id or the layer has no map.
   */
  drawnAs(id: string): IconPart | null {
    const { map } = this;
    const drawn = this.boats.find((boat) => boat.id === id);
    if (!map || !drawn) return null;
    const { boat, palette = this.palette, alpha = 1 } = drawn;
    return {
      kind: "hull",
      outline: hullShape(map, boat).map(([x, y]) => ({ x, y })),
      core: palette.core,
      casing: palette.casing,
      casingWidth: CASING_PX,
      opacity: alpha,
    };
  }

  override setPalette(palette: LinePalette): void {
    this.palette = palette;
    super.setPalette(palette);
  }

  private shapeBoats(map: MapRenderer): void {
    // Latitude matters to the scale as well, but a boat's position changes only through setBoats,
    // which clears the key.
    const scale = `${map.getZoom()} ${map.getBearing()}`;
    if (scale === this.shapedFor) return;
    this.shapedFor = scale;
    for (const drawn of this.boats) drawn.shape = hullShape(map, drawn.boat);
  }

  protected draw(surface: Surface): void {
    const { gl, ratio, height } = surface;
    const { map } = this;
    if (!map || this.boats.length === 0) return;
    gl.uniform1f(this.u("uHeight"), height);
    gl.uniform1f(this.u("uCasing"), CASING_PX * ratio);
    // Has to come before the loop, which reads the shapes.
    this.shapeBoats(map);
    for (const { boat, colours, alpha = 1, shape } of this.boats) {
      const at = project(map, boat.lon, boat.lat);
      // Position and shape are both in CSS pixels, so they are added first and then scaled to the
      // buffer.
      const outline = shape.map(([x, y]) => [(at.x + x) * ratio, (at.y + y) * ratio] as const);
      // Goes on to the next boat, as others may still be in view.
      if (!scissorAbout(surface, outline, (CASING_PX + 1) * ratio)) continue;
      gl.uniform2fv(this.u("uHull"), outline.flat());
      // Chosen at each draw, so a new layer palette also reaches boats already set without one of
      // their own.
      gl.uniform3fv(this.u("uCore"), colours?.core ?? this.core);
      gl.uniform3fv(this.u("uCasingColour"), colours?.casing ?? this.casing);
      gl.uniform1f(this.u("uAlpha"), alpha);
      gl.drawArrays(gl.TRIANGLES, 0, 3);
    }
  }
}

// Draws vessels by the graphics processor: one renderer behind several layers, so that others can lie between them.
import type { CustomLayerInterface, Map as MapRenderer } from "maplibre-gl";
import { DEG, type LatLon } from "../../../src/geo.ts";
import type { NameBox } from "../labels/takenRoom.ts";
import type { LinePalette, ScreenPoint } from "../map/chartHost.ts";
import { project } from "../map/project.ts";
import { channelsOf } from "../ownShip/glOverlayLayer.ts";
import { mapSize } from "../renderer/rendererInside.ts";
import {
  boxAt,
  type LabelAnchor,
  type LabelPicture,
  type Letters,
  type NamePlace,
  type PlacedName,
  placeAisNames,
} from "./aisNames.ts";
import { AisShapes, type RgbaPicture, type Screen } from "./aisShapes.ts";

export interface AisMark extends LatLon {
  readonly mmsi: number;
  /** Degrees true; null: the icon has no direction. */
  readonly rot: number | null;
  /** How dangerous she is; 0: not. */
  readonly red: number;
  readonly icon: string;
  readonly opacity: number;
  readonly name: Letters | null;
  /** Whose name is placed first: the lowest. */
  readonly rank: number;
}

interface Ghost {
  readonly at: LatLon;
  readonly rot: number | null;
  readonly icon: string;
}

/** Where a vessel and the own boat will meet. */
export interface AisPass {
  readonly course: readonly [from: LatLon, to: LatLon] | null;
  readonly join: readonly [vessel: LatLon, own: LatLon] | null;
  readonly colour: string;
  readonly ghosts: readonly Ghost[];
  readonly label: (NamePlace & { readonly at: LatLon; readonly letters: Letters }) | null;
}

/**
 * The order of the entries is the order of the layers, from the lowest up: ring, passes, harmless
 * vessels, names, dangerous vessels. So a name never covers a dangerous vessel's icon.
 */
const PARTS = {
  "ais-sel": "sel",
  "ais-pass": "pass",
  "ais-marks": "marks",
  "ais-names": "names",
  "ais-red": "red",
} as const;
type Part = (typeof PARTS)[keyof typeof PARTS];

/**
 * Pixels. Core and casing are added to the same radius: the casing reaches from 13 to 17, the core
 * from 13 to 15.2.
 */
const RING = { radius: 13, core: 2.2, casing: 4 } as const;
/**
 * Whole widths, halved when drawn. The casing shows 1.3 px on either side of the core.
 */
const COURSE = { core: 2.4, casing: 5 } as const;
const JOIN = { width: 1.6, dash: [4, 4] } as const;
const GHOST_OPACITY = 0.55;
/** Pictures that were not drawn for so long are let go. */
const UNUSED_MS = 30_000;

/**
 * A picture in the graphics memory. Its pixels are not kept here, since drawing needs no more than
 * its size and ratio.
 */
interface Held {
  readonly texture: WebGLTexture;
  readonly picture: Omit<RgbaPicture, "data">;
  usedAt: number;
}

export interface AisLayerOptions {
  /** The picture of an icon's name; null: there is none. */
  readonly icon: (name: string) => RgbaPicture | null;
  /** What else no name may cover. */
  readonly obstacles: () => readonly ScreenPoint[];
  /** The words of the chart. */
  readonly written: () => readonly ScreenPoint[];
}

/**
 * The five layers share one AisShapes, one store of pictures and one list of marks. The setters
 * keep what they are given and ask for a repaint; the drawing happens when the map renders each
 * part. Positions, name boxes and textures are worked out at need and kept until the view, the
 * palette or their use changes.
 */
export class AisTargetsLayer {
  readonly layers: readonly CustomLayerInterface[];
  /** The names as they stand now, by vessel. */
  placedNames: ReadonlyMap<number, NameBox> = new Map();
  /**
   * Replaced as a whole, never altered in place: pointsOf tells by the identity of the list
   * whether its positions still hold.
   */
  drawnMarks: readonly AisMark[] = [];
  private readonly options: AisLayerOptions;
  private readonly attached = new Set<Part>();
  private map: MapRenderer | null = null;
  private shapes: AisShapes | null = null;
  private readonly held = new Map<string, Held>();
  /**
   * Sizes of labels, under the same keys as their textures. They outlast a lost context, since a
   * size stays right when the texture is gone.
   */
  private readonly boxes = new Map<string, Pick<LabelPicture, "box" | "pad">>();
  private readonly anchors = new Map<number, LabelAnchor>();
  private passes: readonly AisPass[] = [];
  private places: readonly NamePlace[] = [];
  private selected: number | null = null;
  private palette: LinePalette = { core: "#000000", casing: "#ffffff" };
  /**
   * The last projected positions, with the view and the list of marks for which they hold.
   */
  private points: {
    readonly view: string;
    readonly of: readonly AisMark[];
    readonly at: readonly ScreenPoint[];
  } | null = null;
  private sweptAt = 0;

  constructor(options: AisLayerOptions) {
    this.options = options;
    this.layers = Object.entries(PARTS).map(([id, part]) => ({
      ...{ id, type: "custom", renderingMode: "2d" },
      onAdd: (map, gl) => this.attach(part, map, gl as WebGL2RenderingContext),
      onRemove: () => this.detach(part),
      render: (gl) => this.render(part, gl as WebGL2RenderingContext),
    }));
  }

  setMarks(marks: readonly AisMark[], places: readonly NamePlace[]): void {
    // From nothing to nothing needs no repaint. The first empty list after a full one must pass,
    // or the old marks would stay on the screen.
    if (marks.length === 0 && this.drawnMarks.length === 0) return;
    this.drawnMarks = marks;
    this.places = places;
    this.map?.triggerRepaint();
  }

  setPasses(passes: readonly AisPass[]): void {
    if (passes.length === 0 && this.passes.length === 0) return;
    this.passes = passes;
    this.map?.triggerRepaint();
  }

  setSelected(mmsi: number | null): void {
    if (mmsi === this.selected) return;
    this.selected = mmsi;
    this.map?.triggerRepaint();
  }

  /** Of the ring around the selected vessel, and of what lies under the courses. Icons are drawn anew. */
  setPalette(palette: LinePalette): void {
    this.palette = palette;
    // The key of an icon holds its name but no colour, so after a change of theme the old picture
    // would be found again.
    this.forget();
    this.map?.triggerRepaint();
  }

  /** The marks on the screen. */
  shown(): readonly AisMark[] {
    const { map } = this;
    if (!map) return [];
    const { width, height } = mapSize(map);
    const at = this.pointsOf(map);
    return this.drawnMarks.filter((_, i) => {
      // A mark without a position counts as -1 and is left out. The edges of the screen belong to
      // it.
      const { x = -1, y = -1 } = at[i] ?? {};
      return x >= 0 && y >= 0 && x <= width && y <= height;
    });
  }

  /** The marks whose icon lies no further from a point, the nearest first. */
  marksAt({ x, y }: ScreenPoint, radius: number): readonly AisMark[] {
    // Without a map there are no positions; each mark is then infinitely far and the answer is
    // empty. With a radius of 14, a mark 8 px across and 6 px down is 10 away and counts.
    const at = this.map ? this.pointsOf(this.map) : [];
    return this.drawnMarks
      .map((mark, i) => ({ mark, far: Math.hypot((at[i]?.x ?? Infinity) - x, (at[i]?.y ?? Infinity) - y) }))
      .filter(({ far }) => far <= radius)
      .sort((a, b) => a.far - b.far)
      .map(({ mark }) => mark);
  }

  private attach(part: Part, map: MapRenderer, gl: WebGL2RenderingContext): void {
    this.attached.add(part);
    this.map = map;
    // The first part to come builds the shapes and the others find them there, so all must be
    // drawn in the same context.
    if (this.shapes?.isThere) return;
    // Also after a lost context came back: its pictures are gone.
    this.held.clear();
    try {
      this.shapes = new AisShapes(gl);
    } catch (error) {
      // Without shapes render does nothing and the rest of the chart goes on. The next part that
      // is added tries again.
      this.shapes = null;
      console.error("vessels: could not build", error);
    }
  }

  private detach(part: Part): void {
    this.attached.delete(part);
    // What is shared is let go with the last part, as the others still draw with it. The textures
    // go before the shapes, since it is the shapes that release them.
    if (this.attached.size > 0) return;
    this.forget();
    this.shapes?.free();
    this.shapes = null;
    this.map = null;
  }

  private forget(): void {
    for (const { texture } of this.held.values()) this.shapes?.release(texture);
    this.held.clear();
    this.boxes.clear();
  }

  private render(part: Part, gl: WebGL2RenderingContext): void {
    const { map, shapes } = this;
    const isEmpty = part === "pass" ? this.passes.length === 0 : this.drawnMarks.length === 0;
    // drawNames, which otherwise renews this list, is not reached without marks; the names of
    // vessels that are gone would remain in it.
    if (part === "names" && isEmpty) this.placedNames = new Map();
    if (!map || !shapes || isEmpty || gl.isContextLost()) return;
    const { width, height } = mapSize(map);
    // Pixels of the drawing buffer to one of the chart: 1600 for a width of 800 gives 2. The lower
    // bound of 1 prevents a division by zero while the map has no width.
    const screen = { width, height, ratio: gl.drawingBufferWidth / Math.max(1, width) };
    shapes.begin(screen);
    if (part === "sel") this.drawSelected(map, shapes);
    else if (part === "pass") this.drawPasses(map, shapes, screen);
    else if (part === "names") this.drawNames(map, shapes, screen);
    else this.drawIcons(map, shapes, part === "red");
    shapes.end();
  }

  private pointsOf(map: MapRenderer): readonly ScreenPoint[] {
    const { lng, lat } = map.getCenter();
    const { width, height } = mapSize(map);
    // Whatever moves a place on the screen must be in this text. While it and the list of marks
    // stay the same, the parts of a frame and the questions from outside share one projection.
    const view = [lng, lat, map.getZoom(), map.getBearing(), width, height, Object.values(map.getPadding())].join();
    if (this.points?.view !== view || this.points.of !== this.drawnMarks) {
      const at = this.drawnMarks.map((mark) => project(map, mark.lon, mark.lat));
      this.points = { view, of: this.drawnMarks, at };
    }
    return this.points.at;
  }

  private drawSelected(map: MapRenderer, shapes: AisShapes): void {
    const mark = this.drawnMarks.find(({ mmsi }) => mmsi === this.selected);
    if (!mark) return;
    const at = project(map, mark.lon, mark.lat);
    const { core, casing } = this.palette;
    const { radius } = RING;
    // The casing first and the core over its inner part, so that a rim of the casing is left
    // outside.
    shapes.ringAt(at, radius, radius + RING.casing, channelsOf(casing));
    shapes.ringAt(at, radius, radius + RING.core, channelsOf(core));
  }

  private drawIcons(map: MapRenderer, shapes: AisShapes, isRed: boolean): void {
    const at = this.pointsOf(map);
    const bearing = map.getBearing();
    const drawn = this.drawnMarks.flatMap((mark, i) => {
      const point = at[i];
      // The comparison with 0 binds first: the mark is taken if its being dangerous equals what
      // this layer shows.
      return point && mark.red > 0 === isRed ? [{ mark, point }] : [];
    });
    // The most dangerous lies on top.
    if (isRed) drawn.sort((a, b) => a.mark.red - b.mark.red);
    if (drawn.length === 0) return;
    shapes.beginPictures();
    for (const { mark, point } of drawn) this.drawIcon(shapes, mark.icon, point, mark.rot, bearing, mark.opacity);
  }

  private drawIcon(
    shapes: AisShapes,
    icon: string,
    at: ScreenPoint,
    rot: number | null,
    bearing: number,
    opacity: number,
  ): void {
    // The prefix keeps icons apart from labels, which lie in the same store under the keys of
    // their letters.
    const held = this.heldAs(shapes, `icon|${icon}`, () => this.options.icon(icon));
    // A course of 90 on a chart turned by 30 is drawn at 60 degrees, in radians about 1.05. An
    // icon without a direction stays upright however the chart is turned.
    if (held) shapes.picture(held.texture, held.picture, at, rot === null ? 0 : (rot - bearing) * DEG, opacity);
  }

  private drawNames(map: MapRenderer, shapes: AisShapes, screen: Screen): void {
    const at = this.pointsOf(map);
    const icons = this.drawnMarks.flatMap(({ mmsi, name, rank, red }, i) => {
      const point = at[i];
      // The index must be that of drawnMarks, because the positions are matched by it. The chosen
      // vessel is as urgent as a dangerous one.
      return point ? [{ mmsi, name, rank, at: point, isUrgent: red > 0 || mmsi === this.selected }] : [];
    });
    const placed = placeAisNames(icons, {
      ...{ places: this.places, screen, before: this.anchors, obstacles: this.options.obstacles() },
      written: this.options.written(),
      pictureOf: (letters) => this.sizeOf(shapes, letters),
    });
    this.placedNames = new Map(placed.map(({ mmsi, box }) => [mmsi, box]));
    shapes.beginPictures();
    for (const name of placed) this.drawLabel(shapes, name, screen.ratio);
    // After the names are drawn, so that those on the screen have just been marked as used.
    this.sweep();
  }

  private drawLabel(shapes: AisShapes, { letters, box }: Omit<PlacedName, "mmsi">, ratio: number): void {
    const held = this.heldAs(shapes, letters.key, () => letters.draw());
    if (!held) return;
    const { picture, texture } = held;
    // The picture has a margin about its text. Whole pixels keep letters sharp.
    const corner = (middle: number, size: number) =>
      Math.round((middle - size / picture.ratio / 2) * ratio) / ratio + size / picture.ratio / 2;
    // The corner is rounded, not the middle. At a ratio of 2 a picture 41 px wide is 20.5 broad:
    // with its middle at 100.3 its left edge at 90.05 moves to 90, and the middle to 100.25.
    const at = {
      x: corner((box.left + box.right) / 2, picture.width),
      y: corner((box.top + box.bottom) / 2, picture.height),
    };
    shapes.picture(texture, picture, at, 0, 1);
  }

  private drawPasses(map: MapRenderer, shapes: AisShapes, { ratio }: Screen): void {
    const on = ({ lon, lat }: LatLon) => project(map, lon, lat);
    const { passes } = this;
    const casing = channelsOf(this.palette.casing);
    // The casings of all courses come before the first core; where two courses cross, the casing
    // of one would otherwise cut the line of the other.
    for (const { course } of passes) {
      if (course) {
        shapes.segment(on(course[0]), on(course[1]), { half: COURSE.casing / 2, colour: casing, isRound: true });
      }
    }
    for (const { course, colour } of passes) {
      const look = { half: COURSE.core / 2, colour: channelsOf(colour), isRound: true };
      if (course) shapes.segment(on(course[0]), on(course[1]), look);
    }
    for (const { join, colour } of passes) {
      const look = { half: JOIN.width / 2, colour: channelsOf(colour), dash: JOIN.dash };
      if (join) shapes.segment(on(join[0]), on(join[1]), look);
    }
    // After the lines, so that the ghosts lie on their ends. The labels follow and cover both.
    shapes.beginPictures();
    const bearing = map.getBearing();
    for (const { at, rot, icon } of passes.flatMap(({ ghosts }) => ghosts)) {
      // Ghosts take their pictures from the same store as the marks, so an icon used by both is
      // held once.
      this.drawIcon(shapes, icon, on(at), rot, bearing, GHOST_OPACITY);
    }
    for (const { label } of passes) {
      if (!label) continue;
      const { letters } = label;
      this.drawLabel(shapes, { letters, box: boxAt(on(label.at), label, this.sizeOf(shapes, letters).box) }, ratio);
    }
  }

  private sizeOf(shapes: AisShapes, letters: Letters): Pick<LabelPicture, "box" | "pad"> {
    const known = this.boxes.get(letters.key);
    if (known) return known;
    // Measuring needs the drawing, so the finished picture goes straight into the store and is not
    // drawn a second time to be shown.
    const drawn = letters.draw();
    const { box, pad } = drawn;
    this.boxes.set(letters.key, { box, pad });
    this.heldAs(shapes, letters.key, () => drawn);
    return { box, pad };
  }

  private heldAs(shapes: AisShapes, key: string, draw: () => RgbaPicture | null): Held | null {
    const now = performance.now();
    const before = this.held.get(key);
    // Asking for a picture counts as using it, which puts off its removal.
    if (before) {
      before.usedAt = now;
      return before;
    }
    const picture = draw();
    // That there is no picture is not remembered: the next frame asks again.
    if (!picture) return null;
    const { width, height, ratio } = picture;
    const held = { texture: shapes.upload(picture), picture: { width, height, ratio }, usedAt: now };
    this.held.set(key, held);
    return held;
  }

  private sweep(): void {
    const now = performance.now();
    // Looks through the store at most once in 30 seconds, so a picture can stay unused for nearly
    // 60: last used a second after one sweep, it is 29 seconds old at the next and goes at the one
    // after.
    if (now - this.sweptAt < UNUSED_MS) return;
    this.sweptAt = now;
    for (const [key, { texture, usedAt }] of this.held) {
      if (now - usedAt < UNUSED_MS) continue;
      this.shapes?.release(texture);
      this.held.delete(key);
      // The size goes with the texture, or the sizes of texts that change with time would pile up.
      // A Map allows removal while it is walked through.
      this.boxes.delete(key);
    }
  }
}

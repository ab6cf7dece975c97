// The hills of the traditional look: asks for their strokes, draws them into tiles a little each frame, and shows them.
import type { Map as MapRenderer } from "maplibre-gl";
import type { ReliefPlate } from "../../../src/chart/chartMessages.ts";
import { HACHURE, TRACER_VERSION } from "../../../src/chart/hachure/pencil.ts";
import { PLATE_PX, PLATE_ZOOM, plateKey } from "../../../src/chart/hachure/plate.ts";
import { type Place, platesOf } from "../../../src/chart/hachure/plateGrid.ts";
import { LEVELS } from "../../../src/chart/hachure/reliefGate.ts";
import type { ReliefTileSpec } from "../../../src/chart/hachure/reliefTile.ts";
import { wrap } from "../../../src/geo.ts";
import { clamp } from "../../../src/numbers.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { mapCamera } from "../depth/mapCamera.ts";
import { GroundGlLayer } from "../gpu/groundGlLayer.ts";
import { type WorldTile, worldBoxOf } from "../gpu/tileQuad.ts";
import { DRAW_AT_ONCE } from "../renderer/pacedFrames.ts";
import { insideOf } from "../renderer/rendererInside.ts";
import { type DrawnPlate, drawnPlate, HachureStrokes, type StrokePlacement } from "./hachureStrokes.ts";
import { hachureTilePlan, type ReliefTileWish, viewOnlyPlan } from "./hachureTilePlan.ts";
import { type DrawnTexture, type InkColour, type LandMasks, ReliefComposite } from "./reliefComposite.ts";
import { ReliefRequests, type ReliefSource, type WantedTile } from "./reliefRequests.ts";
import { ReliefTextures, type TileTexture } from "./reliefTextures.ts";
import { StrokeBudget } from "./strokeBudget.ts";

const INK: Readonly<Record<Theme, InkColour>> = {
  day: [36 / 255, 26 / 255, 18 / 255, HACHURE.INK_ALPHA],
  night: [10 / 255, 9 / 255, 9 / 255, 0.85],
};
const FADE_MS = 250;
/** How soon to look whether the last strokes are drawn. */
const AGAIN_MS = 4;
/** From this zoom on strokes grow less than the ground does. */
const FULL_WIDTH_ZOOM = 14;
const WIDTH_GROWTH = 0.45;
/** The least half width of a stroke, in device pixels. */
const THINNEST_PX = 0.12;
/** Seen from nearer, ground shows between strokes: the coverage that stands in for them lightens as much. */
const LEVEL_FADE = { from: LEVELS.top - 0.5, to: LEVELS.top + 1.5, least: 0.5 } as const;
/** Coarser tiles that may stand in for one. */
const ANCESTORS = 5;

/**
 * The column is wrapped, so the copies of the world to the left and right share one tile.
 */
const baseOf = (z: number, x: number, y: number): string => `${z}/${wrap(x, 2 ** z)}/${y}`;
/**
 * 1 up to half a zoom below LEVELS.top, then falling evenly to 0.5 at one and a half above it. At
 * LEVELS.top itself a quarter of the way is done: 1 - 0.5 * 0.25 = 0.875.
 */
const levelTone = (zoom: number): number =>
  1 - (1 - LEVEL_FADE.least) * clamp((zoom - LEVEL_FADE.from) / (LEVEL_FADE.to - LEVEL_FADE.from), 0, 1);
/**
 * A factor for the width of strokes: 1 up to zoom 14, and 2 ** -0.9, about 0.54, at zoom 16.
 */
const widthAt = (zoom: number): number => 2 ** (-WIDTH_GROWTH * Math.max(0, zoom - FULL_WIDTH_ZOOM));

/** What lives and dies with the context. */
interface Drawing {
  readonly strokes: HachureStrokes;
  readonly composite: ReliefComposite;
  readonly textures: ReliefTextures;
  readonly budget: StrokeBudget;
}

interface LandedLevel {
  readonly tile: WantedTile;
  readonly coverage: Uint8Array<ArrayBuffer> | null;
}

/**
 * Two sorts of tile are shown. Some land as finished coverage, a level; beyond LEVELS.top strokes
 * land in plates and are drawn into the tile here. prerender() plans and asks, the callbacks of
 * `requests` lay what lands into `levelsIn` and `platesIn`, a timer moves it into textures and
 * draws strokes, and render() puts the textures on the ground. What lands thus needs no GL call
 * until the timer runs.
 */
export class HachureLayer extends GroundGlLayer {
  readonly id = "relief";
  protected readonly glName = "hachures";
  readonly requests: ReliefRequests;
  private readonly land: LandMasks;
  private readonly isViewOnly: boolean;
  private drawing: Drawing | null = null;
  private isOn = false;
  private theme: Theme = "day";
  /** Of the data: what was made from another one stands until it is replaced. */
  private release = "";
  private plan: readonly ReliefTileWish[] = [];
  private planned = "";
  private wanted: readonly WantedTile[] = [];
  private platesIn: ReliefPlate[] = [];
  private readonly levelsIn = new Map<string, LandedLevel>();
  private isShort = false;
  private isDrawing = false;
  /** The last frame had no hills. */
  private isBare = true;

  /** `viewOnly`: on a page that is opened to look at something, and quickly. */
  constructor(land: LandMasks, { viewOnly = false } = {}) {
    super();
    this.land = land;
    this.isViewOnly = viewOnly;
    this.requests = new ReliefRequests({
      // A level that has landed but still waits for the timer counts as done too, or it could be
      // asked for twice.
      isDone: (tile) => this.levelsIn.has(tile.key) || this.isWhole(tile),
      hasPlate: (key) => this.hasPlate(key),
      plate: (plate) => {
        if (plate.version === `${this.release}.${TRACER_VERSION}`) this.platesIn.push(plate);
        this.drawSoon(0);
      },
      level: (tile, coverage) => {
        this.levelsIn.set(tile.key, { tile, coverage });
        this.drawSoon(0);
      },
      isTurning: () => this.map !== null && (this.map.isZooming() || this.map.isRotating()),
    });
  }

  // What it is told ----------------------------------------------------------------------------------------------------

  setSource(source: ReliefSource): void {
    this.requests.setSource(source);
  }

  setOn(isOn: boolean): void {
    if (isOn === this.isOn) return;
    this.isOn = isOn;
    if (!isOn) this.forget();
    this.repaint();
  }

  setTheme(theme: Theme): void {
    this.theme = theme;
    this.repaint();
  }

  /**
   * Whole tiles are left in the textures, to be shown until they are replaced: their `made` names
   * the old release, so isWhole() no longer accepts them. Plates and landed data go, since strokes
   * of two releases must not mix in one tile.
   */
  setReliefRelease(release: string): void {
    if (release === this.release) return;
    this.release = release;
    this.requests.endAll();
    this.platesIn = [];
    this.levelsIn.clear();
    this.drawing?.textures.dropPlates();
    this.planned = "";
    this.repaint();
  }

  /** The next frame keeps only what the view needs. */
  letGo(): void {
    this.isShort = true;
    this.repaint();
  }

  /** All that the view shows is drawn, from the present release. */
  get isSettled(): boolean {
    // With no tile in view the answer is false; every() alone would be true for an empty list.
    const inView = this.wanted.filter(({ prio }) => prio === 0);
    return inView.length > 0 && inView.every((tile) => this.isWhole(tile));
  }

  private forget(): void {
    this.requests.want([], [0, 0]);
    this.requests.endAll();
    this.platesIn = [];
    this.levelsIn.clear();
    this.drawing?.textures.free();
    this.planned = "";
  }

  // Life ---------------------------------------------------------------------------------------------------------------

  protected build(gl: WebGL2RenderingContext): void {
    // Set to null first: a constructor that throws then leaves no drawing whose objects belong to
    // an earlier context.
    this.drawing = null;
    this.planned = "";
    const strokes = new HachureStrokes(gl);
    const textures = new ReliefTextures(gl, strokes);
    this.drawing = { strokes, textures, composite: new ReliefComposite(gl), budget: new StrokeBudget(gl) };
  }

  protected free(): void {
    // The textures are freed in there, through `drawing`, so this must come before that is set to
    // null.
    this.forget();
    this.drawing?.strokes.dispose();
    this.drawing?.composite.dispose();
    this.drawing = null;
  }

  // A frame ------------------------------------------------------------------------------------------------------------

  /** Before the map draws. */
  prerender(): void {
    const { map, drawing, gl } = this;
    if (!map || !drawing || !gl || gl.isContextLost() || !this.isOn || this.release === "") return;
    drawing.textures.frame += 1;
    this.planTiles(map);
    this.drawSoon(0);
  }

  /** Between the frames: the map need not be drawn anew for every few strokes. */
  private drawSoon(afterMs: number): void {
    // One timer at a time: a call while one waits is dropped, even if it asks for a shorter delay.
    if (this.isDrawing) return;
    this.isDrawing = true;
    setTimeout(() => {
      // Cleared before the work, or the call of drawSoon() below would be dropped and the drawing
      // would stop half way.
      this.isDrawing = false;
      const { map, drawing, gl } = this;
      if (!map || !drawing || !gl || gl.isContextLost() || !this.isOn) return;
      // Landed plates must be in the textures first, or drawStrokes() would not find them ready.
      this.takeLanded(drawing);
      if (this.drawStrokes(map, drawing)) this.drawSoon(AGAIN_MS);
      // The renderer remembers the GL state that it has set. The work above changed it behind its
      // back, so it is told to set all of it anew.
      insideOf(map).painter.context.setDirty?.();
    }, afterMs);
  }

  private planTiles(map: MapRenderer): void {
    const cam = mapCamera(map);
    const key = JSON.stringify([cam, this.release]);
    if (key === this.planned) return;
    this.planned = key;
    const view = worldBoxOf(cam);
    this.plan = this.isViewOnly ? viewOnlyPlan(view, cam.zoom, cam.dpr) : hachureTilePlan(view, cam.zoom);
    const wanted = new Map<string, WantedTile>();
    for (const { z, x, y, prio } of this.plan) {
      const whole = this.isViewOnly && z === LEVELS.top && cam.zoom > z;
      const spec: ReliefTileSpec = { zr: z, tx: wrap(x, 2 ** z), ty: y, dpr: cam.dpr, whole };
      const tile = { key: `${baseOf(z, x, y)}@${sizeOf(spec)}`, spec, prio };
      const known = wanted.get(tile.key);
      // Two copies of the world in one view lead to the same key. The more urgent wish stays, the
      // one with the lower `prio`; 0 is in view.
      if (!known || known.prio > prio) wanted.set(tile.key, tile);
    }
    this.wanted = [...wanted.values()].sort((a, b) => a.prio - b.prio);
    this.requests.want(this.wanted, [wrap((view.left + view.right) / 2, 1), (view.top + view.bottom) / 2]);
  }

  private madeOf(spec: ReliefTileSpec): string {
    // Tells what a tile was made from. After a new release or at another pixel ratio it differs,
    // so the old tile is no longer whole, though it may still be shown.
    return `${this.release}@${sizeOf(spec)}`;
  }

  private isWhole({ spec }: WantedTile): boolean {
    return this.drawing?.textures.whole(baseOf(spec.zr, spec.tx, spec.ty))?.made === this.madeOf(spec);
  }

  private hasPlate(key: string): boolean {
    return (
      this.drawing?.textures.hasPlate(key) === true || this.platesIn.some(({ tx, ty }) => plateKey(tx, ty) === key)
    );
  }

  private takeLanded({ textures }: Drawing): void {
    const now = performance.now();
    if (this.levelsIn.size > 0) this.repaintHills();
    for (const { tile, coverage } of this.levelsIn.values()) {
      const { spec } = tile;
      const side = coverage ? Math.round(Math.sqrt(coverage.length)) : 0;
      // Asked before takeLevel(), since an older tile of the same place counts as well. If
      // something stood there, the start is set to 0, long past, and the level replaces it at
      // once: fading in would let the bare ground through. Where nothing stood, it fades in from
      // now.
      const hasOther = this.standIns({ z: spec.zr, x: spec.tx, y: spec.ty }).length > 0;
      textures.takeLevel(baseOf(spec.zr, spec.tx, spec.ty), this.madeOf(spec), side, coverage, hasOther ? 0 : now);
    }
    this.levelsIn.clear();
    for (const plate of this.platesIn) textures.takePlate(plate);
    this.platesIn = [];
    const inView = this.wanted.filter(({ prio }) => prio === 0);
    const kept = this.isShort ? inView : this.wanted;
    // Plates are needed just for tiles in view whose strokes are not finished. Whole tiles need
    // theirs no more.
    const plates = inView
      .filter((tile) => tile.spec.zr > LEVELS.top && !this.isWhole(tile))
      .flatMap(({ spec }) => platesOf(spec));
    textures.trim(
      new Set(plates.map(({ x, y }) => plateKey(x, y))),
      new Set(kept.map(({ spec }) => baseOf(spec.zr, spec.tx, spec.ty))),
      this.isShort,
    );
    this.isShort = false;
  }

  private repaintHills(): void {
    this.repaint();
    if (this.isBare) this.map?.fire(DRAW_AT_ONCE);
  }

  /** Answers whether there is more to draw. */
  private drawStrokes(map: MapRenderer, drawing: Drawing): boolean {
    const { textures, strokes, budget } = drawing;
    const open = this.wanted.filter((tile) => tile.prio === 0 && tile.spec.zr > LEVELS.top && !this.isWhole(tile));
    // One tile for each call: the first by `prio` with plates that are here but not yet drawn into
    // it. False ends the chain of timers, and the next plate to land starts it again.
    const next = open.map((tile) => this.readyPlates(textures, tile)).find(({ ready }) => ready.length > 0);
    if (!next) return false;
    const most = budget.strokes(map.isMoving());
    // Strokes wait, but none may be drawn just now: true brings another look after AGAIN_MS.
    if (most === 0) return true;
    const { spec, plates, ready } = next;
    const base = baseOf(spec.zr, spec.tx, spec.ty);
    const side = sideOf(spec);
    const tile = textures.open(base, this.madeOf(spec), side);
    const group: DrawnPlate[] = [];
    const own = new Set(cellsOf({ z: spec.zr, x: spec.tx, y: spec.ty }).map(({ plate }) => plate));
    const isOwn = ({ x, y }: Place) => own.has(plateKey(x, y));
    let count = 0;
    // Of the others only a few strokes reach in.
    for (const plate of ready.sort((a, b) => Number(isOwn(b)) - Number(isOwn(a)))) {
      // Checked before a plate is added, so one that is larger than the budget still gets drawn.
      // With room for 1000 strokes, plates of 800 and 700 both go in, and the third waits for the
      // next call.
      if (count >= most) break;
      const key = plateKey(plate.x, plate.y);
      const held = textures.plate(key);
      if (!held) continue;
      const drawn = drawnPlate(held, placementOf(spec, plate, side), side);
      group.push(drawn);
      // Infinity means drawn but not to be seen yet: fadeOf() makes 0 of it. The time is filled in
      // once the mipmaps are made.
      tile.drawn.set(key, Infinity);
      for (const [, strokesIn] of drawn.ranges) count += strokesIn;
    }
    const isWhole = tile.drawn.size === plates.length;
    if (tile.texture && count > 0) strokes.draw(tile.texture, side, group);
    const isDue = isWhole || group.length === ready.length;
    // Mipmaps are put off until all plates that were ready are in, or the tile is whole. If the
    // budget takes two of five ready plates, this call draws two and shows neither; when later
    // calls have drawn the rest, all five begin to fade in together.
    if (tile.texture && isDue) {
      strokes.mips(tile.texture);
      for (const [key, at] of tile.drawn) if (at === Infinity) tile.drawn.set(key, performance.now());
    }
    if (count > 0) budget.drew(count);
    // Plates without strokes count as drawn too, so that flat ground does not keep a tile from
    // becoming whole.
    if (isWhole) textures.finish(base);
    if (isDue) this.repaintHills();
    return true;
  }

  /** What a frame would draw of these plates into a tile of its own, in both channels. */
  debugLines(
    spec: ReliefTileSpec,
    plates: readonly Pick<ReliefPlate, "tx" | "ty" | "segs" | "cells">[],
  ): readonly [Uint8Array, Uint8Array] {
    const { map, drawing, gl } = this;
    if (!map || !drawing || !gl) throw new Error("the relief layer is not on the map");
    const { strokes } = drawing;
    const side = sideOf(spec);
    const texture = strokes.tileTexture(side);
    const drawn = plates.map(({ tx, ty, segs, cells }) =>
      drawnPlate(strokes.plate(segs, cells), placementOf(spec, { x: tx, y: ty }, side), side),
    );
    strokes.draw(texture, side, drawn);
    const channels = strokes.read(texture, side);
    // Plates and texture were made for this call alone, and go once the pixels are read.
    for (const plate of drawn) strokes.drop(plate.strokes);
    gl.deleteTexture(texture);
    insideOf(map).painter.context.setDirty?.();
    return channels;
  }

  private readyPlates(textures: ReliefTextures, { spec }: WantedTile) {
    const partial = textures.partial(baseOf(spec.zr, spec.tx, spec.ty));
    // A partial tile from another release or pixel ratio does not count: all plates that are held
    // are then ready again, for a tile begun anew.
    const drawn = partial?.made === this.madeOf(spec) ? partial.drawn : undefined;
    const plates = platesOf(spec);
    const ready = plates.filter(({ x, y }) => {
      const key = plateKey(x, y);
      return textures.hasPlate(key) && !drawn?.has(key);
    });
    return { spec, plates, ready };
  }

  // On the chart -------------------------------------------------------------------------------------------------------

  render(): void {
    const { map, drawing, gl } = this;
    if (!map || !drawing || !gl || gl.isContextLost() || !this.isOn) return;
    const cam = mapCamera(map);
    const now = performance.now();
    const tiles: DrawnTexture[] = [];
    for (const wish of this.plan) if (wish.draw) tiles.push(...this.texturesOver(wish, cam.zoom, now));
    this.isBare = tiles.length === 0;
    drawing.composite.draw(cam, this.land, INK[this.theme], tiles);
    // A fade needs another frame. Once all stand at 1, this asks for no more.
    if (tiles.some(({ visibility }) => visibility < 1)) this.repaint();
  }

  private texturesOver(place: WorldTile, zoom: number, now: number): DrawnTexture[] {
    const { textures } = this.drawing ?? {};
    const base = baseOf(place.z, place.x, place.y);
    const partial = textures?.partial(base);
    // One of an older release stands while the new one is drawn.
    const tile = partial && partial.drawn.size > 0 ? partial : textures?.whole(base);
    if (!tile) return this.standIns(place).flatMap(([other, part]) => shown(other, part, zoom, 1));
    if (tile.isLevel) return shown(tile, { place, part: WHOLE }, zoom, fadeOf(tile.shownAt, now));
    const cells = cellsOf(place).map((cell) => ({
      ...cell,
      fade: fadeOf(tile.drawn.get(cell.plate) ?? Infinity, now),
    }));
    // With all fades over, one piece serves for the whole tile instead of one for each plate.
    if (cells.every(({ fade }) => fade === 1)) return shown(tile, { place, part: WHOLE }, zoom, 1);
    // Each plate's square passes from what stood there to its strokes.
    return cells.flatMap(({ fade, ...cell }) => [
      ...(fade < 1 ? this.standIns(cell.place, tile) : []).flatMap(([other, part]) =>
        shown(other, part, zoom, 1 - fade),
      ),
      ...(fade > 0 ? shown(tile, cell, zoom, fade) : []),
    ]);
  }

  /** Other whole tiles over the same ground: the nearest coarser one, or the next finer ones. */
  private standIns(place: WorldTile, own?: TileTexture): (readonly [TileTexture, TilePart])[] {
    const textures = this.drawing?.textures;
    if (!textures) return [];
    const { z, x, y } = place;
    for (let up = 0; up <= Math.min(ANCESTORS, z); up += 1) {
      const count = 2 ** up;
      const tile = textures.whole(baseOf(z - up, Math.floor(x / count), Math.floor(y / count)));
      if (!tile?.texture || tile === own) continue;
      // The part is the share of the coarser texture that lies over this place. For x 13 and y 6,
      // two levels up: count is 4, the coarser tile is 3, 1, and the part begins at 1/4 and 2/4
      // with a side of 1/4.
      return [[tile, { place, part: [wrap(x, count) / count, (y % count) / count, 1 / count] }]];
    }
    return [0, 1, 2, 3].flatMap((child) => {
      // The lowest bit of `child` is the column and the next one the row: child 2 is the lower
      // left.
      const finer = { z: z + 1, x: 2 * x + (child & 1), y: 2 * y + (child >> 1) };
      const tile = textures.whole(baseOf(finer.z, finer.x, finer.y));
      return tile?.texture && tile !== own ? [[tile, { place: finer, part: WHOLE }] as const] : [];
    });
  }
}

type TilePart = Pick<DrawnTexture, "place" | "part">;

/** The squares of a tile that one plate each fills. */
function cellsOf({ z, x, y }: WorldTile): (TilePart & { readonly plate: string })[] {
  // A tile two levels coarser than the plates has 4 * 4 = 16 cells, one for each plate. A tile at
  // PLATE_ZOOM or finer is a single cell, and its plate is the one around it: two levels finer,
  // column 13 lies in plate column 3.
  const down = Math.max(0, PLATE_ZOOM - z);
  const count = 2 ** down;
  return Array.from({ length: count * count }, (_, i) => {
    const [column, row] = [i % count, Math.floor(i / count)];
    const place = { z: z + down, x: x * count + column, y: y * count + row };
    const plates = 2 ** (place.z - PLATE_ZOOM);
    const plate = plateKey(wrap(Math.floor(place.x / plates), 2 ** PLATE_ZOOM), Math.floor(place.y / plates));
    return { place, plate, part: [column / count, row / count, 1 / count] };
  });
}

/**
 * 100 ms after the start it is 100 / 250 = 0.4. A start of Infinity gives 0, and one long past
 * gives 1.
 */
const fadeOf = (since: number, now: number): number => Math.min(1, Math.max(0, (now - since) / FADE_MS));

/**
 * Left, top and side, as shares of the texture.
 */
const WHOLE = [0, 0, 1] as const;

/**
 * Part of a tile's key and of its `made`: a ratio of 2 gives "2", or "2 whole", so the two are
 * told apart.
 */
const sizeOf = ({ dpr = 1, whole }: ReliefTileSpec): string => `${dpr}${whole ? " whole" : ""}`;
const sideOf = ({ dpr = 1 }: ReliefTileSpec): number => Math.round(512 * dpr);

function placementOf({ zr, tx, ty }: ReliefTileSpec, { x, y }: Place, side: number): StrokePlacement {
  // The tile's side, counted in the pixels of plates: PLATE_PX at PLATE_ZOOM, and twice as much
  // for each level coarser.
  const tilePx = 2 ** (PLATE_ZOOM - 1 - zr) * 2 * PLATE_PX;
  const worldPx = PLATE_PX * 2 ** PLATE_ZOOM;
  let left = x * PLATE_PX - tx * tilePx;
  // Takes the shorter way around the world. For a tile in column 0, the plate of the last column
  // would begin nearly a world to the right; less one world, it begins PLATE_PX to the left, and
  // its strokes reach in over the seam.
  left -= Math.round(left / worldPx) * worldPx;
  const scale = side / tilePx;
  return {
    scale,
    x: left * scale,
    y: (y * PLATE_PX - ty * tilePx) * scale,
    widths: [widthAt(zr - 0.5), widthAt(zr + 0.5)],
    thinnest: THINNEST_PX,
  };
}

/**
 * A tile without a texture gives nothing to draw. A level uses the first channel alone, lightened
 * by levelTone(); strokes blend the two channels, which hold the narrower and the wider zoom's
 * widths.
 */
function shown(tile: TileTexture, { place, part }: TilePart, zoom: number, visibility: number): DrawnTexture[] {
  if (!tile.texture) return [];
  if (tile.isLevel) return [{ texture: tile.texture, place, part, weights: [levelTone(zoom), 0], visibility }];
  // Between the widths for half a zoom below and above the tile's own.
  const ownZoom = place.z + Math.log2(part[2]);
  // `ownZoom` is the tile's zoom even for a cell or a part: a cell one level down has a side of
  // 1/2, and log2 takes that level off again. At the tile's own zoom both channels weigh 0.5; a
  // quarter zoom nearer they weigh 0.25 and 0.75.
  const wide = clamp(zoom - ownZoom + 0.5, 0, 1);
  return [{ texture: tile.texture, place, part, weights: [1 - wide, wide], visibility }];
}

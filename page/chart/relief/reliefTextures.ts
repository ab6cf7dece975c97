// What the graphics processor holds of the relief: plates of strokes, and the tiles drawn from them, within budgets.
import type { ReliefPlate } from "../../../src/chart/chartMessages.ts";
import { plateKey } from "../../../src/chart/hachure/plate.ts";
import type { HachureStrokes, PlateStrokes } from "./hachureStrokes.ts";

/** A picture of one tile. */
export interface TileTexture {
  /** Null where there is nothing to draw. */
  readonly texture: WebGLTexture | null;
  readonly side: number;
  /** Coverage that was painted elsewhere has one channel. */
  readonly isLevel: boolean;
  /** The release and pixel ratio that it is made for. */
  readonly made: string;
  /** Plates whose strokes are in it, and since when they are to be seen: not before they are all filtered for it. */
  readonly drawn: Map<string, number>;
  /** When a picture that came in one piece did. */
  readonly shownAt: number;
  /** The frame that used it last. */
  used: number;
}

interface HeldPlate extends PlateStrokes {
  readonly bytes: number;
  used: number;
}

const MIB = 2 ** 20;
const PLATE_BYTES = 96 * MIB;
const TEXTURE_BYTES = 128 * MIB;
/** Tiles without anything to draw cost next to nothing. */
const MOST_TILES = 600;

const bytesOf = ({ texture, side, isLevel }: TileTexture): number =>
  texture ? (side * side * (isLevel ? 1 : 2) * 4) / 3 : 0;

export class ReliefTextures {
  frame = 0;
  private readonly strokes: HachureStrokes;
  private readonly gl: WebGL2RenderingContext;
  /** By place: the one that is shown, and the one that will take its place. */
  private readonly shown = new Map<string, TileTexture>();
  private readonly making = new Map<string, TileTexture>();
  private readonly plates = new Map<string, HeldPlate>();
  private plateBytes = 0;
  private textureBytes = 0;

  constructor(gl: WebGL2RenderingContext, strokes: HachureStrokes) {
    this.gl = gl;
    this.strokes = strokes;
  }

  // Plates

  hasPlate(key: string): boolean {
    return this.plates.has(key);
  }

  plate(key: string): PlateStrokes | undefined {
    const plate = this.plates.get(key);
    if (plate) plate.used = this.frame;
    return plate;
  }

  takePlate({ tx, ty, segs, cells }: ReliefPlate): void {
    const key = plateKey(tx, ty);
    if (this.plates.has(key)) return;
    this.plates.set(key, { ...this.strokes.plate(segs, cells), bytes: segs.byteLength, used: this.frame });
    this.plateBytes += segs.byteLength;
  }

  dropPlates(): void {
    for (const plate of this.plates.values()) this.strokes.drop(plate);
    this.plates.clear();
    this.plateBytes = 0;
  }

  // Tiles

  /** Whole, of whatever release. */
  whole(base: string): TileTexture | undefined {
    const tile = this.shown.get(base);
    if (tile) tile.used = this.frame;
    return tile;
  }

  /** The one to draw strokes into, made when there is none. */
  open(base: string, made: string, side: number): TileTexture {
    const open = this.making.get(base);
    if (open?.made === made) return open;
    if (open) this.delete(this.making, base);
    const texture = this.strokes.tileTexture(side);
    const fresh = {
      texture,
      side,
      isLevel: false,
      made,
      drawn: new Map<string, number>(),
      shownAt: 0,
      used: this.frame,
    };
    this.add(this.making, base, fresh);
    return fresh;
  }

  partial(base: string): TileTexture | undefined {
    return this.making.get(base);
  }

  /** It takes the place of the one before. */
  finish(base: string): void {
    const tile = this.making.get(base);
    if (!tile) return;
    this.making.delete(base);
    this.delete(this.shown, base);
    this.shown.set(base, tile);
  }

  takeLevel(base: string, made: string, side: number, coverage: Uint8Array | null, now: number): void {
    this.delete(this.shown, base);
    const texture = coverage && this.strokes.levelTexture(side, coverage);
    this.add(this.shown, base, {
      texture,
      side,
      isLevel: true,
      made,
      drawn: new Map(),
      shownAt: now,
      used: this.frame,
    });
  }

  private add(tiles: Map<string, TileTexture>, base: string, tile: TileTexture): void {
    tiles.set(base, tile);
    this.textureBytes += bytesOf(tile);
  }

  private delete(tiles: Map<string, TileTexture>, base: string): void {
    const tile = tiles.get(base);
    if (!tile) return;
    tiles.delete(base);
    this.textureBytes -= bytesOf(tile);
    if (tile.texture) this.gl.deleteTexture(tile.texture);
  }

  // Budgets

  /** `needed`: plates and tiles of the view, which stay. `short`: nothing else does. */
  trim(neededPlates: ReadonlySet<string>, neededTiles: ReadonlySet<string>, short = false): void {
    const last = this.frame - 1;
    if (short || this.plateBytes > PLATE_BYTES) {
      for (const [key, plate] of oldestFirst(this.plates)) {
        if (!short && (this.plateBytes <= PLATE_BYTES || plate.used >= last)) break;
        if (neededPlates.has(key)) continue;
        this.plates.delete(key);
        this.plateBytes -= plate.bytes;
        this.strokes.drop(plate);
      }
    }
    const isOver = () => this.textureBytes > TEXTURE_BYTES || this.shown.size + this.making.size > MOST_TILES;
    for (const tiles of [this.making, this.shown]) {
      if (!short && !isOver()) return;
      for (const [base, tile] of oldestFirst(tiles)) {
        if (!short && (!isOver() || tile.used >= last)) break;
        if (!neededTiles.has(base)) this.delete(tiles, base);
      }
    }
  }

  get bytes(): number {
    return this.plateBytes + this.textureBytes;
  }

  free(): void {
    this.dropPlates();
    for (const tiles of [this.making, this.shown]) for (const base of [...tiles.keys()]) this.delete(tiles, base);
  }
}

function oldestFirst<Entry extends { readonly used: number }>(held: ReadonlyMap<string, Entry>): [string, Entry][] {
  return [...held].sort(([, a], [, b]) => a.used - b.used);
}

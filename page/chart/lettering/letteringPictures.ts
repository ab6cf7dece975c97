// Gives the map its pictures of lettering and soundings, which a worker draws, and takes back those not shown any more.
import type { Map as MapRenderer } from "maplibre-gl";
import { backoffMs } from "../../../src/backoff.ts";
import { LETTERING_PREFIX } from "../../../src/chart/lettering/letteringImage.ts";
import type { NamedPicture, RgbaImage } from "../../../src/chart/markTiles/markTileMessage.ts";
import { clamp } from "../../../src/numbers.ts";

/** How many stay on the map, by the beginning of their names. */
const MOST: Readonly<Record<string, number>> = { [LETTERING_PREFIX]: 400, "snd-": 600 };
/** So long the first pictures wait for the others of their tile: each time some come, tiles are laid out anew. */
const GATHER_MS = 120;
/** A worker that was replaced draws at once; a name that means nothing is not asked about for ever. */
const RETRY_MS = { first: 1000, cap: 10 * 60_000 } as const;
/** Stands in until the picture is drawn. */
const NOTHING: RgbaImage = { width: 1, height: 1, data: new Uint8ClampedArray(4) };

export type DrawPicture = (name: string, pixelRatio: number) => Promise<RgbaImage | null>;
/** Finer than a plain screen: names stand between its pixels, and blurred at its own fineness. */
export const letteringRatio = (): number => clamp(Math.ceil(devicePixelRatio || 1), 2, 3);
/** Answers a test for the pictures that tiles in sight were laid out with. */
export type PicturesInSight = () => (name: string) => boolean;

export class LetteringPictures {
  private readonly map: MapRenderer;
  private readonly draw: DrawPicture;
  private readonly shown: PicturesInSight;
  private readonly drawing = new Set<string>();
  /** Not drawn although asked for: tried again when the map comes to rest, and by and by where it lies still. */
  private readonly failed = new Set<string>();
  private fails = 0;
  private again: ReturnType<typeof setTimeout> | undefined;
  private readonly drawn: NamedPicture[] = [];
  /** On the map, the oldest first. */
  private readonly added = new Set<string>();
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(map: MapRenderer, draw: DrawPicture, shown: PicturesInSight) {
    this.map = map;
    this.draw = draw;
    this.shown = shown;
    map.on("styleimagemissing", ({ id }) => {
      if (Object.keys(MOST).some((prefix) => id.startsWith(prefix))) this.ask(id);
    });
    map.on("moveend", () => this.askAgain());
  }

  private askAgain(): void {
    clearTimeout(this.again);
    this.again = undefined;
    const again = [...this.failed];
    this.failed.clear();
    for (const id of again) this.ask(id);
  }

  private noteFailure(id: string): void {
    this.failed.add(id);
    if (this.again !== undefined) return;
    this.fails += 1;
    this.again = setTimeout(() => this.askAgain(), backoffMs(this.fails, RETRY_MS.first, RETRY_MS.cap));
  }

  /** Those of a tile that the map has not read yet have it laid out once, with them. */
  take(pictures: readonly NamedPicture[]): void {
    this.add(pictures);
    this.timer ??= setTimeout(() => this.put(), GATHER_MS);
  }

  private add(pictures: readonly NamedPicture[]): void {
    const { map } = this;
    for (const { name, image, dpr } of pictures) {
      if (this.added.has(name)) continue;
      if (map.hasImage(name)) map.removeImage(name);
      map.addImage(name, image, { pixelRatio: dpr });
      this.added.add(name);
    }
  }

  private ask(id: string): void {
    if (this.drawing.has(id) || this.added.has(id)) return;
    this.drawing.add(id);
    if (!this.map.hasImage(id)) this.map.addImage(id, NOTHING);
    const dpr = letteringRatio();
    void this.draw(id, dpr).then((image) => {
      this.drawing.delete(id);
      if (image) {
        this.drawn.push({ name: id, image, dpr });
        this.fails = 0;
      } else this.noteFailure(id);
      if (this.drawing.size === 0) this.put();
      else this.timer ??= setTimeout(() => this.put(), GATHER_MS);
    });
  }

  private put(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.add(this.drawn.splice(0));
    this.trim();
  }

  private trim(): void {
    for (const [prefix, most] of Object.entries(MOST)) {
      const held = [...this.added].filter((id) => id.startsWith(prefix));
      if (held.length <= most) continue;
      const isShown = this.shown();
      for (const id of held.filter((each) => !isShown(each)).slice(0, held.length - most)) {
        this.added.delete(id);
        this.map.removeImage(id);
      }
    }
  }
}

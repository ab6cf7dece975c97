// Gives the map its pictures of lettering and soundings, which a worker draws, and takes back those not shown any more.
import type { Map as MapRenderer } from "maplibre-gl";
import { backoffMs } from "../../../src/backoff.ts";
import { LETTERING_PREFIX } from "../../../src/chart/lettering/letteringImage.ts";
import type { RgbaImage } from "../../../src/chart/markTiles/markTileMessage.ts";
import { clamp } from "../../../src/numbers.ts";
import { awaitImages } from "../renderer/awaitedImages.ts";

/** How many stay on the map, by the beginning of their names. */
const MOST: Readonly<Record<string, number>> = { [LETTERING_PREFIX]: 400, "snd-": 600 };
/** So long a tile waits for its pictures; whoever draws them may hang. */
const MOST_WAIT_MS = 5000;
/** So long the first pictures wait for the others of their tile: each time some come, tiles are laid out anew. */
const GATHER_MS = 120;
/** A worker that was replaced draws at once; a name that means nothing is not asked about for ever. */
const RETRY_MS = { first: 1000, cap: 10 * 60_000 } as const;
/** Stands in until the picture is drawn. */
const NOTHING: RgbaImage = { width: 1, height: 1, data: new Uint8ClampedArray(4) };

const isDrawn = (id: string): boolean => Object.keys(MOST).some((prefix) => id.startsWith(prefix));

export type DrawPicture = (name: string, pixelRatio: number) => Promise<RgbaImage | null>;
/** Answers a test for the pictures that tiles in sight were laid out with. */
export type PicturesInSight = () => (name: string) => boolean;

/** The screen may be another one by the time it is drawn. */
interface DrawnPicture {
  readonly image: RgbaImage;
  readonly pixelRatio: number;
}

export class LetteringPictures {
  private readonly map: MapRenderer;
  private readonly draw: DrawPicture;
  private readonly shown: PicturesInSight;
  private readonly drawing = new Map<string, Promise<void>>();
  /** Not drawn although asked for: tried again when the map comes to rest, and by and by where it lies still. */
  private readonly failed = new Set<string>();
  private fails = 0;
  private again: ReturnType<typeof setTimeout> | undefined;
  private drawn = new Map<string, DrawnPicture>();
  /** On the map, those first that no tile has asked for lately. */
  private readonly added = new Set<string>();
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(map: MapRenderer, draw: DrawPicture, shown: PicturesInSight) {
    this.map = map;
    this.draw = draw;
    this.shown = shown;
    awaitImages(map, (ids) => this.drawAll(ids));
    // Without a stand-in the renderer would complain, and not look for the picture again.
    map.on("styleimagemissing", ({ id }) => {
      if (!isDrawn(id)) return;
      if (!map.hasImage(id)) map.addImage(id, NOTHING);
      void this.ask(id);
    });
    map.on("moveend", () => this.askAgain());
  }

  private askAgain(): void {
    clearTimeout(this.again);
    this.again = undefined;
    const again = [...this.failed];
    this.failed.clear();
    for (const id of again) void this.ask(id);
  }

  private noteFailure(id: string): void {
    this.failed.add(id);
    if (this.again !== undefined) return;
    this.fails += 1;
    this.again = setTimeout(() => this.askAgain(), backoffMs(this.fails, RETRY_MS.first, RETRY_MS.cap));
  }

  /** Finer than a plain screen: names stand between its pixels, and blurred at its own fineness. */
  private get pixelRatio(): number {
    return clamp(Math.ceil(devicePixelRatio || 1), 2, 3);
  }

  /** What a tile needs; nothing when all of it is there. */
  private drawAll(ids: readonly string[]): Promise<void> | undefined {
    for (const id of ids) if (this.added.delete(id)) this.added.add(id);
    const missing = ids.filter((id) => isDrawn(id) && (!this.map.hasImage(id) || this.drawing.has(id)));
    if (missing.length === 0) return undefined;
    const drawn = Promise.all(missing.map((id) => this.ask(id)));
    return Promise.race([drawn, new Promise((resolve) => setTimeout(resolve, MOST_WAIT_MS))]).then(() => this.put());
  }

  private ask(id: string): Promise<void> {
    if (this.added.has(id) || this.drawn.has(id)) return Promise.resolve();
    const running = this.drawing.get(id);
    if (running) return running;
    const { pixelRatio } = this;
    const drawing = this.draw(id, pixelRatio).then((image) => {
      this.drawing.delete(id);
      if (image) {
        this.drawn.set(id, { image, pixelRatio });
        this.fails = 0;
      } else this.noteFailure(id);
      if (this.drawing.size === 0) this.put();
      else this.timer ??= setTimeout(() => this.put(), GATHER_MS);
    });
    this.drawing.set(id, drawing);
    return drawing;
  }

  private put(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    const { drawn, map } = this;
    if (drawn.size === 0) return;
    this.drawn = new Map();
    for (const [id, { image, pixelRatio }] of drawn) {
      if (map.hasImage(id)) map.removeImage(id);
      map.addImage(id, image, { pixelRatio });
      this.added.add(id);
    }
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

// The first photo of each place that is looked at, small and square, ready to be drawn on the chart.
import { PHOTO_PX } from "./placeImages.ts";

/** Read when the chart is so near that they can be made out. */
export const PHOTO_ZOOM = 12;
/** Of the places looked at last; further ones in sight keep their signs. */
const KEPT_MAX = 200;
/** Fine enough for any screen. */
const SIDE = PHOTO_PX * 3;

export class ChartPhotos {
  private readonly read: (photoId: string) => Promise<Blob | null>;
  private readonly changed: (photoId: string) => void;
  /** By the photo's id; null while it is read, and when it could not be. */
  private readonly held = new Map<string, OffscreenCanvas | null>();

  /** `changed`: one can be drawn, or no more. */
  constructor(read: (photoId: string) => Promise<Blob | null>, changed: (photoId: string) => void) {
    this.read = read;
    this.changed = changed;
  }

  get(photoId: string): OffscreenCanvas | null {
    return this.held.get(photoId) ?? null;
  }

  want(photoIds: readonly string[]): void {
    const wanted = new Set(photoIds);
    for (const id of wanted) {
      if (this.held.has(id)) continue;
      if (this.held.size >= KEPT_MAX && !this.letOneGo(wanted)) return;
      this.held.set(id, null);
      void this.load(id);
    }
  }

  /** The oldest that is not looked at. Answers whether there was one. */
  private letOneGo(wanted: ReadonlySet<string>): boolean {
    for (const id of this.held.keys()) {
      if (wanted.has(id)) continue;
      this.held.delete(id);
      this.changed(id);
      return true;
    }
    return false;
  }

  /** They were another account's to see. */
  forget(): void {
    const known = [...this.held.keys()];
    this.held.clear();
    for (const id of known) this.changed(id);
  }

  private async load(id: string): Promise<void> {
    const blob = await this.read(id).catch(() => null);
    const picture = blob && (await createImageBitmap(blob).catch(() => null));
    if (!this.held.has(id)) return;
    // Looked for again when the place comes into view anew.
    if (!picture) this.held.delete(id);
    else {
      this.held.set(id, squareOf(picture));
      picture.close();
      this.changed(id);
    }
  }
}

/** The middle of the picture. */
function squareOf(picture: ImageBitmap): OffscreenCanvas | null {
  const { width, height } = picture;
  const side = Math.min(width, height);
  const square = new OffscreenCanvas(SIDE, SIDE);
  // Pictures are drawn from it, each of which would wait for the graphics card.
  const canvas = square.getContext("2d", { willReadFrequently: true });
  if (!canvas || side === 0) return null;
  canvas.imageSmoothingQuality = "high";
  canvas.drawImage(picture, (width - side) / 2, (height - side) / 2, side, side, 0, 0, SIDE, SIDE);
  return square;
}

// Fills an image with a photo of the store, or with one that was just picked.
import { noChange } from "lit-html";
import { AsyncDirective, directive } from "lit-html/async-directive.js";
import type { ElementPart } from "lit-html/directive.js";
import { photoStore } from "../../model/photos/photoStore.ts";
import type { PhotoSize } from "../../model/photos/queuedPhoto.ts";

/** Holds no address longer than the image takes to load: an address holds the whole photo in memory. */
export function fillImage(image: HTMLImageElement, photo: Blob): void {
  const url = URL.createObjectURL(photo);
  const release = () => URL.revokeObjectURL(url);
  image.addEventListener("load", release, { once: true });
  image.addEventListener("error", release, { once: true });
  image.src = url;
}

class ShownPhoto extends AsyncDirective {
  private image: HTMLImageElement | null = null;
  private wanted: unknown = null;
  private size: PhotoSize = "t";
  private isLoading = false;
  private isFilled = false;
  private release: (() => void) | null = null;

  override render(_photo: string | Blob, _size: PhotoSize): unknown {
    return noChange;
  }

  override update(part: ElementPart, [photo, size]: [string | Blob, PhotoSize]): unknown {
    if (part.element instanceof HTMLImageElement) this.image = part.element;
    if (photo !== this.wanted || size !== this.size) {
      this.wanted = photo;
      this.size = size;
      this.isFilled = false;
      this.image?.removeAttribute("src");
      this.follow();
    }
    return noChange;
  }

  protected override disconnected(): void {
    this.release?.();
    this.release = null;
  }

  protected override reconnected(): void {
    this.follow();
  }

  private follow(): void {
    // A photo that could not be loaded is asked for again when the store says so.
    this.release ??= photoStore.onChange(() => void this.load());
    void this.load();
  }

  private async load(): Promise<void> {
    const { wanted, size } = this;
    if (this.isFilled || this.isLoading) return;
    if (typeof wanted === "string" && photoStore.isFailing(wanted, size)) return;
    this.isLoading = true;
    const photo = wanted instanceof Blob ? wanted : await photoStore.photo(String(wanted), size);
    this.isLoading = false;
    if (wanted !== this.wanted || size !== this.size) return this.load();
    if (!this.image || !this.isConnected) return;
    // One that is not there for this account is not asked for at every change of another.
    this.isFilled = photo !== null || !photoStore.isFailing(String(wanted), size);
    if (photo) fillImage(this.image, photo);
  }
}

/** On an `<img>`: `<img alt="" ${shownPhoto(id, "t")} />`. */
export const shownPhoto = directive(ShownPhoto);

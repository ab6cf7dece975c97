// Fills an image with a photo of the store, or with one that was just picked.
import { noChange } from "lit-html";
import { AsyncDirective, directive } from "lit-html/async-directive.js";
import type { ElementPart } from "lit-html/directive.js";
import { photoStore } from "../../model/photos/photoStore.ts";
import type { PhotoSize } from "../../model/photos/queuedPhoto.ts";

/** A picture that lies elsewhere than the photos. It is read once it comes into sight. */
export interface PictureSource {
  readonly read: () => Promise<Blob | null>;
  readonly isFailing: () => boolean;
  readonly onChange: (hear: () => void) => () => void;
}

/** A photo's id, or the picture itself while nothing else knows it. */
export type ViewedPhoto = string | Blob | PictureSource;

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
  private wanted: ViewedPhoto = "";
  private size: PhotoSize = "t";
  private isLoading = false;
  private isFilled = false;
  private isSeen = false;
  private release: (() => void) | null = null;

  override render(_photo: ViewedPhoto, _size: PhotoSize): unknown {
    return noChange;
  }

  override update(part: ElementPart, [photo, size]: [ViewedPhoto, PhotoSize]): unknown {
    if (part.element instanceof HTMLImageElement) this.image = part.element;
    if (photo !== this.wanted || size !== this.size) {
      this.wanted = photo;
      this.size = size;
      this.isFilled = false;
      this.image?.removeAttribute("src");
      this.release?.();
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
    const { wanted, image } = this;
    const isElsewhere = isSource(wanted);
    this.isSeen = !isElsewhere;
    // A photo that could not be loaded is asked for again when the store says so.
    const followed = isElsewhere ? wanted : photoStore;
    const ends = [followed.onChange(() => void this.load())];
    if (isElsewhere && image) {
      const sight = new IntersectionObserver((entries) => {
        if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
        sight.disconnect();
        this.isSeen = true;
        void this.load();
      });
      sight.observe(image);
      ends.push(() => sight.disconnect());
    }
    this.release = () => {
      for (const end of ends) end();
    };
    void this.load();
  }

  private async load(): Promise<void> {
    const { wanted, size } = this;
    if (this.isFilled || this.isLoading || !this.isSeen || isFailing(wanted, size)) return;
    this.isLoading = true;
    const photo = await read(wanted, size);
    this.isLoading = false;
    if (wanted !== this.wanted || size !== this.size) return this.load();
    if (!this.image || !this.isConnected) return;
    // One that is not there for this account is not asked for at every change of another.
    this.isFilled = photo !== null || !isFailing(wanted, size);
    if (photo) fillImage(this.image, photo);
  }
}

const isSource = (picture: ViewedPhoto): picture is PictureSource =>
  typeof picture !== "string" && !(picture instanceof Blob);

function isFailing(picture: ViewedPhoto, size: PhotoSize): boolean {
  if (isSource(picture)) return picture.isFailing();
  return typeof picture === "string" && photoStore.isFailing(picture, size);
}

async function read(picture: ViewedPhoto, size: PhotoSize): Promise<Blob | null> {
  if (isSource(picture)) return picture.read();
  return picture instanceof Blob ? picture : photoStore.photo(picture, size);
}

/** On an `<img>`: `<img alt="" ${shownPhoto(id, "t")} />`. */
export const shownPhoto = directive(ShownPhoto);

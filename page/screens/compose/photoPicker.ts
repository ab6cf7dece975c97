// A strip that picks, shows and removes photos.
import { html } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import { icon } from "../../elements/icon.ts";
import { openPhotoViewer } from "../../elements/photos/photoViewer.ts";
import { shownPhoto } from "../../elements/photos/shownPhoto.ts";
import { PICTURES, pickFile } from "../../elements/pickFile.ts";
import { View } from "../../elements/view.ts";
import { type EncodedPhoto, photoEncoder } from "../../model/photos/photoEncoder.ts";
import { photoStore } from "../../model/photos/photoStore.ts";
import { timeId } from "../../run/timeId.ts";

export interface PickedPhoto {
  readonly file: File;
  readonly enc: EncodedPhoto;
  /** It keeps this id when it is queued. */
  readonly id: string;
}

export interface PhotoPickerOptions {
  /** Kept and new ones together. */
  readonly max: number;
  /** Changed in place. */
  readonly items?: PickedPhoto[];
  /** Ids of photos that the backend has already. */
  readonly kept?: readonly string[];
  /** What the viewer calls them. */
  readonly title?: () => string;
  /** A refusal's words, or null when there is none any more. */
  readonly say: (words: string | null) => void;
  readonly changed: () => void;
}

interface Shown {
  readonly key: string;
  /** Its id, or the picture itself while only this page has it. */
  readonly thumb: string | Blob;
  readonly full: string | Blob;
  readonly remove: () => void;
}

export class PhotoPicker {
  private readonly options: PhotoPickerOptions;
  private readonly view = new View(() => this.template());
  /** The strip with its button: put it into the form. */
  readonly root = this.view.root;
  readonly items: PickedPhoto[];
  readonly kept: string[];
  /** A photo is being made ready: nothing can be sent yet. */
  busy = false;

  constructor(options: PhotoPickerOptions) {
    this.options = options;
    this.items = options.items ?? [];
    this.kept = [...(options.kept ?? [])];
    this.root.className = "qm-picker";
  }

  get count(): number {
    return this.kept.length + this.items.length;
  }

  close(): void {
    this.view.close();
  }

  private async pick(): Promise<void> {
    const { max, say } = this.options;
    if (this.busy || this.count >= max) return;
    const file = await pickFile(PICTURES);
    if (!file) return;
    this.busy = true;
    this.changed();
    const enc = await photoEncoder.encode(file).catch((error) => {
      console.warn("photo not read:", error);
      return null;
    });
    this.busy = false;
    const isTaken = enc?.fits ?? false;
    if (enc && isTaken) this.items.push({ file, enc, id: timeId() });
    say(isTaken ? null : t("posts.photos.cantOpenPicked"));
    this.changed();
  }

  private changed(): void {
    this.view.draw();
    this.options.changed();
  }

  private shown(): readonly Shown[] {
    const without = <Photo>(photos: Photo[], photo: Photo) => {
      photos.splice(photos.indexOf(photo), 1);
      this.changed();
    };
    return [
      ...this.kept.map((id) => ({ key: id, thumb: id, full: id, remove: () => without(this.kept, id) })),
      ...this.items.map((item) => ({
        ...{ key: item.id, thumb: item.enc.t, full: item.enc.f },
        remove: () => {
          without(this.items, item);
          // What was refused is sent once more, with the photos that wait for it.
          void photoStore.takeBack(item.id);
        },
      })),
    ];
  }

  private open(start: number): void {
    const title = this.options.title?.() || t("posts.photoLabel");
    openPhotoViewer({ title, start, photos: () => this.shown().map(({ full }) => full) });
  }

  private template(): unknown {
    const { max } = this.options;
    return html`
      <div class="qm-photos">
        ${repeat(
          this.shown(),
          ({ key }) => key,
          (photo, at) => this.tile(photo, at),
        )}
      </div>
      <button type="button" class="qm-button" ?disabled=${this.busy || this.count >= max} @click=${() => this.pick()}>
        ${t("boatPage.log.photosCount", { n: this.count, max })}
      </button>
    `;
  }

  private tile({ thumb, remove }: Shown, at: number): unknown {
    const words = t("boatPage.log.removePhoto");
    return html`<div class="qm-photo">
      <button
        type="button"
        class="qm-photo-open"
        aria-label=${t("posts.compose.photoN", { n: at + 1 })}
        @click=${() => this.open(at)}
      >
        <img alt="" draggable="false" ${shownPhoto(thumb, "t")} />
      </button>
      <button type="button" class="qm-photo-remove" title=${words} aria-label=${words} @click=${remove}>
        ${icon("cross")}
      </button>
    </div>`;
  }
}

// The photos and videos of a message: pictures show by themselves, films when they are asked for.
import { html } from "lit-html";
import { fixed, t } from "../../../src/i18n/index.ts";
import { type ChatFile, chatFileType, isVideoFile } from "../../../src/watch/chat/chatBody.ts";
import { icon } from "../../elements/icon.ts";
import { openPhotoViewer } from "../../elements/photos/photoViewer.ts";
import { shownPhoto } from "../../elements/photos/shownPhoto.ts";
import { type Follow, followed } from "../../elements/view.ts";
import { chatFileStore, OPEN_MAX_BYTES, type OpenedFile } from "../../model/chat/media/chatFileStore.ts";
import { shareFile } from "../../platform/fileShare.ts";

const followFiles: Follow = (changed) => chatFileStore.onChange(changed);
/** Videos that were asked for, and the address that plays each one that has come. */
const wanted = new Set<string>();
const playing = new Map<string, string>();
/** Those of a kind that this device cannot show. */
const unshown = new Set<string>();

export const messageFiles = (files: readonly ChatFile[]): unknown =>
  html`<div class="qm-chat-files">${files.map((file) => followed(followFiles, templateOf(files, file)))}</div>`;

/** The same function for the same file, or its part of the page would be made anew at each drawing. */
const templates = new Map<string, () => unknown>();
function templateOf(files: readonly ChatFile[], file: ChatFile): () => unknown {
  const known = templates.get(file.id) ?? (() => (isVideoFile(file) ? video(file) : picture(files, file)));
  templates.set(file.id, known);
  return known;
}

function picture(files: readonly ChatFile[], file: ChatFile): unknown {
  const name = t("crewCore.chat.photo");
  const opened = chatFileStore.open(file);
  if (!(opened instanceof Blob)) return waiting(file, name, opened);
  if (unshown.has(file.id)) return savable(file, name, opened);
  const open = () => {
    const pictures = files.filter((one) => !isVideoFile(one) && !unshown.has(one.id));
    const blobs = () => pictures.map((one) => chatFileStore.open(one)).filter((blob) => blob instanceof Blob);
    openPhotoViewer({ title: name, photos: blobs, start: Math.max(0, blobs().indexOf(opened)) });
  };
  return html`<button type="button" class="qm-chat-file" aria-label=${t("messages.open", { name })} @click=${open}>
    <img alt="" draggable="false" @error=${() => cannotShow(file)} ${shownPhoto(opened, "f")} />
  </button>`;
}

function video(file: ChatFile): unknown {
  const name = t("crewCore.chat.video");
  if (file.size > OPEN_MAX_BYTES) return waiting(file, name, "large");
  if (unshown.has(file.id)) {
    const opened = chatFileStore.open(file);
    return opened instanceof Blob ? savable(file, name, opened) : waiting(file, name, opened);
  }
  if (wanted.has(file.id)) {
    const opened = playing.has(file.id) ? null : chatFileStore.open(file);
    if (opened instanceof Blob) playing.set(file.id, URL.createObjectURL(opened));
    else if (opened !== null) return waiting(file, name, opened);
    // One whose picture the browser does not know is played as sound alone.
    const known = ({ currentTarget }: Event) => (currentTarget as HTMLVideoElement).videoWidth > 0 || cannotShow(file);
    return html`<video
      controls
      src=${playing.get(file.id)}
      @loadedmetadata=${known}
      @error=${() => cannotShow(file)}
    ></video>`;
  }
  const play = () => {
    wanted.add(file.id);
    chatFileStore.changed();
  };
  return html`<button type="button" class="qm-chat-file" aria-label=${t("messages.open", { name })} @click=${play}>
    ${icon("play")}<span>${sizeText(file.size)}</span>
  </button>`;
}

function cannotShow({ id }: ChatFile): void {
  unshown.add(id);
  chatFileStore.changed();
}

/** Another program may show it. */
function savable({ id, ext, size }: ChatFile, title: string, content: Blob): unknown {
  const save = () => {
    const file = { content, mime: chatFileType(ext) ?? "", name: `${id}.${ext}`, title };
    void shareFile(file).catch((error) => console.warn("message file: not saved", error));
  };
  return html`<button type="button" class="qm-chat-file" @click=${save}>
    <span>${title} (${ext.toUpperCase()}, ${sizeText(size)})</span>
    <span>${t("messages.notShownHere")}</span>
    <strong>${t("posts.photos.save")}</strong>
  </button>`;
}

function waiting(file: ChatFile, name: string, state: Exclude<OpenedFile, Blob>): unknown {
  if (state === "failed") {
    return html`<button type="button" class="qm-chat-file" @click=${() => chatFileStore.retry(file)}>
      ${t("messages.couldNotLoadRetry", { name })}
    </button>`;
  }
  if (state === "large") {
    return html`<span class="qm-chat-file">${t("messages.tooLargeToOpen", { name, size: sizeText(file.size) })}</span>`;
  }
  return html`<span class="qm-chat-file" role="status">${t("messages.loading", { name })}</span>`;
}

const sizeText = (bytes: number): string => `${fixed(Math.max(0.1, bytes / 1e6), bytes < 1e7 ? 1 : 0)}\u00a0MB`;

/** Films that were opened hold their memory until the conversation is left. */
export function endVideos(): void {
  for (const address of playing.values()) URL.revokeObjectURL(address);
  playing.clear();
  wanted.clear();
  unshown.clear();
  templates.clear();
}

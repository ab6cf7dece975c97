// The photos and videos of a message: pictures show by themselves, films when they are asked for.
import { html } from "lit-html";
import { fixed, t } from "../../../src/i18n/index.ts";
import { type ChatFile, chatFileType, isVideoFile } from "../../../src/watch/chat/chatBody.ts";
import { icon } from "../../elements/icon.ts";
import { openPhotoViewer } from "../../elements/photos/photoViewer.ts";
import { type PictureSource, shownPhoto } from "../../elements/photos/shownPhoto.ts";
import { type Follow, followed } from "../../elements/view.ts";
import { canOpen, chatFileStore } from "../../model/chat/media/chatFileStore.ts";
import { shareFile } from "../../platform/fileShare.ts";

/**
 * Draws the files of a message, choosing for each between too large, not showable here, failing,
 * loading, a picture and a player. What was asked for, what plays and what cannot be shown is kept
 * in module-level collections keyed by file id, so it outlasts a single drawing. play and
 * cannotShow alter these and then call chatFileStore.changed(), which is also what the drawn parts
 * follow. endVideos empties them all when a conversation is left.
 */
const followFiles: Follow = (changed) => chatFileStore.onChange(changed);
/** Videos that were asked for, and the address that plays each one that has come. */
const wanted = new Set<string>();
const playing = new Map<string, string>();
/** Those of a kind that this device cannot show. */
const unshown = new Set<string>();

export const messageFiles = (files: readonly ChatFile[]): unknown =>
  html`<div class="qm-chat-files">${files.map((file) => followed(followFiles, partOf(files, file).template))}</div>`;

interface FilePart {
  readonly template: () => unknown;
  readonly source: PictureSource;
}

/** The same for the same file, or its part of the page would be made anew at each drawing. */
const parts = new Map<string, FilePart>();
/**
 * Returns the cached part for this id or makes it on first use. The template keeps the list and
 * file of that first call, so later calls with an equal file from a newly parsed body still draw
 * from the first ones.
 */
function partOf(files: readonly ChatFile[], file: ChatFile): FilePart {
  const known = parts.get(file.id) ?? {
    // Size comes first: a file that cannot be opened here never reaches the code that reads it.
    template: () => (canOpen(file) ? (isVideoFile(file) ? video(file) : picture(files, file)) : tooLarge(file)),
    source: {
      read: () => chatFileStore.read(file),
      isFailing: () => chatFileStore.isFailing(file),
      onChange: followFiles,
    },
  };
  parts.set(file.id, known);
  return known;
}

const nameOf = (file: ChatFile): string => t(isVideoFile(file) ? "crewCore.chat.video" : "crewCore.chat.photo");

function picture(files: readonly ChatFile[], file: ChatFile): unknown {
  const name = nameOf(file);
  // Checked before failing, since loading again would not help with a format the device cannot
  // show.
  if (unshown.has(file.id)) return savable(file);
  if (chatFileStore.isFailing(file)) return failed(file);
  const open = () => {
    // Worked out at the click, so pictures found unshowable since the drawing are left out. With
    // photo, video, photo, a click on the last opens the viewer at index 1 of two.
    const pictures = files.filter((one) => !isVideoFile(one) && !unshown.has(one.id) && canOpen(one));
    const photos = pictures.map((one) => partOf(files, one).source);
    // indexOf gives -1 if the clicked file was itself filtered out; the viewer then starts at the
    // first picture.
    openPhotoViewer({ title: name, photos: () => photos, start: Math.max(0, pictures.indexOf(file)) });
  };
  return html`<button type="button" class="qm-chat-file" aria-label=${t("messages.open", { name })} @click=${open}>
    <span>${t("messages.loading", { name })}</span>
    <img alt="" draggable="false" @error=${() => cannotShow(file)} ${shownPhoto(partOf(files, file).source, "f")} />
  </button>`;
}

/**
 * The order of the checks is the order of precedence: unshowable wins over a player, so a film
 * whose playback failed turns into the save button although its address is still in playing.
 */
function video(file: ChatFile): unknown {
  const name = nameOf(file);
  if (unshown.has(file.id)) return savable(file);
  const address = playing.get(file.id);
  if (address !== undefined) {
    // One whose picture the browser does not know is played as sound alone.
    const known = ({ currentTarget }: Event) => (currentTarget as HTMLVideoElement).videoWidth > 0 || cannotShow(file);
    return html`<video controls src=${address} @loadedmetadata=${known} @error=${() => cannotShow(file)}></video>`;
  }
  if (!wanted.has(file.id)) {
    return html`<button
      type="button"
      class="qm-chat-file"
      aria-label=${t("messages.open", { name })}
      @click=${() => play(file)}
    >
      ${icon("play")}<span>${sizeText(file.size)}</span>
    </button>`;
  }
  if (chatFileStore.isFailing(file)) return failed(file);
  return html`<span class="qm-chat-file" role="status">${t("messages.loading", { name })}</span>`;
}

/** Goes on until it has come or its conversation is left. */
async function play(file: ChatFile): Promise<void> {
  wanted.add(file.id);
  // Redraws at once, so the play button gives way to the loading words while the read goes on.
  chatFileStore.changed();
  const film = await chatFileStore.read(file);
  // Much can happen during the read. If the conversation was left, wanted is empty and no address
  // may be made; if another call got there first, a second address would replace the first in the
  // map and never be revoked.
  if (!wanted.has(file.id) || playing.has(file.id)) return;
  if (film) {
    playing.set(file.id, URL.createObjectURL(film));
    chatFileStore.changed();
    return;
  }
  // Without a film, waits for the store to change. While the file is still failing the listener
  // stays; once it is not, or the film is no longer wanted, it ends.
  const end = chatFileStore.onChange(() => {
    if (wanted.has(file.id) && chatFileStore.isFailing(file)) return;
    // Must come before play, which calls changed() itself and could otherwise reach this same
    // listener again.
    end();
    if (wanted.has(file.id)) void play(file);
  });
}

function cannotShow({ id }: ChatFile): void {
  unshown.add(id);
  chatFileStore.changed();
}

/** Another program may show it. */
function savable(file: ChatFile): unknown {
  const { id, ext, size } = file;
  const title = nameOf(file);
  const save = async () => {
    const content = await chatFileStore.read(file);
    // Content that cannot be read ends the tap without sharing anything.
    if (content) await shareFile({ content, mime: chatFileType(ext) ?? "", name: `${id}.${ext}`, title });
  };
  const tapped = () => save().catch((error) => console.warn("message file: not saved", error));
  return html`<button type="button" class="qm-chat-file" @click=${tapped}>
    <span>${title} (${ext.toUpperCase()}, ${sizeText(size)})</span>
    <span>${t("messages.notShownHere")}</span>
    <strong>${t("posts.photos.save")}</strong>
  </button>`;
}

/**
 * The retry names no file, so it is a request to the store as a whole.
 */
const failed = (file: ChatFile): unknown =>
  html`<button type="button" class="qm-chat-file" @click=${() => chatFileStore.retry()}>
    ${t("messages.couldNotLoadRetry", { name: nameOf(file) })}
  </button>`;

const tooLarge = (file: ChatFile): unknown =>
  html`<span class="qm-chat-file">
    ${t("messages.tooLargeToOpen", { name: nameOf(file), size: sizeText(file.size) })}
  </span>`;

/**
 * Counts a megabyte as 1,000,000 bytes, with one decimal below ten of them: 3,400,000 becomes 3.4
 * and 12,000,000 becomes 12. Anything smaller than 0.1 is shown as 0.1, never as zero. The
 * no-break space keeps number and unit on one line.
 */
export const sizeText = (bytes: number): string => `${fixed(Math.max(0.1, bytes / 1e6), bytes < 1e7 ? 1 : 0)}\u00a0MB`;

/** Films that were opened hold their memory until the conversation is left. */
export function endVideos(): void {
  // Revoking needs the addresses, so it precedes the clearing. Players still in the page would
  // lose their source, which is why ChatView closes its lines first.
  for (const address of playing.values()) URL.revokeObjectURL(address);
  playing.clear();
  // Also what stops a play that is still reading or waiting, as it looks here before going on.
  wanted.clear();
  unshown.clear();
  parts.clear();
}

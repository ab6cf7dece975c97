// The messages of a conversation whose photos and films are still on their way, under those that have gone.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { fixed, t } from "../../../src/i18n/index.ts";
import { chatFileType } from "../../../src/watch/chat/chatBody.ts";
import { icon } from "../../elements/icon.ts";
import { type PictureSource, shownPhoto } from "../../elements/photos/shownPhoto.ts";
import { type FileMessage, fileMessages } from "../../model/chat/media/fileMessages.ts";
import { extensionOf } from "../../model/chat/media/prepareAttachments.ts";
import { sizeText } from "./messageFiles.ts";

/** `takeBack`: it does not go, and stands in the field again. */
export const sendingBubbles = (thread: string, takeBack: (message: FileMessage) => void): unknown =>
  repeat(
    fileMessages.waiting(thread),
    ({ id }) => id,
    (message) => html`
      <div class="qm-bubble" data-side="own">
        <div class="qm-chat-files">${message.names.map((name, at) => picture(message, name, at))}</div>
        ${message.text === "" ? nothing : html`<p>${message.text}</p>`}
      </div>
      <p class="qm-chat-time" data-side="own">
        ${stateWords(message)}
        <button type="button" class="qm-link" @click=${() => takeBack(message)}>${t("chrome.cancel")}</button>
      </p>
    `,
  );

function picture(message: FileMessage, name: string, at: number): unknown {
  const isFilm = chatFileType(extensionOf({ name }))?.startsWith("video/") === true;
  if (isFilm) return html`<span class="qm-chat-file">${icon("play")}</span>`;
  // A kind that this device cannot show has its name in its place.
  const unshown = ({ currentTarget }: Event) => (currentTarget as HTMLElement).removeAttribute("src");
  return html`<span class="qm-chat-file">
    <span>${name || t("messages.attachment")}</span>
    <img alt="" draggable="false" @error=${unshown} ${shownPhoto(sourceOf(message, at), "f")} />
  </span>`;
}

/** The same at every drawing, or the picture would be read anew. */
const sources = new WeakMap<readonly string[], PictureSource[]>();
function sourceOf(message: FileMessage, at: number): PictureSource {
  const known = sources.get(message.names) ?? [];
  sources.set(message.names, known);
  known[at] ??= {
    read: async () => (await fileMessages.files(message))[at] ?? null,
    isFailing: () => false,
    onChange: () => () => {},
  };
  return known[at];
}

function stateWords(message: FileMessage): unknown {
  if (message.state === "failed") return html`<strong>${message.message}</strong>`;
  const progress = fileMessages.progress(message);
  if (!progress) return html`${icon("clock")} ${t("messages.waiting")}`;
  const { bytes, ofBytes } = progress;
  if (ofBytes === 0) return t("messages.sending");
  return html`${t("messages.sending")} ${fixed(Math.min(bytes, ofBytes) / 1e6, 1)} / ${sizeText(ofBytes)}`;
}

// Which of the picked files go with a message, and what to say of the others.
import { t } from "../../../../src/i18n/index.ts";
import { CHAT_MEDIA_MAX_FILES, chatFileType } from "../../../../src/watch/chat/chatBody.ts";
import { extensionOf } from "./prepareAttachments.ts";

/** Somebody may pick a whole album. */
const NOTES_MAX = 3;

export interface PickedMedia {
  readonly picks: readonly File[];
  /** Empty when all of them go. */
  readonly note: string;
}

export function pickedMedia(before: readonly File[], files: readonly File[]): PickedMedia {
  const isMedia = (file: File) => chatFileType(extensionOf(file)) !== null;
  const all = [...before, ...files.filter(isMedia)];
  const notMedia = files
    .filter((file) => !isMedia(file))
    .map(({ name }) => (name ? t("messages.notMedia", { name }) : t("messages.notMediaUnnamed")));
  const leftOut = all
    .slice(CHAT_MEDIA_MAX_FILES)
    .map(({ name }) => t("messages.leftOut", { name: name || t("messages.attachment"), n: CHAT_MEDIA_MAX_FILES }));
  return {
    picks: all.slice(0, CHAT_MEDIA_MAX_FILES),
    note: [...notMedia, ...leftOut].slice(0, NOTES_MAX).join(" "),
  };
}

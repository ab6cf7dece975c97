// Makes the files of a message ready: smaller, upright, and without the place where they were taken.
import { t } from "../../../../src/i18n/index.ts";
import { type ChatFile, chatFileType, isVideoFile } from "../../../../src/watch/chat/chatBody.ts";
import { timeId } from "../../../run/timeId.ts";
import { type PhotoEncoder, photoEncoder } from "../../photos/photoEncoder.ts";
import { partCount } from "./chatFileStore.ts";
import { patched } from "./filePatch.ts";
import { photoMetadataPatches } from "./photoMetadata.ts";
import { isFilm, videoWithoutPlace } from "./videoWithoutPlace.ts";

/** The files of one message, as they are sent. */
export interface ReadyFiles {
  readonly files: readonly File[];
  readonly refs: readonly ChatFile[];
}

export const extensionOf = ({ name }: Pick<File, "name">): string =>
  /\.([a-z0-9]{1,5})$/i.exec(name)?.[1]?.toLowerCase() ?? "";

/** Or the words that say why not. */
export async function prepareAttachments(account: string, picks: readonly File[]): Promise<ReadyFiles | string> {
  const files: File[] = [];
  for (const pick of picks) {
    const isVideo = isVideoFile({ ext: extensionOf(pick) }) || (await isFilm(pick));
    const file = isVideo ? await videoWithoutPlace(pick) : await readyPhoto(pick);
    if (!file) return t("messages.videoPlace", { name: pick.name || t("crewCore.chat.video") });
    files.push(file);
  }
  const refs = files.map((file): ChatFile => {
    const parts = partCount(file.size);
    return { uploader: account, id: timeId(), ext: extensionOf(file), size: file.size, ...(parts > 1 && { parts }) };
  });
  return { files, refs };
}

/** A photo is never refused. Drawn again it carries nothing but its picture. */
export async function readyPhoto(file: File, encoder: Pick<PhotoEncoder, "encode"> = photoEncoder): Promise<File> {
  const type = chatFileType(extensionOf(file));
  if (type === null) return file;
  // Drawn again it would stand still.
  const drawn = type === "image/gif" ? null : await encoder.encode(file).catch(() => null);
  const isBest = drawn && type !== "image/jpeg" && !drawn.isResized && file.size <= drawn.f.size;
  if (drawn && !isBest) {
    const name = `${file.name.replace(/\.[a-z0-9]{1,5}$/i, "") || "photo"}.jpg`;
    return new File([drawn.f], name, { type: "image/jpeg", lastModified: file.lastModified });
  }
  const patches = await photoMetadataPatches(file).catch(() => []);
  return patched(file, patches) ?? file;
}

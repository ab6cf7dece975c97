// The text of one message with the files that go with it: how it is written, read, and said in one line.
import { type MessageKey, t } from "../../i18n/index.ts";

/** Unicode characters, file references included. */
export const CHAT_BODY_MAX = 1000;
export const CHAT_MEDIA_MAX_FILES = 4;

/** Between the text and the references: nobody types it. */
const SEPARATOR = "\n\u2063";
const UUID = "[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}";
const REFERENCE = new RegExp(`^(${UUID})-(${UUID})\\.([a-z0-9]{1,5}):(\\d{1,12})(?::(\\d{1,4}))?$`);

const TYPES: ReadonlyMap<string, string> = new Map([
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
  ["png", "image/png"],
  ["gif", "image/gif"],
  ["webp", "image/webp"],
  ["heic", "image/heic"],
  ["heif", "image/heif"],
  ["avif", "image/avif"],
  ["mp4", "video/mp4"],
  ["m4v", "video/mp4"],
  ["mov", "video/quicktime"],
  ["webm", "video/webm"],
]);

export interface ChatFile {
  /** The account that sent it. */
  readonly uploader: string;
  readonly id: string;
  readonly ext: string;
  readonly size: number;
  /** In how many parts it was sent; absent: in one. */
  readonly parts?: number;
}

export interface ChatBody {
  readonly text: string;
  readonly files: readonly ChatFile[];
}

/** The media type of a file that a message can carry. */
export const chatFileType = (ext: string): string | null => TYPES.get(ext) ?? null;

export const isVideoFile = ({ ext }: Pick<ChatFile, "ext">): boolean => TYPES.get(ext)?.startsWith("video/") === true;

export function codePoints(text: string): number {
  let count = 0;
  for (const _ of text) count += 1;
  return count;
}

export const bodyFits = (body: string): boolean =>
  body.length <= CHAT_BODY_MAX || (body.length <= 2 * CHAT_BODY_MAX && codePoints(body) <= CHAT_BODY_MAX);

export const bodyOk = (body: unknown): body is string =>
  typeof body === "string" && bodyFits(body) && body.trim() !== "";

/** What is not written as files are is text. */
export function parseBody(body: string): ChatBody {
  const end = body.lastIndexOf(SEPARATOR);
  if (end < 0) return { text: body, files: [] };
  const files = body
    .slice(end + SEPARATOR.length)
    .split(" ")
    .map(readReference);
  const isFiles = files.length <= CHAT_MEDIA_MAX_FILES && files.every((file) => file !== null);
  return isFiles ? { text: body.slice(0, end), files } : { text: body, files: [] };
}

function readReference(reference: string): ChatFile | null {
  const [, uploader, id, ext, size, parts] = REFERENCE.exec(reference) ?? [];
  if (uploader === undefined || id === undefined || ext === undefined || !TYPES.has(ext)) return null;
  return { uploader, id, ext, size: Number(size), ...(parts !== undefined && { parts: Number(parts) }) };
}

/** Null: too long for one message. */
export function bodyWithFiles(text: string, files: readonly ChatFile[]): string | null {
  const references = files.map(
    ({ uploader, id, ext, size, parts }) => `${uploader}-${id}.${ext}:${size}${parts === undefined ? "" : `:${parts}`}`,
  );
  const body = files.length === 0 ? text : `${text}${SEPARATOR}${references.join(" ")}`;
  return bodyFits(body) ? body : null;
}

/** One line for a list or a notification. */
export function bodyPreview(body: string): string {
  const { text, files } = parseBody(body);
  if (text.trim() !== "") return text;
  const videos = files.filter(isVideoFile).length;
  const n = files.length;
  if (videos > 0 && videos < n) return t("crewCore.chat.attachments", { n });
  const one: MessageKey = videos > 0 ? "crewCore.chat.video" : "crewCore.chat.photo";
  if (n < 2) return t(one);
  return videos > 0 ? t("crewCore.chat.videos", { n }) : t("crewCore.chat.photos", { n });
}

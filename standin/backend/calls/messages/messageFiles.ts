// Photos and videos of messages. A file is "<uploader>/<its id>.<extension>", and each part of a large one
// "<uploader>/<its id>.<part>.<extension>".
import type { Database } from "../../store/database.ts";

export const PART_MAX_BYTES = 8 * 1024 * 1024;

/** Served as this and as nothing else. */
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
const PATH = /^[0-9a-f-]{36}\/[0-9a-f-]{36}(?:\.\d{1,4})?\.([a-z0-9]{1,5})$/;
/** As a message's body names them. */
const REFERENCE = /([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})-([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\./g;

export const chatFileType = (path: string): string | null => TYPES.get(PATH.exec(path)?.[1] ?? "") ?? null;

interface Line {
  readonly thread: string;
  readonly sender: string | null;
  readonly body: string;
}

/** Who reads the message may see its files. Nobody opens a file to others that is not the writer's own. */
export function rememberFiles(db: Database, { thread, sender, body }: Line): void {
  for (const [, uploader = "", file = ""] of body.matchAll(REFERENCE)) {
    if (uploader !== sender) continue;
    db.run("INSERT OR IGNORE INTO message_files VALUES (:file, :uploader, :thread)", { file, uploader, thread });
  }
}

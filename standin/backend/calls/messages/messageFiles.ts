// Photos and videos of messages. A file is "<uploader>/<its id>.<extension>", and each part of a large one
// "<uploader>/<its id>.<part>.<extension>".
import { chatFileType } from "../../../../src/watch/chat/chatBody.ts";
import type { Database } from "../../store/database.ts";

export const PART_MAX_BYTES = 2 * 1024 * 1024;

const PATH = /^[0-9a-f-]{36}\/[0-9a-f-]{36}(?:\.\d{1,4})?\.([a-z0-9]{1,5})$/;
/** As a message's body names them. */
const REFERENCE = /([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})-([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\./g;

/** Served as this and as nothing else. */
export const storedFileType = (path: string): string | null => chatFileType(PATH.exec(path)?.[1] ?? "");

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

// The file of a stand-in backend that goes with its test and that nobody else opens: it need not reach the disk.
import type { BackendServer } from "../../standin/backend/server.ts";

const SETTINGS = ["synchronous = OFF", "journal_mode = MEMORY", "temp_store = MEMORY", "locking_mode = EXCLUSIVE"];

export function keepInPassing({ db }: BackendServer): void {
  for (const setting of SETTINGS) db.all(`PRAGMA ${setting}`);
}

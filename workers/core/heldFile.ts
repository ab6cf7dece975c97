// A private file that another worker may hold a little longer: one that has just ended, of this tab or of another.
import { isFileSize } from "../../src/coreHost/slotRecord.ts";

const TRIES = 40;
const WAIT_MS = 250;

export interface OpenFile {
  getSize(): number;
  close(): void;
}

/** Fails while another worker goes on holding it. */
export async function whenLetGo<File extends OpenFile>(open: () => Promise<File>): Promise<File> {
  for (let tries = 1; ; tries += 1) {
    try {
      const file = await open();
      // One that cannot tell its size yet can soon.
      if (isFileSize(file.getSize()) || tries === TRIES) return file;
      file.close();
    } catch (error) {
      const isHeld = error instanceof DOMException && error.name === "NoModificationAllowedError";
      if (!isHeld || tries === TRIES) throw error;
    }
    await new Promise((resolve) => setTimeout(resolve, WAIT_MS));
  }
}

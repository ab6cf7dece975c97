// Finds in a GIF picture what people and programs wrote beside it: it may tell where it was taken.
import { type FilePatch, zeros } from "./filePatch.ts";

const IMAGE = 0x2c;
const EXTENSION = 0x21;
const COMMENT = 0xfe;
const APPLICATION = 0xff;
/** How often a moving picture is shown. */
const LOOPS = new Set(["NETSCAPE2.0", "ANIMEXTS1.0"]);

export function gifPatches(bytes: Uint8Array): readonly FilePatch[] {
  const byte = (at: number) => bytes[at] ?? 0;
  const coloursSize = (flags: number) => (flags & 0x80 ? 6 << (flags & 7) : 0);
  const patches: FilePatch[] = [];
  let at = 13 + coloursSize(byte(10));
  while (byte(at) === IMAGE || byte(at) === EXTENSION) {
    const isImage = byte(at) === IMAGE;
    const isProgram = !isImage && byte(at + 1) === APPLICATION;
    const isWords = isProgram
      ? !LOOPS.has(String.fromCharCode(...bytes.subarray(at + 3, at + 14)))
      : !isImage && byte(at + 1) === COMMENT;
    at += isImage ? 11 + coloursSize(byte(at + 9)) : 2;
    // The lengths stay: without them nobody finds what comes next.
    for (; byte(at) > 0; at += 1 + byte(at)) {
      const size = Math.min(byte(at), bytes.length - at - 1);
      if (isWords) patches.push(zeros(at + 1, size));
    }
    at += 1;
  }
  return patches;
}

// Whether bytes are the file that a release lists.

import { hex } from "../../src/bytes.ts";
import { sha256 } from "../../src/crypto.ts";
import type { FileRef } from "../../src/data/blocks/releaseManifest.ts";

export async function sha256Hex(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  // The browser's own is many times faster, but missing outside secure contexts.
  const subtle: SubtleCrypto | undefined = globalThis.crypto?.subtle;
  return hex(subtle ? new Uint8Array(await subtle.digest("SHA-256", bytes)) : sha256(bytes));
}

/** A release may list only the first digits of a hash. */
export async function isFile(bytes: Uint8Array<ArrayBuffer>, file: Pick<FileRef, "size" | "sha256">): Promise<boolean> {
  return bytes.length === file.size && (await sha256Hex(bytes)).startsWith(file.sha256);
}

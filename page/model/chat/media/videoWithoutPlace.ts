// Takes out of a film what may tell where it was taken, or refuses it.
import { patched, readBytes } from "./filePatch.ts";
import { mp4MetadataPatches } from "./mp4Metadata.ts";
import { webmMetadataPatches } from "./webmMetadata.ts";

/** Null: it may tell where it was filmed, and nobody can take that out. */
export async function videoWithoutPlace(file: File): Promise<File | null> {
  try {
    const head = await readBytes(file, 0, 4);
    const isWebm = head.length === 4 && new DataView(head.buffer).getUint32(0) === 0x1a45dfa3;
    const patches = await (isWebm ? webmMetadataPatches(file) : mp4MetadataPatches(file));
    return patches && patched(file, patches);
  } catch (error) {
    console.warn("film not read:", error);
    return null;
  }
}

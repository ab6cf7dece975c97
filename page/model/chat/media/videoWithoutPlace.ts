// Takes out of a film what may tell where it was taken, or refuses it.
import { patched, readBytes } from "./filePatch.ts";
import { boxesOfFile, viewOf } from "./mp4Boxes.ts";
import { mp4MetadataPatches } from "./mp4Metadata.ts";
import { webmMetadataPatches } from "./webmMetadata.ts";

const isWebm = async (file: File): Promise<boolean> => {
  const head = await readBytes(file, 0, 4);
  return head.length === 4 && viewOf(head).getUint32(0) === 0x1a45dfa3;
};

/** Whatever its name says. Pictures of phones are made of boxes too, and say so beside them. */
export async function isFilm(file: File): Promise<boolean> {
  if (await isWebm(file)) return true;
  const types = (await boxesOfFile(file))?.map(({ type }) => type) ?? [];
  return types.includes("moov") && !types.includes("meta");
}

/** Null: it may tell where it was filmed, and nobody can take that out. */
export async function videoWithoutPlace(file: File): Promise<File | null> {
  try {
    const patches = await ((await isWebm(file)) ? webmMetadataPatches(file) : mp4MetadataPatches(file));
    return patches && patched(file, patches);
  } catch (error) {
    console.warn("film not read:", error);
    return null;
  }
}

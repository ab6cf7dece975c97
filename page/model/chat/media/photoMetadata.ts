// Finds what may tell where a picture was taken, in one that goes as it was picked.
import { crc32 } from "../../../../src/crc32.ts";
import { bytesAt, type FilePatch, readBytes, zeros } from "./filePatch.ts";
import { gifPatches } from "./gifMetadata.ts";
import { blankedBox, boxesIn, boxesOfFile, boxWithin, type Mp4Box, typeAt, viewOf } from "./mp4Boxes.ts";

/** Pictures are read whole. */
const PICTURE_MAX_BYTES = 100 * 1024 * 1024;

/** None where nothing is found, or where the picture cannot be read. */
export async function photoMetadataPatches(file: Blob): Promise<readonly FilePatch[]> {
  if (file.size > PICTURE_MAX_BYTES) return [];
  const bytes = await readBytes(file, 0, file.size);
  // The signature checks below read up to byte 12, so this keeps them inside the bytes.
  if (bytes.length < 16) return [];
  const view = viewOf(bytes);
  if (view.getUint32(0) === 0x89504e47) return pngPatches(bytes);
  if (view.getUint16(0) === 0xffd8) return jpegPatches(bytes);
  if (typeAt(bytes, 0) === "GIF8") return gifPatches(bytes);
  if (typeAt(bytes, 0) === "RIFF" && typeAt(bytes, 8) === "WEBP") return webpPatches(bytes);
  return typeAt(bytes, 4) === "ftyp" ? heifPatches(file, bytes) : [];
}

/** The picture, its colours and its movement. */
const PNG_KEPT = new Set(
  "IHDR PLTE IDAT tRNS gAMA cHRM sRGB iCCP cICP mDCV cLLI sBIT bKGD pHYs acTL fcTL fdAT".split(" "),
);
/** A chunk that readers pass over, with the checksum of its name and no more than zeros. */
const PNG_EMPTY = new TextEncoder().encode("noNe");

function pngPatches(bytes: Uint8Array<ArrayBuffer>): readonly FilePatch[] {
  const patches: FilePatch[] = [];
  const view = viewOf(bytes);
  for (let at = 8; at + 12 <= bytes.length; ) {
    // Length, name and checksum take four bytes each around the data. For a length of 12 at 8, the
    // chunk ends at 32.
    const end = at + 12 + view.getUint32(at);
    if (end > bytes.length) break;
    const type = typeAt(bytes, at + 4);
    // Whatever follows the end of the picture is zeroed as well.
    if (type === "IEND") return [...patches, zeros(end, bytes.length - end)];
    if (!PNG_KEPT.has(type)) {
      // The length field is left alone, so the chunk keeps its size and the next one its position.
      // Name, data and checksum are replaced: 20 bytes for a length of 12.
      const chunk = new Uint8Array(end - at - 4);
      chunk.set(PNG_EMPTY);
      // The checksum covers name and data but not itself, and has to match the new name and zeros.
      viewOf(chunk).setUint32(chunk.length - 4, crc32(chunk.subarray(0, -4)));
      patches.push(bytesAt(at + 4, chunk));
    }
    at = end;
  }
  return patches;
}

/** Everything that programs and cameras write for themselves; colours stay. */
function jpegPatches(bytes: Uint8Array<ArrayBuffer>): readonly FilePatch[] {
  const patches: FilePatch[] = [];
  const view = viewOf(bytes);
  for (let at = 2; at + 4 <= bytes.length && bytes[at] === 0xff; ) {
    const marker = bytes[at + 1] ?? 0;
    // After the start of scan comes compressed picture data, which has no segment lengths to step
    // by.
    if (marker === 0xda) break;
    const size = view.getUint16(at + 2);
    // Application segments 1 to 15 and comments, except 2, which carries colour profiles, and 14,
    // which tells decoders how colours are coded.
    const isOwn = (marker >= 0xe1 && marker <= 0xef && marker !== 0xe2 && marker !== 0xee) || marker === 0xfe;
    // The size counts its own two bytes. With 14, twelve bytes from at + 4 are zeroed, and the
    // next segment begins at + 16.
    if (isOwn && size > 2 && at + 2 + size <= bytes.length) patches.push(zeros(at + 4, size - 2));
    at += 2 + size;
  }
  return patches;
}

function webpPatches(bytes: Uint8Array<ArrayBuffer>): readonly FilePatch[] {
  const patches: FilePatch[] = [];
  const view = viewOf(bytes);
  for (let at = 12; at + 8 <= bytes.length; ) {
    const size = view.getUint32(at + 4, true);
    const type = typeAt(bytes, at);
    if (at + 8 + size > bytes.length) break;
    if (type === "EXIF" || type === "XMP ") patches.push(zeros(at + 8, size));
    // Chunks of odd size are followed by a padding byte: a size of 13 moves on by 22.
    at += 8 + size + (size % 2);
  }
  return patches;
}

/** Beside them phones put the film of the moment, with its own place. */
const HEIF_KEPT = new Set(["ftyp", "meta", "mdat", "moov", "free"]);

/** Phones' own pictures: one list names the items, another says where they lie. */
async function heifPatches(file: Blob, bytes: Uint8Array): Promise<readonly FilePatch[]> {
  const boxes = (await boxesOfFile(file)) ?? [];
  const others = boxes.filter(({ type }) => !HEIF_KEPT.has(type)).flatMap(blankedBox);
  return [...others, ...itemPatches(bytes, boxes)];
}

function itemPatches(bytes: Uint8Array, boxes: readonly Mp4Box[]): readonly FilePatch[] {
  const meta = boxes.find(({ type }) => type === "meta");
  if (!meta) return [];
  // Four bytes of version and flags stand before the children of meta.
  const inner: Mp4Box = { ...meta, body: meta.body + 4 };
  const [names, places] = [boxWithin(bytes, inner, "iinf"), boxWithin(bytes, inner, "iloc")];
  if (!names || !places) return [];
  const ids = metadataItems(bytes, names);
  const data = boxWithin(bytes, inner, "idat");
  // Only items that metadataItems named are zeroed, and a range that runs past the end of the file
  // is dropped.
  return itemRanges(bytes, places, data?.body ?? 0)
    .filter(({ id, from, size }) => ids.has(id) && size > 0 && from + size <= bytes.length)
    .map(({ from, size }) => zeros(from, size));
}

function metadataItems(bytes: Uint8Array, names: Mp4Box): ReadonlySet<number> {
  const view = viewOf(bytes);
  const ids = new Set<number>();
  // Version 0 counts the items in two bytes, later ones in four; both come after version and
  // flags.
  const first = names.body + (bytes[names.body] === 0 ? 6 : 8);
  for (const item of boxesIn(bytes, first, names.end) ?? []) {
    const isWide = (bytes[item.body] ?? 0) >= 3;
    const at = item.body + 4;
    // Between id and type lie two bytes of protection index, hence 4 after a short id and 6 after
    // a wide one.
    const type = typeAt(bytes, at + (isWide ? 6 : 4));
    if (type === "Exif" || type === "mime") ids.add(isWide ? view.getUint32(at) : view.getUint16(at));
  }
  return ids;
}

interface ItemRange {
  readonly id: number;
  readonly from: number;
  readonly size: number;
}

function itemRanges(bytes: Uint8Array, places: Mp4Box, dataAt: number): readonly ItemRange[] {
  const view = viewOf(bytes);
  const version = bytes[places.body] ?? 0;
  let at = places.body + 4;
  // Reads big-endian and moves the shared `at` on, so calls must follow the order of the fields,
  // even where the result is not used. Size 0 gives 0 and moves nothing. Multiplying avoids the
  // 32-bit wrap of shifts.
  const number = (size: number): number => {
    let value = 0;
    for (let i = 0; i < size; i += 1) value = value * 256 + view.getUint8(at + i);
    at += size;
    return value;
  };
  const widths = number(2);
  // Four bits each: 0x4400 means offsets and lengths of four bytes and no base.
  const [offsetSize, lengthSize, baseSize] = [widths >> 12, (widths >> 8) & 15, (widths >> 4) & 15];
  const indexSize = version === 0 ? 0 : widths & 15;
  const ranges: ItemRange[] = [];
  for (let left = number(version < 2 ? 2 : 4); left > 0 && at < places.end; left -= 1) {
    const id = number(version < 2 ? 2 : 4);
    const method = version === 0 ? 0 : number(2) & 15;
    number(2);
    const base = number(baseSize);
    for (let extents = number(2); extents > 0 && at < places.end; extents -= 1) {
      number(indexSize);
      // Method 1 counts from the body of idat, method 0 from the start of the file.
      const from = base + number(offsetSize) + (method === 1 ? dataAt : 0);
      const size = number(lengthSize);
      // Other methods give no position in the file, yet their fields are still read to reach the
      // next item.
      if (method < 2) ranges.push({ id, from, size });
    }
  }
  return ranges;
}

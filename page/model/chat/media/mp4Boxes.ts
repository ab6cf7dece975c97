// Walks the boxes of which MP4 films, and the pictures of many phones, are made.
import { bytesAt, type FilePatch, readBytes, zeros } from "./filePatch.ts";

export interface Mp4Box {
  readonly type: string;
  /** Where its header begins. */
  readonly start: number;
  /** Where its payload begins. */
  readonly body: number;
  readonly end: number;
}

const HEAD_BYTES = 16;
/** The type of a box that readers pass over. */
export const FREE = new TextEncoder().encode("free");

export const viewOf = (bytes: Uint8Array): DataView => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

export const typeAt = (bytes: Uint8Array, at: number): string => String.fromCharCode(...bytes.subarray(at, at + 4));

/** `at`: where these bytes begin; `limit`: where the box must have ended. Null: it is none. */
function boxAt(bytes: Uint8Array, offset: number, at: number, limit: number): Mp4Box | null {
  if (offset + 8 > bytes.length) return null;
  const view = viewOf(bytes);
  const short = view.getUint32(offset);
  if (short === 1 && offset + HEAD_BYTES > bytes.length) return null;
  const head = short === 1 ? HEAD_BYTES : 8;
  const size = short === 0 ? limit - at : short === 1 ? Number(view.getBigUint64(offset + 8)) : short;
  if (size < head || at + size > limit) return null;
  return { type: typeAt(bytes, offset + 4), start: at, body: at + head, end: at + size };
}

/** Those of a piece that was read; null: it is not made of boxes alone. */
export function boxesIn(bytes: Uint8Array, from: number, to: number): Mp4Box[] | null {
  const boxes: Mp4Box[] = [];
  for (let at = from; at < to; ) {
    const box = boxAt(bytes, at, at, to);
    if (!box) return null;
    boxes.push(box);
    at = box.end;
  }
  return boxes;
}

/** Those of the whole file, of which only their headers are read. */
export async function boxesOfFile(file: Blob): Promise<Mp4Box[] | null> {
  const boxes: Mp4Box[] = [];
  for (let at = 0; at < file.size; ) {
    const box = boxAt(await readBytes(file, at, at + HEAD_BYTES), 0, at, file.size);
    if (!box) return null;
    boxes.push(box);
    at = box.end;
  }
  return boxes;
}

/** The first box of each type on a way inwards. */
export function boxWithin(bytes: Uint8Array, box: Mp4Box, ...way: readonly string[]): Mp4Box | null {
  let found: Mp4Box | null = box;
  for (const type of way)
    found = (found && boxesIn(bytes, found.body, found.end)?.find((one) => one.type === type)) ?? null;
  return found;
}

export const blankedBox = ({ start, body, end }: Mp4Box): readonly FilePatch[] => [
  bytesAt(start + 4, FREE),
  zeros(body, end - body),
];

// Bytes laid over a file: nothing in it moves, and what stays is never copied.

export interface FilePatch {
  readonly at: number;
  /** As many bytes as were there; null: zeros. */
  readonly bytes: Uint8Array<ArrayBuffer> | null;
  readonly size: number;
}

export const zeros = (at: number, size: number): FilePatch => ({ at, bytes: null, size });
export const bytesAt = (at: number, bytes: Uint8Array<ArrayBuffer>): FilePatch => ({ at, bytes, size: bytes.length });

const ZEROS = new Uint8Array(1024 * 1024);

/** Null when two patches meet: then nobody knows what the file would be. The file itself where there is none. */
export function patched(file: File, patches: readonly FilePatch[]): File | null {
  if (patches.length === 0) return file;
  const parts: BlobPart[] = [];
  let end = 0;
  for (const { at, bytes, size } of patches.toSorted((a, b) => a.at - b.at)) {
    if (at < end) return null;
    parts.push(file.slice(end, at));
    if (bytes) parts.push(bytes);
    else for (let left = size; left > 0; left -= ZEROS.length) parts.push(ZEROS.subarray(0, left));
    end = at + size;
  }
  parts.push(file.slice(end));
  return new File(parts, file.name, { type: file.type, lastModified: file.lastModified });
}

export async function readBytes(file: Blob, from: number, to: number): Promise<Uint8Array<ArrayBuffer>> {
  return new Uint8Array(await file.slice(from, to).arrayBuffer());
}

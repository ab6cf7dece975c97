// Aerial imagery where it was not taken finely enough: the matching part of a coarser tile.
import { type AddProtocolAction, addProtocol } from "maplibre-gl";
import { IMAGERY_ROOT } from "../../../src/data/imageryRoot.ts";
import { fetchWithDeadlines } from "../../../storage/blocks/fetchWithDeadlines.ts";

const SCHEME = "qmimagery";
export const IMAGERY_TILES = `${SCHEME}://tile/{z}/{x}/{y}`;

/** A picture at one zoom below this many is too coarse to help. */
const WALK_UP = 4;
const JPEG_QUALITY = 0.9;
const DEADLINES = { firstByteMs: 15_000, idleMs: 15_000, totalMs: 60_000 };
const MAX_BYTES = 2 * 2 ** 20;

type Bytes = Uint8Array<ArrayBuffer>;
/** Answers no bytes where there is no image. */
type ReadImage = (z: number, x: number, y: number) => Promise<Bytes>;

/** The tile, or the part of its nearest parent that holds an image; without any, the tile's own empty answer. */
async function walkUpTile(z: number, x: number, y: number, read: ReadImage): Promise<Bytes> {
  const own = await read(z, x, y);
  if (own.length > 0) return own;
  for (let k = 1; k <= Math.min(WALK_UP, z); k++) {
    const parent = await read(z - k, x >> k, y >> k);
    if (parent.length > 0) return cutOut(parent, k, x, y);
  }
  return own;
}

async function cutOut(parent: Bytes, k: number, x: number, y: number): Promise<Bytes> {
  const image = await createImageBitmap(new Blob([parent]));
  const { width } = image;
  const side = width >> k;
  const canvas = new OffscreenCanvas(width, width);
  const column = x % 2 ** k;
  const row = y % 2 ** k;
  canvas.getContext("2d")?.drawImage(image, column * side, row * side, side, side, 0, 0, width, width);
  image.close();
  const blob = await canvas.convertToBlob({ type: "image/jpeg", quality: JPEG_QUALITY });
  return new Uint8Array(await blob.arrayBuffer());
}

const answer: AddProtocolAction = async ({ url }, { signal }) => {
  const [z = 0, x = 0, y = 0] = url.split("/").slice(-3).map(Number);
  const read: ReadImage = async (tz, tx, ty) => {
    const address = `${IMAGERY_ROOT}/tile/${tz}/${tx}/${ty}`;
    const { status, ok, bytes } = await fetchWithDeadlines(address, signal, DEADLINES, { maxBytes: MAX_BYTES });
    if (ok && bytes) return bytes;
    // Not taken here; anything else is tried again.
    if (status === 404 || status === 204) return new Uint8Array();
    throw new Error(`imagery ${tz}/${tx}/${ty}: HTTP ${status}`);
  };
  const bytes = await walkUpTile(z, x, y, read);
  return { data: bytes.buffer };
};

export function serveImagery(): void {
  addProtocol(SCHEME, answer);
}

// Draws a photo upright in two sizes. Only its picture goes on: not the position, time and camera that the file told of.
import type { EncodedPhoto, PhotoCrop } from "../../storage/photos/photoMessages.ts";

const FULL_PX = 2048;
const THUMB_PX = 400;
const QUALITIES = [0.85, 0.7, 0.55] as const;
/** The backend takes no more than 2 MiB. */
const FULL_MAX_BYTES = 1_900_000;
const FILE_MAX_BYTES = 100_000_000;

const WHOLE: PhotoCrop = { left: 0, top: 0, width: 1, height: 1 };

/** Fails for what is no picture. */
export async function encodePhoto(file: Blob, crop: PhotoCrop | null): Promise<EncodedPhoto> {
  if (file.size > FILE_MAX_BYTES) throw new Error("The file is too large for a photo");
  const picture = await createImageBitmap(file, { imageOrientation: "from-image" });
  try {
    const full = drawn(picture, crop ?? WHOLE, FULL_PX);
    let f = await jpegOf(full, QUALITIES[0]);
    for (const quality of QUALITIES.slice(1)) if (f.size > FULL_MAX_BYTES) f = await jpegOf(full, quality);
    const t = await jpegOf(drawn(full, WHOLE, THUMB_PX), QUALITIES[0]);
    const isResized = full.width < picture.width || full.height < picture.height;
    return { f, t, fits: f.size <= FULL_MAX_BYTES, isResized };
  } finally {
    picture.close();
  }
}

/** At most `mostPx` long and wide, never larger than it is. */
function drawn(source: ImageBitmap | OffscreenCanvas, crop: PhotoCrop, mostPx: number): OffscreenCanvas {
  const [width, height] = [source.width * crop.width, source.height * crop.height];
  const scale = Math.min(1, mostPx / Math.max(width, height));
  const canvas = new OffscreenCanvas(Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale)));
  const context = canvas.getContext("2d");
  if (!context) throw new Error("No canvas here");
  context.imageSmoothingQuality = "high";
  // What is transparent would become black.
  context.fillStyle = "#fff";
  context.fillRect(0, 0, canvas.width, canvas.height);
  const [left, top] = [source.width * crop.left, source.height * crop.top];
  context.drawImage(source, left, top, width, height, 0, 0, canvas.width, canvas.height);
  return canvas;
}

const jpegOf = (canvas: OffscreenCanvas, quality: number) => canvas.convertToBlob({ type: "image/jpeg", quality });

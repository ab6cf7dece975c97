// PNG and WebP bytes to pixels that are exactly those stored: texels carry numbers, which no colour profile and no
// premultiplied alpha may touch.

export interface DecodedImage {
  readonly width: number;
  readonly height: number;
  /** Red, green, blue and alpha, row by row from the top. */
  readonly rgba: Uint8Array<ArrayBuffer>;
}

const WEBP = [82, 73, 70, 70, -1, -1, -1, -1, 87, 69, 66, 80];

export function isWebP(bytes: Uint8Array): boolean {
  return bytes.length > WEBP.length && WEBP.every((byte, i) => byte < 0 || bytes[i] === byte);
}

export async function decodeImage(bytes: Uint8Array<ArrayBuffer>): Promise<DecodedImage> {
  const type = isWebP(bytes) ? "image/webp" : "image/png";
  if (typeof ImageDecoder === "undefined") return decodeImageOnCanvas(bytes, type);
  const decoder = new ImageDecoder({ data: bytes, type, colorSpaceConversion: "none" });
  try {
    const { image } = await decoder.decode();
    try {
      return { width: image.displayWidth, height: image.displayHeight, rgba: await pixelsOf(image) };
    } finally {
      image.close();
    }
  } finally {
    decoder.close();
  }
}

/** Asked for another order of colours than its own, the browser premultiplies on the way. */
async function pixelsOf(image: VideoFrame): Promise<Uint8Array<ArrayBuffer>> {
  const rgba = new Uint8Array(image.displayWidth * image.displayHeight * 4);
  const isTurned = image.format === "BGRA" || image.format === "BGRX";
  await image.copyTo(rgba, isTurned ? {} : { format: "RGBA" });
  if (!isTurned) return rgba;
  const words = new Uint32Array(rgba.buffer);
  const opaque = image.format === "BGRX" ? 0xff000000 : 0;
  for (let i = 0; i < words.length; i += 1) {
    const word = words[i] as number;
    words[i] = opaque | (word & 0xff00ff00) | ((word >>> 16) & 255) | ((word & 255) << 16);
  }
  return rgba;
}

/** Only where the platform has no decoder: a canvas premultiplies, and changes the colours of pale pixels. */
async function decodeImageOnCanvas(bytes: Uint8Array<ArrayBuffer>, type: string): Promise<DecodedImage> {
  const bitmap = await createImageBitmap(new Blob([bytes], { type }), {
    premultiplyAlpha: "none",
    colorSpaceConversion: "none",
  });
  try {
    const { width, height } = bitmap;
    const context = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true });
    if (!context) throw new Error("no canvas to decode an image on");
    context.drawImage(bitmap, 0, 0);
    const { data } = context.getImageData(0, 0, width, height, { colorSpace: "srgb" });
    return { width, height, rgba: new Uint8Array(data.buffer) };
  } finally {
    bitmap.close();
  }
}

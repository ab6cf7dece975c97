// A page that decodes images as the product's workers do.
import { decodeImage } from "../../../workers/common/decodeImage.ts";

const images = {
  async decode(bytes: readonly number[]): Promise<readonly number[]> {
    const { width, height, rgba } = await decodeImage(Uint8Array.from(bytes));
    return [width, height, ...rgba];
  },
  /** One colour all over. */
  async webp(colour: string): Promise<number[]> {
    const canvas = new OffscreenCanvas(3, 2);
    const context = canvas.getContext("2d");
    if (!context) throw new Error("no canvas");
    context.fillStyle = colour;
    context.fillRect(0, 0, 3, 2);
    const blob = await canvas.convertToBlob({ type: "image/webp", quality: 1 });
    return [...new Uint8Array(await blob.arrayBuffer())];
  },
};

declare global {
  interface Window {
    images: typeof images;
  }
}
window.images = images;

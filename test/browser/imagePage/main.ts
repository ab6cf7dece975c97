// A page that decodes images as the product's workers do, and draws those of the chart's marks.
import { barbedArrowImage, markerImage } from "../../../page/chart/overlays/markerImages.ts";
import { decodeImage } from "../../../workers/chartData/decodeImage.ts";

/** A letter for each pixel: "#" ink, "o" casing, " " nothing, and a dot where they mix. */
function letters({ width, height, data }: ImageData): string[] {
  const letter = (_: unknown, at: number) => {
    const [red = 0, green = 0, , alpha = 0] = data.subarray(4 * at, 4 * at + 4);
    if (alpha === 0) return " ";
    if (alpha < 255) return ".";
    return red === 255 && green === 255 ? "o" : red === 255 && green === 0 ? "#" : ".";
  };
  const all = Array.from({ length: width * height }, letter);
  return Array.from({ length: height }, (_, row) => all.slice(row * width, (row + 1) * width).join(""));
}

const images = {
  barbedArrow: (ratio: number) => letters(barbedArrowImage("#ff0000", "#ffffff", ratio)),
  marker: (shape: "tile" | "arrow" | "dot") => letters(markerImage(shape, "#ff0000")),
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

// A page that decodes images and makes photos ready as the product's workers do, and draws those of the chart's marks.
import { barbedArrowImage, markerImage } from "../../../page/chart/overlays/markerImages.ts";
import { photoEncoder } from "../../../page/model/photos/photoEncoder.ts";
import { decodeImage } from "../../../workers/chartData/decodeImage.ts";
import { encodePhoto } from "../../../workers/photo/encodePhoto.ts";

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

let large = new Blob();

const images = {
  barbedArrow: (ratio: number) => letters(barbedArrowImage("#ff0000", "#ffffff", ratio)),
  marker: (shape: "tile" | "arrow" | "dot") => letters(markerImage(shape, "#ff0000")),
  async decode(bytes: readonly number[]): Promise<readonly number[]> {
    const { width, height, rgba } = await decodeImage(Uint8Array.from(bytes));
    return [width, height, ...rgba];
  },
  /** Red on the left, blue on the right. */
  async jpeg(width: number, height: number): Promise<number[]> {
    const canvas = new OffscreenCanvas(width, height);
    const context = canvas.getContext("2d");
    if (!context) throw new Error("no canvas");
    context.fillStyle = "#ff0000";
    context.fillRect(0, 0, width, height);
    context.fillStyle = "#0000ff";
    context.fillRect(width / 2, 0, width / 2, height);
    const blob = await canvas.convertToBlob({ type: "image/jpeg" });
    return [...new Uint8Array(await blob.arrayBuffer())];
  },
  /** Both sizes, with the colour in the middle of the upper edge. */
  async photo(file: readonly number[]) {
    const { f, t, fits } = await encodePhoto(new Blob([Uint8Array.from(file)]), null);
    const sizes = await Promise.all(
      [f, t].map(async (photo) => {
        const picture = await createImageBitmap(photo);
        const { width, height } = picture;
        const context = new OffscreenCanvas(width, height).getContext("2d");
        context?.drawImage(picture, 0, 0);
        const [red = 0, , blue = 0] = context?.getImageData(width / 2, 0, 1, 1).data ?? [];
        const bytes = [...new Uint8Array(await photo.arrayBuffer())];
        return { width, height, top: red > blue ? "red" : "blue", bytes };
      }),
    );
    return { sizes, fits };
  },
  /** A picture with something in it everywhere, for `longestWait`. */
  async keepLarge(width: number, height: number): Promise<void> {
    const canvas = new OffscreenCanvas(width, height);
    const context = canvas.getContext("2d");
    if (!context) throw new Error("no canvas");
    for (let i = 0; i < 4000; i += 1) {
      context.fillStyle = `hsl(${(i * 47) % 360} 60% ${20 + (i % 60)}%)`;
      context.fillRect((i * 97) % width, (i * 61) % height, 300, 200);
    }
    large = await canvas.convertToBlob({ type: "image/jpeg", quality: 0.95 });
  },
  /** The longest time that the page did nothing else while the large picture was made ready. */
  async longestWait(where: "worker" | "page"): Promise<number> {
    let longest = 0;
    let last = performance.now();
    const { port1, port2 } = new MessageChannel();
    const beat = () => {
      const now = performance.now();
      longest = Math.max(longest, now - last);
      last = now;
      port2.postMessage(null);
    };
    port1.onmessage = beat;
    beat();
    await (where === "worker" ? photoEncoder.encode(large) : encodePhoto(large, null));
    port1.close();
    return longest;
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

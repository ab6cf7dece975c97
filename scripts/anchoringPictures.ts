// Draws the pictures of the anchoring's help anew. To be run after a change of their drawings or colours.
import { writeFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { chromium as playwright } from "playwright-core";
import { windowlessChromium } from "./chromium.ts";
import { LOOKS, paletteOf, THEMES } from "./pictures/palette.ts";
import { HEIGHT, patterns, WIDTH } from "./pictures/shapes.ts";
import { SUBJECTS } from "./pictures/subjects.ts";

/**
 * The drawings are put together here as SVG text, and a browser page paints each one onto a canvas
 * and encodes it as WebP at this quality. Each subject gives one picture for every pair of look
 * and theme, written over the one of before.
 */
const QUALITY = 0.82;

const browser = await playwright.launch({ executablePath: windowlessChromium(), args: ["--no-sandbox"] });
const page = await browser.newPage();
for (const [subject, draw] of Object.entries(SUBJECTS)) {
  for (const look of LOOKS) {
    for (const theme of THEMES) {
      const palette = paletteOf(look, theme);
      const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${WIDTH}" height="${HEIGHT}">${patterns(palette)}${draw(palette)}</svg>`;
      const picture = await page.evaluate(
        async ([source, quality]) => {
          const image = new Image();
          image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(source)}`;
          // Drawing an image that is not loaded yet would leave the canvas empty.
          await image.decode();
          const canvas = document.createElement("canvas");
          canvas.width = image.width;
          canvas.height = image.height;
          canvas.getContext("2d")?.drawImage(image, 0, 0);
          // Only the base64 text after the comma goes back to Node, which turns it into bytes.
          return canvas.toDataURL("image/webp", quality).split(",")[1] ?? "";
        },
        [svg, QUALITY] as const,
      );
      // Found from this script's own place, so the working directory does not matter. The folder
      // must exist already.
      const file = `../page/screens/anchorHelp/pictures/${subject}-${look}-${theme}.webp`;
      writeFileSync(fileURLToPath(new URL(file, import.meta.url)), Buffer.from(picture, "base64"));
    }
  }
}
await browser.close();

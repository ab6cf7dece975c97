/*
 * Encodes made-up pixels with encodePng and takes the PNG apart by hand: the signature, each
 * chunk's length and checksum, the header, and the inflated rows against the pixels that went in.
 */
import { crc32, inflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { encodePng } from "./heatImage.ts";

test("the picture of a heat map is a PNG of its very pixels", async () => {
  const [width, height] = [300, 200];
  const pixels = Uint8ClampedArray.from({ length: 4 * width * height }, (_, at) => (at * at) >> 7);
  const png = Buffer.from(await encodePng(pixels, width, height));
  expect(png.subarray(0, 8).toString("latin1")).toBe("\x89PNG\r\n\x1a\n");
  const chunks = new Map<string, Buffer>();
  for (let at = 8; at < png.length; ) {
    // A chunk is a four-byte length, a four-byte type, the data and a four-byte checksum. The
    // length counts the data alone, while the checksum covers type and data.
    const end = at + 8 + png.readUInt32BE(at);
    expect(png.readUInt32BE(end)).toBe(crc32(png.subarray(at + 4, end)));
    chunks.set(png.toString("latin1", at + 4, at + 8), png.subarray(at + 8, end));
    at = end + 4;
  }
  expect([...chunks.keys()]).toEqual(["IHDR", "IDAT", "IEND"]);
  // Eight bits for each of red, green, blue and alpha.
  expect(chunks.get("IHDR")?.toString("hex")).toBe("0000012c000000c80806000000");
  const rows = inflateSync(chunks.get("IDAT") ?? "");
  // Each row starts with a filter byte, so 300 pixels take 1201 bytes; the 0 expected below means
  // an unfiltered row.
  const row = (y: number) => [...rows.subarray(y * (4 * width + 1), (y + 1) * (4 * width + 1))];
  for (const y of [0, 1, height - 1]) {
    expect(row(y)).toEqual([0, ...pixels.subarray(4 * width * y, 4 * width * (y + 1))]);
  }
  expect(rows.length).toBe((4 * width + 1) * height);
});

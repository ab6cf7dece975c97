// Tiles carry numbers in their colours: a real browser must give them back as they were stored.
import { crc32, deflateSync } from "node:zlib";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { BuiltPage, UNHURRIED } from "./builtPage.ts";
import type {} from "./imagePage/main.ts";

/**
 * Builds picture files byte by byte in Node, passes them to functions on window.images in one
 * shared browser page, and compares the numbers that come back. The PNG writer feeds the decoding
 * test. The JPEG helpers put a metadata segment into a picture that the browser encoded, and later
 * list the segments of the results. The marks are compared as rows of characters, where "#" is
 * ink. The page is opened before the tests and reused by them, so nothing here may navigate it
 * away.
 */
const built = new BuiltPage([UNHURRIED]);
let page: Page;

beforeAll(async () => {
  await built.start("imagePage");
  page = await (await built.visitor()).newPage();
  await page.goto(built.served.address);
});
afterAll(() => built.stop());

/** With transparency, each row unfiltered. */
function png(width: number, rgba: readonly number[]): number[] {
  const height = rgba.length / 4 / width;
  // The checksum covers the type and the data but not the length, so both numbers are written into
  // one buffer and then laid around the body.
  const chunk = (type: string, data: Uint8Array) => {
    const body = Buffer.concat([Buffer.from(type, "latin1"), data]);
    const ends = Buffer.alloc(8);
    ends.writeUInt32BE(data.length, 0);
    ends.writeUInt32BE(crc32(body), 4);
    return [...ends.subarray(0, 4), ...body, ...ends.subarray(4)];
  };
  const head = Buffer.alloc(13);
  head.writeUInt32BE(width, 0);
  head.writeUInt32BE(height, 4);
  head.set([8, 6], 8);
  // A row starts with its filter byte, 0 for none. At width 3 the second row takes the values 12
  // to 23.
  const rows = Array.from({ length: height }, (_, y) => [0, ...rgba.slice(4 * width * y, 4 * width * (y + 1))]);
  return [
    ...[0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a],
    ...chunk("IHDR", head),
    ...chunk("IDAT", deflateSync(Buffer.from(rows.flat()))),
    ...chunk("IEND", new Uint8Array()),
  ];
}

test("colours keep their numbers, however pale the texel", async () => {
  // Two rows of three texels with alpha 0, 1, 100, 247, 255 and 128. Colours multiplied by their
  // alpha on the way could not come back: at alpha 1 the 200, 13, 77 would be rounded away.
  const rgba = [1, 2, 3, 0, 200, 13, 77, 1, 255, 128, 3, 100, 0, 255, 9, 247, 12, 34, 56, 255, 7, 7, 7, 128];
  const decode = (bytes: readonly number[]) => page.evaluate((given) => window.images.decode(given), bytes);
  expect(await decode(png(3, rgba))).toEqual([3, 2, ...rgba]);
  const webp = await page.evaluate(() => window.images.webp("#0c2238"));
  expect(await decode(webp)).toEqual([3, 2, ...Array.from({ length: 6 }, () => [12, 34, 56, 255]).flat()]);
  await expect(decode([1, 2, 3])).rejects.toThrow();
});

const isWithin = (rows: readonly string[]) =>
  ![...(rows[0] ?? ""), ...(rows.at(-1) ?? ""), ...rows.flatMap((row) => [row[0], row.at(-1)])].includes("#");

test("marks point up, stand in the middle of their pictures and are cut off nowhere", async () => {
  const arrows = await page.evaluate(() => [1, 2, 3].map((ratio) => window.images.barbedArrow(ratio)));
  expect(arrows.map((rows) => [rows[0]?.length, rows.length])).toEqual([
    [16, 36],
    [30, 72],
    [46, 108],
  ]);
  const [tile = [], arrow = [], dot = []] = await page.evaluate(() =>
    (["tile", "arrow", "dot"] as const).map((shape) => window.images.marker(shape)),
  );
  for (const rows of [...arrows, tile, arrow, dot]) {
    expect(isWithin(rows)).toBe(true);
    const ink = (row: string) => row.replace(/[^#]/g, " ");
    // Only ink is compared, since halo characters may differ. A row equals its own mirror image
    // only when its ink is centred.
    expect(rows.map((row) => ink([...row].reverse().join("")))).toEqual(rows.map(ink));
  }
  for (const rows of [...arrows, arrow]) expect(rows.find((row) => row.includes("#"))).toMatch(/^[^#]*##[^#]*$/);
  expect(tile[tile.length / 2]).toMatch(/^o+#+o+#+o+$/);
  expect(dot[dot.length / 2]).toMatch(/^ *\.*#+\.* *$/);
});

/** As a camera that was held upright writes it, which knows where it was: 38° 42' 30" N 20° 43' 12" E. */
function cameraFile(jpeg: readonly number[]): number[] {
  const number = (value: number, bytes: number) => Array.from({ length: bytes }, (_, i) => (value >> (8 * i)) & 255);
  const field = (tag: number, type: number, count: number, value: number) => [
    ...[...number(tag, 2), ...number(type, 2)],
    ...[...number(count, 4), ...number(value, 4)],
  ];
  // Offsets count from "II", after the six bytes of "Exif". Header 8 and first directory 2 + 2 *
  // 12 + 4 make 38; the second directory, 2 + 4 * 12 + 4, ends at 92. Longitude follows 24 bytes
  // later, after three fractions of 8 bytes.
  const [gps, degrees] = [38, 92];
  const exif = [
    ...[...Buffer.from("Exif\0\0II*\0", "latin1"), ...number(8, 4)],
    ...[...number(2, 2), ...field(0x112, 3, 1, 6), ...field(0x8825, 4, 1, gps), ...number(0, 4)],
    ...[...number(4, 2), ...field(1, 2, 2, "N".charCodeAt(0)), ...field(2, 5, 3, degrees)],
    ...[...field(3, 2, 2, "E".charCodeAt(0)), ...field(4, 5, 3, degrees + 24), ...number(0, 4)],
    ...[38, 42, 30, 20, 43, 12].flatMap((value) => [...number(value, 4), ...number(1, 4)]),
  ];
  // The length counts its own two bytes: 146 bytes of content give 148.
  const length = exif.length + 2;
  return [...jpeg.slice(0, 2), 0xff, 0xe1, length >> 8, length & 255, ...exif, ...jpeg.slice(2)];
}

/** Of the segments before the picture itself. */
function markersOf(jpeg: readonly number[]): number[] {
  const markers: number[] = [];
  for (let at = 2; jpeg[at] === 0xff && jpeg[at + 1] !== 0xda; ) {
    markers.push(jpeg[at + 1] ?? 0);
    // Two bytes of marker, then the length, which includes itself: a segment of length 148 moves
    // on by 150.
    at += 2 + 256 * (jpeg[at + 2] ?? 0) + (jpeg[at + 3] ?? 0);
  }
  return markers;
}

test("a photo lies upright in two sizes, and tells nobody where it was taken", async () => {
  const file = cameraFile(await page.evaluate(() => window.images.jpeg(3000, 1500)));
  // Proves that the segment went in; without it the last check could pass on a file that never
  // held a place.
  expect(markersOf(file)).toContain(0xe1);
  const { sizes, fits } = await page.evaluate((given) => window.images.photo(given), file);
  expect(fits).toBe(true);
  expect(sizes.map(({ width, height, top }) => [width, height, top])).toEqual([
    [1024, 2048, "red"],
    [200, 400, "red"],
  ]);
  // What programs write about a picture stands in segments of their own: only the header and the colours are left.
  const said = sizes.flatMap(({ bytes }) => markersOf(bytes)).filter((marker) => marker >= 0xe0);
  expect(said.filter((marker) => marker !== 0xe0 && marker !== 0xe2)).toEqual([]);
  await expect(page.evaluate(() => window.images.photo([1, 2, 3]))).rejects.toThrow();
});

/*
 * Builds small films and pictures byte by byte, with MEDIA as content to survive and PLACE as the
 * text to remove. Films go through videoWithoutPlace, pictures through photoMetadataPatches and
 * patched. The result is decoded as Latin-1, one character per byte, so a text search shows what
 * is left and where, and text length equals file size.
 */
import { expect, test } from "vitest";
import { crc32 } from "../../../../src/crc32.ts";
import { box, type FilmPart, joined, track, u32 } from "../../../../test/made/madeFilm.ts";
import { patched } from "./filePatch.ts";
import { photoMetadataPatches } from "./photoMetadata.ts";
import { isFilm, videoWithoutPlace } from "./videoWithoutPlace.ts";

/**
 * Twelve bytes. The WebP sample writes this length as a number and the JPEG sample as 14, with its
 * own two bytes, so both depend on it.
 */
const PLACE = "+38.7+020.7/";
/**
 * Eighteen bytes, a length the WebP sample also writes out.
 */
const MEDIA = "the picture itself";

const u16 = (value: number) => u32(value).slice(2);
const fileOf = (name: string, ...parts: readonly FilmPart[]) => new File([joined(...parts)], name);
const textOf = async (file: File | null) => (file ? new TextDecoder("latin1").decode(await file.arrayBuffer()) : null);

/** One sample of `size` bytes at `at`. */
const table = (at: number, size: number) =>
  joined(
    box("stsz", u32(0), u32(size), u32(1)),
    box("stsc", u32(0), u32(1), u32(1), u32(1), u32(1)),
    box("stco", u32(0), u32(1), u32(at)),
  );
const data = box("mdat", MEDIA, PLACE);
/**
 * In the row that uses it, 12 bytes of ftyp, 8 of free and 8 of mdat header come before MEDIA, so
 * PLACE lies at 46.
 */
const placed = track("meta", table(28 + MEDIA.length, PLACE.length));
/**
 * This offset need not be right: the samples of a picture track are not looked up.
 */
const film = track("vide", table(24, MEDIA.length));

test.each([
  ["words of the film", [box("moov", box("mvhd", "mv"), film, box("udta", PLACE)), box("mdat", MEDIA)]],
  ["words of a track", [box("moov", box("trak", box("udta", PLACE), film.subarray(8))), box("mdat", MEDIA)]],
  ["a box beside it", [box("moov", film), box("uuid", PLACE), box("mdat", MEDIA)]],
  ["a track of its own", [box("ftyp", "isom"), box("free"), data, box("moov", film, placed)]],
])("an MP4 film loses the place in %s, and nothing moves", async (_, parts) => {
  const before = fileOf("a.mp4", ...parts);
  const after = await videoWithoutPlace(before);
  const text = await textOf(after);
  expect([text?.includes(PLACE), text?.indexOf(MEDIA), after?.size]).toEqual([
    false,
    (await textOf(before))?.indexOf(MEDIA),
    before.size,
  ]);
});

test("an MP4 film that needs no change is the file itself, and one that nobody can vouch for is not sent", async () => {
  const clean = fileOf("a.mp4", box("moov", film), box("mdat", MEDIA));
  // Identity, not equality: without patches no new file is made.
  expect(await videoWithoutPlace(clean)).toBe(clean);
  // In order: two movies, a compressed movie, an extra track beside fragments, an extra track
  // whose samples lie outside mdat, and bytes that are no film.
  for (const parts of [
    [box("moov", film), box("moov", film)],
    [box("moov", box("cmov", "z"))],
    [box("moov", film, placed), box("moof", box("mfhd"))],
    [box("moov", film, placed), box("mdat", "x")],
    ["no film at all, in no format that is known"],
  ]) {
    expect(await videoWithoutPlace(fileOf("a.mp4", ...parts))).toBeNull();
  }
});

const element = (id: readonly number[], ...parts: readonly FilmPart[]) => {
  const body = joined(...parts);
  // The size takes two bytes, marked by 0x40, so a body must stay below 16383 bytes; that value
  // itself would mean an unknown size.
  return joined([...id], [0x40 | (body.length >> 8), body.length & 255], body);
};
/**
 * Eight size bytes with every value bit set, which means that the end is not known.
 */
const LIVE = [0x01, 255, 255, 255, 255, 255, 255, 255];
const header = element([0x1a, 0x45, 0xdf, 0xa3], "webm");
/**
 * Kind 1 is picture, 2 is sound and 17 is subtitles.
 */
const tracks = (kind: number) => element([0x16, 0x54, 0xae, 0x6b], element([0xae], element([0x83], [kind])));
/**
 * Without a size, its end has to be found from the first element that cannot belong to a cluster,
 * here the tags.
 */
const cluster = joined([0x1f, 0x43, 0xb6, 0x75], LIVE, element([0xe7], [0]), element([0xa3], MEDIA));
const tags = element([0x12, 0x54, 0xc3, 0x67], PLACE);
const live = (...parts: readonly FilmPart[]) => fileOf("a.webm", header, [0x18, 0x53, 0x80, 0x67], LIVE, ...parts);

test("a film is known whatever its name says, and a phone's picture is none", async () => {
  const films = [fileOf("a.jpg", box("ftyp", "isom"), box("moov", film)), live(tracks(1), cluster)];
  const pictures = [fileOf("a.heic", heic()), fileOf("a.gif", gif())];
  expect(await Promise.all([...films, ...pictures].map(isFilm))).toEqual([true, true, false, false]);
});

test("a WebM film loses its tags, also one that was written live; unknown pieces and subtitles refuse it", async () => {
  const film = live(tracks(1), cluster, tags);
  const text = await textOf(await videoWithoutPlace(film));
  expect([text?.includes(PLACE), text?.includes(MEDIA), text?.length]).toEqual([false, true, film.size]);
  const clean = live(tracks(2), cluster);
  expect(await videoWithoutPlace(clean)).toBe(clean);
  expect(await videoWithoutPlace(live(tracks(17), cluster))).toBeNull();
  // This id is on no list, so the film is refused instead of being passed on with it.
  expect(await videoWithoutPlace(live(tracks(1), element([0x12, 0x34, 0x56, 0x78], "?")))).toBeNull();
});

const chunk = (type: string, text: string) => {
  const body = joined(type, text);
  // The checksum covers type and text, not the length.
  return joined(u32(text.length), body, u32(crc32(body)));
};
const item = (id: number, type: string) => box("infe", [2, 0, 0, 0], u16(id), u16(0), type);
/** A phone's picture whose item 2 tells the place. */
const heic = () => {
  // Called twice, because the offset it stores depends on its own length. The offset always takes
  // four bytes, so the length found with 0 holds for the real one.
  const meta = (at: number) =>
    box(
      "meta",
      u32(0),
      box("iinf", u32(0), u16(2), item(1, "hvc1"), item(2, "Exif")),
      box("iloc", u32(0), [0x44, 0], u16(1), u16(2), u16(0), u16(1), u32(at), u32(PLACE.length)),
    );
  const picture = box("mdat", MEDIA, PLACE);
  // PLACE stands in item 2 and again in a box of its own, so both ways of removal are tested.
  return joined(box("ftyp", "heic"), meta(12 + meta(0).length + 8 + MEDIA.length), picture, box("mpvd", PLACE));
};
/** Words are read as pieces: each begins with its length. */
const gif = () => {
  const xmp = joined([11], "XMP DataXMP", [PLACE.length], PLACE, [0]);
  const loop = joined([0x21, 0xff, 11], "NETSCAPE2.0", [3, 1, 0, 0, 0]);
  // "colour" is six bytes, just the two-colour table that 0x80 announces.
  const frame = joined([0x2c], u32(0), u32(1), [0x80], "colour", [8, MEDIA.length], MEDIA, [0]);
  const size = joined(u32(0), [0x80, 0, 0], "colour");
  const comment = joined([0x21, 0xfe, PLACE.length], PLACE, [0]);
  // Comment and XMP stand between two frames, so reading must go on correctly after each.
  return joined("GIF89a", size, loop, frame, comment, [0x21, 0xff], xmp, frame, [0x3b]);
};

test.each([
  ["PNG", joined([0x89], "PNG\r\n\u001a\n", chunk("IDAT", MEDIA), chunk("caBX", PLACE), chunk("IEND", ""), PLACE)],
  ["WebP", joined("RIFF", u32(0), "WEBP", "VP8 ", [18, 0, 0, 0], MEDIA, "EXIF", [12, 0, 0, 0], PLACE)],
  ["JPEG", joined([0xff, 0xd8, 0xff, 0xe1], u16(14), PLACE, [0xff, 0xda], MEDIA)],
  ["HEIC", heic()],
  ["GIF", gif()],
])("a %s picture that goes as it was picked loses its place", async (_, bytes) => {
  // The name has no extension; the format is told from the bytes alone.
  const file = new File([bytes], "a");
  const text = await textOf(patched(file, await photoMetadataPatches(file)));
  expect([text?.includes(PLACE), text?.includes(MEDIA), text?.length]).toEqual([false, true, file.size]);
});

/*
 * Checks the written form of a message in both directions: text and files come back as they went
 * in, and whatever breaks the form comes back whole as plain text. The other cases cover the
 * one-line wording for messages without text and the limits on what may be written.
 */
import { expect, test } from "vitest";
import { bodyOk, bodyPreview, bodyWithFiles, type ChatFile, parseBody } from "./chatBody.ts";

const file = (ext: string, parts?: number): ChatFile => ({
  uploader: "aaaaaaaa-0000-4000-8000-000000000000",
  id: "bbbbbbbb-0000-4000-8000-000000000000",
  ...{ ext, size: 12 },
  ...(parts !== undefined && { parts }),
});

test("a body is read as it was written", () => {
  const files = [file("jpg"), file("mp4", 3)];
  const body = bodyWithFiles("Look\nthere", files) ?? "";
  expect(parseBody(body)).toEqual({ text: "Look\nthere", files });
  // Each breaks one condition: five files where four are the most, an extension without a media
  // type, a changed separator, and a trailing space, which splits off an empty last reference. One
  // unreadable reference turns the whole body into text.
  const texts = [
    bodyWithFiles(
      "five",
      Array.from({ length: 5 }, () => file("jpg")),
    ) ?? "",
    body.replace(".jpg", ".exe"),
    body.replace("\n\u2063", " \u2063"),
    `${body} `,
  ];
  for (const text of texts) expect(parseBody(text)).toEqual({ text, files: [] });
  // What names the files counts as well.
  expect(bodyWithFiles("x".repeat(950), files)).toBeNull();
});

test.each([
  [["jpg"], "Photo"],
  [["jpg", "png"], "2 photos"],
  [["mov"], "Video"],
  [["mov", "webm"], "2 videos"],
  [["mov", "jpg", "jpg"], "3 attachments"],
])("%j without words is called %s", (kinds, words) => {
  expect(
    bodyPreview(
      bodyWithFiles(
        "",
        kinds.map((ext) => file(ext)),
      ) ?? "",
    ),
  ).toBe(words);
});

// A wave is one code point but two UTF-16 units: 1000 of them have length 2000 and pass by the
// code point count, while 1001 have length 2002 and fail before any counting.
test.each([
  ["🌊".repeat(1000), true],
  ["🌊".repeat(1001), false],
  [" \n ", false],
  [7, false],
])("what may be written: case %#", (body, may) => {
  expect(bodyOk(body)).toBe(may);
});

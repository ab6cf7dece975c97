/*
 * Puts malformed UTF-8 into the first feature's name and checks both the mended name and the
 * feature after it. The raw bytes are spliced between two encoded halves of a JSON text, since no
 * string could carry them.
 */
import { expect, test } from "vitest";
import { joinedBytes, utf8 } from "../../bytes.ts";
import { decodeTile } from "./productTile.ts";

const isName = (feature: unknown): feature is string => typeof feature === "string";
const named = (...name: number[]) => {
  const [before, after] = ['{"type":"FeatureCollection","features":["Fårö ', '","next"]}'].map((text) => utf8(text));
  return joinedBytes([before ?? new Uint8Array(), Uint8Array.from(name), after ?? new Uint8Array()]);
};

// The lead e0 is refused because of its second byte, so its two followers stand alone and three
// replacements result; e2 82 breaks off and gives one.
test.each([
  ["a character whose end is missing", [0xc3], "\ufffd"],
  ["a long one that breaks off", [0xe2, 0x82], "\ufffd"],
  ["a byte that begins none", [0xe5, 0x41], "\ufffdA"],
  ["a stray end", [0x80], "\ufffd"],
  ["a wrong byte that makes a quote of a letter", [0xe0, 0x80, 0xa2], "\ufffd\ufffd\ufffd"],
  ["nothing wrong", [0xe2, 0x82, 0xac], "€"],
])("a text tile with %s is read, and what follows is itself", (_, bytes, text) => {
  expect(decodeTile(named(...bytes), isName, "json").features).toEqual([`Fårö ${text}`, "next"]);
});

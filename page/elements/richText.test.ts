/*
 * Checks that messages become pieces in which inserted values stay apart from markup, and that
 * only http and https addresses turn into links.
 */
import { expect, test } from "vitest";
import { outsideLink, richText } from "./richText.ts";

/** A text with its templates' values in brackets. */
function flat(pieces: unknown): string {
  if (Array.isArray(pieces)) return pieces.map(flat).join("");
  // A lit template keeps its inserted values under "values"; its fixed markup is left out here.
  const isTemplate = typeof pieces === "object" && pieces !== null && "values" in pieces;
  return isTemplate ? `[${flat(pieces.values)}]` : String(pieces);
}

test("words from people are values, whatever they look like", () => {
  const email = "<b>{email}</b>";
  const pieces = richText("account.signup.pending", { email });
  // The text is split before values are filled in, so the marks inside the email are not cut out.
  expect(pieces).toEqual(["We sent a confirmation to ", email, ". Open the link in it, then sign in."]);
});

test("marked words are bold, and a number chooses the plural", () => {
  expect(flat(richText("account.disclaimer.lead", {}))).toMatch(/^\[.+\]|.+\[.+\]/);
  expect(flat(richText("chrome.search.onMap", { n: 1 }))).toBe("1 result on the map");
  expect(flat(richText("chrome.search.onMap", { n: 2 }))).toBe("2 results on the map");
});

test("only web addresses become links", () => {
  expect(flat(outsideLink("https://a.example/x", "words"))).toBe("[https://a.example/xwords]");
  for (const address of ["javascript:alert(1)", "data:text/html,x", "a.example", ""]) {
    // The first two parse as URLs but fail on their protocol; the last two do not parse.
    expect(outsideLink(address, "words")).toBe("words");
  }
});

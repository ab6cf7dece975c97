/*
 * Checks that links from the builders read back as the same kind, code and follow flag, and that
 * other texts give null.
 */
import { expect, test } from "vitest";
import { joinLink, liveLinkAddress, personLink, readLinkFragment, readProductLink } from "./productLinks.ts";

// The rows with a changed host need the site root to contain the replaced part: otherwise the link
// stays valid and the row fails.
test.each([
  [joinLink("crew", "a+b/c=&#d é"), { kind: "crew", code: "a+b/c=&#d é", follow: false }],
  [joinLink("friend", "x1"), { kind: "friend", code: "x1", follow: false }],
  [personLink("x1", true), { kind: "person", code: "x1", follow: true }],
  [` ${liveLinkAddress("t")}\n`, { kind: "live", code: "t", follow: false }],
  [liveLinkAddress("t").replace("live.html", "join.html"), null],
  [joinLink("crew", "").toString(), null],
  [joinLink("crew", "x").replace("https://www.", "https://evil."), null],
  [joinLink("crew", "x").replace(".example/", ".example.evil/"), null],
  ["constructor", null],
  ["", null],
])("%s", (text, link) => {
  expect(readProductLink(text)).toEqual(link);
});

test("what follows the # is enough for the application", () => {
  expect(readLinkFragment("#friend=a%2Fb")).toEqual({ kind: "friend", code: "a/b", follow: false });
  // Every object inherits "constructor", so only own keys may count as kinds.
  expect(readLinkFragment("#constructor=1")).toBeNull();
});

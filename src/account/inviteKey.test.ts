/*
 * Feeds `parseInviteKey` what people paste, from the bare key to a whole message, and expects the
 * key in lower case or else the trimmed text.
 */
import { expect, test } from "vitest";
import { parseInviteKey } from "./inviteKey.ts";

const KEY = "0123456789abcdef0123456789abcdef";

// The longer number has 33 digits: no 32 of them stand alone, so the text comes back whole.
// "%E0%A4%A" ends inside an escape, so decoding throws and the raw value is kept.
test.each([
  ["the key", ` ${KEY.toUpperCase()} `, KEY],
  ["a link", `https://a.example/join?x=1&invite=${KEY.toUpperCase()}&y=2`, KEY],
  ["a link's fragment in a message", `Come aboard: https://a.example/#key=${KEY} See you!`, KEY],
  ["a link broken over lines", `https://a.example/?key=${KEY.slice(0, 9)}\n${KEY.slice(9)}`, KEY],
  ["a parameter that holds something else", "https://a.example/?key=ab%20c&x", "ab c"],
  ["a parameter that does not decode", "?key=%E0%A4%A", "%E0%A4%A"],
  ["a message", `Your key (${KEY}).`, KEY],
  ["a message with the key on two lines", `Your key:\n${KEY.slice(0, 20)}\n${KEY.slice(20)}\nBye`, KEY],
  ["a longer number", `${KEY}0`, `${KEY}0`],
  ["no key", "  hello there ", "hello there"],
  ["nothing", " \n", ""],
])("%s", (_, pasted, key) => {
  expect(parseInviteKey(pasted)).toBe(key);
});

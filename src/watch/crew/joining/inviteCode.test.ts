/*
 * Sends crew invites through `encodeCrewInvite` and `decodeCrewInvite`, once by way of a drawn QR
 * picture, and pins the error words for texts that are no code. The tests vary one shared
 * `invite`. Three characters stand for two bytes, so replacing the first three changes the version
 * byte and the inviter's first byte.
 */
import jsQR from "jsqr";
import { create } from "qrcode";
import { describe, expect, test } from "vitest";
import { setLang } from "../../../i18n/index.ts";
import { type CrewInvite, decodeCrewInvite, encodeCrewInvite, fromBase44 } from "./inviteCode.ts";

const invite: CrewInvite = {
  inviter: "0102030405ff",
  secret: "AARBQzMONluMUJxQMD0THd",
  hostKey: "8PHy8_T19vf4-fr7_P3-_w",
  expires: 1_750_000_300_000,
  name: "Ada",
};

test("a code is the same invite when scanned from a picture", () => {
  const longest = { ...invite, name: "ö".repeat(20) };
  const { modules, segments } = create(encodeCrewInvite(longest), { errorCorrectionLevel: "M" });
  expect(segments.map(({ mode }) => mode)).toEqual([{ id: "Alphanumeric", bit: 2, ccBits: [9, 11, 13] }]);

  // Four dots for each module, with a white edge of four modules.
  const size = (modules.size + 8) * 4;
  const dots = new Uint8ClampedArray(size * size * 4).fill(255);
  for (let i = 0; i < size * size; i += 1) {
    const [row, column] = [Math.floor(i / size / 4) - 4, Math.floor((i % size) / 4) - 4];
    const isInside = Math.min(row, column) >= 0 && Math.max(row, column) < modules.size;
    if (isInside && modules.get(row, column)) dots.fill(0, i * 4, i * 4 + 3);
  }
  expect(decodeCrewInvite(jsQR(dots, size, size)?.data ?? "")).toEqual(longest);
});

test("a code may be typed in small letters and in groups", () => {
  // The code keeps whole seconds, so the extra 999 ms are gone after decoding.
  const code = encodeCrewInvite({ ...invite, expires: invite.expires + 999 });
  const typed = code.toLowerCase().replace(/.{5}/g, "$& \n");
  expect(decodeCrewInvite(typed)).toEqual(invite);
});

// Without a name there are 44 bytes, 22 × 3 = 66 characters. In the last case é takes two bytes
// and 39 + 2 > 40, so the name ends before it and the final a is dropped too.
test.each([
  ["", "", 66],
  ["a".repeat(41), "a".repeat(40), 126],
  [`${"a".repeat(39)}éa`, "a".repeat(39), 125],
])("the name %s goes as %s", (name, short, length) => {
  const code = encodeCrewInvite({ ...invite, name });
  expect([code.length, decodeCrewInvite(code).name]).toEqual([length, short]);
});

// The texts fail at different steps: `ABCD` by its length, `:::` because 85183 is over 65535, `::`
// because 1935 is over 255, the added `00` as a byte left over after the name, and the cut code
// inside its expiry.
describe("a text that is no code", () => {
  const code = encodeCrewInvite({ ...invite, name: "" });
  const notValid = "That code is not valid";
  const notAnInvite = "That code is not a Quillomarn crew invite";
  test.each([
    ["ABCD", notValid],
    ["AB#", notValid],
    [":::", notValid],
    ["::", notValid],
    [`${code}00`, notValid],
    [code.slice(0, -3), notValid],
    // Its first byte is 36.
    [`LX4${code.slice(3)}`, notAnInvite],
    ["", notAnInvite],
  ])("%s", (text, words) => {
    expect(() => decodeCrewInvite(text)).toThrow(words);
  });

  test("its words are in the shown language", () => {
    setLang("xx");
    expect(() => decodeCrewInvite("AB#")).toThrow("[Thát çödé");
    setLang("en");
  });

  test("the lowest bits of its version are free", () => {
    // `1G4` is 1 + 16 × 44 + 4 × 1936 = 8449, the bytes 33 and 1, and 33 >> 2 is still 8.
    const other = `1G4${code.slice(3)}`;
    expect(fromBase44(other)[0]).toBe(33);
    expect(decodeCrewInvite(other).inviter).toBe(invite.inviter);
  });
});

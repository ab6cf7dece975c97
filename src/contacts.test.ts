/*
 * Checks how contact entries of unknown shape are cleaned, first single values and then whole
 * lists, where bad, repeated and surplus entries fall away without spoiling the rest.
 */
import { expect, test } from "vitest";
import { type ContactKind, cleanValue, NO_CONTACTS, parseContacts } from "./contacts.ts";

// The two refused whatsapp numbers have 7 and 16 digits, just outside the 8 to 15 allowed; the
// long call sign has 13 characters, one too many.
test.each<[ContactKind, unknown, string | null]>([
  ["phone", " 00 44 (20) 7946-0958.", "+442079460958"],
  ["signal", "+0123456789", null],
  ["whatsapp", "+1234567", null],
  ["whatsapp", "+1234567890123456", null],
  ["email", " a@b.example ", "a@b.example"],
  ["email", "a@b", null],
  ["email", "a b@c.example", null],
  ["email", "a@b@c.example", null],
  ["vhf", "ab 12/c", "AB 12/C"],
  ["vhf", "ABCDEFGHIJKLM", null],
  ["vhf", "/AB", null],
  ["other", "  at  the \n quay ", "at the quay"],
  ["other", " ", null],
  ["other", 5, null],
])("%s %j is kept as %j", (kind, given, kept) => {
  expect(cleanValue(kind, given)).toBe(kept);
});

test("what does not clean is dropped, repeated and surplus entries too", () => {
  const phone = (n: number) => ({ kind: "phone", value: `+4420794609${10 + n}` });
  // Nine different numbers are given, 0 to 8; the limit of eight methods cuts off the last.
  const given = [phone(0), phone(0), { kind: "pigeon", value: "x" }, null, ...[1, 2, 3, 4, 5, 6, 7, 8].map(phone)];
  const { methods } = parseContacts({ methods: given });
  expect(methods.map(({ value }) => value)).toEqual([0, 1, 2, 3, 4, 5, 6, 7].map((n) => phone(n).value));
  expect(parseContacts("x")).toBe(NO_CONTACTS);
});

test("an emergency contact needs a name and a number", () => {
  // The repeat and the bad one take no place, so 01, 02 and 03 fill all three and 04 is left out.
  const phones = ["+4420794601", "+4420794601", "no", "+4420794602", "+4420794603", "+4420794604"];
  expect(parseContacts({ emergency: { name: "Ann", phones } }).emergency).toEqual({
    name: "Ann",
    relationship: "",
    phones: ["+4420794601", "+4420794602", "+4420794603"],
  });
  expect(parseContacts({ emergency: { name: "Ann", phones: ["no"] } }).emergency).toBeNull();
  expect(parseContacts({ emergency: { name: " ", phones } }).emergency).toBeNull();
});

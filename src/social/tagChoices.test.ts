/*
 * One list gets the same people and boats repeatedly, in an order that makes each merge rule
 * matter, and done() is then compared as a whole, order included.
 */
import { expect, test } from "vitest";
import { TagChoiceList } from "./tagChoices.ts";

test("who stands in several lists can be tagged once, for the first reason, with whatever face is known", () => {
  const list = new TagChoiceList();
  const ben = { id: "ben", name: "Ben", photo: null };
  list.person({ ...ben, why: { kind: "friend" } });
  list.person({ id: "me", name: "Zoe", photo: null, why: { kind: "you" } });
  // Crew outranks friend, so the reason changes and the missing face is filled in, but the first
  // name, Ben, stays.
  list.person({ ...ben, name: "Benjamin", photo: "face", why: { kind: "crew", boat: "Gannet" } });
  list.person({ ...ben, why: { kind: "flotilla" } });
  list.person({ id: "ada", name: "Ada", photo: null, why: { kind: "flotilla" } });
  list.boat({ id: "a", name: "Avocet", photo: null, crew: false });
  list.boat({ id: "g", name: "Gannet", photo: "cover", crew: false });
  // The later entry makes her a crew boat without wiping the cover, and so she sorts before
  // Avocet.
  list.boat({ id: "g", name: "Gannet", photo: null, crew: true });
  expect(list.done()).toEqual({
    people: [
      { id: "me", name: "Zoe", photo: null, why: { kind: "you" } },
      { id: "ada", name: "Ada", photo: null, why: { kind: "flotilla" } },
      { id: "ben", name: "Ben", photo: "face", why: { kind: "crew", boat: "Gannet" } },
    ],
    boats: [
      { id: "g", name: "Gannet", photo: "cover", crew: true },
      { id: "a", name: "Avocet", photo: null, crew: false },
    ],
  });
});

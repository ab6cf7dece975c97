/*
 * Checks when `joinLinks` opens a link and when it holds it back. `signIn` changes the faked
 * account and tells the listeners, while `openedAt` runs `joinLinks` on stubbed globals and notes
 * in `opened` what its openers were given. The listeners in `changes` are kept for the whole
 * module, so a page opened by an earlier test still hears later sign-ins.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { accountStore } from "../../model/account/accountStore.ts";
import type { ChartScreen } from "../pageParts.ts";
import { joinLinks } from "./joinLinks.ts";

const changes: (() => void)[] = [];
vi.spyOn(accountStore, "subscribe").mockImplementation((hear) => {
  changes.push(() => hear(accountStore.snapshot));
  return () => {};
});
const snapshot = vi.spyOn(accountStore, "snapshot", "get");
const signIn = (id: string | null) => {
  snapshot.mockReturnValue({ user: id === null ? null : { id } } as unknown as typeof accountStore.snapshot);
  for (const hear of changes) hear();
};

/** Opens the page at an address. `opened`: all that its links have opened. */
function openedAt(address: string) {
  vi.stubGlobal("location", new URL(address));
  vi.stubGlobal("history", {
    replaceState: () => {
      location.hash = "";
    },
  });
  const opened: string[] = [];
  const open = (name: string) => void opened.push(name);
  const hearers: (() => void)[] = [];
  vi.stubGlobal("addEventListener", (_: string, hear: () => void) => hearers.push(hear));
  // Subscribing replaces `tell`, so calling `crew.tell()` runs the listener that `joinLinks` gave.
  const crew = { isKnown: false, tell: () => {}, subscribe: (hear: () => void) => (crew.tell = hear) };
  joinLinks({ crew, linkOpeners: { person: open, crew: open }, tasks: { openPage: open } } as unknown as ChartScreen);
  const follow = (link: string) => {
    location.hash = link;
    for (const hear of hearers) hear();
  };
  return { crew, follow, opened };
}

test("a link to a person waits until somebody is signed in who can see them", () => {
  signIn(null);
  const { crew, opened } = openedAt("http://127.0.0.1/#person=ben");
  // The crew is still unknown, so this must not follow the link again: "account" is expected once.
  crew.tell();
  expect(opened).toEqual(["account"]);
  signIn("ann");
  // The link was used up at the first sign-in; a second one must not open "ben" again.
  signIn(null);
  signIn("ann");
  expect(opened).toEqual(["account", "ben"]);
});

test("a link to a crew waits until this device's own is known, in the open page too, and no other link does", () => {
  signIn("ann");
  const { crew, follow, opened } = openedAt("http://127.0.0.1/#crew=first");
  // Whatever opens meanwhile makes an entry of the browser's history, which Back would lead to.
  expect(location.hash).toBe("");
  follow("#person=ben");
  follow("#crew=second");
  expect(opened).toEqual(["ben"]);
  crew.isKnown = true;
  crew.tell();
  // Only the change from unknown to known counts, so telling it twice opens "second" once.
  crew.tell();
  expect(opened).toEqual(["ben", "second"]);
});

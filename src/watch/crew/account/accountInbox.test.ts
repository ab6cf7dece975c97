/*
 * Checks that the inbox hands on each change once, raises its generation when account or joining
 * changes, and drops the oldest frames beyond its limits. Every test starts signed in as "ann" and
 * joined, which is generation 1.
 */
import { beforeEach, expect, it } from "vitest";
import { AccountInbox } from "./accountInbox.ts";

const delta = (cursor: number) => ({ v: 1, family: "records", stream: "marks", epoch: "e", cursor });
const cursors = (frames: readonly unknown[] = []) => frames.map((frame) => (frame as { cursor: number }).cursor);

let inbox: AccountInbox;
beforeEach(() => {
  inbox = new AccountInbox();
  inbox.view("ann", true);
});

it("hands each change on once, and counts whenever one may have been missed", () => {
  inbox.receive(delta(1), 10);
  // Each of these breaks one rule of a valid change and must leave no trace.
  for (const bad of [null, [], { ...delta(2), v: 2 }, { ...delta(2), cursor: -1 }, { ...delta(2), epoch: 3 }]) {
    inbox.receive(bad, 10);
  }
  expect(inbox.take()).toEqual({ account: "ann", joined: true, generation: 1, frames: [delta(1)] });
  inbox.view("ann", true);
  expect(inbox.take()).toBeNull();
  inbox.view("ann", false);
  inbox.receive(delta(2), 10);
  expect(inbox.take()).toMatchObject({ joined: false, generation: 2, frames: [delta(2)] });
  inbox.receive(delta(3), 10);
  // Signing out forgets the change that was still waiting.
  inbox.view("", false);
  expect(inbox.take()).toEqual({ account: "", joined: false, generation: 3, frames: [] });
});

it("keeps the newest 64, of 64 KiB at most", () => {
  for (let n = 0; n < 65; n += 1) inbox.receive(delta(n), 10);
  const kept = cursors(inbox.take()?.frames);
  expect([kept.length, kept[0]]).toEqual([64, 1]);
  // Together 70,000 bytes exceed the 65,536 allowed, so the older frame goes.
  for (const bytes of [40_000, 30_000]) inbox.receive(delta(bytes), bytes);
  expect(cursors(inbox.take()?.frames)).toEqual([30_000]);
});

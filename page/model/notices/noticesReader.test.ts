/*
 * Drives a NoticesReader against a host whose backend calls stay open until the test settles them.
 * Each call is recorded with its name, its arguments and the means to answer or fail it, so a test
 * decides what happens while a read is under way. The account is a plain variable that the host
 * reads afresh, and assigning it stands for a sign-in or a sign-out. A new reader is made before
 * each test, so nothing told or answered carries over.
 */
import "../../../test/made/pageGlobals.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BackendAnswer } from "../../backend/backendClient.ts";
import { NOTICE_KINDS } from "./notice.ts";
import { NoticesReader } from "./noticesReader.ts";

let account: string | null;
let calls: { name: string; args: object; answer: (rows: unknown) => void; fail: () => void }[];
let reader: NoticesReader;

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  account = "ann";
  calls = [];
  reader = new NoticesReader({
    account: () => account,
    shows: NOTICE_KINDS,
    // Waiting notices of other kinds must not be counted by waiting().
    canAnswer: (kind) => kind === "friend_request",
    call: (name, args) =>
      new Promise<BackendAnswer>((resolve, reject) => {
        const answer = (data: unknown) => resolve({ data, error: null, status: 200 });
        // Failing rejects the promise, as a lost connection would, instead of answering with an
        // error in the body.
        calls.push({ name, args, answer, fail: () => reject(new Error("away")) });
      }),
  });
});

afterEach(() => {
  vi.restoreAllMocks();
});

/**
 * The extra fields are spread last, so they replace the defaults.
 */
const row = (id: string, more = {}) => ({ id, kind: "place_approved", at: 5, read: false, ...more });
const ids = () => reader.list().map(({ id }) => id);

/**
 * Works just when no read is under way: refresh then calls the host synchronously, so the last
 * recorded call is its own.
 */
async function read(...rows: unknown[]): Promise<void> {
  const done = reader.refresh();
  calls.at(-1)?.answer(rows);
  await done;
}

test("rows that this build does not know are left out", async () => {
  await read(row("a"), row("b", { kind: "news_of_tomorrow" }), { kind: "photo_tag" }, null);
  expect([ids(), reader.unseen(), reader.state]).toEqual([["a"], 1, "read"]);
});

test("one read answers all who ask meanwhile; who needs it fresh gets one more", async () => {
  const first = reader.refresh();
  // A call with a gap joins the read under way and asks for no further one.
  const shared = reader.refresh({ minGapMs: 30_000 });
  calls[0]?.answer([]);
  await Promise.all([first, shared]);
  expect(calls).toHaveLength(1);
  // The read has just succeeded, which is well within 30 seconds, so this resolves without a call.
  await reader.refresh({ minGapMs: 30_000 });
  expect(calls).toHaveLength(1);
  const again = reader.refresh();
  // Without a gap the read under way is not fresh enough, so a third call follows it, and the
  // promise of the second settles after both.
  void reader.refresh();
  calls[1]?.answer([row("old")]);
  await vi.waitFor(() => expect(calls).toHaveLength(3));
  calls[2]?.answer([row("new")]);
  await again;
  expect(ids()).toEqual(["new"]);
});

test("another account's notices are dropped, and the new account's are read", async () => {
  const done = reader.refresh();
  // The switch comes while ann's read is open: her rows are dropped on arrival, and the same
  // promise goes on to read ben's.
  account = "ben";
  expect(reader.state).toBe("idle");
  calls[0]?.answer([row("of ann")]);
  await vi.waitFor(() => expect(calls).toHaveLength(2));
  expect(ids()).toEqual([]);
  calls[1]?.answer([row("of ben")]);
  await done;
  expect(ids()).toEqual(["of ben"]);
  account = null;
  expect([ids(), reader.state]).toEqual([[], "idle"]);
});

test("what was seen is told once, and again when that failed", async () => {
  await read(row("a"), row("b"));
  const seen = reader.markSeen(["a"]);
  // The item is marked before the backend answers, so the count falls from 2 to 1 at once.
  expect(reader.unseen()).toBe(1);
  calls.at(-1)?.fail();
  await seen;
  // The failure made "a" untold again, so the first call sends it; the second finds it told and
  // sends nothing.
  void reader.markSeen(["a"]);
  void reader.markSeen(["a"]);
  expect(calls.map(({ name, args }) => [name, args]).slice(1)).toEqual([
    ["notices_read", { p_ids: ["a"] }],
    ["notices_read", { p_ids: ["a"] }],
  ]);
  // The backend still says read: false for "a", but the reader remembers having told it, so just
  // "b" counts.
  await read(row("a"), row("b"));
  expect(reader.unseen()).toBe(1);
});

test("an answer given here stands until the backend knows it", async () => {
  const asked = row("f", { kind: "friend_request", state: "waiting" });
  await read(asked, row("t", { kind: "photo_tag", state: "waiting" }));
  expect(reader.waiting()).toBe(1);
  reader.answered("f", "accepted");
  await read(asked);
  expect([reader.waiting(), reader.list()[0]?.state]).toEqual([0, "accepted"]);
  // A state other than "waiting" wins over the answer given here and makes the reader forget it,
  // so the later "waiting" row counts again.
  await read({ ...asked, state: "declined" });
  expect(reader.list()[0]?.state).toBe("declined");
  await read(asked);
  expect(reader.waiting()).toBe(1);
});

test("a list once read stays when the next read fails", async () => {
  const first = reader.refresh();
  calls[0]?.fail();
  await first;
  expect(reader.state).toBe("failed");
  await read(row("a"));
  // After one good read a failure changes neither the state nor the list.
  const later = reader.refresh();
  calls.at(-1)?.fail();
  await later;
  expect([reader.state, ids()]).toEqual(["read", ["a"]]);
});

/*
 * Checks, with a made backend whose answers the test swaps between steps, that stored logs outlive
 * failed reads, lose deleted or missing entries, and ignore answers meant for another account.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { BackendError } from "../../backend/backendError.ts";
import { LogReads } from "./logReads.ts";

const row = (id: string) => ({ id, author: "ann", posted_at: 1, photos: [], title: id });
const ANN = { person: "ann" };

test("a log that was read stays when a later read fails, and loses what is deleted or gone", async () => {
  const answers: Record<string, unknown> = { log_entries: [row("a"), row("b"), row("c"), { id: "no author" }] };
  const reads = new LogReads(async (name) => {
    const data = answers[name];
    return data instanceof BackendError ? { data: null, problem: data } : { data, problem: null };
  });
  const titles = () => reads.log(ANN)?.map(({ title }) => title);
  // Elements are evaluated from left to right, so the titles are taken before and after the read.
  // The row without an author is dropped.
  expect([titles(), await reads.readLog(ANN), titles()]).toEqual([undefined, true, ["a", "b", "c"]]);
  answers.log_entries = new BackendError("offline");
  answers.log_entry = null;
  expect([await reads.readLog(ANN), await reads.readEntry("b"), titles()]).toEqual([false, null, ["a", "c"]]);
  answers.log_entry_delete = new BackendError("offline");
  expect([(await reads.delete("a")).ok, titles()]).toEqual([false, ["a", "c"]]);
  answers.log_entry_delete = null;
  expect([(await reads.delete("a")).ok, titles()]).toEqual([true, ["c"]]);
});

test("an answer for the account before is dropped", async () => {
  // Replaced as soon as the call is made, so the test decides when the read ends: here after
  // `forget`, which makes it answer false.
  let answer = (_: unknown) => {};
  const reads = new LogReads(() => new Promise((resolve) => (answer = (data) => resolve({ data, problem: null }))));
  const read = reads.readLog(ANN);
  reads.forget();
  answer([row("a")]);
  expect([await read, reads.log(ANN)]).toEqual([false, null]);
});

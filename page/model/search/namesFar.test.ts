/*
 * Drives NamesFar with fake timers and with an index and files made up here, so that the pause in
 * typing passes at once. Before each test the source is opened and the index let in, which makes
 * "bay" a common word before the first query. The tests steer the reads through shared variables:
 * a failure that is set makes file reads throw, readIndex can be swapped for one that waits, and
 * what was read is noted in asked. Queries are sent first and awaited only after the clock was
 * moved, since their promises settle by timer.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { FetchFailed } from "../../../src/data/blocks/fetchFailed.ts";
import { type NamesIndex, parseNamesIndex } from "../../../src/search/namesIndex.ts";
import type { SearchQuery } from "../../../src/search/searchItem.ts";
import { searchWords } from "../../../src/search/searchWords.ts";
import { NamesFar } from "./namesFar.ts";

const HASH = "0123456789ab";
const row = (name: string) => ({ name, cls: "town", rank: 3, lon: 4, lat: 52, cc: "" });

let asked: string[];
let failure: FetchFailed | null;
let readIndex: () => Promise<NamesIndex>;
let far: NamesFar;

const ask = (text: string): SearchQuery => ({
  ...{ text, words: searchWords(text), common: far.common() },
  here: { lat: 0, lon: 0, kind: "boat" },
});

const titles = async (text: string) => (await far.items(ask(text))).map(({ title }) => title);

beforeEach(async () => {
  vi.useFakeTimers();
  asked = [];
  failure = null;
  const index = parseNamesIndex({
    v: 1,
    built: "b",
    generic: ["bay"],
    keys: { we: HASH, am: HASH, lo: HASH, or: HASH },
  });
  if (!index) throw new Error("no index");
  readIndex = async () => index;
  far = new NamesFar({
    readIndex: () => readIndex(),
    readFile: async (name) => {
      // Two letters tell which key of the index led to the file; the rest of the name does not
      // matter here.
      asked.push(name.slice(0, 2));
      if (failure) throw failure;
      return [row("Westport"), row("West Bay"), row("Amsterdam"), row("Lorient")];
    },
  });
  far.opened();
  await vi.advanceTimersByTimeAsync(0);
});

afterEach(() => {
  vi.useRealTimers();
});

it("looks up the telling word once the typing pauses, and settles every promise", async () => {
  const early = titles("we");
  const late = titles("west bay");
  await vi.advanceTimersByTimeAsync(1000);
  // The second query drops the first, which then settles with the last items, here none. No file
  // is read for it.
  expect([await early, await late]).toEqual([[], ["West Bay"]]);
  expect(asked).toEqual(["we"]);
  // The same query again gives the held list itself, not a promise. "bay" alone is a common word
  // and leaves nothing to look up.
  expect(far.items(ask("west bay"))).toHaveLength(1);
  expect(far.items(ask("bay"))).toEqual([]);
});

it.each([
  ["westbay", "West Bay", ["we"]],
  ["l'orient", "Lorient", ["or", "lo"]],
])("finds %s, whose blanks stand elsewhere", async (text, name, files) => {
  // Each file gives the same four rows, so Lorient comes from both "or" and "lo"; the set takes it
  // once.
  const found = titles(text);
  await vi.advanceTimersByTimeAsync(1000);
  expect([new Set(await found), asked]).toEqual([new Set([name]), files]);
});

it("reads no files for words that were typed over while the index was on its way", async () => {
  const index = await readIndex();
  let arrive = () => {};
  // The index now arrives only when arrive is called. opened() must follow, or the index read
  // before the test would still serve.
  readIndex = () => new Promise((resolve) => (arrive = () => resolve(index)));
  far.opened();
  const early = titles("amst");
  await vi.advanceTimersByTimeAsync(1000);
  // The timer of "amst" has fired by now and its lookup waits for the index, so clearing the timer
  // cannot stop it. It must notice by itself that it was replaced.
  const late = titles("west");
  await vi.advanceTimersByTimeAsync(1000);
  arrive();
  expect([await early, await late]).toEqual([[], ["Westport", "West Bay"]]);
  expect(asked).toEqual(["we"]);
});

it.each([
  ["a lost network, and says that it is offline", new FetchFailed("network", "network error"), true],
  ["a busy service", new FetchFailed("http", "HTTP 503"), false],
])("asks again after %s", async (_, why, isOffline) => {
  failure = why;
  const failed = titles("amstredam");
  await vi.advanceTimersByTimeAsync(1000);
  expect([await failed, far.offline()]).toEqual([[], isOffline]);
  failure = null;
  // The very same text must be looked up anew, because a failed read leaves no finished key
  // behind.
  const again = titles("amstredam");
  await vi.advanceTimersByTimeAsync(1000);
  expect([await again, far.offline()]).toEqual([["Amsterdam"], false]);
});

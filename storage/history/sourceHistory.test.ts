/*
 * Drives position histories from appended fixes to folded chunks and back. Fixes go through a
 * `SourceHistoryStore` into the journal of its `SourceHistoryDb`, are folded into ten-minute
 * chunks, and are read again as merged fixes, digests or days. Several stores on the same database
 * names play contexts that fold at the same time and hear of each other over a broadcast channel.
 * Other tests call the database directly, or replace one of its reads, to fix an order of events
 * that would otherwise be left to chance.
 */
import "../../test/made/madeDatabases.ts";
import { afterEach, expect, test, vi } from "vitest";
import { DAY_MS } from "../../src/track/historyDay.ts";
import {
  chunkDigest,
  type HistoryChunk,
  type HistoryFix,
  historyChunk,
  mergeFixes,
} from "../../src/track/sourceHistory.ts";
import { quantizeFix } from "../../src/track/trackFix.ts";
import { writeTrackFixChunk } from "../../src/track/trackFixChunk.ts";
import { type HistoryJournalRow, readHistoryBetween, SourceHistoryDb } from "./sourceHistoryDb.ts";
import { SourceHistoryStore } from "./sourceHistoryStore.ts";

/**
 * A multiple of the slot length, and of 144 slots, which make a day. So `START` begins both a
 * chunk and a day, and slot 200 lies in the second day.
 */
const START = 1_767_225_600_000;
const SLOT = 600_000;
const fix = (t: number, more: Partial<HistoryFix> = {}) => ({ t: START + t, lat: 46.8, lon: -30, ...more });
/**
 * The source's key joins both parts, as in `device:a`. An empty name does not replace one that is
 * already known.
 */
const ref = (id: string, name = "") => ({ kind: "device", id, name });

const open: SourceHistoryDb[] = [];
// `splice(0)` empties the list as it hands the databases over, so none is closed again after the
// next test.
afterEach(() => {
  for (const database of open.splice(0)) database.close();
  vi.restoreAllMocks();
});
let count = 0;
/**
 * Contexts of one call share the database names but not the object, so each has its own
 * connection, channel and memory of the index. The count gives each call fresh names.
 */
function madeStores(contexts = 1) {
  count += 1;
  return Array.from({ length: contexts }, () => {
    const database = new SourceHistoryDb(`history-${count}`, `inventories-${count}`);
    open.push(database);
    return { database, store: new SourceHistoryStore(database) };
  }) as [
    { database: SourceHistoryDb; store: SourceHistoryStore },
    ...{ database: SourceHistoryDb; store: SourceHistoryStore }[],
  ];
}
/**
 * Milliseconds after `START`. A chunk that was not found counts as one without fixes.
 */
const seconds = (fixes: readonly HistoryFix[] = []) => fixes.map(({ t }) => t - START);

// Each row gives the older fixes, the newer ones, and the fields expected of the result. In the
// last row a single `aboard: false` takes the place of two fixes aboard, at 46.8 and at 2, so one
// fix is left.
test.each([
  ["the first stands", [fix(0, { lat: 1 })], [fix(0, { lat: 2 })], [{ lat: 1 }]],
  ["a vessel's name is added", [fix(0)], [fix(0, { vesselId: "a" })], [{ vesselId: "a" }]],
  ["but not at another place", [fix(0)], [fix(0, { vesselId: "a", lat: 2 })], [{ lat: 46.8 }]],
  ["a verdict beats none", [fix(0, { lat: 1 })], [fix(0, { aboard: true })], [{ aboard: true }]],
  [
    "two vessels at one time",
    [fix(0, { aboard: true })],
    [fix(0, { aboard: true, lat: 2 })],
    [{ lat: 46.8 }, { lat: 2 }],
  ],
  ["once aboard is enough", [fix(0, { aboard: true })], [fix(0, { aboard: true })], [{ aboard: true }]],
  [
    "ashore beats aboard",
    [fix(0, { aboard: true }), fix(0, { aboard: true, lat: 2 })],
    [fix(0, { aboard: false })],
    [{ aboard: false }],
  ],
] as const)("of fixes at one time: %s", (_, older, newer, expected) => {
  const merged = mergeFixes(older, newer);
  expect(merged).toMatchObject(expected);
  expect(merged).toHaveLength(expected.length);
});

test("fixes are read from the journal and from chunks, each once, whatever was folded", async () => {
  const [{ database, store }] = madeStores();
  await store.append(ref("a", "Anna"), [fix(5), fix(SLOT + 1), { t: START, lat: 99, lon: 0 }]);
  await store.append(ref("b"), [fix(7)]);
  await store.append(ref("c"), [{ t: Number.NaN, lat: 0, lon: 0 }]);
  // The latitude of 99 is dropped from its row, and the source whose only time is not a number
  // gets no row at all.
  expect(await database.journal()).toHaveLength(2);
  const before = await store.between(START, START + 2 * SLOT);
  await store.compact();
  expect(await database.journal()).toEqual([]);
  await store.append(ref("a"), [fix(5), fix(9)]);
  // `fix(5)` now stands in a chunk and in the journal, and comes out once. `b` is first because
  // its label begins with a space, where the other begins with `Anna`; that name outlasts the
  // later append without one.
  const [first, second] = await store.between(START, START + SLOT);
  expect(before.map(({ fixes }) => seconds(fixes))).toEqual([[7], [5, SLOT + 1]]);
  expect([seconds(first?.fixes), seconds(second?.fixes), second?.ref.name]).toEqual([[7], [5, 9], "Anna"]);
  // A chunk that ends where the time begins is not read, one that begins where it ends is.
  expect((await database.chunks(START + SLOT, START + SLOT)).map(({ start }) => start - START)).toEqual([SLOT]);
});

test("what another context folds while it is read is not passed over", async () => {
  const { kind, id, name } = ref("a");
  const row = { src: "device:a", kind, id, name, fixes: mergeFixes([], [fix(5)]) };
  let isFolded = false;
  /** The fold comes in after the first of both readings. */
  const read = <Answer>(before: Answer, after: Answer): Promise<Answer> => {
    const answer = isFolded ? after : before;
    isFolded = true;
    return Promise.resolve(answer);
  };
  const chunk = historyChunk(ref("a"), START, row.fixes);
  // Both readings share `isFolded`: the one asked first sees the state before the fold, the other
  // the state after it. With the journal first, the fix is found twice and merged to one. With the
  // chunks first, both answers would be empty and the fix lost.
  const database = { journal: () => read([{ key: 1, row }], []), chunks: () => read<HistoryChunk[]>([], [chunk]) };
  expect((await readHistoryBetween(database, START, START + SLOT)).map(({ fixes }) => seconds(fixes))).toEqual([[5]]);
});

test("digests follow folds of this context and of others", async () => {
  const [a, b] = madeStores(2);
  if (!b) throw new Error("one context");
  await a.store.append(ref("x"), [fix(1)]);
  const [digest] = await a.store.digests();
  expect(digest).toMatchObject({ src: "device:x", start: START, n: 1 });
  expect(await b.store.digests()).toEqual([digest]);
  await b.store.append(ref("x"), [fix(2)]);
  // The chunk ends at `START + SLOT`, one millisecond past this time, so it is still listed. Asked
  // from its very end, as in the last line, it is not.
  const [changed] = await b.store.digests(START + SLOT - 1);
  expect(changed).toMatchObject({ n: 2 });
  expect(changed?.h).not.toBe(digest?.h);
  // The first context learns of the fold by a message, so its remembered index may be old for a
  // moment.
  await vi.waitFor(async () => expect(await a.store.digests()).toEqual([changed]));
  expect(await a.store.digests(START + SLOT)).toEqual([]);
});

test("a day that another context did not change stays the same object: nobody looks through it again", async () => {
  const [a, b] = madeStores(2);
  if (!b) throw new Error("one context");
  await a.store.append(ref("x"), [fix(1), fix(200 * SLOT)]);
  const [before, later] = await a.store.days(0);
  await b.store.append(ref("x"), [fix(201 * SLOT)]);
  await b.store.compact();
  // Slots 200 and 201 share the second day, at 144 slots a day. The message makes the first
  // context read the index anew: `isSameDay` keeps the old object for the first day, while the
  // second has gained a chunk.
  await vi.waitFor(async () => expect((await a.store.days(0))[1]).not.toBe(later));
  expect((await a.store.days(0))[0]).toBe(before);
});

test("a start reads no chunks to know what there is, and a fold only those of a new day", async () => {
  const [before, after] = madeStores(2);
  if (!after) throw new Error("one context");
  await before.store.append(ref("x"), [fix(1), fix(200 * SLOT)]);
  await before.store.digests();
  const reads = (["getAll", "openCursor", "openKeyCursor"] as const).map((way) =>
    vi.spyOn(IDBObjectStore.prototype, way),
  );
  // The spies sit on the prototype and see reads of all stores, so the store's name picks out
  // those of `chunks`. What counts is the range of each.
  const ranges = () =>
    reads.flatMap(({ mock }) =>
      mock.calls.flatMap(([range], i) => ((mock.contexts[i] as IDBObjectStore).name === "chunks" ? [range] : [])),
    );
  expect(await after.store.digests()).toHaveLength(2);
  // The first context left the row that says the index is whole, so `indexNextDay` stops there
  // before it looks at a chunk.
  expect(ranges()).toEqual([]);
  await after.store.append(ref("x"), [fix(3), fix(400 * SLOT)]);
  expect(await after.store.digests()).toHaveLength(3);
  const dayOf = (t: number) => Math.floor((START + t) / DAY_MS) * DAY_MS;
  // Slot 3 ms falls into a day that the index holds, so its chunk is merged into that row unread.
  // Slot 400 opens the third day, which has no row, and `readDay` reads that day alone.
  expect(ranges()).toMatchObject([{ lower: ["device:x", dayOf(400 * SLOT)] }]);
});

test("new positions are kept deflated: a vessel's id stands in each", async () => {
  const [{ store }] = madeStores();
  const vesselId = "3f0c1d52-7f0e-4a4b-9d51-0a6f0c2b7e11";
  // 300 fixes a second apart span five minutes, so all of them land in the one chunk read below.
  const fixes = Array.from({ length: 300 }, (_, i) => fix(1000 * i, { vesselId, lat: 46.8 + i / 1e5 }));
  await store.append(ref("x"), fixes);
  const chunk = await store.stored("device:x", START);
  expect(chunk?.bytes.length).toBeLessThan(writeTrackFixChunk(START, mergeFixes([], fixes)).length / 3);
});

test("what an older build kept, without an index and unpacked, is known and read like the rest", async () => {
  const name = `history-older-${count}`;
  const request = indexedDB.open(name, 1);
  request.onupgradeneeded = () => {
    request.result.createObjectStore("journal", { autoIncrement: true });
    const chunks = request.result.createObjectStore("chunks", { keyPath: ["src", "start"] });
    for (const [src, start] of [
      ["device:x", START],
      ["device:x", START + SLOT],
      ["device:x", START + 999 * SLOT],
      ["device:y", START],
    ] as const) {
      const bytes = writeTrackFixChunk(start, mergeFixes([], [fix(start - START + 7)]));
      chunks.put({ src, start, kind: "device", id: src.slice(7), name: "", n: 1, h: chunkDigest(bytes), bytes });
    }
  };
  await new Promise((resolve) => request.addEventListener("success", resolve));
  // A connection left open here would block the upgrade to version 2, which adds the `days` store.
  request.result.close();
  const database = new SourceHistoryDb(name, `${name}-peers`);
  open.push(database);
  const store = new SourceHistoryStore(database);
  // Written before anybody asked what there is.
  await store.append(ref("x"), [fix(9)]);
  // This fold comes before the index was built. As the day has no row yet, it is read whole from
  // the chunks; noting only the folded chunk would lose slot 1, since `indexNextDay` passes over a
  // day that has a row.
  await store.compact();
  expect((await store.digests()).map(({ src, start, n }) => [src, (start - START) / SLOT, n])).toEqual([
    ["device:x", 0, 2],
    ["device:x", 1, 1],
    ["device:x", 999, 1],
    ["device:y", 0, 1],
  ]);
  expect((await store.between(START, START + SLOT)).map(({ fixes }) => seconds(fixes))).toEqual([[7, 9], [7]]);
});

test("a new position is stored while somebody reads through all that was recorded", async () => {
  const [{ database, store }] = madeStores();
  await store.append(ref("x"), [fix(1)]);
  let goOn = () => {};
  // Holds the fold at its reading of the chunk. `goOn` is set at once, because a promise runs its
  // function as it is made, and it answers that there is no chunk, which is true here.
  vi.spyOn(database, "chunk").mockReturnValueOnce(new Promise((resolve) => (goOn = () => resolve(undefined))));
  const folded = store.compact();
  await store.append(ref("x"), [fix(2)]);
  expect(await database.journal()).toHaveLength(2);
  goOn();
  await folded;
  expect(seconds((await store.chunk("device:x", START))?.fixes)).toEqual([1, 2]);
});

test("a new position does not wait for a long read, though chunks are folded meanwhile", async () => {
  const [{ database }] = madeStores();
  const fixes = [quantizeFix(fix(0))];
  const chunk = historyChunk(ref("x"), START, fixes);
  const foldOf = (slot: number) => ({ chunk: { ...chunk, start: START + slot * SLOT }, expected: "absent" as const });
  const slots = Array.from({ length: 1000 }, (_, slot) => slot);
  // 1000 chunks at 144 a batch take the read seven transactions, which leaves gaps for writers.
  await database.fold(slots.map(foldOf), []);
  const ended: string[] = [];
  const read = database.chunks(START).finally(() => ended.push("read"));
  // Asked after the long read, so its answer shows that the read's first batch is already under
  // way.
  await database.chunk("device:x", START);
  const fold = database.fold([foldOf(-1)], []).then(() => ended.push("fold"));
  // The journal is also in the fold's transaction, so this append waits for the fold. If the fold
  // had to wait for the whole read, the append would too.
  const append = database.appendJournal({ ...ref("x"), src: "device:x", fixes });
  await Promise.all([fold, append.then(() => ended.push("append"))]);
  expect((await read).map(({ start }) => (start - START) / SLOT)).toEqual(slots);
  expect(ended).toEqual(["fold", "append", "read"]);
});

test("of two contexts that fold one chunk, one gives way and nothing is lost", async () => {
  const [a, b] = madeStores(2);
  if (!b) throw new Error("one context");
  await a.store.append(ref("x"), [fix(1)]);
  // Stands for a read made before the other context folded: the second context believes the chunk
  // absent, while the database holds one with `n` 1.
  const stale = vi.spyOn(b.database, "chunk").mockResolvedValueOnce(undefined);
  const journal = await a.database.journal();
  await a.store.compact();
  await a.store.append(ref("x"), [fix(2)]);
  await b.store.compact();
  // `fold` finds a chunk where none was expected and writes nothing, so the journal row stays. The
  // chunk was read just once: the fold gives way without trying again.
  expect([journal.length, stale.mock.calls.length, (await b.database.journal()).length]).toEqual([1, 1, 1]);
  expect(seconds((await b.store.chunk("device:x", START))?.fixes)).toEqual([1, 2]);
});

test("a chunk that cannot be read is put aside, and neither it nor such a journal entry holds anybody up", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const [{ database, store }] = madeStores();
  await store.append(ref("x"), [fix(1)]);
  const chunk = await store.stored("device:x", START);
  if (!chunk) throw new Error("no chunk");
  // `with` copies the bytes and changes one. The fold is accepted because it compares only `n` and
  // `h` with the stored chunk, and those are unchanged.
  await database.fold([{ chunk: { ...chunk, bytes: chunk.bytes.with(4, 9) }, expected: chunk }], []);
  await database.appendJournal({ src: "device:x" } as HistoryJournalRow);
  await store.append(ref("x"), [fix(2)]);
  expect(seconds((await store.chunk("device:x", START))?.fixes)).toEqual([2]);
  expect((await store.digests()).length).toBe(1);
  // One millisecond past the slot's start, the chunk put aside keeps clear of the new one, and the
  // index leaves it out, hence the single digest above.
  expect(await database.chunk("device:x", START + 1)).toMatchObject({ n: 1 });
  expect(warn).toHaveBeenCalled();
});

test("only so many peers' inventories are kept, the newest always", async () => {
  const [{ store }] = madeStores();
  // Fills the store to its limit of 32, from `p10` to `p41`. Two digits each keep the order of the
  // keys that of the numbers.
  for (let i = 10; i < 42; i += 1) await store.putInventory(`p${i}`, { i });
  // The 33rd key sorts before all others, yet the peer just written is spared and `p10` goes
  // instead.
  await store.putInventory("p05", { i: 5 });
  expect(await store.inventory("p05")).toEqual({ i: 5 });
  expect([await store.inventory("p10"), await store.inventory("p11")]).toEqual([null, { i: 11 }]);
  // Writing a known peer again leaves 32 keys, so nobody is dropped.
  await store.putInventory("p11", { i: 12 });
  expect(await store.inventory("p12")).toEqual({ i: 12 });
});

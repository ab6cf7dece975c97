// What is kept: saved areas, the store's limits, and takes that killed the engine.
import { describe, expect, it, test } from "vitest";
import { CODED, EAST, MadeReader, TEXTS, WEST, wordsBlock, wordsKey } from "../../../test/made/madeReader.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { servedRelease } from "../../../test/made/servedRelease.ts";
import { b64url } from "../../bytes.ts";
import { DAY_MS } from "./blockUse.ts";

const old = { version: "1" };
const isBlock = (path: string) => path.endsWith(".pmtiles");
/** Inside the blocks 10 and 11, less the halo of a saved area. */
const BAY = [-123.5, 53, -113, 54.5];
/**
 * Blocks 10 and 11 touch the saved box and 12 does not: column 10 at zoom 6 begins at -180 + 10 ×
 * 5.625 = -123.75 degrees, and column 12 at -112.5, east of the box's edge at -113.
 */
const blocks = [10, 11, 12].map((x) => wordsBlock(x, `bay ${x}`));
/**
 * Each key is the western half of its block, one zoom deeper: column 10 becomes 20, 11 becomes 22,
 * 12 becomes 24. Their words therefore end in "west".
 */
const [TEN, ELEVEN, TWELVE] = ["7/20/40", "7/22/40", "7/24/40"].map(wordsKey) as [
  typeof WEST,
  typeof WEST,
  typeof WEST,
];
/**
 * The answers stand in the order 10, 11, 12, so `[true, true, false]` means that 12 is gone while
 * both blocks of the bay are held.
 */
const heldAt = (reader: MadeReader) => [TEN, ELEVEN, TWELVE].map((key) => reader.blocks.has(key));

describe("a saved area", () => {
  it("is fetched whole, and outlives every eviction until the page forgets it", () => {
    // With a limit of one byte every block is over it, so a block stays held only while something
    // wants it or an area pins it.
    const reader = MadeReader.of({ ...TEXTS, keepBytes: 1 }, old, blocks);
    const { host } = reader;
    reader.wanted = [];
    host.command("land.prefetch", { id: "bay", bbox: BAY });
    host.run();
    expect(reader.rows("pinned")).toMatchObject([{ id: "bay", blocks: 2 }]);
    // After the restart the area is known from the store alone, so this also shows that the pin
    // itself was written there.
    reader.restart();
    reader.wanted = [TWELVE];
    host.run();
    expect(heldAt(reader)).toEqual([true, true, true]);
    // Now nothing is wanted. Block 12 loses its only hold and goes within the minute, while 10 and
    // 11 stand by the pin.
    reader.wanted = [];
    host.run(60_000);
    expect(heldAt(reader)).toEqual([true, true, false]);
    host.command("land.forget", { id: "bay" });
    host.run(2_000);
    expect(heldAt(reader)).toEqual([false, false, false]);
  });

  it("stays readable in a new release until all of it is there", () => {
    const reader = MadeReader.of({ ...TEXTS, keepBytes: 1 }, old, blocks);
    const { host } = reader;
    reader.wanted = [];
    host.command("land.prefetch", { id: "bay", bbox: BAY });
    host.run();
    host.files = servedRelease({ version: "2" }, [wordsBlock(10, "new"), wordsBlock(11, "new")]);
    const last = [...host.files.keys()].filter(isBlock).at(-1);
    // Block 11 of the new release cannot be had, while 10 can. This holds the area halfway between
    // the two releases.
    host.answer = (path) => (path === last ? { ok: false, status: 503 } : undefined);
    host.command("land.release", { version: "2" });
    host.run();
    // The change goes block by block: 10 already reads from version 2, while 11 keeps its old
    // words until the new ones are stored. Dropping all old blocks at the change of release would
    // leave a hole here.
    expect([reader.words(TEN), reader.words(ELEVEN)]).toEqual(["new west", "bay 11 west"]);
    expect(reader.blocks.failing).toBe(false);
    host.answer = () => undefined;
    host.run(120_000);
    expect([reader.words(TEN), reader.words(ELEVEN)]).toEqual(["new west", "new west"]);
    // Two entries, not four: the old blocks have left the held set as well, so no space stays
    // taken by blocks that nothing reads.
    expect(Object.keys(JSON.parse(host.store.get("made.held") ?? ""))).toHaveLength(2);
  });

  it("is fetched whole also when the store refused the index files that name its blocks", () => {
    const reader = MadeReader.of(TEXTS, old, blocks);
    const { host } = reader;
    reader.wanted = [];
    // A refused index file is kept in memory for the release that is read, so until the restart
    // the reader can still name the area's blocks.
    host.refuses = (key) => key.startsWith("made.x.");
    // The blocks must fail too. Otherwise the area would be complete before the restart, and
    // nothing would have to be looked up in the lost index files.
    host.answer = (path) => (isBlock(path) ? { ok: false, status: 503 } : undefined);
    host.command("land.prefetch", { id: "bay", bbox: BAY });
    host.run();
    reader.restart();
    host.refuses = () => false;
    host.answer = () => undefined;
    host.run(120_000);
    expect(heldAt(reader)).toEqual([true, true, false]);
  });

  it("of no blocks is done at once; a box that is none is not taken", () => {
    const reader = MadeReader.of(TEXTS, old, blocks);
    // Each one breaks a different rule: too few numbers, one that is not finite, no list at all, a
    // longitude past -180, and latitudes past 90.
    for (const bbox of [[1, 2, 3], [0, 0, Number.NaN, 1], "box", [0, 0, -400, 1], [0, 95, 1, 96]]) {
      reader.host.command("land.prefetch", { bbox });
    }
    // Sent twice without an id, the same box gets the same id made from its numbers, so a single
    // pin is logged. No block of the release lies in it, hence a count of 0.
    reader.host.command("land.prefetch", { bbox: [10, 10, 11, 11] });
    reader.host.command("land.prefetch", { bbox: [10, 10, 11, 11] });
    reader.host.run();
    expect(reader.rows("pin")).toEqual([{ kind: "made-pin", id: "bbox:10,10,11,11", bbox: [10, 10, 11, 11] }]);
    expect(reader.rows("pinned")).toEqual([{ kind: "made-pinned", id: "bbox:10,10,11,11", blocks: 0 }]);
  });
});

describe("a use that holds too much", () => {
  it("lets go of what was wanted longest ago, of equal days what came first, and never of what it reads now", () => {
    // By the expectations below, 300 bytes have room for two of these blocks but not for three.
    const reader = MadeReader.of({ ...TEXTS, keepBytes: 300 }, old, blocks);
    const { host } = reader;
    for (const key of [TEN, ELEVEN]) {
      reader.wanted = [key];
      host.run();
    }
    expect(heldAt(reader)).toEqual([true, true, false]);
    // Blocks 10 and 11 were last wanted on the same day, and an entry notes the day, not the time.
    // The tie goes against 10, which was entered first.
    reader.wanted = [TWELVE];
    host.run();
    expect(heldAt(reader)).toEqual([false, true, true]);
    // All three are read at once and exceed the limit together. They must all stay, or each step
    // would evict a block that the next one fetches again.
    reader.wanted = [TEN, ELEVEN, TWELVE];
    host.run();
    const asked = host.asked.length;
    // Five more minutes without one new request show that holding too much does not end in a loop
    // of evicting and fetching.
    host.run(300_000);
    expect([heldAt(reader), host.asked.length]).toEqual([[true, true, true], asked]);
  });
});

it("a value that the store cannot read counts as not stored, and is fetched again", () => {
  const reader = MadeReader.of(TEXTS, { ...old, docs: { "about.json": 1 } }, [wordsBlock(10, "shoal")]);
  reader.docs = ["about.json"];
  reader.host.run();
  const { store } = reader.host;
  const unreadable = [...store.keys()].filter((key) => /^made\.[bd]\./.test(key));
  const get = store.get.bind(store);
  // The keys are still there but reading them throws. The reader must take this as an absent value
  // and not let the error end the step.
  store.get = (key) => {
    if (unreadable.includes(key)) throw new Error("unreadable");
    return get(key);
  };
  reader.restart();
  // A single step leaves no time to fetch anything anew, so what is seen here comes from the store
  // alone.
  reader.host.step();
  expect([reader.words(), reader.blocks.doc("about.json")]).toEqual([undefined, "not yet"]);
  store.get = get;
  reader.host.run();
  expect([reader.words(), reader.blocks.doc("about.json")]).toEqual(["shoal west", { json: 1 }]);
});

describe("a store that refuses", () => {
  it.each([
    ["a block", TEXTS, /^made\.b\./],
    ["a coded tile", CODED, /^made\.t\..*\.1$/],
  ])("%s leaves it readable until the core restarts, and nothing of it behind", (_, use, refused) => {
    const reader = MadeReader.of(use, old, [wordsBlock(10, "shoal")]);
    const { host } = reader;
    host.refuses = (key) => refused.test(key);
    host.run(60_000);
    expect([reader.words(), reader.words(EAST), reader.blocks.current(WEST)]).toEqual([
      "shoal west",
      "shoal east",
      true,
    ]);
    // Neither the block's own key nor any tile key may remain: no held entry names them, so no
    // later eviction would find and delete them.
    expect([...host.store.keys()].filter((key) => /^made\.[bt]\./.test(key))).toEqual([]);
    // One row for the whole minute: the refusal is logged once for a block, however often it is
    // tried.
    expect(reader.rows("keep-failed")).toMatchObject([{ why: "the store refused it" }]);
    reader.restart();
    host.step();
    expect(reader.words()).toBeUndefined();
    host.refuses = () => false;
    host.run(40_000);
    expect(reader.words()).toBe("shoal west");
  });

  it("everything still lets the reader read", () => {
    const reader = MadeReader.of(TEXTS, { ...old, docs: { "about.json": 1 } }, [wordsBlock(10, "shoal")]);
    reader.docs = ["about.json"];
    reader.host.refuses = () => true;
    reader.host.run(60_000);
    expect([reader.words(), reader.blocks.doc("about.json")]).toEqual(["shoal west", { json: 1 }]);
    // The document is asked for once. Held in memory after the refusal, it counts as there; if it
    // did not, it would be fetched again and again.
    expect(reader.host.asked.filter((path) => path.includes("/d/"))).toHaveLength(1);
  });
});

test("a block whose take killed the engine twice is left alone for a day", () => {
  // The words are long because a block of up to 32,768 base64url characters is taken in one go,
  // and no restart could then fall in the middle of its take.
  const reader = MadeReader.of(CODED, old, [wordsBlock(10, "deadly".repeat(10_000))]);
  const { host } = reader;
  const fetched = () => host.asked.filter(isBlock).length;
  for (let i = 0; i < 2; i += 1) {
    // These steps carry no bulk work. They bring the block as far as the hand, where its take
    // waits for a bulk step.
    for (let step = 0; step < 4; step += 1) {
      host.step();
      host.serve();
    }
    // One bulk step begins the take, which leaves a mark in the store, and does not finish it. The
    // restart stands for the engine's death, and the mark left behind is what counts it.
    host.step({ kind: "wake", bulk: true });
    reader.restart();
  }
  host.run(3_600_000);
  expect([fetched(), reader.words()]).toEqual([2, undefined]);
  expect(reader.rows("fetch-failed")).toMatchObject([{ why: "the engine died taking it 2 times", retryInS: 86_400 }]);
  host.pass(DAY_MS);
  host.run();
  // The third fetch succeeds: 10,000 × 6 letters and the 5 characters of " west" make 60,005. A
  // take that ends clears its mark, so the two deaths do not count against a later one.
  expect([fetched(), reader.words()?.length]).toEqual([3, 60_005]);
  expect(host.store.has("made.taking")).toBe(false);
});

test("the held set is written in pieces, of which a new block changes one", () => {
  const reader = MadeReader.of(TEXTS, old, blocks);
  const { host } = reader;
  reader.wanted = [TEN];
  host.run();
  const entry = Object.values(JSON.parse(host.store.get("made.held") ?? ""))[0];
  const many = (from: number, to: number) =>
    JSON.stringify(Object.fromEntries(Array.from({ length: to - from }, (_, i) => [`made ${from + i}`, entry])));
  // The stored set is replaced by two pieces of 1,000 made entries each, all sharing the real
  // entry so that they pass the check on reading.
  host.store.set("made.held", many(0, 1_000));
  host.store.set("made.held.1", many(1_000, 2_000));
  reader.restart();
  reader.wanted = [ELEVEN];
  // This first write lays the pieces out anew by their size, which may move entries from one to
  // the other. It is done before the counting starts, so that block 12 is measured alone.
  host.run();
  reader.wanted = [TWELVE];
  const written: string[] = [];
  for (let i = 0; i < 8; i += 1) {
    host.step();
    written.push(...host.puts);
    host.serve();
    written.push(...host.puts);
  }
  // A new entry goes to the end of the set, so the text of the first piece stays the same and is
  // not written again.
  expect(written.filter((key) => key.startsWith("made.held"))).toEqual(["made.held.1"]);
  // The total is 2,000 made entries and blocks 11 and 12. Where the cut falls depends on the
  // length of the entries, so the sum is checked and not each piece.
  expect(Object.keys(JSON.parse(host.store.get("made.held.1") ?? ""))).toHaveLength(
    2_002 - Object.keys(JSON.parse(host.store.get("made.held") ?? "")).length,
  );
});

describe("a use whose page hands over what it holds", () => {
  const given = { ...CODED, given: true } as const;
  const files = servedRelease(old, blocks);
  /** The page's answer to every open ask. */
  const give = ({ host, blocks: { asked } }: MadeReader, isHeld: (id: string) => boolean = () => true) => {
    for (const { id, block } of asked) {
      // An ask names an index file with a prefix and a block without one; the first 16 characters
      // of what remains find the file's path. Where no path fits, the answer is null, which says
      // that the page does not have it.
      const path = [...files.keys()].find((name) => name.includes(block.replace(/^i-ground-/, "").slice(0, 16)));
      const bytes = path === undefined || !isHeld(block) ? undefined : files.get(path);
      host.command("blocks.give", { ask: id, bin: bytes ? b64url(bytes) : null });
    }
  };

  it("asks for what it could not read, and says the failure only when the page is no help", () => {
    const reader = MadeReader.of(given, old, blocks);
    const { host } = reader;
    host.answer = (path) => (isBlock(path) ? { ok: false, status: 503 } : undefined);
    host.run(4_000);
    expect(reader.blocks.asked).toHaveLength(1);
    expect([reader.blocks.failing, reader.blocks.failed(WEST)]).toEqual([false, false]);
    const list = reader.blocks.asked;
    host.step();
    // The same list object while nothing changed, so whoever reads it can compare by identity.
    expect(reader.blocks.asked).toBe(list);
    give(reader, () => false);
    expect([reader.blocks.failing, reader.blocks.failed(WEST), reader.blocks.asked]).toEqual([true, true, []]);
    // The page saves an area: it has begun anew, and is asked again.
    host.command("land.prefetch", { id: "bay", bbox: [10, 10, 11, 11] });
    expect(reader.blocks.asked).toHaveLength(1);
    // The words can be read with no step in between: a block this small is stored as soon as it is
    // handed over.
    give(reader);
    expect([reader.words(), reader.blocks.failing]).toEqual(["bay 10 west", false]);
  });

  it("without an answer says it after five seconds", () => {
    const reader = MadeReader.of(given, old, blocks);
    reader.host.answer = () => ({ ok: false, status: 503 });
    reader.host.run(5_000);
    expect(reader.blocks.failing).toBe(false);
    reader.host.run(2_000);
    expect([reader.blocks.failing, reader.blocks.failed(WEST)]).toEqual([true, true]);
  });

  it("takes the page's manifest in place of one it could not read", () => {
    const reader = MadeReader.of(given, old, blocks);
    const other = MadeReader.of(TEXTS, old, blocks);
    other.host.run(2_000);
    // The stored release holds the manifest under `m`, already cut down to the part that concerns
    // this use.
    const kept = { ...JSON.parse(other.host.store.get("made.release") ?? "").m };
    reader.host.answer = (path) => (path.endsWith("manifest.json") ? { ok: false, status: 503 } : undefined);
    reader.host.run(2_000);
    const ask = reader.blocks.asked.find(({ block }) => block === "manifest")?.id;
    // The one that cannot be used comes first: it must be turned down without keeping the good one
    // after it from being taken.
    for (const [bin, following] of [
      [b64url(new TextEncoder().encode('{"version":"1","reader":2}')), undefined],
      [b64url(new TextEncoder().encode(JSON.stringify(kept))), "1"],
    ]) {
      reader.host.release.give(reader.host.context, bin ?? null);
      expect(reader.blocks.following).toBe(following);
    }
    expect(ask).toBeDefined();
    reader.host.run();
    expect(reader.words()).toBe("bay 10 west");
  });

  it("never fetches a saved area itself, and takes a far one a block at a time", () => {
    const reader = MadeReader.of(given, old, blocks);
    const { host } = reader;
    reader.wanted = [];
    // The reader looks at a place far from the bay, which slows the area down: one ask at a time,
    // with a pause after each answer.
    reader.blocks.focus = { lat: 0, lon: 0 };
    host.command("land.prefetch", { id: "bay", bbox: BAY });
    host.run(3_000);
    expect(reader.blocks.asked).toHaveLength(1);
    give(reader);
    host.run(8_000);
    expect([heldAt(reader), reader.blocks.asked]).toEqual([[true, false, false], []]);
    host.run(4_000);
    give(reader);
    expect(reader.rows("pinned")).toMatchObject([{ id: "bay", blocks: 2, given: 2 }]);
    expect(host.asked.filter(isBlock)).toEqual([]);
  });
});

describe("whatever network, store and engine do", () => {
  it.each([TEXTS, { ...CODED, given: true }])("only what a release says is read, and in the end all of it", (use) => {
    // The same three releases in two sizes. Words begin with version and column, such as "b11",
    // and the long ones add 13,000 hyphens.
    const [short, long] = ["", "-".repeat(13_000)].map((more) =>
      ["a", "b", "c"].map((version) =>
        servedRelease(
          { version, built: version },
          [10, 11, 12].map((x) => wordsBlock(x, `${version}${x}${more}`)),
        ),
      ),
    );
    for (let seed = 1; seed <= 30; seed += 1) {
      // Every choice comes from the seed, so a run that fails can be repeated exactly.
      const random = new SeededRandom(seed);
      const releases = random.pick([short, long]) ?? [];
      const reader = MadeReader.of(use, old, []);
      const { host } = reader;
      reader.wanted = [TEN, ELEVEN, TWELVE];
      let now = 0;
      // Half of the requests are left alone. The others get a 503 or a file that arrives with
      // status 200 but has one byte overwritten and may be cut short.
      const spoil = (path: string) => {
        const bytes = host.files.get(path);
        if (!bytes || random.chance(0.5)) return undefined;
        const copy = bytes.slice(0, random.pick([bytes.length, bytes.length, random.whole(0, bytes.length)]));
        copy[random.whole(0, copy.length)] = 7;
        return random.pick([
          { ok: false, status: 503 },
          { ok: true, status: 200, bin: b64url(copy) },
        ]);
      };
      host.answer = spoil;
      host.refuses = () => random.chance(0.1);
      for (let i = 0; i < 60; i += 1) {
        // Once the release moves on, files that only the former one had are no longer served, so a
        // reader halfway through it cannot complete it.
        host.files = releases[now] ?? host.files;
        host.run(random.whole(1, 8) * 1_000);
        if (random.chance(0.1) && now < 2) {
          now += 1;
          host.command("land.release", { version: "abc"[now] });
        }
        if (random.chance(0.1)) reader.restart();
        if (random.chance(0.05)) host.command("land.prefetch", { id: "bay", bbox: BAY });
        for (const [n, key] of [TEN, ELEVEN, TWELVE].entries()) {
          const words = reader.words(key);
          // Having no words is allowed at any moment; wrong ones are not. Words must be whole, of
          // the right column and from one of the three versions.
          if (words !== undefined) expect(words).toMatch(new RegExp(`^[abc]${10 + n}-* west$`));
        }
      }
      host.answer = () => undefined;
      host.refuses = () => false;
      // A day and an hour outlasts even the longest wait seen here, the day for which a block is
      // left alone after two broken takes.
      host.pass(DAY_MS + 3_600_000);
      host.step({ kind: "net", online: true });
      host.run(180_000);
      const last = "abc"[now];
      const found = [TEN, ELEVEN, TWELVE].map((key) => reader.words(key)?.slice(0, 3));
      // The seed is part of the comparison, so that a failure tells which run to repeat.
      expect([seed, ...found]).toEqual([seed, `${last}10`, `${last}11`, `${last}12`]);
    }
  });
});

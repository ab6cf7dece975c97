/*
 * Runs a reader's blocks from end to end against a made host whose served files, store and log the
 * tests can inspect and alter. The pattern throughout is to run until files are taken, change the
 * store, the files or the answers, then run again and compare what the reader gives. Both ways of
 * storing tiles are covered, then the coded marker, a use without the shared release read, and
 * finally every served file failing in every listed way.
 */
import { describe, expect, it, test } from "vitest";
import { fileAnswer, MadeDataHost } from "../../../test/made/madeDataHost.ts";
import { CODED, EAST, MadeReader, TEXTS, WEST, wordsBlock, wordsKey } from "../../../test/made/madeReader.ts";
import { servedRelease } from "../../../test/made/servedRelease.ts";
import { CoreBlocks } from "./coreBlocks.ts";
import { CORE_MANIFEST_URL } from "./releaseRead.ts";

// The two uses store differently, tiles together as texts or one coded value each, so each case
// here must hold for both.
describe.each([
  ["kept as texts", TEXTS],
  ["kept as coded", CODED],
])("a tile %s", (_, use) => {
  it("is fetched by way of the index, and read again from the store alone", () => {
    const reader = MadeReader.of(
      use,
      { version: "1", docs: { "about.json": { a: 1 }, "more/b.json": [2], "other.json": 3 } },
      [wordsBlock(10, "shoal")],
    );
    reader.docs = ["about.json", "more/b.json", "other.json"];
    // Before the first step nothing is known of the release, so the answer is "not yet" rather
    // than "no" or "none".
    expect([reader.words(), reader.blocks.covers(WEST), reader.blocks.doc("about.json")]).toEqual([
      undefined,
      "not yet",
      "not yet",
    ]);
    // Shared by both runs, so that the restarted reader has to meet the same expectations as the
    // one that fetched.
    const check = () => {
      expect(reader.words()).toBe("shoal west");
      expect(reader.blocks.has(EAST)).toBe(true);
      expect(reader.blocks.current(WEST)).toBe(true);
      // The block lies at 6/10/20. Tile 7/24/40 halves to 6/12/20, which is outside it.
      expect([WEST, wordsKey("6/10/20"), wordsKey("7/24/40")].map((tile) => reader.blocks.covers(tile))).toEqual([
        "yes",
        "yes",
        "no",
      ]);
      expect(reader.blocks.doc("about.json")).toEqual({ json: { a: 1 } });
      expect(reader.blocks.doc("more/b.json")).toEqual({ json: [2] });
      // Not among the use's documents, and not in the release.
      expect(reader.blocks.doc("other.json")).toBe("none");
      // Plain objects inherit a property of this name, so a lookup that did not check for own
      // entries would find something.
      expect(reader.blocks.doc("constructor")).toBe("none");
    };
    reader.host.run();
    check();
    // The manifest, two index files, two documents and the block.
    expect(reader.host.asked).toHaveLength(6);
    reader.restart();
    // With nothing left to serve, whatever the reader still gives must come from the store.
    reader.host.files = new Map();
    reader.host.run();
    check();
    expect(reader.host.asked).toHaveLength(6);
  });

  it("that was damaged in the store is noticed, and fetched again", () => {
    const reader = MadeReader.of(use, { version: "1" }, [wordsBlock(10, "shoal")]);
    reader.host.run();
    // Picks a block's texts or a coded tile, and leaves the release and the held set intact.
    const stored = [...reader.host.store.keys()].find((name) => /^made\.[bt]\./.test(name)) ?? "";
    // Replaces the third character from the end and keeps the length, so a check of size alone
    // would not notice.
    reader.host.store.set(stored, `${reader.host.store.get(stored)}`.replace(/.(..)$/, "~$1"));
    reader.restart();
    reader.host.step();
    expect(reader.words()).toBeUndefined();
    reader.host.run();
    expect(reader.words()).toBe("shoal west");
  });

  it("of a large block is taken in bulk steps alone, a slice in each", () => {
    // 16 characters 5,000 times make 80,000 for each of the two tiles.
    const words = "0123456789abcdef".repeat(5_000);
    const reader = MadeReader.of(use, { version: "1" }, [wordsBlock(10, words)]);
    const { host } = reader;
    // Each round brings what the next one needs: the manifest, the index files, then the block.
    for (let i = 0; i < 3; i += 1) {
      host.step();
      host.serve();
    }
    expect(host.release.bulk).toBe(true);
    // Steps of any other kind leave it alone, for as long as no bulk wake comes.
    for (let i = 0; i < 5; i += 1) host.step();
    expect([host.puts, reader.words()]).toEqual([[], undefined]);
    let slices = 0;
    for (; host.release.bulk; slices += 1) host.step({ kind: "wake", bulk: true });
    // 160 kB decoded and hashed; a coded use hashes and writes its tiles besides.
    expect(slices).toBeGreaterThanOrEqual(4);
    expect(slices).toBeLessThanOrEqual(12);
    expect(reader.words()).toBe(`${words} west`);
  });
});

test("a coded use knows a tile that could not be made from one that is not there", () => {
  const reader = MadeReader.of(CODED, { version: "1" }, [
    { tile: [6, 10, 20], band: [7, 7], words: { "7/20/40": "" } },
  ]);
  reader.host.run();
  expect([reader.words(), reader.words(EAST), reader.blocks.has(EAST)]).toEqual(["M", undefined, false]);
});

test("a use of its own address reads the manifest itself, and takes every file whole when it comes", () => {
  const host = new MadeDataHost(servedRelease({ version: "1" }, [wordsBlock(10, "deep".repeat(10_000))]));
  // An address in place of a shared release read makes the use lone: it steps and sends its own.
  const blocks = new CoreBlocks(TEXTS, CORE_MANIFEST_URL);
  host.reader = (context, input) => {
    blocks.step(context, input);
    blocks.want(context, [WEST]);
    blocks.send(context);
  };
  host.run(5_000);
  // Four characters 10,000 times, plus the five of " west", make 40,005.
  expect([blocks.tile(WEST)?.length, blocks.taking]).toEqual([40_005, false]);
});

describe("damage on the way", () => {
  const files = servedRelease({ version: "1", docs: { "about.json": { a: 1 } } }, [wordsBlock(10, "shoal")]);
  const cut = (bytes: Uint8Array) => fileAnswer(bytes.slice(0, -1));
  // Works on a copy because all cases share the served files. One flipped bit keeps the length,
  // which leaves the fault to the hash or the parser.
  const changed = (bytes: Uint8Array) => {
    const copy = bytes.slice();
    const at = bytes.length - 3;
    copy[at] = (copy[at] ?? 0) ^ 1;
    return fileAnswer(copy);
  };
  // Each row gives a name, the answer and the reason expected in the log. Reasons join status and
  // error, trimmed: 503 with "busy" gives "503 busy", and no status with "offline" gives just
  // "offline". Some patterns have alternatives because not every file fails at the same check.
  const damages: readonly [string, (bytes: Uint8Array) => Record<string, unknown>, RegExp][] = [
    ["cut short", cut, /bytes, not|JSON|section past/],
    ["with a changed byte", changed, /SHA-256 is not the release's|JSON/],
    ["as no base64url", () => ({ ok: true, status: 200, bin: "a*" }), /base64url/],
    ["without a body", () => ({ ok: true, status: 200 }), /bytes, not|JSON/],
    ["endless", () => ({ ok: false, status: 200, error: "response too large" }), /^200 response too large$/],
    ["not found", () => ({ ok: false, status: 404 }), /^404$/],
    ["from a busy server", () => ({ ok: false, status: 503, error: "busy" }), /^503 busy$/],
    ["never, the network is down", () => ({ ok: false, error: "offline" }), /^offline$/],
  ];
  const cases = [...files.keys()].flatMap((path) =>
    damages.map(([name, ...damage]) => [path, name, ...damage] as const),
  );

  test.each(cases)("%s %s", (path, _, damaged, why) => {
    const reader = new MadeReader(TEXTS, new MadeDataHost(files));
    reader.docs = ["about.json"];
    const { host } = reader;
    // Only the file under test is damaged.
    host.answer = (asked) => (asked === path ? damaged(files.get(path) ?? new Uint8Array()) : undefined);
    host.run(40_000);
    const isDoc = path.includes("/d/");
    // A listed document that failed stays "not yet", since "none" would mean that the release has
    // no such document.
    expect(isDoc ? reader.blocks.doc("about.json") : reader.words()).toBe(isDoc ? "not yet" : undefined);
    expect(reader.blocks.failing).toBe(true);
    expect(host.log.findLast(({ kind }) => kind.endsWith("-fetch-failed"))?.why).toMatch(why);
    // The server is well again. What no sooner try could change waits a day, or until the network comes back.
    host.answer = () => undefined;
    // Only the "endless" pattern matches this text. Its wait is a day, far beyond the run below,
    // and coming online clears the waits.
    if (why.test("200 response too large")) host.step({ kind: "net", online: true });
    host.run(40_000);
    expect([reader.words(), reader.blocks.doc("about.json")]).toEqual(["shoal west", { json: { a: 1 } }]);
    expect(reader.blocks.failing).toBe(false);
  });
});

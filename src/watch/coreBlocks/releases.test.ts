// What becomes of held data when a new release is followed.
import { describe, expect, it, test } from "vitest";
import { fileAnswer, MadeDataHost } from "../../../test/made/madeDataHost.ts";
import { CODED, EAST, MadeReader, TEXTS, WEST, wordsBlock, wordsKey } from "../../../test/made/madeReader.ts";
import { servedRelease } from "../../../test/made/servedRelease.ts";
import { fromUtf8, utf8 } from "../../bytes.ts";
import { DAY_MS } from "./blockUse.ts";

const isBlock = (path: string) => path.endsWith(".pmtiles");
const isIndex = (path: string) => path.includes("/i/");
const old = { version: "1", built: "2026-01-01" };
const FAR = wordsKey("7/24/40");

/** A reader that holds the old release and is a day older. */
function withOld(use = TEXTS): MadeReader {
  // Both places are wanted, so the first run fetches what the old release has for them. The day
  // that then passes makes the manifest due again: the next run reads whatever release the test
  // has put into `host.files`.
  const reader = MadeReader.of(use, old, [wordsBlock(10, "old"), wordsBlock(12, "old")]);
  reader.wanted = [WEST, FAR];
  reader.host.run();
  reader.host.pass(DAY_MS);
  return reader;
}

test.each([
  ["texts", TEXTS],
  ["coded tiles", CODED],
])("the old block is read until the new one is there, and then never again: %s", (_, use) => {
  const reader = withOld(use);
  const { host, blocks } = reader;
  host.files = servedRelease({ version: "2", built: "2026-02-01" }, [wordsBlock(10, "new")]);
  // Only blocks fail. The manifest and the index files still arrive, so the new release is
  // followed while its block is missing.
  host.answer = (path) => (isBlock(path) ? { ok: false, status: 503 } : undefined);
  host.run();
  expect(blocks.following).toBe("2");
  // `covers` answers for the new release, which lists a block here, while the words still come
  // from the old one. `current` is what tells the two apart.
  expect([reader.words(), blocks.current(WEST), blocks.covers(WEST)]).toEqual(["old west", false, "yes"]);
  // The new release has nothing there: what the old one said counts no more.
  expect([reader.words(FAR), blocks.covers(FAR)]).toEqual([undefined, "no"]);
  // With no answer of its own the host serves from `files` again. The 40 s leave room for the wait
  // that the 503 brought on.
  host.answer = () => undefined;
  host.run(40_000);
  expect([reader.words(), blocks.current(WEST)]).toEqual(["new west", true]);
  // One block of each version is on record in the end: taking the new one does not clear out all
  // that the old release left.
  const held = Object.values(JSON.parse(host.store.get("made.held") ?? "")).map((entry) => (entry as { v: string }).v);
  expect(held).toEqual(["1", "2"]);
  expect(reader.rows("release")).toMatchObject([
    { version: "1", was: null },
    { version: "2", was: "1" },
  ]);
});

test.each([
  ["withdrawn", { withdrawn: ["1"] }],
  ["of another reader level", { reader: 1 }],
  ["built later", { built: "2025-12-31" }],
])("a block of a release that was %s does not stand in", (_, facts) => {
  const reader = withOld();
  // `facts` is spread last, so the third case replaces the date: the release followed is then
  // built on 2025-12-31, a day before the old one. The block fails again, so an old block that
  // stood in would show as "old west".
  reader.host.files = servedRelease({ version: "2", built: "2026-02-01", ...facts }, [wordsBlock(10, "new")]);
  reader.host.answer = (path) => (isBlock(path) ? { ok: false, status: 503 } : undefined);
  reader.host.run();
  expect([reader.blocks.following, reader.words()]).toEqual(["2", undefined]);
});

test("an index file of the old release that comes late does not pass for the new one's", () => {
  const reader = MadeReader.of(TEXTS, old, [wordsBlock(10, "old")]);
  const { host } = reader;
  // The first step asks for the manifest, `serve` answers it, and the second step reads it and
  // asks for the index files.
  host.step();
  host.serve();
  host.step();
  // The index files of the old release are on the wire when the new one is adopted.
  const late = host.requests;
  expect(late.map(({ url }) => isIndex(url))).toEqual([true, true]);
  const oldFiles = host.files;
  // Taking the requests off the host's list keeps the next `serve` from answering them. They are
  // answered by hand further down, once version 2 is followed.
  host.requests = [];
  host.files = servedRelease({ version: "2" }, [wordsBlock(10, "new")]);
  host.command("land.release", { version: "2" });
  host.serve();
  expect(reader.blocks.following).toBe("2");
  for (const { id, url } of late) {
    // The request's own id is paired with the old release's bytes, since `host.files` holds only
    // the new release by now.
    const path = [...oldFiles.keys()].find((name) => url.endsWith(name)) ?? "";
    host.step({ kind: "fetched", id, ...fileAnswer(oldFiles.get(path)) });
  }
  host.run();
  expect(reader.words()).toBe("new west");
  // A restart makes the reader work from what was stored, so an old index file that had been saved
  // as one of the new release's would come to light here.
  reader.restart();
  host.run();
  expect(reader.words()).toBe("new west");
});

test("a manifest that was asked for before the page adopted another release does not count as the new one", () => {
  const reader = MadeReader.of(TEXTS, old, [wordsBlock(10, "old")]);
  const { host } = reader;
  host.step();
  const [late] = host.requests;
  const oldManifest = host.files.get("blocks/v1/manifest.json");
  host.requests = [];
  host.files = servedRelease({ version: "2" }, [wordsBlock(10, "new")]);
  host.command("land.release", { version: "2" });
  // `ReleaseRead.step` takes an answer only if its id is the one still pending. This one bears the
  // id from before the command, so it must be dropped even though its content is a sound manifest.
  host.step({ kind: "fetched", id: late?.id, ...fileAnswer(oldManifest) });
  host.run();
  expect([reader.blocks.following, reader.words()]).toEqual(["2", "new west"]);
});

describe("the manifest is read again", () => {
  const asks = (reader: MadeReader) => reader.host.asked.filter((path) => path.endsWith("manifest.json")).length;

  it.each([
    ["after a day", (reader: MadeReader) => reader.host.pass(DAY_MS)],
    ["when the clock was set back by more than a day", ({ host }: MadeReader) => (host.t -= 2 * DAY_MS)],
    ["when the page follows another", ({ host }: MadeReader) => host.command("land.release", { version: "2" })],
  ])("%s", (_, change) => {
    const reader = MadeReader.of(TEXTS, old, [wordsBlock(10, "old")]);
    reader.host.run(3_600_000);
    // Naming the release that is already followed is no reason to read again, and neither is the
    // hour that went by: the count stays at 1.
    reader.host.command("land.release", { version: "1" });
    reader.host.run();
    expect(asks(reader)).toBe(1);
    change(reader);
    reader.host.run(120_000);
    expect(asks(reader)).toBe(2);
    // The same release once more: everything stays.
    expect([reader.words(), reader.words(EAST), reader.host.asked.filter(isBlock).length]).toEqual([
      "old west",
      "old east",
      1,
    ]);
  });
});

test.each([
  ["the hash of an index file", /"4\/2\/5":\["./, 120_000],
  ["the hash of a document", /"sha256":"./, 120_000],
  // It names no wrong file, so that nothing fails.
  ["the place of an index file", /"4\/./, DAY_MS],
])("one digit of %s, changed in the manifest on the way, is not believed until the next release", (_, digit, ms) => {
  // The pattern has no global flag, so just its first match is changed. The last character found
  // becomes 1, or 3 if it was 1 already, so that it differs in every case: `"4/2` turns into
  // `"4/1`.
  const files = servedRelease({ version: "1", docs: { "about.json": 1 } }, [wordsBlock(10, "shoal")]);
  const path = "blocks/v1/manifest.json";
  const damaged = fromUtf8(files.get(path) ?? new Uint8Array()).replace(
    digit,
    (found) => `${found.slice(0, -1)}${found.endsWith("1") ? 3 : 1}`,
  );
  const reader = new MadeReader(TEXTS, new MadeDataHost(new Map([...files, [path, utf8(damaged)]])));
  reader.docs = ["about.json"];
  const read = () => [reader.words(), reader.blocks.doc("about.json")];
  reader.host.run();
  // A wrong document hash leaves the document at "not yet". A wrong hash or place of the index
  // file leaves the words undefined.
  expect(read()).toContain(digit.source.includes("sha256") ? "not yet" : undefined);
  reader.host.files = files;
  // A wrong hash makes a fetch fail, which has the manifest read again within minutes. A wrong
  // place fails nowhere, so only the daily reading puts it right.
  reader.host.pass(ms);
  reader.host.run(60_000);
  expect(read()).toEqual(["shoal west", { json: 1 }]);
});

test("a file that the server keeps damaged has the manifest read again ever more seldom", () => {
  const reader = MadeReader.of(TEXTS, old, [wordsBlock(10, "shoal")]);
  reader.host.answer = (path) => (isBlock(path) ? { ok: false, status: 404 } : undefined);
  // Each failed block casts doubt on the manifest that named it. Over four hours the growing waits
  // must still allow 6 to 11 readings: fewer would mean giving up, more would mean hammering the
  // server.
  reader.host.run(4 * 3_600_000);
  const manifests = reader.host.asked.filter((path) => path.endsWith("manifest.json")).length;
  expect(manifests).toBeGreaterThan(5);
  expect(manifests).toBeLessThan(12);
});

test("one read serves all who need it, at the quickest one's pace", () => {
  const slow = MadeReader.of({ ...TEXTS, retry: { firstMs: 60_000, capMs: 3_600_000 } }, old, []);
  const { host } = slow;
  host.answer = () => ({ ok: false, status: 404 });
  const at: number[] = [];
  const began = host.m;
  // Time goes on by one second a round and each request is answered in the round that made it, so
  // `at` holds the seconds at which the manifest was asked for.
  for (let i = 0; i < 200; i += 1) {
    host.pass(1_000);
    host.step();
    if (host.requests.length > 0) at.push((host.m - began) / 1_000);
    host.serve();
  }
  // The first request goes out at 1 s, the next after 60 s at 61, the third after 120 s more at
  // 181. The wait of 240 s that follows would end at 421, beyond the 200 rounds.
  expect(at).toEqual([1, 61, 181]);
  expect(host.log).toMatchObject([
    { kind: "release-fetch-failed", what: "manifest", why: "404", retryInS: 60 },
    { retryInS: 120 },
    { retryInS: 240 },
  ]);
});

test("a block for newer builds is not fetched over and over", () => {
  const reader = MadeReader.of(TEXTS, old, [{ ...wordsBlock(10, "new"), codec: "newer" }]);
  // Ten minutes would hold many ordinary retries. A block that this build cannot read is hopeless
  // for now and waits 86,400 s, a whole day.
  reader.host.run(600_000);
  expect(reader.host.asked.filter(isBlock)).toHaveLength(1);
  expect(reader.rows("fetch-failed")).toMatchObject([{ retryInS: 86_400 }]);
});

test("a release for newer builds is looked at again only after a day", () => {
  const reader = MadeReader.of(TEXTS, { ...old, reader: 3 }, [wordsBlock(10, "new")]);
  reader.host.run(600_000);
  // The manifest is the one file asked for: it is refused while being parsed, before any index
  // file or block can be named by it.
  expect(reader.host.asked).toHaveLength(1);
  expect(reader.host.log).toMatchObject([
    { why: "block manifest: reader 3 is above this build's 2", retryInS: 86_400 },
  ]);
});

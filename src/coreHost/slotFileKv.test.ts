/*
 * Puts SlotFileKv through torn records, wrong bytes, failing operations, full disks and power cuts
 * on a made disk. Most tests then open a second store on the same files, because the first one
 * also answers from memory and only a new one shows what the files hold. Stores on `files` have
 * the two slots alone; those on `allFiles` have the reserved file too, which takes vital keys when
 * the slots cannot.
 */
import { expect, test } from "vitest";
import { MadeDisk } from "../../test/made/madeDisk.ts";
import { SeededRandom } from "../../test/made/seededRandom.ts";
import { SlotFileKv } from "./slotFileKv.ts";
import { slotBytes } from "./slotRecord.ts";

const KEYS = ["crew.doc", "crew.session", "anchor", "a", "b", "c"] as const;
const VITAL = ["anchor", "crew.doc"];

/** Puts values of that length until the other slot took over; answers how many. */
function reclaimed(store: SlotFileKv, disk: MadeDisk, length: number): number {
  // Expects one slot in use and one empty. While a reclaim runs both hold something, so only its
  // end, with the old slot emptied, turns both answers round.
  const before = disk.files.map((file) => file.getSize() > 0);
  for (let i = 1; i < 1000; i += 1) {
    store.put("much", String(i).padEnd(length));
    if (disk.files.every((file, slot) => file.getSize() > 0 !== before[slot])) return i;
  }
  throw new Error("no reclaim ended");
}

test("an empty store begins in the first slot, and a torn record is written over", () => {
  const disk = new MadeDisk();
  const [file] = disk.files;
  const store = new SlotFileKv(disk.files);
  expect(store.get("a")).toBeUndefined();
  expect(store.put("a", "1")).toBe(true);
  const first = slotBytes({ gen: 1, key: "a", value: "1" });
  expect(file.bytes).toEqual(first);
  store.put("b", "a longer text than the next");
  // One byte less is enough to spoil the record of "b", while that of "a" before it stays whole.
  file.truncate(file.getSize() - 1);
  const again = new SlotFileKv(disk.files);
  expect([again.get("a"), again.get("b")]).toEqual(["1", undefined]);
  again.put("b", "2");
  // The two records are equally long, so this size proves that nothing of the longer torn one is
  // left behind them.
  expect(file.getSize()).toBe(first.length * 2);
});

test("a reclaim begins past twice the live data and 16 KiB, and ends with all of it in the other slot", () => {
  const disk = new MadeDisk();
  const store = new SlotFileKv(disk.files);
  const record = slotBytes({ gen: 1, key: "k", value: "x".repeat(1000) }).length;
  store.put("k", "x".repeat(1000));
  const [first, second] = disk.files;
  let lastEnd = 0;
  // With a single key, the put that begins the reclaim also ends it: its chunk has room for the
  // copy and the closing mark.
  while (second.getSize() === 0) {
    lastEnd = first.getSize();
    store.put("k", "x".repeat(1000));
    if (first.getSize() === 0) break;
  }
  // `lastEnd` is the size before the put that set the reclaim off, so that put alone carried the
  // slot past the limit. The 2 bytes of play are there because the sample has generation 1 and
  // later records count higher.
  const most = 2 * record + 16_384;
  expect(lastEnd).toBeLessThanOrEqual(most + 2);
  expect(lastEnd + record).toBeGreaterThan(most - 2);
  expect(first.getSize()).toBe(0);
  expect(new SlotFileKv(disk.files).get("k")).toBe("x".repeat(1000));
});

test("a failed emptying of the old slot costs nothing of the new one", () => {
  const disk = new MadeDisk();
  const store = new SlotFileKv(disk.files);
  store.put("identity", "this device");
  reclaimed(store, disk, 500);
  // The old slot's emptying is the one truncation to nothing while the other slot is current.
  const [first, second] = disk.files;
  const truncate = first.truncate.bind(first);
  let refused = 0;
  const refuse = (length: number) => {
    if (length === 0) {
      refused += 1;
      throw new Error("I/O error");
    }
    truncate(length);
  };
  const current = second.getSize() > 0 ? second : first;
  const truncateCurrent = current.truncate.bind(current);
  // Only the truncation to nothing fails. Each write also truncates, to the end of its own record,
  // and that has to go on working.
  current.truncate = (length) => (length === 0 ? refuse(0) : truncateCurrent(length));
  for (let i = 0; i < 200 && refused === 0; i += 1) store.put("much", String(i).padEnd(500));
  expect(refused).toBe(1);
  // The old slot is still marked for emptying, and a write that cannot do that first is refused.
  expect(store.put("after", "no")).toBe(false);
  expect(store.get("identity")).toBe("this device");
  current.truncate = truncateCurrent;
  expect(store.put("after", "yes")).toBe(true);
  const again = new SlotFileKv(disk.files);
  expect([again.get("identity"), again.get("after")]).toEqual(["this device", "yes"]);
});

test("a long value is read from the file, and never called absent when it is damaged", () => {
  const disk = new MadeDisk();
  const store = new SlotFileKv(disk.files);
  const long = "é".repeat(5000);
  store.put("long", long);
  expect(store.get("long")).toBe(long);
  // The length stays the same, so the read is complete and it is the record that no longer holds.
  // That get throws also shows that a value this long is not answered from memory.
  disk.files[0].bytes.fill(65, 200, 210);
  expect(() => store.get("long")).toThrow("Could not read the background process storage");
});

test("a full disk refuses what does not fit and keeps the rest", () => {
  const disk = new MadeDisk();
  const store = new SlotFileKv(disk.files);
  store.put("a", "1");
  disk.roomBytes = 2000;
  expect(store.put("b", "x".repeat(3000))).toBe(false);
  // What was written of "b" is cut off first, and "c" takes its place.
  expect(store.put("c", "3")).toBe(true);
  const again = new SlotFileKv(disk.files);
  expect(KEYS.map((key) => again.get(key))).toEqual([undefined, undefined, undefined, "1", undefined, "3"]);
});

/** Lives of a store on one disk, each ended by a power cut at any operation, with failing operations on the way. */
function livesOn(seed: number): void {
  const random = new SeededRandom(seed);
  const disk = new MadeDisk();
  const kept = new Map<string, string | null>();
  for (let life = 0; life < 6; life += 1) {
    disk.before = () => {};
    const store = new SlotFileKv(disk.allFiles, VITAL);
    // The seed and the life in the message are enough to run a failing case again.
    for (const key of KEYS) expect(store.get(key) ?? null, `seed ${seed}, life ${life}`).toBe(kept.get(key) ?? null);
    let operations = random.whole(1, 400);
    disk.before = () => {
      operations -= 1;
      // After the cut every further operation fails as well, so the put under way cannot repair
      // anything before the loop ends.
      if (operations < 0 || random.chance(0.02)) throw new Error(operations < 0 ? "power cut" : "I/O error");
    };
    /** One of the writes that failed since the last good one may still have reached the disk. */
    let doubtful: (readonly [key: string, value: string | null])[] = [];
    while (operations >= 0) {
      const key = random.pick(KEYS);
      const length = random.pick([3, 40, 900, 5000]);
      const value = random.chance(0.1) ? null : `${random.whole(0, 1e9)}`.padEnd(length, "ü");
      if (store.put(key, value)) {
        kept.set(key, value);
        // Once a later write is acknowledged, the refused ones before it must not turn up any
        // more.
        doubtful = [];
      } else {
        doubtful.push([key, value]);
      }
    }
    disk.losePower(random);
    disk.before = () => {};
    const found = new SlotFileKv(disk.allFiles, VITAL);
    expect(found.isDamaged, `seed ${seed}, life ${life}`).toBe(false);
    // A refused write may be found or not. What is found becomes the expected value for the next
    // life; otherwise the old one must still be there.
    for (const [key, value] of doubtful) if ((found.get(key) ?? null) === value) kept.set(key, value);
  }
}

test("no power cut and no failing disk takes an acknowledged write away", () => {
  for (let seed = 1; seed <= 60; seed += 1) livesOn(seed);
});

test("a wrong byte costs the write that it hit, and is noticed; what came later stands", () => {
  const disk = new MadeDisk();
  const [file] = disk.files;
  const store = new SlotFileKv(disk.files);
  for (const [key, value] of Object.entries({ a: "1", b: "2", c: "3" })) store.put(key, value);
  // Keys, values and generations have one character each, so the three records are equally long
  // and offsets can be told in records.
  const record = file.getSize() / 3;
  /** What the store holds with that byte made wrong, whether it says so, and whether "a" may lack a newer value. */
  const withWrong = (at: number, wrong: number) => {
    const was = file.bytes[at] ?? 0;
    file.bytes[at] = wrong;
    const found = new SlotFileKv(disk.files);
    // Put back at once, because `store` goes on writing to this file below.
    file.bytes[at] = was;
    const values = ["a", "b", "c"].map((key) => found.get(key) ?? "-").join("");
    return `${values}${found.isDamaged ? " damaged" : ""}${found.mayLack("a") ? " lacks" : ""}`;
  };
  const lineFeed = 10;
  // A "-" stands for a lost value. In "1-3 damaged lacks" the record of "b" is gone, and as "a"
  // stands before it, the lost record could have been a newer "a". The last byte of a record parts
  // it from the next: wrong at `record - 1`, it costs both "a" and "b".
  const cases: [at: number, wrong: number, found: string][] = [
    [5, 0, "-23 damaged lacks"],
    [record + 12, 0, "1-3 damaged lacks"],
    [record + 12, lineFeed, "1-3 damaged lacks"],
    [record - 1, 0, "--3 damaged lacks"],
    [2 * record + 12, 0, "12- damaged lacks"],
    [3 * record - 1, 1, "12- damaged lacks"],
  ];
  expect(cases.map(([at, wrong]) => withWrong(at, wrong))).toEqual(cases.map(([, , found]) => found));
  // The newest "a" now stands behind the wrong byte, so nothing that was lost there can be newer.
  store.put("a", "4");
  expect(withWrong(record + 12, 0)).toBe("4-3 damaged");
});

test("a wrong byte in the end of a reclaim's copies costs none of them, and is noticed", () => {
  const disk = new MadeDisk();
  const store = new SlotFileKv(disk.files);
  store.put("a", "1");
  reclaimed(store, disk, 500);
  const current = disk.files[0].getSize() > 0 ? disk.files[0] : disk.files[1];
  // A reclaim writes its closing mark last, so this byte hits the mark and none of the copies.
  current.bytes[current.getSize() - 3] = 0;
  const found = new SlotFileKv(disk.files);
  expect([found.get("a"), found.isDamaged, found.put("b", "2")]).toEqual(["1", true, true]);
  const again = new SlotFileKv(disk.files);
  expect([again.get("a"), again.get("b"), again.isDamaged]).toEqual(["1", "2", false]);
});

test("a store that was emptied is damaged, and a new one is not", () => {
  const disk = new MadeDisk();
  expect(new SlotFileKv(disk.allFiles).isDamaged).toBe(false);
  new SlotFileKv(disk.allFiles).put("a", "1");
  // The first put also gave the reserved file its size. That alone tells this store from a new
  // one, whose slots are just as empty.
  disk.files[0].truncate(0);
  expect(new SlotFileKv(disk.allFiles).mayLack("a")).toBe(true);
});

test("a full disk takes what ends the watch if it is lost, again and again, and its newest value is found", () => {
  const disk = new MadeDisk();
  const vital = ["watch"];
  const store = new SlotFileKv(disk.allFiles, vital);
  store.put("first", "start");
  // Only now, after a first put has made the reserved file: from here on nothing can grow, and
  // what is written in place still fits.
  disk.roomBytes = 0;
  const found = () => {
    const again = new SlotFileKv(disk.allFiles, vital);
    return [again.get("watch"), again.get("other")];
  };
  for (let i = 1; i <= 50; i += 1) {
    // The longest restart record: a whole track, and the names of all vessels that were heard that day.
    const value = JSON.stringify({ i, names: Array.from({ length: 100 * i }, (_, n) => ({ mmsi: 211_000_000 + n })) });
    // The last round has 5000 names, about 95 kB before escaping, and must fit into one half of
    // the reserved file, 262_144 bytes.
    expect([store.put("watch", value), store.put("other", "1")]).toEqual([true, false]);
    expect([store.get("watch"), ...found()]).toEqual([value, value, undefined]);
  }
  disk.roomBytes = Number.POSITIVE_INFINITY;
  // The slots take it again, and the reserved value has to be given up with it: it would count
  // before this newer one.
  expect(store.put("watch", "last")).toBe(true);
  expect(found()).toEqual(["last", undefined]);
});

test.each([
  ["answers how much of it fitted", false],
  ["throws after a part", true],
])("a disk that is nearly full from the first start on, and %s, keeps the newest value", (_, throws) => {
  const disk = new MadeDisk();
  // Enough for the slots, but not for the 524_288 bytes of the reserved file. Each put tries to
  // make that file, and has to give the part back or the slots would run out of room.
  disk.roomBytes = 300_000;
  for (const file of disk.allFiles) {
    const write = file.write.bind(file);
    file.write = (bytes, at) => {
      const written = write(bytes, at);
      // The part is on the disk by then, so the store cannot learn from an answer how much was
      // written.
      if (throws && written < bytes.length) throw new Error("no space left on device");
      return written;
    };
  }
  const store = new SlotFileKv(disk.allFiles, ["watch"]);
  for (let i = 1; i <= 20; i += 1) expect(store.put("watch", `${i}`.padEnd(5000))).toBe(true);
  expect(new SlotFileKv(disk.allFiles, ["watch"]).get("watch")?.trim()).toBe("20");
});

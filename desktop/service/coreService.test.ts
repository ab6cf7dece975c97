/*
 * Drives a real CoreService through its public methods and judges it by what its callbacks
 * collect: page messages, guard frames, statuses, notes and notices. Inputs go in, `settled` lets
 * the queued work run, and the newest collected entry is then compared. Restarts are played by
 * closing one service and starting another on the same directory or the same made disk, so what
 * the second one knows comes from the store, an older snapshot file or a handed-on `left`. Failing
 * disks, emptied slots and faked timers bring about the cases where a watch could be lost.
 */
import { existsSync, readFileSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { openSlotFiles } from "../../node/fdFile.ts";
import type { CoreToPage, GuardFrame, LeftWatch, WatchStatus } from "../../src/coreHost/hostMessages.ts";
import { LOST_CHIME_EVERY_MS } from "../../src/coreHost/lostWatch.ts";
import { SlotFileKv } from "../../src/coreHost/slotFileKv.ts";
import { snapshotFrom } from "../../src/coreHost/snapshotKeeper.ts";
import type { NoteMessage, SpokenNotice } from "../../src/coreHost/userRequests.ts";
import { gpsSentences, MadeBoat } from "../../test/made/madeBoat.ts";
import { MadeDisk } from "../../test/made/madeDisk.ts";
import { madeFolder } from "../../test/made/madeFolder.ts";
import { CoreService, type CoreServiceOptions } from "./coreService.ts";

const cleanUps: (() => void)[] = [];
afterEach(() => {
  // Taking the entries out keeps them from running again after the next test. Newest first means
  // that services close before something set up earlier, such as faked timers, is undone.
  for (const cleanUp of cleanUps.splice(0).reverse()) cleanUp();
});

/**
 * The last part of the path is not made here, so the service has to make it itself, with the
 * access mode that the first test checks.
 */
function madeDirectory(): string {
  const dir = madeFolder();
  return join(dir, "watch-core");
}

/**
 * Builds a service that is not yet started, with a recorder behind each callback that the tests
 * read. `more` is spread last and so replaces any default. The clean-up may close a service that a
 * test has closed already, which close() bears.
 */
function madeService(
  dir = madeDirectory(),
  openFiles?: CoreServiceOptions["openFiles"],
  more: Partial<CoreServiceOptions> = {},
) {
  const page: CoreToPage[] = [];
  const frames: GuardFrame[] = [];
  const statuses: WatchStatus[] = [];
  const notes: NoteMessage[] = [];
  const notices: SpokenNotice[] = [];
  const service = new CoreService({
    dir,
    toPage: (message) => page.push(message),
    guard: (frame) => frames.push(frame),
    status: (status) => statuses.push(status),
    beforeListen: () => {},
    slept: () => {},
    leaves: () => {},
    notify: (message) => notes.push(message),
    notice: (notice) => notices.push(notice),
    crewLan: () => {
      throw new Error("no crew here");
    },
    isOnline: () => true,
    ...(openFiles && { openFiles }),
    ...more,
  });
  cleanUps.push(() => service.close());
  return { dir, service, page, frames, statuses, notes, notices };
}

/**
 * The service hands queueMicrotask to its host, and microtasks run before the next setImmediate.
 * One such turn therefore lets work that was queued that way finish.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));
const command = (cmd: { type: string; [field: string]: unknown }) => ({ kind: "command", cmd });
const ANCHOR = { lat: 50.1512, lon: -5.0584 };

/**
 * Reads the store from outside, through slot files of its own, and closes them even when reading
 * throws.
 */
function storedSnapshot(dir: string): unknown {
  const slots = openSlotFiles(dir);
  try {
    return snapshotFrom(new SlotFileKv(slots.files));
  } finally {
    slots.close();
  }
}

test("a watch that is set goes on in the next process, and only its owner can read the store", async () => {
  const { dir, service, statuses } = madeService();
  service.start();
  // Needs no `settled`: a first status has been told by the time start() returns.
  expect(statuses.at(-1)?.armed).toBe(false);
  service.input(command({ type: "anchor.drop", ...ANCHOR, radius: 35 }));
  await settled();
  expect(statuses.at(-1)?.armed).toBe(true);
  service.close();
  // Closing twice must do no harm.
  service.close();
  // Windows does not keep these permission bits. The mask 0o777 cuts off the bits that tell the
  // kind of file.
  if (process.platform !== "win32") {
    expect(statSync(dir).mode & 0o777).toBe(0o700);
    expect(statSync(join(dir, "watch-core-kv-a")).mode & 0o777).toBe(0o600);
  }
  const next = madeService(dir);
  next.service.start();
  await settled();
  expect(next.statuses.at(-1)?.armed).toBe(true);
});

test("an older version's snapshot file is taken over once", async () => {
  const first = madeService();
  first.service.start();
  first.service.input(command({ type: "anchor.drop", ...ANCHOR, radius: 35 }));
  await settled();
  first.service.close();
  const text = JSON.stringify(storedSnapshot(first.dir));
  // Without a length truncateSync cuts to zero bytes, so the store holds no snapshot and the older
  // file is consulted.
  for (const name of ["watch-core-kv-a", "watch-core-kv-b"]) truncateSync(join(first.dir, name));
  const file = join(first.dir, "watch-core-snapshot.json");
  writeFileSync(file, text);
  const second = madeService(first.dir);
  second.service.start();
  await settled();
  expect([second.statuses.at(-1)?.armed, existsSync(file)]).toEqual([true, false]);
  second.service.close();
  // The old file may go only because its snapshot now stands in the store.
  expect(storedSnapshot(first.dir)).toMatchObject({ anchor: expect.anything() });
  // Now the store has a snapshot of its own, so the older file is removed without being read; an
  // empty record in it must not displace the watch.
  writeFileSync(file, "{}");
  const third = madeService(first.dir);
  third.service.start();
  await settled();
  expect([third.statuses.at(-1)?.armed, existsSync(file)]).toEqual([true, false]);
});

test("a page gets the last whole state at once, without its sound, and a pong after what its ping flushed", async () => {
  const { service, page } = madeService();
  service.start();
  await settled();
  service.attach();
  expect(page).toMatchObject([{ type: "out", out: { sound: null, requests: [], log: [], persist: false } }]);
  const boat = new MadeBoat(ANCHOR);
  const sentence = gpsSentences.vtg(boat.at(0));
  // The sentence may still be waiting when the ping arrives. The ping flushes the host and then
  // the page's output before it answers, so the page gets at least one output ahead of the pong.
  service.handle({ type: "input", input: { kind: "nmea", sentence } });
  const before = page.length;
  service.handle({ type: "ping", id: 7 });
  expect(page.at(-1)).toEqual({ type: "pong", id: 7 });
  expect(page.length).toBeGreaterThan(before + 1);
  const out = page.at(-2);
  expect(out?.type === "out" && out.out.state.lastInputKind).toBe("nmea-batch");
  expect(out?.type === "out" && "armed" in out.out.state).toBe(true);
});

test("a page that comes after a gap in the watch is told of it, until it has seen it", async () => {
  const { dir, service } = madeService();
  service.start();
  service.input(command({ type: "anchor.drop", ...ANCHOR, radius: 35 }));
  await settled();
  service.close();
  const next = madeService(dir);
  next.service.start();
  // Brings a further output after the one that carried the gap, so attach() has to supply the
  // event from the list that the service keeps.
  next.service.networkChanged();
  await settled();
  const toldGaps = () => {
    next.service.attach();
    const last = next.page.at(-1);
    const events = (last?.type === "out" && last.out.state.drag?.events) || [];
    return events.map(({ event }) => event.type).filter((type) => type === "gap");
  };
  // Attaching alone does not count as having seen the gap: the same event comes both times, until
  // the page sends anchor.events-seen.
  expect([toldGaps(), toldGaps()]).toEqual([["gap"], ["gap"]]);
  next.service.input(command({ type: "anchor.events-seen", seen: [] }));
  await settled();
  expect(toldGaps()).toEqual([]);
});

test("what the watch logs without a page waits for the next one that keeps the log", async () => {
  const { service, page } = madeService();
  service.start();
  const t = Date.now();
  // 101 anchors here and one more after the page has attached make 102, which yield the two rows
  // of marks left out that are expected below.
  for (let night = 0; night < 101; night += 1) {
    // Elsewhere each time: two that are dropped in one place and one millisecond are one anchor.
    service.input(command({ type: "anchor.drop", ...ANCHOR, lat: ANCHOR.lat + night / 1000, radius: 35 }));
    service.input(command({ type: "anchor.raise" }));
  }
  await settled();
  const logged = () => page.flatMap((message) => (message.type === "out" ? message.out.log : []));
  // Attached without keeping the log, so the page gets outputs with an empty log while the rows go
  // on gathering in the service.
  service.attach();
  service.input(command({ type: "anchor.drop", ...ANCHOR, radius: 35 }));
  await settled();
  expect(logged()).toEqual([]);
  service.handle({ type: "init" });
  const rows = logged();
  expect(rows.filter(({ kind }) => kind === "anchor-mark-left-out")).toHaveLength(2);
  // Rows are stamped when the service puts them by, not when a page takes them.
  expect(rows.every((row) => Number(row.t) >= t)).toBe(true);
  // The first init emptied the store of waiting rows, so a second one must not deliver them again.
  service.handle({ type: "init" });
  expect(logged()).toHaveLength(rows.length);
});

test("a page that was loaded anew gets the next output, though nothing changed", async () => {
  const { service, page } = madeService();
  service.start();
  for (const loaded of ["first", "anew"]) {
    service.attach();
    // Drops the message that attach() itself sent. What is counted is the next output, which goes
    // out because attaching makes the page's output start anew.
    page.length = 0;
    service.networkChanged();
    await settled();
    expect([loaded, page.length]).toEqual([loaded, 1]);
  }
});

test("a status leaves only when it changed; a guard frame with every output", async () => {
  const { service, frames, statuses } = madeService();
  service.start();
  await settled();
  const [told, framed] = [statuses.length, frames.length];
  for (let i = 0; i < 3; i += 1) service.networkChanged();
  await settled();
  // Each of the three inputs gives a guard frame, but the status stays equal as JSON and is not
  // told again.
  expect([statuses.length, frames.length]).toEqual([told, framed + 3]);
});

test("with a full disk the watch goes on and says so, and what was refused is kept once there is room", async () => {
  const disk = new MadeDisk();
  // Both services get the same files in memory and closing does nothing to them, so the second
  // reads what the first wrote.
  const openFiles = () => ({ files: disk.files, close: () => {} });
  const { service, statuses, frames, dir } = madeService(madeDirectory(), openFiles);
  const complaints = vi.spyOn(console, "error").mockImplementation(() => {});
  service.start();
  await settled();
  disk.roomBytes = 0;
  const drop = command({ type: "anchor.drop", ...ANCHOR, radius: 35 });
  service.input(drop);
  await settled();
  expect(statuses.at(-1)?.armed).toBe(true);
  expect(frames.at(-1)?.watchLine).toContain("could not save");
  // One complaint in all, though several outputs may follow while the disk is full.
  expect(complaints.mock.calls).toEqual([["watch core snapshot: private file storage write failed"]]);
  disk.roomBytes = Number.POSITIVE_INFINITY;
  // Sets the monotonic clock 6 seconds ahead (6,000,000,000 ns) without waiting. The argument is
  // worked out while the spy still passes calls through to the real clock.
  vi.spyOn(process.hrtime, "bigint").mockReturnValue(process.hrtime.bigint() + 6_000_000_000n);
  // Any output will do: with it the service tries the store again.
  service.networkChanged();
  await settled();
  expect(frames.at(-1)?.watchLine).not.toContain("could not save");
  service.close();
  vi.restoreAllMocks();
  const next = madeService(dir, openFiles);
  next.service.start();
  await settled();
  expect(next.statuses.at(-1)?.armed).toBe(true);
});

test("a service whose directory cannot be made does not start", () => {
  const dir = madeDirectory();
  // A plain file stands where the directory should be, so mkdirSync throws before any slot is
  // opened, and the file stays as it was.
  writeFileSync(dir, "a file");
  expect(() => madeService(dir).service.start()).toThrow("EEXIST");
  expect(readFileSync(dir, "utf8")).toBe("a file");
});

test("Silence without a window ends a drag alarm that sounds", async () => {
  const { service, statuses } = madeService();
  service.start();
  service.input(command({ type: "anchor.drop", ...ANCHOR, radius: 35 }));
  // 0.001 degrees of latitude are about 111 m, more than three times the radius of 35 m.
  service.input({ kind: "fix", source: "gps", lat: ANCHOR.lat + 0.001, lon: ANCHOR.lon, fixTime: Date.now(), acc: 4 });
  // Waits in real time for the alarm. Its 20 s end before the test's own 30 s, so a failure shows
  // the last status instead of a bare timeout.
  await vi.waitFor(() => expect(statuses.at(-1)).toMatchObject({ alarm: { kind: "drag" }, sound: { tone: "siren" } }), {
    timeout: 20_000,
  });
  service.silence();
  await settled();
  expect(statuses.at(-1)).toMatchObject({ armed: true, alarm: null, sound: null });
}, 30_000);

test("a watch that the store never took goes on in the next process", async () => {
  const disk = new MadeDisk();
  const openFiles = () => ({ files: disk.files, close: () => {} });
  vi.spyOn(console, "error").mockImplementation(() => {});
  const told: LeftWatch[] = [];
  const leaves = (left: LeftWatch) => void told.push(left);
  const first = madeService(madeDirectory(), openFiles, { leaves });
  first.service.start();
  // From here the store refuses every write, so the anchor exists only in memory and in what is
  // told through `leaves`.
  disk.roomBytes = 0;
  first.service.input(command({ type: "anchor.drop", ...ANCHOR, radius: 35 }));
  await settled();
  first.service.close();
  const left = told.at(-1);
  if (!left?.snapshot) throw new Error("nothing was handed on");
  disk.roomBytes = Number.POSITIVE_INFINITY;
  const next = madeService(first.dir, openFiles, { leaves, left });
  next.service.start();
  await settled();
  expect(next.statuses.at(-1)).toMatchObject({ armed: true });
  // It was never missed.
  expect(next.statuses.filter(({ alarm, sound }) => alarm ?? sound)).toEqual([]);
  // With room on the disk the snapshot is in the store, so it is no longer handed on beside the
  // two flags.
  expect(told.at(-1)).toEqual({ watching: true, anchor: true });
  next.service.close();
  vi.restoreAllMocks();
  // Started without `left`: the watch can come from the store alone.
  const last = madeService(first.dir, openFiles);
  last.service.start();
  await settled();
  expect(last.statuses.at(-1)?.armed).toBe(true);
});

test("a watch goes on behind a damaged record of its store", async () => {
  const first = madeService();
  first.service.start();
  for (const radius of [35, 36]) first.service.input(command({ type: "anchor.drop", ...ANCHOR, radius }));
  await settled();
  first.service.close();
  const slot = join(first.dir, "watch-core-kv-a");
  const bytes = readFileSync(slot);
  // One byte is changed in one slot alone; the watch must still be armed and no sound told.
  bytes[20] = 0;
  writeFileSync(slot, bytes);
  const next = madeService(first.dir);
  next.service.start();
  await settled();
  expect([next.statuses.at(-1)?.armed, next.statuses.filter(({ sound }) => sound).length]).toEqual([true, 0]);
});

test("a watch that is gone after a restart, or with a damaged store, chimes until somebody answers", async () => {
  // setImmediate stays real, so `settled` works while the time between chimes is skipped.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  cleanUps.push(() => vi.useRealTimers());
  const damaged = madeService();
  damaged.service.start();
  for (const radius of [35, 36]) damaged.service.input(command({ type: "anchor.drop", ...ANCHOR, radius }));
  await settled();
  damaged.service.close();
  for (const name of ["watch-core-kv-a", "watch-core-kv-b"]) truncateSync(join(damaged.dir, name));
  // The first case has an empty store but is told by `left` that an anchor watch was set. The
  // second has only its emptied slots to go by, and so a more general title.
  const cases = [
    ["ANCHOR WATCH STOPPED", madeService(undefined, undefined, { left: { watching: true, anchor: true } })],
    ["Quillomarn stopped watching", madeService(damaged.dir)],
  ] as const;
  for (const [title, { service, statuses }] of cases) {
    // A status carries the time of its sound, so a repeated chime differs from the one before and
    // is told again.
    const chimes = () => statuses.filter(({ sound }) => sound?.tone === "chime").length;
    service.start();
    await settled();
    expect([statuses.at(-1)?.alarm?.title, chimes()]).toEqual([title, 1]);
    vi.advanceTimersByTime(LOST_CHIME_EVERY_MS);
    await settled();
    // Nothing is armed, yet isWatching stays true as long as nobody has answered for the lost
    // watch.
    expect([chimes(), service.isWatching]).toEqual([2, true]);
    service.handle({ type: "input", input: command({ type: "anchor.silence" }) });
    // Three more intervals without a third chime show that the answer ended the repetition, not
    // just the sound of the moment.
    vi.advanceTimersByTime(3 * LOST_CHIME_EVERY_MS);
    await settled();
    expect([chimes(), statuses.at(-1)]).toEqual([2, { armed: false, alarm: null, sound: null }]);
  }
});

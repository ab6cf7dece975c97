/*
 * Runs the photo store with its outbox against a made backend, mostly through whole pages. Two
 * pages opened on the same device share what it keeps, so a new page on an old device plays a
 * closed and reopened app. The tests queue photos, make backend calls fail by name, send, and then
 * compare the backend's rows or the store's own answers. One backend serves all tests: its faults
 * are cleared after each of them, its rows are not. The bare import stands first because modules
 * run in import order.
 */
import "../../../test/made/pageGlobals.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Refusal } from "../../../standin/backend/refusal.ts";
import { madeBackend } from "../../../test/made/madeBackend.ts";
import { madeKv } from "../../../test/made/madeKv.ts";
import {
  type MadePhotoDevice,
  madePhotoCaches,
  madePhotoDevice,
  openPhotoPage,
} from "../../../test/made/madePhotoPage.ts";
import { timeId } from "../../run/timeId.ts";
import { LogWrites } from "../social/logWrites.ts";
import { PhotoCache } from "./photoCache.ts";

const { backend, ann, ben } = await madeBackend();

beforeEach(() => {
  // `sendPhoto` warns of each failure that is no answer of the backend, and these tests cause
  // failures on purpose.
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  backend.faults.clear();
});

const openPage = (device: MadePhotoDevice, email = ann.email) => openPhotoPage(backend, device, email);

/**
 * Three leading bytes come on top of `size`: `jpeg(50)` has 53 bytes, `jpeg(47)` has 50.
 */
const jpeg = (size: number) => new Blob([new Uint8Array([0xff, 0xd8, 0xff, ...new Array(size).fill(7)])]);
const photo = () => ({
  f: new Blob([jpeg(500)], { type: "image/jpeg" }),
  t: new Blob([jpeg(50)], { type: "image/jpeg" }),
  fits: true,
  isResized: false,
});
const place = (name: string) => ({
  ...{ p_kind: "anchorage", p_name: name, p_lon: -30, p_lat: 46.8, p_description: "", p_different: true },
});
/**
 * Only finished photos count, in the order that the backend gives them.
 */
const photosThere = (id: string) =>
  backend.db
    .all<{ id: string }>("SELECT id FROM photos WHERE place = :id AND is_done ORDER BY position, at", { id })
    .map((row) => row.id);

test("a place written offline stands once with its photos, whatever is lost on the way", async () => {
  const device = madePhotoDevice();
  const offline = await openPage(device);
  offline.setOnline(false);
  const id = await offline.outbox.add("place_add", place("Quiet Cove"));
  const ids = [];
  for (let i = 0; i < 3; i += 1) {
    // `after` holds the photo back for as long as the outbox still holds the place.
    ids.push(await offline.photos.queue({ kind: "place", place: id }, photo(), { after: id }));
  }
  expect(offline.photos.merged({ kind: "place", place: id }, [])).toEqual(ids);

  // Each of these pages is closed after its first failure.
  const calls = ["place_add", "photo_begin", "social", "photo_done"];
  // Two kinds of failure at four calls make eight pages. "social" is the bucket's name, so that
  // fault meets the uploads.
  for (const kind of ["nonsense", "lose"] as const) {
    for (const call of calls) {
      backend.faults.set(call, { kind });
      await (await openPage(device)).send();
    }
  }
  const last = await openPage(device);
  await last.send();
  // Compares order and number too: a photo sent twice or out of turn would show here.
  expect(photosThere(id)).toEqual(ids);
  expect([last.outbox.items(), last.photos.waitingCount]).toEqual([[], 0]);
});

test("photos stand in the order in which they were picked, also when their place leaves while they are looked through", async () => {
  const page = await openPage(madePhotoDevice());
  const id = await page.outbox.add("place_add", place("Long Cove"));
  await page.outbox.send();
  page.setOnline(false);
  const ids = [];
  for (let i = 0; i < 3; i += 1) {
    ids.push(await page.photos.queue({ kind: "place", place: id }, photo(), { after: id }));
  }
  await page.photos.send();
  // The next look at the held writes still names the place, though the backend has it by now;
  // later looks get the true answer. A photo whose write is held is passed over in that round, so
  // it takes another one to send them all.
  vi.spyOn(page.outbox, "heldIds").mockResolvedValueOnce(new Set([id]));
  page.setOnline(true);
  for (const _ of [1, 2]) await page.photos.send();
  expect(photosThere(id)).toEqual(ids);
});

test("a photo taken out again after its place was refused does not go with it", async () => {
  const page = await openPage(madePhotoDevice());
  backend.faults.set("place_add", { kind: "refuse", refusal: new Refusal(400, "P0001", "No", "may_exist") });
  const id = await page.outbox.add("place_add", place("Twin Cove"));
  const queue = () => page.photos.queue({ kind: "place", place: id }, photo(), { after: id });
  const [first, second] = [await queue(), await queue()];
  await page.send();
  // `takeBack` drops only a photo that still has its `after`. This one has, as its place was
  // refused and never left.
  await page.photos.takeBack(first);
  await page.outbox.retry(id);
  await page.send();
  expect(photosThere(id)).toEqual([second]);
});

test("photos behind an upload that says nothing wait, and say so", async () => {
  const page = await openPage(madePhotoDevice());
  backend.faults.set("photo_begin", { kind: "stall" });
  // Only the timers are made; all else that the page awaits goes on as usual.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const ids = [
    await page.photos.queue({ kind: "person" }, photo()),
    await page.photos.queue({ kind: "person" }, photo()),
  ];
  const states = () => ids.map((id) => page.photos.state(id)?.state);
  expect(states()).toEqual(["sending", "sending"]);
  await vi.advanceTimersByTimeAsync(11_000);
  // Neither photo has an `after`, so it is the upload queue that calls both of them waiting, also
  // the second one behind the stalled call.
  expect(states()).toEqual(["waiting", "waiting"]);
  vi.useRealTimers();
  await page.signOut();
});

test("photos go with the place that is dropped, and a refused one says why", async () => {
  const page = await openPage(madePhotoDevice());
  backend.faults.set("place_add", { kind: "refuse", refusal: new Refusal(400, "P0001", "No", "fields") });
  const id = await page.outbox.add("place_add", place("Nowhere"));
  await page.photos.queue({ kind: "place", place: id }, photo(), { after: id });
  await page.send();
  expect(page.photos.waitingCount).toBe(1);
  // The outbox tells of the dropped write, and the store then drops the photos whose `after` names
  // it.
  await page.outbox.remove(id);
  expect(page.photos.waitingCount).toBe(0);

  backend.faults.set("photo_begin", { kind: "refuse", refusal: new Refusal(400, "P0001", "No", "photo_full") });
  const refused = await page.photos.queue({ kind: "person" }, photo());
  await page.send();
  expect(page.photos.state(refused)).toEqual({ state: "failed", message: "The server refused this." });
  // Puts the photo back to "queued" and clears the message. Its state is null once it has left the
  // queue.
  await page.photos.retry(refused);
  await page.send();
  expect(page.photos.state(refused)).toBeNull();
});

test("a log entry goes once, with all of its photos; one that is dropped takes them along", async () => {
  const device = madePhotoDevice();
  const offline = await openPage(device);
  offline.setOnline(false);
  // A new `LogWrites` for each question: its answers have to come from the outbox and the photos,
  // as after a reopened page.
  const logOf = ({ outbox, photos }: typeof offline) => new LogWrites({ outbox, photos });
  const written = { aboard: null, title: " First night ", body: "", at: null };
  const picked = [1, 2].map(() => ({ id: timeId(), enc: photo() }));
  const id = await logOf(offline).post(written, picked);
  const gone = await logOf(offline).post({ ...written, title: "Never mind" }, [{ id: timeId(), enc: photo() }]);
  // The empty object matches whatever the second entry holds, but there must be exactly two.
  expect(logOf(offline).unsent).toMatchObject([{ id, state: "waiting", photoIds: picked.map((one) => one.id) }, {}]);
  const [, second] = logOf(offline).unsent;
  expect(second && [second.id, await logOf(offline).drop(second)]).toEqual([gone, true]);

  // The entry's write is added only when the last of its photos is done, so each of the two calls
  // gets a page on which its answer is lost.
  for (const call of ["photo_done", "log_entry_add"]) {
    backend.faults.set(call, { kind: "lose" });
    await (await openPage(device)).send();
  }
  const page = await openPage(device);
  await page.send();
  await page.send();
  const rows = backend.db.all("SELECT id, title, photos FROM log_entries");
  // One row shows that the repeated write made no second entry. The title has lost its outer
  // spaces, and the photos stand as they were picked.
  expect(rows).toEqual([{ id, title: "First night", photos: JSON.stringify(picked.map((one) => one.id)) }]);
  expect([logOf(page).unsent, page.photos.waitingCount]).toEqual([[], 0]);

  // A change that is dropped leaves the entry the photos that it had.
  page.setOnline(false);
  // This change keeps the first photo, leaves out the second and adds a new one. The new one waits
  // offline, and the change with it.
  await logOf(page).edit(id, written, [picked[0]?.id ?? ""], [{ id: timeId(), enc: photo() }]);
  const change = logOf(page).changeOf(id);
  expect(change && [change.state, await logOf(page).drop(change), logOf(page).changeOf(id)]).toEqual([
    "waiting",
    true,
    null,
  ]);
  page.setOnline(true);
  await page.send();
  // Still the two from before: the new photo was dropped unsent, and the one that the change left
  // out was not deleted.
  expect(backend.db.all("SELECT id FROM photos WHERE kind = 'log' AND is_done")).toHaveLength(2);

  // Without new photos there is nothing to wait for, so this change needs no upload to carry it.
  await logOf(page).edit(id, { ...written, title: "Last night" }, [picked[1]?.id ?? ""], []);
  await page.send();
  expect(logOf(page).changeOf(id)).toBeNull();
  expect(backend.db.all("SELECT title, photos FROM log_entries")).toEqual([
    { title: "Last night", photos: JSON.stringify([picked[1]?.id]) },
  ]);
});

test("a new crop takes the old photo's place; others see it, and nobody after a sign-out", async () => {
  const device = madePhotoDevice();
  const page = await openPage(device);
  const own = { kind: "person" } as const;
  const [first, second] = [await page.photos.queue(own, photo()), await page.photos.queue(own, photo())];
  await page.send();
  // The queued order becomes [second, cropped], as the replaced id is taken out and the new one
  // put last. In the list the crop still takes the place of `first`, because `replaces` is looked
  // up before `order`.
  const cropped = await page.photos.queue(own, photo(), { replaces: first, order: [first, second] });
  expect(page.photos.merged(own, [first, second])).toEqual([cropped, second]);
  await page.send();
  // The same answer from another source: the crop has left the queue and now counts among the
  // arrived ones.
  expect(page.photos.merged(own, [first, second])).toEqual([cropped, second]);

  // Another device removed it: a list that was read later lacks it.
  page.photos.reading(({ kind }) => kind === "person")();
  // Had the store not forgotten the arrived crop, it would be put in again at min(2 - 1, 1) = 1,
  // behind `second`.
  expect(page.photos.merged(own, [second])).toEqual([second]);

  const other = await openPage(madePhotoDevice(), ben.email);
  const [seen, again] = await Promise.all([other.photos.photo(cropped, "t"), other.photos.photo(cropped, "t")]);
  // 53 bytes are the thumbnail's 3 + 50; the whole picture would have 503.
  expect([seen?.size, again]).toEqual([53, seen]);
  expect(await other.photos.photo(first, "t")).toBeNull();

  expect(device.caches.held.size).toBeGreaterThan(0);
  // Queued right before the sign-out, so that a photo may still be waiting when the device is
  // wiped.
  await page.photos.queue(own, photo());
  await page.signOut();
  expect([device.caches.held.size, await device.photos.keys(), await page.photos.photo(second, "t")]).toEqual([
    0,
    [],
    null,
  ]);
});

test("a full cache lets go of what nobody looked at for the longest, never of the newest", async () => {
  const { held, ...caches } = madePhotoCaches();
  // Files of 50 bytes: two fit into 120, a third makes 150.
  const cache = new PhotoCache({ kv: madeKv(), ...caches, budgetBytes: 120 });
  vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"] });
  for (const [at, key] of ["a", "b", "a", "c"].entries()) {
    // The steps happen at times 1 to 4: `a` is put at 1, `b` at 2, `a` is read at 3 and `c` put at
    // 4. So `b` was looked at longest ago and goes.
    vi.setSystemTime(at + 1);
    if (held.has(`/photos/${key}.jpg`)) await cache.read(key);
    else await cache.put(key, jpeg(47));
  }
  expect([...held.keys()]).toEqual(["/photos/a.jpg", "/photos/c.jpg"]);
  // 503 bytes are more than the whole budget: all others go, but the newest stays.
  await cache.put("large", jpeg(500));
  expect([...held.keys()]).toEqual(["/photos/large.jpg"]);
  vi.useRealTimers();
});

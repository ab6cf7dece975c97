/*
 * Runs the feed of what is nearby, the feed of followed people and the list functions beside them
 * against made backends and clocks moved by hand. Plain rows go in through callbacks, and the
 * tests compare which ids come out and in which order. Many steps look at what is known at the
 * moment of asking and let the answer land before the next look, so the order of calls matters.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, it } from "vitest";
import type { LiveBoat } from "../../../src/social/liveBoat.ts";
import type { CallBackend } from "../../backend/backendCall.ts";
import { BackendError } from "../../backend/backendError.ts";
import type { AccountCopy } from "../../platform/accountCopy.ts";
import { LiveBoatsOnChart } from "../boats/liveBoatsOnChart.ts";
import { SocialCache } from "../boats/socialCache.ts";
import { mergeNearbyFeed, placeFollowingRows } from "./feedOrder.ts";
import { FollowingFeed, type OlderPage, parseFollowingPage } from "./followingFeed.ts";
import { NearbyFeed } from "./nearbyFeed.ts";
import { NearbyReader } from "./nearbyReader.ts";
import { peopleAfloat } from "./peopleAfloat.ts";

const HERE = { lat: 46.8, lon: -30 };
/**
 * Lies exactly at HERE, so its distance is zero unless a test passes other coordinates.
 */
const post = (id: string, fields = {}) => ({
  ...{ post_kind: "map", id, kind: "warning", title: id, lon: -30, lat: 46.8, live: true },
  ...fields,
});

/**
 * Keeps the saved value in plain memory. Whoever is given the same copy later starts from the last
 * save.
 */
function copyOf(kept?: unknown): AccountCopy & { kept: unknown } {
  const copy = {
    kept,
    load: () => copy.kept,
    save: (value: unknown) => {
      copy.kept = value;
    },
    forget: () => {},
  };
  return copy;
}

/**
 * A timer's callback runs after the promise callbacks already queued, so answers of made backends
 * that need no timer have landed by then.
 */
const settled = () => new Promise((done) => setTimeout(done));

it("reads what is nearby for each square and range, and no more often than it must", async () => {
  let nowMs = 0;
  const asked: number[] = [];
  let isDown = false;
  const copy = copyOf();
  const reader = new NearbyReader<string>({
    oldMs: 120_000,
    ask: async (_, nm) => {
      asked.push(nm);
      if (isDown) throw new Error("no connection");
      return [`within ${nm}`];
    },
    parse: String,
    ...{ copy, changed: () => {}, monotonicMs: () => nowMs },
  });
  // Gives back what the reader knew when asked, not what the answer then brought. That is why the
  // call for 20 gives null and the next one, for 10, finds rows.
  const get = async (nm: number, at = HERE) => {
    const rows = reader.get(at, nm);
    await settled();
    return rows;
  };
  expect(await get(20)).toBeNull();
  // The wider answer serves the narrower question.
  expect(await get(10)).toEqual(["within 20"]);
  expect(await get(50)).toBeNull();
  expect(asked).toEqual([20, 50]);

  const east = { lat: 46.8, lon: -29.5 };
  expect(await get(50, east)).toBeNull();
  // The clock still stands at 0, and the other square is not asked about yet. After 20 seconds the
  // next call does ask, and fails.
  expect(asked).toHaveLength(2);
  nowMs += 20_000;
  isDown = true;
  await get(50, east);
  expect([reader.failed(east, 50), reader.failed(HERE, 50)]).toEqual([true, false]);
  expect(await get(50)).toEqual(["within 50"]);

  const asksBefore = asked.length;
  // The edge of the square lies between.
  for (const lon of [-29.949, -29.951, -29.949]) expect(await get(50, { lat: 46.8, lon })).toEqual(["within 50"]);
  expect(asked).toHaveLength(asksBefore);

  // Its own question never gets an answer, so the rows can only come from the copy that the first
  // reader saved.
  const later = new NearbyReader<string>({
    oldMs: 120_000,
    ask: () => new Promise(() => {}),
    parse: String,
    ...{ copy, changed: () => {} },
  });
  expect(later.get(HERE, 25)).toEqual(["within 50"]);
});

it("says that the boats nearby could not be read, also where what was written there could", async () => {
  let chart: object[] | null = null;
  const call: CallBackend = async (name) => {
    // All other calls succeed with an empty list, so only the boats can be what fails.
    if (name !== "social_sync") return { data: [], problem: null };
    return chart ? { data: { chart }, problem: null } : { data: null, problem: new BackendError("") };
  };
  const social = new SocialCache(call);
  social.start(() => "", "run");
  const feed = new NearbyFeed({
    ...{ social, publicBoats: new LiveBoatsOnChart(social), call, account: () => "ann", here: () => HERE },
    ...{ rangeNm: () => 10, isOwnBoat: () => false, changed: () => {} },
  });
  feed.state(0);
  await settled();
  expect(feed.state(0)).toMatchObject({ answered: false, failed: false });
  await social.tick(true);
  expect(feed.state(0)).toMatchObject({ answered: false, failed: true });
  // One that the chart shows stands in the list at once.
  chart = [{ vessel_id: "tern", name: "Tern", lon: -30, lat: 46.8, fixed_at: 1 }];
  social.invalidate();
  await social.tick(true);
  expect(feed.state(0).items).toMatchObject([{ id: "tern" }]);
});

/** A backend whose feed holds these ids, the newest first, in pages of two. */
function madeFeed(written: { ids: readonly string[] }) {
  const copy = copyOf();
  const feed = new FollowingFeed({
    ask: async ({ before }: OlderPage) => {
      // `before` is the last id handed out, so the next page starts one after it: after "d" in e,
      // d, c, b, a that is index 2. The ids are looked up at each question, so a test can put
      // newer ones in front.
      const from = before === null ? 0 : written.ids.indexOf(before) + 1;
      const ids = written.ids.slice(from, from + 2);
      const more = from + 2 < written.ids.length;
      return { items: ids.map((id) => post(id)), before: ids.at(-1), before_id: ids.at(-1), more, anyone: true };
    },
    ...{ copy, changed: () => {} },
  });
  const ids = () => placeFollowingRows(feed.rows, HERE).map(({ id }) => id);
  return { feed, copy, ids };
}

it("lays a new first page over the older ones, and begins anew where something may lie between", async () => {
  const written = { ids: ["e", "d", "c", "b", "a"] };
  const { feed, ids } = madeFeed(written);
  feed.shown();
  await settled();
  await feed.loadMore();
  expect(ids()).toEqual(["e", "d", "c", "b"]);

  written.ids = ["f", ...written.ids];
  // The page f, e shares "e" with the rows held, so the older ones stay. The cursor stays at "b",
  // and the next older page brings just "a".
  await feed.first();
  expect(ids()).toEqual(["f", "e", "d", "c", "b"]);
  await feed.loadMore();
  expect(ids()).toEqual(["f", "e", "d", "c", "b", "a"]);

  written.ids = ["j", "i", "h", "g", ...written.ids];
  // The page j, i shares nothing with the rows held, and h and g would be missed. The older rows
  // go, and paging starts again after "i".
  await feed.first();
  expect(ids()).toEqual(["j", "i"]);
  await feed.loadMore();
  expect(ids()).toEqual(["j", "i", "h", "g"]);
});

it("asks for an older page that did not come again in a while, not whenever the list's end is in sight", async () => {
  let nowMs = 0;
  const asked: (string | null)[] = [];
  const feed = new FollowingFeed({
    ask: async ({ before }) => {
      asked.push(before);
      if (before !== null) throw new Error("too many");
      return { items: [post("b")], before: "b", more: true };
    },
    ...{ copy: copyOf(), changed: () => {}, monotonicMs: () => nowMs },
  });
  await feed.first();
  // The question at 0 fails, those up to 29,000 are held back, and the one at 30,000 is sent and
  // fails too. The next would be due at 60,000, where the loop has ended.
  for (; nowMs < 60_000; nowMs += 1000) await feed.loadMore();
  expect(asked).toEqual([null, "b", "b"]);
  feed.stale();
  await feed.loadMore();
  expect(asked).toHaveLength(4);
});

it("reads only what it understands of a page", () => {
  // `live` counts only as true itself, so 1 reads as false, and a person whose id is a number is
  // left out.
  const aboard = { post_kind: "boat", vessel_id: "b", lon: -30, lat: 46.8, fixed_at: 5, live: 1, people: [{ id: 3 }] };
  const items = [post("a"), post("b", { title: "" }), aboard, { ...aboard, lat: "46" }, { post_kind: "song" }, null];
  const page = parseFollowingPage({ items, more: "true", before: 7 });
  expect(page).toMatchObject({ more: false, anyone: false, before: null });
  expect(page.rows).toMatchObject([
    { kind: "post", post: { id: "a" } },
    { kind: "aboard", boat: { id: "b", live: false, people: [] } },
  ]);
  expect(parseFollowingPage(null).rows).toEqual([]);
});

it("sorts what is nearby by distance, then by id, within the range", () => {
  // One degree of latitude is about 111 km, far beyond the range. The other two are at distance 0
  // and come before the boat at 50.
  const { rows } = parseFollowingPage({ items: [post("b"), post("a"), post("far", { lat: 47.8 })] });
  const posts = rows.flatMap((row) => (row.kind === "post" ? [row.post] : []));
  const boat = { id: "boat", name: "Tern", cover: null, mark: null, seenAt: null, distM: 50, bearing: 90 };
  const items = mergeNearbyFeed(HERE, 10_000, { boats: [boat], posts, entries: [] });
  expect(items.map(({ id }) => id)).toEqual(["a", "b", "boat"]);
});

it("counts who is aboard a live boat of others once, and nobody who is neither friend nor followed", () => {
  const now = 1_000_000;
  const live = { ...HERE, live: true, fixedAt: now, cover: null, speed: null, heading: null, isNearby: false };
  const person = (id: string) => ({ id, name: id.toUpperCase(), photo: null });
  // Of these three only ben is counted: cara is not followed, and "me" is the account itself.
  const tern = { ...live, id: "tern", name: "Tern", aboard: [person("ben"), person("cara"), person("me")] };
  const shared = (id: string, friendIds: string[], fields = {}) =>
    ({ ...live, ...{ id, name: id, friendIds, mine: false, placed: null }, ...fields }) as unknown as LiveBoat;
  const people = peopleAfloat(
    {
      account: "me",
      // Takes out "ours" and with it fay, who is also aboard "still", where the position is too
      // old to count.
      isOwnBoat: (id) => id === "ours",
      followed: [tern, { ...tern, id: "late", live: false, aboard: [person("dan")] }],
      isFollowed: (id) => id !== "cara",
      shared: [
        shared("gull", ["ben", "eva", "nobody"]),
        shared("ours", ["fay"]),
        shared("still", ["fay"], { fixedAt: 0 }),
      ],
      friends: new Map([
        ["ben", "Ben"],
        ["eva", "Eva"],
        ["fay", "Fay"],
      ]),
    },
    now,
  );
  // Ben is on both boats but stands once, with the name and boat of the followed one. "nobody" has
  // no entry among the friends.
  expect(people.map(({ id, name, boat }) => [id, name, boat])).toEqual([
    ["ben", "BEN", "Tern"],
    ["eva", "Eva", "gull"],
  ]);
});

/*
 * Drives the chart's posts with a made outbox and a made backend whose questions stay open until
 * the test answers them. Each test starts with a new `MapPosts`, an empty outbox and the same
 * clock. What waits in the outbox is a map that the tests edit directly, and the posts hear of it
 * through `changed`. The last test hands the refused posts on to the part that offers them for
 * mending.
 */
import "../../../test/made/pageGlobals.ts";
import { beforeEach, expect, it } from "vitest";
import type { Bbox } from "../../../src/geo.ts";
import type { MapPost } from "../../../src/social/mapPost.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { BackendError } from "../../backend/backendError.ts";
import { MapPosts, type MapPostsParts } from "./mapPosts.ts";
import { RefusedPosts } from "./refusedPosts.ts";

/**
 * The made rows lie inside it, at longitude -30 and latitude 46.8.
 */
const BAY: Bbox = [-31, 46, -29, 47];
const row = (id: string, fields = {}) => ({
  id,
  kind: "warning",
  title: id,
  lon: -30,
  lat: 46.8,
  live: true,
  ...fields,
});

let nowMs = 0;
let asked: { name: string; answer: (rows: unknown, problem?: BackendError) => Promise<void> }[] = [];
const waiting = new Map<string, "waiting" | "failed">();
const changed = new Listeners<void>();
let posts: MapPosts;

const outbox = {
  items: () =>
    [...waiting].map(([id]) => ({
      ...{ id, rpc: "map_post_add" },
      args: {
        p_kind: "question",
        p_lon: -30,
        p_lat: 46.8,
        p_title: id,
        p_body: "",
        p_event_on: null,
        p_photo_id: null,
      },
    })),
  state: (id: string) => ({ state: waiting.get(id), message: "", refusal: "text_rule", match: null }),
  onChange: (hear: () => void) => changed.add(hear),
  onDrop: () => {},
  remove: async (id: string) => {
    const isHeld = waiting.delete(id);
    changed.tell();
    return isHeld;
  },
};

beforeEach(() => {
  nowMs = 100_000;
  asked = [];
  waiting.clear();
  posts = new MapPosts({
    outbox: outbox as unknown as MapPostsParts["outbox"],
    photos: { waitingFor: () => [], state: () => null, onChange: () => () => {}, remove: async () => ({ ok: true }) },
    monotonicMs: () => nowMs,
    call: (name) =>
      new Promise((resolve) => {
        // Also waits for a timer, so that whatever follows from the answer has run before the test
        // looks.
        const answer = async (data: unknown, problem: BackendError | null = null) => {
          resolve({ data, problem });
          await new Promise((done) => setTimeout(done));
        };
        asked.push({ name, answer });
      }),
  });
  posts.start(() => BAY);
  // The first question for posts has gone out by now: later tests answer it without calling
  // `read`.
  posts.setAccount("ann");
});

const around = () => asked.filter(({ name }) => name === "map_posts");
const shown = () => posts.onChart(0).map(({ id }) => id);

it("reads the chart's posts once in a while, and at once after a change, though not twice at a time", async () => {
  posts.read(true);
  posts.read(true);
  posts.read();
  expect(around()).toHaveLength(1);
  await around()[0]?.answer([row("rock")]);
  expect(shown()).toEqual(["rock"]);
  // Asked for while the first one ran.
  expect(around()).toHaveLength(2);
  await around()[1]?.answer(null, new BackendError("gone", 500));
  expect(shown()).toEqual(["rock"]);

  // At 59 seconds no question goes out, at 61 one does, so the wait lies between them.
  nowMs += 59_000;
  posts.read();
  expect(around()).toHaveLength(2);
  nowMs += 2000;
  posts.read();
  expect(around()).toHaveLength(3);
});

it("keeps a post on the chart from when it was written until others have it, but for one taken back", async () => {
  await around()[0]?.answer([]);
  waiting.set("new", "waiting").set("unwanted", "waiting");
  changed.tell();
  expect(posts.onChart(0).map(({ id, pending }) => [id, pending?.state])).toEqual([
    ["new", "waiting"],
    ["unwanted", "waiting"],
  ]);
  expect(await posts.discard("unwanted")).toBe(true);
  // Gone from the outbox without `remove`, as after sending. The post stays on the chart, no
  // longer pending, until the backend's own list has it.
  waiting.delete("new");
  changed.tell();
  expect(posts.onChart(0).map(({ id, pending }) => [id, pending])).toEqual([["new", null]]);
  await around()[1]?.answer([row("new")]);
  await around()[2]?.answer([row("new")]);
  expect(shown()).toEqual(["new"]);
});

it("takes a refused like back", async () => {
  await around()[0]?.answer([row("rock", { likes: 2 })]);
  // Not awaited yet: the question stays open until it is answered below, and the like must show
  // before that.
  const liking = posts.like("rock", true);
  expect(posts.find("rock")).toMatchObject({ liked: true, likes: 3 });
  await asked.find(({ name }) => name === "like")?.answer(null, new BackendError("no", 400));
  expect(await liking).toEqual({ ok: false });
  expect(posts.find("rock")).toMatchObject({ liked: false, likes: 2 });
});

it("offers each refused post once, and none while something else goes on", async () => {
  const opened: string[] = [];
  let close = () => {};
  let mayOpen = false;
  const refused = new RefusedPosts({
    refused: () => posts.refused,
    mayOpen: () => mayOpen,
    mend: ({ id }: MapPost) => {
      opened.push(id);
      return new Promise<void>((done) => {
        close = done;
      });
    },
  });
  waiting.set("a", "failed").set("b", "failed");
  changed.tell();
  refused.offer();
  expect(opened).toEqual([]);
  mayOpen = true;
  refused.offer();
  // The first post is still being mended, so this offer opens nothing.
  refused.offer();
  expect(opened).toEqual(["a"]);
  close();
  // Closing the first brings the second without another offer.
  await expect.poll(() => opened).toEqual(["a", "b"]);
  close();
  await new Promise((done) => setTimeout(done));
  // Both are still refused in the outbox, yet neither is offered a second time.
  refused.offer();
  expect(opened).toEqual(["a", "b"]);
});

/*
 * Drives the notification switches, the friend notices and the post notices on a made step context
 * and checks which notifications come out. The clock is moved by hand. Requests pile up on the
 * shared context until titles() takes them out, so each expectation covers only what was asked for
 * since the last taking.
 */
import { beforeEach, expect, test } from "vitest";
import { MadeStep } from "../../../test/made/madeLink.ts";
import { b64url, utf8 } from "../../bytes.ts";
import type { CoreRequest } from "../request.ts";
import { FollowNotices } from "./followNotices.ts";
import { NotifyRule } from "./notifyRule.ts";
import { PostsNearby } from "./postsNearby.ts";

const HERE = { lat: 43.5, lon: 16.25 };
/** So far north of here. */
const north = (metres: number) => ({ ...HERE, lat: HERE.lat + metres / 111_100 });
const MINUTE = 60_000;

let c: MadeStep & { z: number };

beforeEach(() => {
  // An offset of 0 makes the local hour the UTC hour on any machine, so each test starts at noon,
  // outside the quiet hours.
  c = Object.assign(new MadeStep(), { z: 0 });
  c.t = Date.UTC(2026, 5, 1, 12);
});

const titles = () => c.requests.splice(0).flatMap(({ kind, title }) => (kind === "notify" ? [String(title)] : []));

test.each([
  [{}, "d:1", { pushed: true }],
  [{ messages: false }, "d:1", null],
  [{ device: false }, "c:1", null],
  [{ device: false }, "battery:1", {}],
  [{ nearYou: false }, "post-near:1", {}],
  [{ messages: "false" }, "d:1", { pushed: true }],
  [{}, "", null],
])("with %j a notification of %s becomes %j", (switches, key, added) => {
  // One instance stores the switches and another applies them, so the second can know them only
  // from the store.
  const host = { ...c, kvGet: c.kvGet, kvPut: c.kvPut, random: c.rand };
  new NotifyRule().command(host, { type: "notify.prefs", ...switches });
  const request: CoreRequest = { kind: "notify", key };
  // As after a restart.
  expect(new NotifyRule().apply(host, request)).toEqual(added && { ...request, ...added });
});

test("a friend who comes near is said once in half a day, and never at night", () => {
  const follows = new FollowNotices();
  const step = (metres: number) =>
    follows.step(Object.assign(c, { on: true }), {
      type: "follows.live",
      at: HERE,
      people: [{ id: "ann", name: " Ann ", ...north(metres) }, { id: 7 }],
    });
  step(200_000);
  step(50_000);
  expect(titles()).toEqual(["Ann is near you"]);
  // The first notice came at 12:00. These approaches end at 13:00 and 14:00, too soon after it,
  // then at 02:00 and 03:00, in the night.
  for (const hours of [1, 1, 12, 1]) {
    step(200_000);
    c.pass(hours * 60 * MINUTE);
    step(1000);
  }
  // After fourteen hours it is two in the morning; an hour later still.
  expect(titles()).toEqual([]);
  // At 09:00 the friend is still near since 03:00, and staying near is no new approach.
  c.pass(6 * 60 * MINUTE);
  step(1000);
  expect(titles()).toEqual([]);
  step(200_000);
  step(1000);
  expect(titles()).toEqual(["Ann is near you"]);
});

test("a post is said once: the nearest first, and at rest only new ones", () => {
  const posts = new PostsNearby();
  const accessToken = `a.${b64url(utf8(JSON.stringify({ sub: "me" })))}.c`;
  const facts = (stopped: boolean) => ({
    session: { accessToken, refreshToken: "", expiresAt: c.t + MINUTE },
    backend: { url: "https://backend.example", anonKey: "key" },
    ...{ online: true, joined: true, on: true, onVessel: true, ashore: false },
    boat: { ...HERE, stopped, live: true } as never,
  });
  const step = (stopped: boolean, answer?: object) => posts.step(c, facts(stopped), (answer as never) ?? null);
  step(true);
  const [asked] = c.requests.splice(0);
  const post = (id: string, metres: number, kind = "warning") => {
    return { id, kind, title: "Rock", ...north(metres), created_at: c.t - MINUTE, live: true };
  };
  // An unknown kind drops "odd", and "gone" lies beyond 1000 m. The other two were created a
  // minute before the first step aboard, so at rest they stay unsaid.
  const body = JSON.stringify([post("far", 900), post("near", 300, "event"), post("odd", 1, "?"), post("gone", 1200)]);
  step(true, { kind: "fetched", id: asked?.id, ok: true, body });
  expect(titles()).toEqual([]);
  step(false);
  expect(titles()).toEqual(["Event posted 300 m away"]);
  // Nine minutes are within the ten-minute gap; after two more, only the opened card keeps "far"
  // unsaid.
  c.pass(9 * MINUTE);
  step(false);
  expect(titles()).toEqual([]);
  posts.command({ type: "posts.seen", id: "far" });
  c.pass(2 * MINUTE);
  step(false);
  expect(titles()).toEqual([]);
});

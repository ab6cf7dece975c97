/*
 * Plays three sailors' pages against one made backend, over a network that delays or loses
 * answers, on a clock that moves only in `Network.pass`. In each round a storm of random doings is
 * followed by a calm spell, after which what each page shows must equal what the backend answers
 * when asked directly. Two ways lead to the backend: the pages go through `callOf` and may lose
 * answers, while the test's own `ask` goes straight to `answerOf`. Page answers are delivered only
 * inside `pass`, so whoever waits for one must let `pass` run first.
 */
import "../../../test/made/pageGlobals.ts";
import { randomUUID } from "node:crypto";
import { expect, it } from "vitest";
import { recordsOf } from "../../../src/json.ts";
import { SHARES } from "../../../src/social/sharingRules.ts";
import { Refusal } from "../../../standin/backend/refusal.ts";
import type { BackendServer } from "../../../standin/backend/server.ts";
import { CALLS } from "../../../standin/backend/subjects.ts";
import { madeBackend, madePerson } from "../../../test/made/madeBackend.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import type { CallBackend } from "../../backend/backendCall.ts";
import { BackendError } from "../../backend/backendError.ts";
import { LiveBoatsOnChart } from "../boats/liveBoatsOnChart.ts";
import { SocialCache } from "../boats/socialCache.ts";
import { FollowsService } from "../friends/followsService.ts";
import { LogReads } from "./logReads.ts";
import { MapPosts, type MapPostsParts } from "./mapPosts.ts";

const STEP_MS = 500;
const LATE_MS = 20_000;
/**
 * Must stay well above `LATE_MS`: an answer delayed at the end of a storm still arrives up to 20 s
 * into the calm, which leaves the pages 42 s to replace what it brought.
 */
const CALM_MS = 62_000;
const ROUNDS = 12;
const SPOT = { p_lon: -30, p_lat: 46.8 };
const BAY = [-31, 46, -29, 47] as const;
/**
 * Stands in for both the outbox and the photo store, so that the posts shown come from the backend
 * alone.
 */
const NOTHING = { items: () => [], waitingFor: () => [], state: () => null, onChange: () => () => {}, onDrop() {} };

/** Answers come late, or not at all; what was asked may have been done nevertheless. */
class Network {
  nowMs = Date.parse("2026-05-01T12:00:00Z");
  isCalm = true;
  private readonly random: SeededRandom;
  private readonly late: { readonly atMs: number; readonly deliver: () => void }[] = [];

  constructor(random: SeededRandom) {
    this.random = random;
  }

  callOf(backend: BackendServer, me: string): CallBackend {
    return (name, args) =>
      new Promise((resolve) => {
        // "unasked" never reaches the backend. "unanswered" is carried out there, but the page
        // gets the same failure as if it had not been.
        const fate = this.isCalm ? "good" : this.random.pick(["good", "good", "late", "unasked", "unanswered"]);
        // The backend acts at the moment of asking, even for "late": such an answer tells of a
        // state that is 20 s old when it arrives.
        const done = fate === "unasked" ? null : answerOf(backend, me, name, args);
        const answer = fate === "unanswered" ? null : done;
        const atMs = this.nowMs + (fate === "late" ? LATE_MS : STEP_MS);
        this.late.push({ atMs, deliver: () => resolve(answer ?? { data: null, problem: new BackendError("", 0) }) });
      });
  }

  async pass(ms: number, tick: () => void): Promise<void> {
    // Moves in whole steps: 62 000 ms are 124 of them, and 0 ms none, so then no page ticks at
    // all.
    for (const endMs = this.nowMs + ms; this.nowMs < endMs; ) {
      this.nowMs += STEP_MS;
      tick();
      // A list of its own, since the loop takes entries out of `late`. What this step's tick has
      // asked is due in the next step at the earliest.
      const due = this.late.filter(({ atMs }) => atMs <= this.nowMs);
      for (const one of due) {
        this.late.splice(this.late.indexOf(one), 1);
        one.deliver();
      }
      // Lets what waits for the delivered answers run on before the clock moves, so that a
      // follow-up call is stamped with this step's time.
      await new Promise((resolve) => setImmediate(resolve));
    }
  }
}

function answerOf(backend: BackendServer, me: string, name: string, args: object): Awaited<ReturnType<CallBackend>> {
  try {
    const data = backend.perform((asked) => CALLS.get(name)?.answer(args, { ...asked, me }));
    return { data: data ?? null, problem: null };
  } catch (error) {
    // A refusal is an answer that a page has to cope with. Any other error is thrown on, so that a
    // fault in the backend fails the test instead of passing for a lost connection.
    if (error instanceof Refusal) return { data: null, problem: new BackendError("refused", 400, error.code) };
    throw error;
  }
}

/** What one of them looks at. */
function pageOf(network: Network, backend: BackendServer, me: string) {
  const call = network.callOf(backend, me);
  const monotonicMs = () => network.nowMs;
  const social = new SocialCache(call, monotonicMs);
  const boats = new LiveBoatsOnChart(social, monotonicMs);
  const follows = new FollowsService(
    {
      rpc: async (name, args = {}) => {
        const { data, problem: error } = await call(name, args);
        // A status of 0, as for a lost answer, stays 0 with `??`; 200 is for calls without a
        // problem.
        return { data, error, status: error?.status ?? 200 };
      },
    },
    social,
  );
  const posts = new MapPosts({
    ...{ call, monotonicMs, outbox: NOTHING, photos: NOTHING },
  } as unknown as MapPostsParts);
  const log = new LogReads(call);
  posts.start(() => [...BAY]);
  social.start(() => "0a0a0a0a0a0a", me);
  follows.start(me);
  posts.setAccount(me);
  boats.start({ view: () => [...BAY], near: () => null, signedIn: () => true });
  return {
    ...{ follows, log },
    // Nothing is awaited here: the answers come only when the `pass` that called this goes on.
    tick: () => {
      boats.viewChanged();
      void social.tick(true);
      posts.read();
    },
    // Reduced to ids and titles in their order, to be compared with the backend's lists. Titles of
    // posts are random UUIDs, so each tells its post apart.
    shown: () => ({
      shared: social.select("shared").map(({ vessel_id }) => vessel_id),
      chart: boats.list.map(({ id }) => id),
      followed: boats.followed.map(({ id }) => id),
      follows: social.follows,
      posts: posts.onChart(network.nowMs).map(({ title }) => title),
    }),
    close: () => boats.stop(),
  };
}

it.each([1, 2, 3])(
  "after a calm minute each page shows what the backend allows, whatever was lost before, seed %i",
  async (seed) => {
    // The network and the doings draw from the same generator: one more page call during a storm
    // shifts the draws after it for that seed.
    const random = new SeededRandom(seed);
    const network = new Network(random);
    const { backend, ann, ben } = await madeBackend({ now: () => network.nowMs });
    const ids = [ann.id, ben.id, (await madePerson(backend, "Cara")).id];
    // Loses nothing, but a refusal is silent: it gives null.
    const ask = (me: string, name: string, args: object) => answerOf(backend, me, name, args).data;
    const pages = ids.map((me) => pageOf(network, backend, me));
    const seat = (who: number) => ({ p_vessel: `v${who}`, p_device: `0${who}0${who}0${who}0${who}0${who}0${who}` });
    ids.forEach((me, who) => {
      ask(me, "claim_boat", { ...seat(who), p_name: `Boat ${who}`, p_proof: "1".repeat(64), p_captain: true });
    });
    const flotilla = ask(ann.id, "flotilla_create", { p_id: randomUUID(), p_name: "Summer" });
    const ashore = new Set<number>();
    // Positions are renewed right before the calm, dated by the simulated clock. All lie within
    // `BAY`: boat 2 is at -29.8, west of its edge at -29.
    const sail = () =>
      ids.forEach((me, who) => {
        if (ashore.has(who)) return;
        const fixed_at = new Date(network.nowMs).toISOString();
        const p_publish = { tier: 2, lon: -30 + who / 10, lat: 46.8, heading: null, speed: 0, fixed_at };
        ask(me, "boat_live_save", { ...seat(who), p_publish, p_meta: null });
      });
    // Only the follow goes through a page, and so through the storm; the others act on the backend
    // at once. The last one toggles: `delete` is true for somebody ashore, and only otherwise does
    // `add` run.
    const doings: readonly ((me: string, other: string, who: number) => unknown)[] = [
      (me, _, who) => ask(me, "set_boat_sharing", { p_vessel: `v${who}`, p_share: SHARES[random.whole(0, 3)] }),
      (_, other, who) => pages[who]?.follows.set(other, random.chance(0.6)),
      (me, other) => {
        // Has to succeed: taking a token out of null would throw and end the test.
        const { token } = ask(me, "create_friend_invite", {}) as { token: string };
        ask(other, "accept_friend_invite", { invite_token: token });
      },
      () => backend.perform(({ db }) => db.run("DELETE FROM friendships")),
      (me, other) => ask(me, random.chance(0.4) ? "block_person" : "unblock_person", { p_user: other }),
      (me) => ask(me, "map_post_add", { p_id: randomUUID(), p_kind: "question", p_title: randomUUID(), ...SPOT }),
      (me) => ask(me, "log_entry_add", { p_id: randomUUID(), p_aboard: null, p_title: "Day", p_photos: [], ...SPOT }),
      (me) => ask(me, "profile_shown", { p_all: random.chance(0.5) }),
      (me) => ask(me, random.chance(0.7) ? "flotilla_join" : "flotilla_leave", { p_code: flotilla, p_id: flotilla }),
      (_, __, who) => ashore.delete(who) || ashore.add(who),
    ];
    const tick = () => {
      for (const page of pages) page.tick();
    };
    for (let round = 0; round < ROUNDS; round += 1) {
      network.isCalm = false;
      for (let i = 0; i < 6; i += 1) {
        const who = random.whole(0, 2);
        // Never the same person: from 2, a step of 1 leads to 0 and a step of 2 to 1.
        const other = (who + random.whole(1, 2)) % 3;
        void doings[random.whole(0, doings.length - 1)]?.(ids[who] ?? "", ids[other] ?? "", who);
        // Shorter than `LATE_MS`, so that late answers arrive after further doings have changed
        // what they tell.
        await network.pass(random.whole(0, 8) * 1000, tick);
      }
      network.isCalm = true;
      sail();
      await network.pass(CALM_MS, tick);
      for (const [who, me] of ids.entries()) {
        const page = pages[who];
        const [p_w, p_s, p_e, p_n] = BAY;
        const now = ask(me, "social_sync", { p_device: "", p_chart: BAY, p_near: null }) as Record<string, unknown>;
        const boatsOf = (scope: string) => recordsOf(now[scope]).map(({ vessel_id }) => vessel_id);
        // Round and person stand on both sides only to be named when the comparison fails.
        expect([round, who, page?.shown()]).toEqual([
          ...[round, who],
          {
            ...{
              shared: boatsOf("shared"),
              chart: boatsOf("chart"),
              followed: boatsOf("follow"),
              follows: now.follows,
            },
            posts: recordsOf(ask(me, "map_posts", { p_w, p_s, p_e, p_n })).map(({ title }) => title),
          },
        ]);
        for (const person of ids) {
          const isRead = page?.log.readLog({ person });
          // Has to run before `isRead` is awaited, which would otherwise wait forever. The answer
          // arrives in the first of the two steps.
          await network.pass(2 * STEP_MS, tick);
          expect(await isRead).toBe(true);
          const entries = recordsOf(ask(me, "log_entries", { p_user: person })).map(({ id }) => id);
          expect(page?.log.log({ person })?.map(({ id }) => id)).toEqual(entries);
        }
      }
    }
    for (const page of pages) page.close();
  },
  120_000,
);

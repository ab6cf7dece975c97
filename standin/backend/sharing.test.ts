/*
 * Plays random doings by four people against a backend and against a small model of the sharing
 * rules, then compares what the two say. Each step lets time pass, has one person do something,
 * and sends a fresh position for each boat with somebody aboard. After that each person asks for
 * boats, histories, posts and log entries, and the answers must match the model. Both sides read
 * the same variable `now`, so a doing must change the model at the same instant as the backend.
 * The seed fixes the choices, so that a failure can be played again.
 */
import { randomUUID } from "node:crypto";
import { expect, it } from "vitest";
import { isSeenBy, POST_LIFE, SHARES, SHARING, type Share } from "../../src/social/sharingRules.ts";
import { madeBackend, madePerson } from "../../test/made/madeBackend.ts";
import { SeededRandom } from "../../test/made/seededRandom.ts";
import { CALLS } from "./features.ts";
import { Refusal } from "./refusal.ts";

const MINUTE_MS = 60_000;
const DAY_MS = 86_400_000;
const STEPS = 60;

/** The rules as a plain table, beside the backend's own. Each person has a boat of the same name. */
class Model {
  /**
   * A boat that is missing here counts as "nearby", as in `sees`.
   */
  readonly shares = new Map<string, Share>();
  /** Since when friends, and since when all others, are shown where she is. */
  readonly friendsAt = new Map<string, number>();
  readonly sharedAt = new Map<string, number>();
  /** Both names, and since when. */
  readonly friends = new Map<string, number>();
  /**
   * Kept in one direction, "who other", so that lifting one's own block leaves the other person's
   * standing.
   */
  readonly blocks = new Set<string>();
  readonly flotilla = new Map<string, number>();
  /** Those that lie beside one another. */
  readonly near = new Set<string>();
  /** Nobody is aboard these. */
  readonly silent = new Set<string>();
  /**
   * A boat that has not sailed yet counts as heard at 0, which is long past both limits.
   */
  readonly heardAt = new Map<string, number>();
  /** These show their page to friends and flotilla alone. */
  readonly closed = new Set<string>();
  /** When each one wrote. */
  readonly wrote = new Map<string, number>();

  isBlocked(who: string, other: string): boolean {
    return this.blocks.has(`${who} ${other}`) || this.blocks.has(`${other} ${who}`);
  }

  /** Since when the two are friends or of one flotilla. */
  matesSince(who: string, other: string): number {
    const [a, b] = [this.flotilla.get(who), this.flotilla.get(other)];
    // The earliest tie counts, and a flotilla ties two people only once the later one has joined.
    // With ann in it since minute 0, ben since minute 5 and a friendship since minute 9, the
    // answer is minute 5. Without a tie it is infinity, which no position can reach.
    return Math.min(
      this.friends.get(`${who} ${other}`) ?? Number.POSITIVE_INFINITY,
      this.friends.get(`${other} ${who}`) ?? Number.POSITIVE_INFINITY,
      a === undefined || b === undefined ? Number.POSITIVE_INFINITY : Math.max(a, b),
    );
  }

  private isLive(boat: string, now: number): boolean {
    return (this.heardAt.get(boat) ?? 0) >= now - SHARING.liveMs;
  }

  sees(who: string, boat: string, now: number): boolean {
    const share = this.shares.get(boat) ?? "nearby";
    const heardAt = this.heardAt.get(boat) ?? 0;
    // A block and "crew" outweigh friendship and flotilla, so they are asked first. A position
    // exactly `staysMs` old is already gone, whereas one exactly `liveMs` old still counts as
    // live.
    if (this.isBlocked(who, boat) || share === "crew" || heardAt <= now - SHARING.staysMs) return false;
    // Mates see the boat under each share but "crew", yet only if it was heard since they became
    // mates and since `friendsAt`. If not, the rules for strangers may still show it.
    if (heardAt >= Math.max(this.matesSince(who, boat), this.friendsAt.get(boat) ?? 0)) return true;
    // Being seen nearby is mutual: someone who shares less than "nearby" does not see strangers
    // that way either.
    const shows = ["nearby", "everyone"].includes(this.shares.get(who) ?? "nearby");
    const isNear = this.near.has(who) && this.near.has(boat) && this.isLive(who, now) && this.isLive(boat, now);
    const isShown = share === "everyone" || (share === "nearby" && isNear && shows);
    return isShown && heardAt >= (this.sharedAt.get(boat) ?? 0);
  }

  /**
   * Here it matters only whether there is a tie, not since when: a new friend also reads older
   * entries.
   */
  readsLog(who: string, author: string): boolean {
    return !this.isBlocked(who, author) && (!this.closed.has(author) || Number.isFinite(this.matesSince(who, author)));
  }
}

it.each([1, 2])(
  "shows each person exactly what the rules allow, and nothing from before, seed %i",
  async (seed) => {
    let now = Date.parse("2026-05-01T12:00:00Z");
    // The backend gets a function and not a number, so that each later change of `now` moves its
    // clock too.
    const { backend, ann, ben } = await madeBackend({ now: () => now });
    const people = new Map([
      ["ann", ann.id],
      ["ben", ben.id],
      ["cara", (await madePerson(backend, "Cara")).id],
      ["dan", (await madePerson(backend, "Dan")).id],
    ]);
    const names = [...people.keys()];
    const idOf = (name: string) => people.get(name) ?? "";
    // Calls the answer directly, with `me` replaced, inside one `perform`. A name that `CALLS`
    // lacks gives undefined and no error, so a misspelt call would do nothing.
    const ask = (who: string, name: string, args: object) =>
      backend.perform((asked) => CALLS.get(name)?.answer(args, { ...asked, me: idOf(who) }));
    const model = new Model();
    for (const name of names) model.near.add(name);
    const random = new SeededRandom(seed);
    const any = <Item>(items: readonly Item[]): Item => items[Math.floor(random.between(0, items.length))] as Item;

    const seat = (who: string) => ({ p_vessel: who, p_device: "0a0a0a0a0a0a" });
    const sail = (who: string) => {
      // Boats that are near share one spot at -30. The others lie at -28, -27, -26 and -25 by
      // their place in `names`, so that they are beside nobody.
      const lon = model.near.has(who) ? -30 : -28 + names.indexOf(who);
      model.heardAt.set(who, now);
      const fix = { tier: 2, lon, lat: 46.8, heading: null, speed: 0, fixed_at: new Date(now).toISOString() };
      const p_publish = { ...fix, track: [[lon, 46.8, now]], settled: false, takeover: false };
      ask(who, "boat_live_save", { ...seat(who), p_publish, p_meta: null });
      const p_samples = [{ sample_at: fix.fixed_at, lon, lat: 46.8 }];
      ask(who, "publish_boat_instrument_samples", { ...seat(who), p_samples });
    };
    for (const who of names)
      ask(who, "claim_boat", { ...seat(who), p_name: who, p_proof: "1".repeat(64), p_captain: true });
    const flotilla = ask("ann", "flotilla_create", { p_id: randomUUID(), p_name: "Summer" }) as string;
    model.flotilla.set("ann", now);

    const doings: Readonly<Record<string, (who: string, other: string) => void>> = {
      share(who) {
        const p_share = any(SHARES);
        const before = model.shares.get(who) ?? "nearby";
        ask(who, "set_boat_sharing", { p_vessel: who, p_share });
        model.shares.set(who, p_share);
        // Where `isSeenBy` holds for the new and the old share, the earlier times stand.
        if (isSeenBy(p_share, before)) return;
        model.sharedAt.set(who, now);
        // Friends were shut out by "crew" alone, so their time starts afresh only when that ends.
        if (before === "crew") model.friendsAt.set(who, now);
      },
      befriend(who, other) {
        const isOpen = !model.isBlocked(who, other);
        const { token } = ask(who, "create_friend_invite", {}) as { token: string };
        const { status } = ask(other, "accept_friend_invite", { invite_token: token }) as { status: string };
        expect(["friends", isOpen ? "accepted" : "unavailable"]).toContain(status);
        // The answer "friends" changes nothing, so the earlier start of the friendship stands.
        if (status === "accepted") model.friends.set(`${who} ${other}`, now);
      },
      unfriend(who, other) {
        backend.perform(({ db }) =>
          db.run("DELETE FROM friendships WHERE (requester_id, addressee_id) IN ((:a, :b), (:b, :a))", {
            ...{ a: idOf(who), b: idOf(other) },
          }),
        );
        for (const pair of [`${who} ${other}`, `${other} ${who}`]) model.friends.delete(pair);
      },
      block(who, other) {
        ask(who, "block_person", { p_user: idOf(other) });
        model.blocks.add(`${who} ${other}`);
      },
      unblock(who, other) {
        ask(who, "unblock_person", { p_user: idOf(other) });
        // Without a block of one's own nothing changes. Otherwise a friendship that outlived the
        // block counts from now, so that positions from the blocked time stay hidden.
        if (!model.blocks.delete(`${who} ${other}`)) return;
        for (const pair of [`${who} ${other}`, `${other} ${who}`])
          if (model.friends.has(pair)) model.friends.set(pair, now);
      },
      join(who) {
        if (model.flotilla.has(who)) return;
        ask(who, "flotilla_join", { p_code: flotilla });
        model.flotilla.set(who, now);
      },
      leave(who) {
        if (who === "ann" || !model.flotilla.has(who)) return;
        ask(who, "flotilla_leave", { p_id: flotilla });
        model.flotilla.delete(who);
      },
      move(who) {
        // Time passes first, because a silent boat's last position stays where it was. The model
        // may move such a boat at once only if that position is no longer live.
        now += DAY_MS / 2;
        if (!model.near.delete(who)) model.near.add(who);
      },
      goAshore(who) {
        if (!model.silent.delete(who)) model.silent.add(who);
      },
      showProfile(who) {
        // For a closed page `delete` gives true, so `p_all` is true and the page opens. For an
        // open one `delete` gives false and `add` gives the set, so `p_all` is false and the page
        // closes.
        ask(who, "profile_shown", { p_all: model.closed.delete(who) || !model.closed.add(who) });
      },
      write(who) {
        // One entry and one post for each person, so that the checks below can take the first
        // entry and know an author by the title.
        if (model.wrote.has(who)) return;
        const spot = { p_lon: -30, p_lat: 46.8, p_title: who };
        ask(who, "log_entry_add", { p_id: randomUUID(), p_aboard: null, p_photos: [], ...spot });
        ask(who, "map_post_add", { p_id: randomUUID(), p_kind: "question", ...spot });
        model.wrote.set(who, now);
      },
      sleep() {
        // The minutes of sixty steps make only one hour; `sleep` and `move` bring the long spans.
        now += DAY_MS;
      },
    };

    // What most of the rules hang on happens most often.
    const bag = [...Object.keys(doings), "share", "share", "share", "share", "unblock", "unblock"];
    const done: string[] = [];
    for (let step = 0; step < STEPS; step += 1) {
      const [what, who] = [any(bag), any(names)];
      const other = any(names.filter((name) => name !== who));
      now += MINUTE_MS;
      doings[what]?.(who, other);
      done.push(`${who} ${what} ${other}`);
      // Boats sail after the doing but at the same `now`. A position as old as the change itself
      // therefore counts as after it, which is why the model compares with `>=`.
      for (const name of names) if (!model.silent.has(name)) sail(name);
      // Stands on both sides of each comparison, so it never decides one but shows the last twelve
      // doings when one fails.
      const tale = done.slice(-12);
      for (const name of names) {
        // Wide enough for each place where `sail` puts a boat, so that the chart hides none for
        // its position.
        const box = [-40, 40, -10, 50];
        const rows = ask(name, "social_sync", { p_device: "", p_chart: box, p_near: null }) as Record<
          "shared" | "chart",
          readonly { vessel_id: string }[]
        >;
        const seen = new Set([...rows.shared, ...rows.chart].map(({ vessel_id }) => vessel_id));
        const allowed = names.filter((boat) => boat === name || model.sees(name, boat, now));
        expect([tale, name, [...seen].sort()]).toEqual([tale, name, allowed.sort()]);

        const others = names.filter((other) => other !== name);
        for (const boat of others) {
          // For those who are not mates this is infinity, so a single sample in the answer would
          // fail the check. A refusal counts as no samples.
          const since = Math.max(model.matesSince(name, boat), model.friendsAt.get(boat) ?? 0);
          const history = tryTo(() => ask(name, "boat_instrument_history", { p_vessel: boat, p_from: 0, p_to: now })) as
            | readonly { sample_at: string }[]
            | undefined;
          const early = history?.filter(({ sample_at }) => Date.parse(sample_at) < since) ?? [];
          expect([tale, name, boat, early]).toEqual([tale, name, boat, []]);
        }

        const posts = ask(name, "map_posts", { p_w: -31, p_s: 46, p_e: -29, p_n: 47 }) as readonly Written[];
        const isUp = (author: string) => (model.wrote.get(author) ?? 0) > now - POST_LIFE.quietMs;
        // Posts hang on their age and on blocks alone, not on the share or a closed page.
        const up = others.filter((author) => isUp(author) && !model.isBlocked(name, author));
        const told = posts.filter(({ mine }) => !mine).map(({ title }) => title);
        expect([tale, name, "posts", told.sort()]).toEqual([tale, name, "posts", up.sort()]);

        for (const author of others) {
          const [entry] = ask(name, "log_entries", { p_user: idOf(author) }) as readonly Written[];
          const wroteAt = model.wrote.get(author);
          const isRead = wroteAt !== undefined && model.readsLog(name, author);
          // An entry can be read at once, but its place stays null until `spotAfterMs` has passed.
          const spot = isRead && now >= wroteAt + SHARING.spotAfterMs ? -30 : null;
          expect([tale, name, author, entry?.title, entry?.lon ?? null]).toEqual([
            ...[tale, name, author],
            ...[isRead ? author : undefined, spot],
          ]);
        }
      }
    }
  },
  120_000,
);

interface Written {
  readonly title: string;
  readonly lon: number | null;
  readonly mine: boolean;
}

/** Refused: nothing. */
function tryTo(run: () => unknown): unknown {
  try {
    return run();
  } catch (error) {
    // Any other error goes on, so that a fault in the backend does not pass for a refusal.
    if (error instanceof Refusal) return undefined;
    throw error;
  }
}

import { expect, it } from "vitest";
import { SHARES, type Share } from "../../src/social/sharingRules.ts";
import { madeBackend, madePerson } from "../../test/made/madeBackend.ts";
import { SeededRandom } from "../../test/made/seededRandom.ts";
import { CALLS } from "./features.ts";

const MINUTE_MS = 60_000;
const STEPS = 40;

/** The rules as a plain table, beside the backend's own. Each person has a boat of the same name. */
class Model {
  readonly shares = new Map<string, Share>();
  readonly friends = new Set<string>();
  readonly blocks = new Set<string>();
  readonly flotilla = new Set<string>();
  /** Those that lie beside one another. */
  readonly near = new Set<string>();

  sees(who: string, boat: string): boolean {
    const share = this.shares.get(boat) ?? "nearby";
    const either = (pairs: ReadonlySet<string>) => pairs.has(`${who} ${boat}`) || pairs.has(`${boat} ${who}`);
    if (either(this.blocks) || share === "crew") return false;
    const isMate = either(this.friends) || (this.flotilla.has(who) && this.flotilla.has(boat));
    const isNear = this.near.has(who) && this.near.has(boat) && (this.shares.get(who) ?? "nearby") !== "crew";
    const shows = ["nearby", "everyone"].includes(this.shares.get(who) ?? "nearby");
    return isMate || share === "everyone" || (share === "nearby" && isNear && shows);
  }
}

it.each([1, 2])(
  "shows each person exactly the boats that the rules allow, seed %i",
  async (seed) => {
    let now = Date.parse("2026-05-01T12:00:00Z");
    const { backend, ann, ben } = await madeBackend({ now: () => now });
    const people = new Map([
      ["ann", ann.id],
      ["ben", ben.id],
      ["cara", (await madePerson(backend, "Cara")).id],
      ["dan", (await madePerson(backend, "Dan")).id],
    ]);
    const names = [...people.keys()];
    const idOf = (name: string) => people.get(name) ?? "";
    const ask = (who: string, name: string, args: object) =>
      backend.perform((asked) => CALLS.get(name)?.answer(args, { ...asked, me: idOf(who) }));
    const model = new Model();
    for (const name of names) model.near.add(name);
    const random = new SeededRandom(seed);
    const any = <Item>(items: readonly Item[]): Item => items[Math.floor(random.between(0, items.length))] as Item;

    const seat = (who: string) => ({ p_vessel: who, p_device: "0a0a0a0a0a0a" });
    const sail = (who: string) => {
      const lon = model.near.has(who) ? -30 : -28 + names.indexOf(who);
      const fix = { tier: 2, lon, lat: 46.8, heading: null, speed: 0, fixed_at: new Date(now).toISOString() };
      const p_publish = { ...fix, track: [[lon, 46.8, now]], settled: false, takeover: false };
      ask(who, "boat_live_save", { ...seat(who), p_publish, p_meta: null });
    };
    for (const who of names)
      ask(who, "claim_boat", { ...seat(who), p_name: who, p_proof: "1".repeat(64), p_captain: false });
    const flotilla = ask("ann", "flotilla_create", { p_name: "Summer" }) as string;
    model.flotilla.add("ann");

    const doings: Readonly<Record<string, (who: string, other: string) => void>> = {
      share(who) {
        const p_share = any(SHARES);
        ask(who, "set_boat_sharing", { p_vessel: who, p_share });
        model.shares.set(who, p_share);
      },
      befriend(who, other) {
        const isOpen = !model.blocks.has(`${who} ${other}`) && !model.blocks.has(`${other} ${who}`);
        const { token } = ask(who, "create_friend_invite", {}) as { token: string };
        const { status } = ask(other, "accept_friend_invite", { invite_token: token }) as { status: string };
        expect(["friends", isOpen ? "accepted" : "unavailable"]).toContain(status);
        if (isOpen) model.friends.add(`${who} ${other}`);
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
        model.blocks.delete(`${who} ${other}`);
      },
      join(who) {
        if (model.flotilla.has(who)) return;
        ask(who, "flotilla_join", { p_code: flotilla });
        model.flotilla.add(who);
      },
      leave(who) {
        if (who === "ann" || !model.flotilla.has(who)) return;
        ask(who, "flotilla_leave", { p_id: flotilla });
        model.flotilla.delete(who);
      },
      move(who) {
        if (!model.near.delete(who)) model.near.add(who);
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
      for (const name of names) sail(name);
      for (const name of names) {
        const box = [-40, 40, -10, 50];
        const rows = ask(name, "social_sync", { p_device: "", p_chart: box, p_near: null }) as Record<
          "shared" | "chart",
          readonly { vessel_id: string }[]
        >;
        const seen = new Set([...rows.shared, ...rows.chart].map(({ vessel_id }) => vessel_id));
        const allowed = names.filter((boat) => boat === name || model.sees(name, boat));
        expect([done.slice(-8), name, [...seen].sort()]).toEqual([done.slice(-8), name, allowed.sort()]);
      }
    }
  },
  120_000,
);

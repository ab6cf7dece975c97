/*
 * Drives the outbox through a made browser, account and backend, with fake timers in place of
 * waiting. The first tests each play one case by hand: what a refusal holds back, edits of one
 * place in a row, lost answers, a full device, sign-out. The seeded test then lets two tabs on one
 * device write, die and change accounts at random, and compares what the device still keeps with
 * what the backend has. Tabs meet only in the browser's shared values, locks and channel, so each
 * tab is a whole outbox with a store of its own.
 */
import "../../../test/made/pageGlobals.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { OutboxItem } from "../../../src/account/outboxItem.ts";
import type { KvStore } from "../../../storage/database.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import type { BackendAnswer, BackendClient } from "../../backend/backendClient.ts";
import { BackendError } from "../../backend/backendError.ts";
import type { Alone } from "../../run/oneTab.ts";
import type { AccountState } from "../account/accountState.ts";
import { Outbox, type OutboxParts } from "./outbox.ts";
import { OutboxStore } from "./outboxStore.ts";

// The outbox's pauses, from the 6 s of an outcome to the 10 min of a retry, pass only when a test
// advances the clock. Warnings are silenced because a sending round that throws ends in
// console.warn, which killed tabs bring about on purpose.
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const answer = (data: unknown = null): BackendAnswer => ({ data, error: null, status: 200 });
/**
 * Status 0 stands for no answer at all, and only then is the code empty. The sender treats 0 and
 * 500 upwards as "may have been done" and marks the write as tried; 400 with a hint is a plain no.
 */
const refused = (hint: string | null, status = 400, details: unknown = null): BackendAnswer => ({
  ...{ data: null, status },
  error: new BackendError("No", status, status === 0 ? "" : "P0001", hint, details),
});

/** What all tabs of one browser share. */
class MadeBrowser {
  private readonly values = new Map<string, unknown>();
  /**
   * The last promise queued under each name; whoever comes next waits for it.
   */
  private readonly locks = new Map<string, Promise<unknown>>();
  private readonly hearers = new Set<() => void>();
  hasRoom = true;
  /** A disk without any room at all does not even forget. */
  canForget = true;

  /**
   * Values are cloned on the way in and out, as a real database does, so no tab can change
   * another's writes through a shared object. Without room nothing of a batch is kept, and the
   * answer is false rather than an error.
   */
  private readonly kv = {
    entries: async () => [...this.values].map(([key, value]): [string, unknown] => [key, structuredClone(value)]),
    putAll: async (pairs: Iterable<readonly [string, unknown]>) => {
      if (this.hasRoom) for (const [key, value] of pairs) this.values.set(key, structuredClone(value));
      return this.hasRoom;
    },
    delete: async (...keys: string[]) => {
      if (this.canForget) for (const key of keys) this.values.delete(key);
      return this.canForget;
    },
  } as Partial<KvStore> as KvStore;

  /** A tab that was killed lets go of its locks. */
  alone(name: string, isAlive = () => true): Alone {
    return async <Answer>(run: () => Promise<Answer>) => {
      const before = this.locks.get(name);
      // Up to its first await this runs at once, so the new promise is in the map before anyone
      // else can ask: two calls in the same tick still queue. A failure of the one before is
      // swallowed, as it concerns only its own caller. Whether the tab lives is asked after the
      // wait, since it may be killed while it queues.
      const answer = (async () => {
        await before?.catch(() => {});
        if (!isAlive()) throw new Error("killed");
        return run();
      })();
      this.locks.set(name, answer);
      return answer;
    };
  }

  store(isAlive?: () => boolean): OutboxStore {
    const channel = {
      // Hearers are told at once and without regard to who posted, whereas a real BroadcastChannel
      // spares the poster.
      postMessage: () => {
        for (const hear of this.hearers) hear();
      },
      addEventListener: (_: string, hear: () => void) => this.hearers.add(hear),
    };
    return new OutboxStore({ kv: this.kv, alone: this.alone("store", isAlive), channel: channel as never });
  }
}

class MadeAccount {
  snapshot = { user: { id: "ann", email: null } } as AccountState;
  private readonly hearers: ((state: AccountState) => void)[] = [];
  private readonly exits: (() => unknown)[] = [];
  subscribe = (hear: (state: AccountState) => void) => {
    this.hearers.push(hear);
    return () => {};
  };
  afterAccountExit = (hook: () => unknown) => void this.exits.push(hook);
  /**
   * Changes the user without running the exit hooks, as when a sign-in is lost or another account
   * takes over: the outbox empties its memory, but the device keeps the writes.
   */
  become(id: string | null): void {
    this.snapshot = { user: id === null ? null : { id, email: null } } as AccountState;
    for (const hear of this.hearers) hear(this.snapshot);
  }
  async signOut(): Promise<void> {
    // The hooks have to start before the user becomes null. The outbox's hook notes whose writes
    // to leave from its present account; had the subscription set that to null first, it would
    // find nobody and leave nothing.
    const exits = this.exits.map((exit) => exit());
    this.become(null);
    await Promise.all(exits);
  }
}

/**
 * One tab in a browser of its own, with "ann" signed in from the start; `more` replaces single
 * parts, mostly `online`.
 */
function madeTab(rpc: (name: string, args: object) => Promise<BackendAnswer>, more: Partial<OutboxParts> = {}) {
  const browser = new MadeBrowser();
  const account = new MadeAccount();
  const client = { rpc } as Pick<BackendClient, "rpc">;
  const parts = { account, client, store: browser.store(), online: () => true, alone: browser.alone("sending") };
  return { browser, account, outbox: new Outbox({ ...parts, ...more }) };
}

const PLACE = { p_kind: "bay", p_name: "West Bay", p_lon: 20, p_lat: 38, p_description: "", p_different: false };

test("what is refused or waits holds back those that need it, and no others", async () => {
  const asked: string[] = [];
  const { outbox } = madeTab(async (name, args) => {
    asked.push(name);
    if (name === "place_add") return refused("may_exist", 400, { id: "old", name: "West Bay" });
    // Only the review has a rating. Its 503 leaves it waiting, while the place's 400 makes it
    // failed, so both ways of staying behind are in the list at once.
    return "p_rating" in args ? refused(null, 503) : answer();
  });
  const place = await outbox.add("place_add", PLACE);
  await outbox.outcome(place);
  const review = { p_body: "", p_visited: null, p_topics: [], p_rating: 4 };
  await outbox.add("review_put", { ...review, p_id: "r", p_place: "old" });
  const list = await outbox.add("list_create", { p_name: "Summer" });
  await outbox.add("list_item_add", { p_list: list, p_place: place });
  const other = await outbox.add("list_item_add", { p_list: list, p_place: "old" });
  await outbox.outcome(other);
  expect(asked.filter((name) => name === "list_item_add")).toHaveLength(1);
  expect(outbox.items().map(({ rpc }) => rpc)).toEqual(["place_add", "review_put", "list_item_add"]);
  expect(outbox.state(place)).toMatchObject({ state: "failed", refusal: "may_exist", match: { id: "old" } });

  // Dropping the place drops its line in the list.
  const dropped: string[] = [];
  // The refusal has cleared `tried`, so the place goes without a place_remove in its stead: two
  // ids are dropped, the place and its line, and the review of "old" stays.
  outbox.onDrop(async (ids) => dropped.push(...ids));
  expect(await outbox.remove(place)).toBe(true);
  expect(dropped).toHaveLength(2);
  expect(outbox.items().map(({ rpc }) => rpc)).toEqual(["review_put"]);
});

test("a second change of a place takes over the revision that the first one made", async () => {
  const revisions: unknown[] = [];
  let isOnline = false;
  // `push` answers the new length, so the backend's revisions are 6, 7 and 8. All three edits were
  // kept with 5; the first answer moves the other two to 6, the second moves the last to 7.
  const rpc = async (_: string, args: object) => answer(5 + revisions.push((args as { p_rev: number }).p_rev));
  const { outbox } = madeTab(rpc, { online: () => isOnline });
  for (const name of ["a", "b", "c"]) await outbox.add("place_edit", { p_id: "p", p_rev: 5, p_fields: { name } });
  isOnline = true;
  await outbox.send();
  expect(revisions).toEqual([5, 6, 7]);
});

test.each([
  ["Sand", 7, null],
  ["Sand and weed", null, "stale"],
])(
  "a change written without a connection goes while the place is as it was seen: now '%s'",
  async (now, sentRev, refusal) => {
    const sent: object[] = [];
    const { outbox } = madeTab(async (name, args) => {
      if (name === "place_detail") return answer({ rev: 7 });
      if (name !== "place_history") return answer(7 + sent.push(args));
      // Only the newest live or pending version that names a field tells its present text.
      // Revision 7 has no description and 6 was declined, so 5 decides: "Sand" equals what was
      // seen and the edit goes with 7 from place_detail; "Sand and weed" differs, and the edit
      // fails as stale without being sent.
      return answer([
        { rev: 7, status: "live", fields: { name: "West Cove" } },
        { rev: 6, status: "declined", fields: { description: "Mud" } },
        { rev: 5, status: "live", fields: { description: now } },
      ]);
    });
    const args = { p_id: "p", p_rev: 0, p_fields: { description: "Weed" } };
    const id = await outbox.add("place_edit", { ...args, seen: { description: "Sand" } });
    expect((await outbox.outcome(id))?.refusal ?? null).toBe(refusal);
    // `seen` is for the device alone and is not among the arguments sent.
    expect(sent).toEqual(sentRev === null ? [] : [{ ...args, p_rev: sentRev }]);
  },
);

test("a change written without a connection whose answer was lost is sent again as it was: it is no other's", async () => {
  const place = { rev: 7, description: "Sand" };
  const sent: object[] = [];
  const { outbox } = madeTab(async (name, args) => {
    if (name === "place_detail") return answer({ rev: place.rev });
    if (name === "place_history") return answer([{ rev: place.rev, status: "live", fields: { ...place } }]);
    sent.push(args);
    // The edit is carried out although its answer is lost. Comparing again would find "Weed" where
    // "Sand" was seen and take the user's own words for another's. The sender avoids this by
    // keeping the arguments with revision 7 and without `seen` before it sends.
    Object.assign(place, { rev: 8, description: "Weed" });
    return sent.length === 1 ? refused(null, 0) : answer(8);
  });
  const args = { p_id: "p", p_rev: 0, p_fields: { description: "Weed" } };
  const id = await outbox.add("place_edit", { ...args, seen: { description: "Sand" } });
  await outbox.outcome(id);
  await outbox.send();
  expect([outbox.items(), sent]).toEqual([[], [1, 2].map(() => ({ ...args, p_rev: 7 }))]);
});

test("a place whose answer was lost is taken back where it may have arrived", async () => {
  const asked: [string, object][] = [];
  const { outbox } = madeTab(async (name, args) => {
    asked.push([name, args]);
    // "gone" counts as done for place_remove and log_entry_edit, so both leave the outbox instead
    // of standing there as failed.
    return name === "place_add" ? refused(null, 0) : refused("gone");
  });
  const place = await outbox.add("place_add", PLACE);
  expect(await outbox.outcome(place)).toMatchObject({ state: "waiting" });
  // The place was tried and may have arrived under its id, so new words are too late; removing it
  // still works, by putting a place_remove at its key.
  expect(await outbox.update("place_add", place, { ...PLACE, p_name: "East Bay" })).toBe(false);
  expect(await outbox.remove(place)).toBe(true);
  await outbox.send();
  expect(asked.at(-1)).toEqual(["place_remove", { p_id: place }]);
  expect(outbox.items()).toEqual([]);

  const entry = { p_aboard: null, p_title: "Out", p_body: null, p_lon: null, p_lat: null, p_photos: [] };
  await outbox.outcome(await outbox.add("log_entry_edit", { ...entry, p_id: "deleted on the phone" }));
  expect(outbox.items()).toEqual([]);
});

test("nobody waits in a form for a server that says nothing: what was written is kept, and goes later", async () => {
  const { outbox } = madeTab(() => new Promise(() => {}));
  // Takes the way for itself, so that the list behind it is still "waiting"; a write being sent
  // would be "sending".
  await outbox.add("set_contributor_since", {});
  const outcome = outbox.outcome(await outbox.add("list_create", { p_name: "Summer" }));
  await vi.advanceTimersByTimeAsync(7000);
  // The race is won by the plain string unless the outcome has settled already, which it must
  // within 6 s of the 7 that passed.
  expect(await Promise.race([outcome, "still waiting"])).toMatchObject({ state: "waiting" });
});

test("a full device says so, and signing out leaves nothing", async () => {
  const { outbox, account, browser } = madeTab(async () => refused(null, 0));
  browser.hasRoom = false;
  await expect(outbox.add("list_create", { p_name: "x" })).rejects.toThrow("The device could not keep it.");
  browser.hasRoom = true;
  await outbox.add("list_create", { p_name: "x" });
  // A sign-in that is lost keeps it.
  account.become(null);
  expect(outbox.items()).toEqual([]);
  account.become("ann");
  await outbox.ready;
  expect(outbox.items()).toHaveLength(1);
  await account.signOut();
  // A fresh store reads the device itself; the outbox's own list would be empty after any
  // sign-out.
  expect(await browser.store().read("ann")).toEqual([]);
});

test("what was taken back from others outlives a sign-out, and goes with the account's next sign-in", async () => {
  const asked: string[] = [];
  let isOnline = false;
  const rpc = async (name: string, args: object): Promise<BackendAnswer> => {
    // Name and arguments together show that the stop went for the right link and that the list did
    // not go at all.
    asked.push(`${name} ${JSON.stringify(args)}`);
    return { data: null, error: null, status: 200 };
  };
  const { outbox, account } = madeTab(rpc, { online: () => isOnline });
  await outbox.add("list_create", { p_name: "x" });
  await outbox.add("track_link_stop", { p_id: "link" });
  await account.signOut();
  isOnline = true;
  account.become("ben");
  await outbox.ready;
  await outbox.send();
  // Ben is online and has sent all he has, yet nothing was asked: the stop is kept under ann.
  expect([outbox.items(), asked]).toEqual([[], []]);
  account.become("ann");
  await outbox.ready;
  await outbox.send();
  expect([outbox.items(), asked]).toEqual([[], ['track_link_stop {"p_id":"link"}']]);
});

/** Does each write once, whatever is repeated, and never one whose place or list it does not have. */
class MadeBackend {
  readonly done = new Map<string, string>();
  readonly wrongs: string[] = [];
  private readonly random: SeededRandom;
  isCalm = false;

  constructor(random: SeededRandom) {
    this.random = random;
  }

  async rpc(me: string, name: string, args: object): Promise<BackendAnswer> {
    await this.wait();
    if (!this.isCalm && this.random.chance(0.15)) return refused(null, this.random.pick([0, 401, 503]));
    if (!this.isCalm && this.random.chance(0.1)) return refused(this.random.pick(["fields", "day_limit"]));
    const said = args as Record<string, string>;
    // The tests put the account first in each name, so "ann bay" sent as ben is noticed. A list
    // line has no name and is not checked here.
    const owner = (said.p_name ?? said.p_body ?? "").split(" ")[0];
    if (owner && owner !== me) this.wrongs.push(`${owner}'s ${name} went as ${me}`);
    for (const need of [said.p_list, said.p_place]) {
      if (need && !this.done.has(need)) this.wrongs.push(`${name} before its ${need}`);
    }
    // A list line is known by its two ends, as in "list place"; a repeat sets the same key again
    // and so changes nothing.
    const id = said.p_id ?? `${said.p_list} ${said.p_place}`;
    this.done.set(id, me);
    await this.wait();
    // Done, and nobody hears of it.
    return !this.isCalm && this.random.chance(0.15) ? refused(null, 0) : answer();
  }

  private wait = () => new Promise((resolve) => setTimeout(resolve, this.random.whole(1, 400)));
}

test.each([1, 2, 3, 4, 5, 6, 7, 8])(
  "seed %i: every write arrives or says why, in two tabs that are killed",
  async (seed) => {
    const random = new SeededRandom(seed);
    const [browser, backend] = [new MadeBrowser(), new MadeBackend(random)];
    const accounts = [new MadeAccount(), new MadeAccount()];
    /** Under which name the backend has it. */
    const written = new Map<string, { owner: string; key: string }>();
    const openTab = (account: MadeAccount) => {
      let isAlive = true;
      const alive = () => isAlive;
      // The account is read at the moment of the call, as a real client would send under whoever
      // is signed in then. A killed tab or a given-up call gets no answer and never reaches the
      // backend.
      const rpc: BackendClient["rpc"] = (name, args = {}, signal) => {
        const me = account.snapshot.user?.id;
        if (!isAlive || signal?.aborted || me === undefined) return Promise.resolve(refused(null, 0));
        return backend.rpc(me, name, args);
      };
      const parts = { account, client: { rpc }, store: browser.store(alive), online: alive };
      const outbox = new Outbox({ ...parts, alone: browser.alone("sending", alive) });
      return { outbox, kill: () => (isAlive = false) };
    };
    const tabs = accounts.map((account) => ({ account, ...openTab(account) }));

    for (let step = 0; step < 60; step += 1) {
      const at = random.whole(0, 1);
      const tab = tabs[at];
      if (!tab) continue;
      const me = tab.account.snapshot.user?.id ?? "";
      // Noted only once `add` has resolved, since a write that the device did not keep is owed to
      // nobody.
      const wrote = (id: string, key = id) => written.set(id, { owner: me, key });
      const items = tab.outbox.items();
      const ids = (rpc: OutboxItem["rpc"]) => items.filter((item) => item.rpc === rpc).map(({ id }) => id);
      const act = random.whole(0, 9);
      const adding =
        act < 3
          ? tab.outbox.add("place_add", { ...PLACE, p_name: `${me} bay` })
          : act < 5
            ? tab.outbox.add("list_create", { p_name: `${me} list` })
            : null;
      // Both come from what the outbox still holds, so a line is added while its place and list
      // are unsent or refused. With either missing, acts 5 and 6 fall through to the retries.
      const [p_place, p_list] = [ids("place_add")[0], ids("list_create")[0]];
      if (adding)
        void adding.then(
          (id) => wrote(id),
          () => {},
        );
      else if (act < 7 && p_place && p_list) {
        const line = `${p_list} ${p_place}`;
        void tab.outbox.add("list_item_add", { p_list, p_place }).then(
          (id) => wrote(id, line),
          () => {},
        );
      } else if (act === 7) {
        tab.kill();
        // The new tab starts with the same user on the same device, and finds whatever the dead
        // one left as "sending".
        const account = new MadeAccount();
        account.snapshot = tab.account.snapshot;
        tabs[at] = { account, ...openTab(account) };
      } else if (act === 8) {
        const next = me === "ann" ? "ben" : "ann";
        // Both tabs change together, because one browser has one sign-in.
        for (const { account } of tabs) account.become(next);
      } else for (const { id, rpc } of items) if (rpc !== "list_item_add") void tab.outbox.retry(id);
      await vi.advanceTimersByTimeAsync(random.whole(0, 3000));
    }

    backend.isCalm = true;
    for (const me of ["ann", "ben"]) {
      for (const { account } of tabs) account.become(me);
      // 20 minutes are twice the longest retry pause of 10, so even a write that had failed often
      // gets its turn.
      await vi.advanceTimersByTimeAsync(1_200_000);
      const left = (await browser.store().read(me)).map(({ id, state }) => [id, state]);
      const failed = new Map(left.filter(([, state]) => state === "failed") as [string, string][]);
      // What still waits needs one that was refused.
      expect(left.length === 0 || failed.size > 0, `waits for nothing: ${JSON.stringify(left)}`).toBe(true);
      const kept = new Set(left.map(([id]) => id));
      for (const [id, { owner, key }] of written) {
        // Nothing is removed in this test, so a write may leave the device only by arriving, and
        // under the account that wrote it.
        if (owner === me && !kept.has(id)) expect(backend.done.get(key), `${key} is lost`).toBe(owner);
      }
    }
    expect(backend.wrongs).toEqual([]);
  },
);

test("what has gone and can't be forgotten goes again less and less often", async () => {
  let asked = 0;
  const { browser, outbox } = madeTab(async () => {
    asked += 1;
    return answer();
  });
  browser.canForget = false;
  await outbox.add("place_add", PLACE);
  await vi.advanceTimersByTimeAsync(3_600_000);
  // The write stays on the device after each success, so the count of failures is not reset and
  // the pauses grow. At a steady 5 s the hour would hold about 720 calls.
  expect(asked).toBeLessThan(20);
});

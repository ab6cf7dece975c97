/*
 * Drives PlanStore on two made devices, or on one device whose storage or account changes, against
 * a made backend, and checks what each ends up showing. An edit shows at once through put or
 * remove, is written to the device's own database, and reaches the other device through syncNow
 * calls that go round both. The tests cut the network, refuse writes, lose answers and reopen a
 * store on the same database between these steps. Since much of this runs in the background, most
 * expectations stand inside vi.waitFor. Stores are closed at the end of each test.
 */
import "../../../test/made/madeDatabases.ts";
import { expect, test, vi } from "vitest";
import { t } from "../../../src/i18n/index.ts";
import { linearGraph } from "../../../src/route/planEdits.ts";
import type { Plan } from "../../../src/route/planRecord.ts";
import { acceptRoutedLegs } from "../../../src/route/routedLegs.ts";
import { type MadePerson, madeBackend } from "../../../test/made/madeBackend.ts";
import { madeSyncClient } from "../../../test/made/madeSyncClient.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { openPlanDb, PlanStore } from "./planStore.ts";

/**
 * Only these two stops, so linearGraph has a single leg from a to b, the one that gets its ways in
 * the second test.
 */
const STOPS = [
  { id: "a", name: "", lat: 38.8, lon: 20.7 },
  { id: "b", name: "Fiskardo", lat: 38.46, lon: 20.58 },
];
/**
 * Calls with the same id give versions of one plan; the name and updatedAt tell them apart.
 */
const madePlan = (id: string, name: string, updatedAt = 1000): Plan => ({
  ...{ id, name, graph: linearGraph(STOPS), notes: "", source: "user", createdAt: 1000, updatedAt },
});

/**
 * With a push delay of a minute the tests need not wait for the timed push, but call syncNow
 * themselves. Names are sorted so that two devices compare equal whatever order they hold plans
 * in.
 */
function madeDevice(person: MadePerson, database: string) {
  const client = madeSyncClient(person);
  const plans = new PlanStore({ client, store: openPlanDb(database), pushDelayMs: 60_000 });
  plans.setAccount(person.id);
  return { client, plans, names: () => plans.plans.map(({ name }) => name).sort() };
}

test("two devices share plans, and what both wrote of one without a network stands on both", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { ann } = await madeBackend();
  const [one, two] = [madeDevice(ann, "one"), madeDevice(ann, "two")];
  // Two rounds are needed: what the second device sends in its first turn can reach the first
  // device only in the next round.
  const settle = async () => {
    for (const { plans } of [one, two, one, two]) {
      // The first may find a pass that began before the last edit.
      await plans.syncNow();
      await plans.syncNow();
    }
  };
  const arrived: string[] = [];
  // Both devices write into one list, so a second entry would show that the maker was told of its
  // own plan too.
  for (const { plans } of [one, two]) plans.onArrived((news) => arrived.push(...news.map(({ name }) => name)));
  one.plans.put(madePlan("1", "Home"));
  expect(one.names()).toEqual(["Home"]);
  await vi.waitFor(() => expect([one, two].every(({ plans }) => plans.loaded)).toBe(true));
  await settle();
  await vi.waitFor(() => expect(two.names()).toEqual(["Home"]));
  expect(two.plans.plan("1")?.graph).toEqual(linearGraph(STOPS));
  // Only the device that did not make it hears of it.
  expect(arrived).toEqual(["Home"]);

  // Both are cut off before either edit, so neither version is written with knowledge of the
  // other.
  for (const { client } of [one, two]) client.isDown = true;
  one.plans.put({ ...madePlan("1", "Home by the canal"), updatedAt: 2000 });
  two.plans.put({ ...madePlan("1", "Home outside"), updatedAt: 3000 });
  await settle();
  for (const { client } of [one, two]) client.isDown = false;
  await settle();
  // The version dated 3000 keeps the plan's name, and the one dated 2000 stands beside it as a
  // renamed copy.
  const both = ["Home by the canal (other version)", "Home outside"];
  await vi.waitFor(() => expect([one.names(), two.names()]).toEqual([both, both]));

  two.plans.remove(two.plans.plans.map(({ id }) => id));
  expect(two.names()).toEqual([]);
  await settle();
  await vi.waitFor(() => expect(one.names()).toEqual([]));
  for (const { plans } of [one, two]) plans.close();
});

test("two devices that found the way of one leg at the same time have one plan still", async () => {
  const { ann } = await madeBackend();
  const [one, two] = [madeDevice(ann, "finds one"), madeDevice(ann, "finds two")];
  const settle = async () => {
    for (const { plans } of [one, two, one, two]) for (let pass = 0; pass < 2; pass++) await plans.syncNow();
  };
  await vi.waitFor(() => expect([one, two].every(({ plans }) => plans.loaded)).toBe(true));
  const moved = madePlan("1", "Home");
  one.plans.put(moved);
  await vi.waitFor(async () => {
    await settle();
    expect(two.names()).toEqual(["Home"]);
  });
  // The deep way bends through a middle point, while the other runs straight between the stops.
  // The zeros only satisfy the type checker, as both stops exist.
  const deep = [STOPS[0], { lat: 38.6, lon: 20.9 }, STOPS[1]].map((at) => [at?.lat ?? 0, at?.lon ?? 0] as const);
  const over = [STOPS[0], STOPS[1]].map((at) => [at?.lat ?? 0, at?.lon ?? 0] as const);
  for (const [i, { plans }] of [one, two].entries()) {
    // Drafts of 1.8 and 1.9, and the ids found0 and found1 below, make the two stored graphs
    // differ although the user changed nothing.
    const routedFor = { draft: 1.8 + i / 10, ukc: 0.5, level: 0 };
    const [leg, line] = [deep, over].map((path) => ({ from: "a", to: "b", path, routedFor }));
    const found = leg && line ? [{ leg, line: { ...line, shallow: [[0, 1, 1.4] as const] } }] : [];
    const naming = { newId: () => `found${i}`, name: t("plans.shallowWay") };
    expect(plans.put({ ...acceptRoutedLegs(moved, found, naming), updatedAt: Date.now() + i })).toBeDefined();
  }
  await vi.waitFor(async () => {
    await settle();
    // Comparing whole plans shows that one result won on both devices; the single name shows that
    // no other version was made of the loser.
    expect([one.plans.plans, two.names()]).toEqual([two.plans.plans, ["Home"]]);
  });
  // Stops a and b and one alternate: two would mean that it was lost, four that both devices'
  // alternates were kept.
  expect(one.plans.plans[0]?.graph.stops).toHaveLength(3);
  for (const { plans } of [one, two]) plans.close();
});

test("an edit counts at once, is refused whole when it is no plan, and outlives a device that could not store it", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { ann, ben } = await madeBackend();
  const db = openPlanDb("refusing");
  let isFull = true;
  // Reads isFull at each call, so the same store starts to work once the flag is cleared.
  const store: typeof db = { transact: (change) => (isFull ? Promise.reject(new Error("full")) : db.transact(change)) };
  const plans = new PlanStore({ client: madeSyncClient(ann), store, pushDelayMs: 60_000 });
  const first = plans.put(madePlan("1", "Home"));
  // The new edit carries the same time, 1000, as the one it replaces, and is moved on to 1001 so
  // that it counts as later.
  expect(plans.put(madePlan("1", "Home again"))?.updatedAt).toBe(1001);
  expect(first?.updatedAt).toBe(1000);
  expect(plans.put({ ...madePlan("1", "x"), graph: { ...linearGraph(STOPS), start: null } })).toBeUndefined();
  await vi.waitFor(() => expect(plans.storeFails).toBe(true));
  isFull = false;
  // No further put is made here, so the store has to repeat the failed write by itself; that may
  // take longer than waitFor's default second.
  await vi.waitFor(() => expect(plans.storeFails).toBe(false), 5000);

  // Made signed out, it belongs to whoever signs in first, and to nobody after that.
  const later = new PlanStore({ client: madeSyncClient(ann), store: db });
  later.setAccount(ann.id);
  await vi.waitFor(() => expect(later.syncStatus).toBe("synced"));
  await vi.waitFor(() => expect(later.plans).toMatchObject([{ name: "Home again" }]));
  // Her sign-in ends under way: the plan stays, and what she changes of it is sent once she is back.
  later.setAccount(ann.id, false);
  later.put(madePlan("1", "Home by night", Date.now()));
  expect([later.plans[0]?.name, later.syncStatus]).toEqual(["Home by night", "signedOut"]);
  later.setAccount(ben.id);
  expect(later.plans).toEqual([]);
  later.setAccount(ann.id);
  await vi.waitFor(async () => {
    await later.syncNow();
    // Asks the backend through a fresh client, so the answer cannot come from what this device
    // holds.
    const { data } = await madeSyncClient(ann).select("plans", { columns: ["name"], where: [] });
    expect(data).toEqual([{ name: "Home by night" }]);
  });
  for (const one of [plans, later]) one.close();
});

test.each([1, 2, 3, 4])(
  "seed %i: through kills, lost answers and lost connections two devices end with the same plans, and lose no text",
  async (seed) => {
    vi.spyOn(console, "warn").mockImplementation(() => {});
    const random = new SeededRandom(seed);
    const { ann } = await madeBackend();
    const facts = { loses: false };
    /** Clocks aboard differ. */
    const devices = [0, 600_000].map((aheadMs, i) => {
      const sync = madeSyncClient(ann);
      const db = openPlanDb(`seed-${seed}-${i}`);
      const client: typeof sync = {
        ...sync,
        // Calls go through sync itself because isDown is switched there; the spread copied only
        // the value it had at that moment.
        select: (...asked) => sync.select(...asked),
        insert: async (...given) => {
          const answer = await sync.insert(...given);
          // The row has already been inserted when the answer is dropped, so the device believes
          // in a failure that did not happen.
          return facts.loses && random.chance(0.3) ? { data: null, error: { status: 0 }, status: 0 } : answer;
        },
      };
      // Opening again on the same database and client stands for a page that was killed and
      // restarted.
      const open = () => {
        const plans = new PlanStore({ client, store: db, pushDelayMs: 60_000 });
        plans.setAccount(ann.id);
        return plans;
      };
      return { aheadMs, sync, db, open, plans: open() };
    });
    type Device = (typeof devices)[number];
    const loaded = ({ plans }: Device) => vi.waitFor(() => expect(plans.loaded).toBe(true));
    /** Every text that nobody replaced or deleted who had seen it. */
    const alive = new Set<string>();
    const edit = async (device: Device, text: string) => {
      const { plans, aheadMs, db } = device;
      const shown = plans.plans;
      const old = shown.length > 0 && random.chance(0.7) ? shown[random.whole(0, shown.length - 1)] : undefined;
      // Whoever replaces or deletes a plan here has its text in view, so that text may vanish from
      // now on.
      if (old) alive.delete(old.notes);
      if (old && random.chance(0.2)) {
        plans.remove([old.id]);
        return;
      }
      const now = Date.now() + aheadMs;
      plans.put({ ...(old ?? madePlan(text, "Home")), notes: text, updatedAt: now });
      alive.add(text);
      // A page that is killed keeps what was stored.
      await vi.waitFor(async () => {
        // Returns a result and no changes, so the transaction serves only to read.
        const isStored = await db.transact((rows) => ({
          result: [...rows.values()].some(({ notes }) => notes === text),
        }));
        expect(isStored).toBe(true);
      });
    };
    await Promise.all(devices.map(loaded));
    facts.loses = true;
    for (let i = 0; i < 24; i++) {
      const device = random.pick(devices as [Device, ...Device[]]);
      // Sets only the picked device's network; the other stays as its own last turn left it.
      device.sync.isDown = random.chance(0.5);
      await edit(device, `text ${seed} ${i}`);
      if (random.chance(0.4)) await device.plans.syncNow();
      if (random.chance(0.15)) {
        device.plans.close();
        device.plans = device.open();
        await loaded(device);
      }
    }
    facts.loses = false;
    for (const { sync } of devices) sync.isDown = false;
    const textsOf = ({ plans }: Device) => plans.plans.map(({ id, notes }) => `${id} ${notes}`).sort();
    await vi.waitFor(
      async () => {
        for (const { plans } of [...devices, ...devices]) await plans.syncNow();
        const [one, two] = devices.map(textsOf);
        expect(one).toEqual(two);
        expect(devices.map(({ plans }) => plans.syncStatus)).toEqual(["synced", "synced"]);
      },
      { timeout: 60_000, interval: 200 },
    );
    const stands = new Set(devices[0]?.plans.plans.map(({ notes }) => notes));
    // Checks one direction only: a replaced text may still stand somewhere, but none that is alive
    // may be missing.
    expect([...alive].filter((text) => !stands.has(text))).toEqual([]);
    for (const { plans } of devices) plans.close();
  },
  120_000,
);

/*
 * Made devices of one or two accounts sync marks and the followed plan through a made backend.
 * Each device has databases of its own, named after it, and the tests edit on one device, let
 * settled run passes on both, and compare what each then holds. They cover removal, restoring,
 * edits at the same time and two accounts on one device.
 */
import "../../../test/made/madeDatabases.ts";
import { expect, test, vi } from "vitest";
import type { Mark } from "../../../src/route/mark.ts";
import { type MadePerson, madeBackend } from "../../../test/made/madeBackend.ts";
import { madeSyncClient } from "../../../test/made/madeSyncClient.ts";
import { openFollowDb, PlanFollow } from "../routes/planFollow.ts";
import { MarksStore, openMarkDb } from "./marksStore.ts";

const ROCK: Mark = {
  ...{ id: "rock", name: "Rock", note: "", lat: 38.5, lon: 20.5, icon: "rockDanger", planId: "p" },
  ...{ createdAt: 1000, updatedAt: 1000 },
};

/**
 * Longer than the 30 seconds settled waits, so the tests rely on its syncNow calls and not on a
 * delayed push.
 */
const later = { pushDelayMs: 60_000 };

/**
 * The name picks the databases: a store opened later under the same name meets what this device
 * stored.
 */
function madeDevice(person: MadePerson, name: string) {
  const client = madeSyncClient(person);
  const marks = new MarksStore({ client, store: openMarkDb(`marks ${name}`), ...later });
  const follow = new PlanFollow({ client, store: openFollowDb(`follow ${name}`), ...later });
  for (const records of [marks, follow]) records.setAccount(person.id);
  return { client, marks, follow, names: () => marks.marks.map((mark) => mark.name).sort() };
}

type Device = ReturnType<typeof madeDevice>;

/** Passes are made until it is so: one may have begun before the last edit was stored. */
const settled = (devices: readonly Device[], isSo: () => void) =>
  vi.waitFor(async () => {
    // One device after the other, in the order given: the tests list the editing device first, so
    // its change can reach the next within one pass.
    for (const { marks, follow } of devices) {
      await marks.syncNow();
      await follow.syncNow();
    }
    isSo();
  }, 30_000);

test("two devices share marks: a removed one can be taken back, and what both wrote of one stands on both", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { ann } = await madeBackend();
  const [one, two] = [madeDevice(ann, "one"), madeDevice(ann, "two")];
  one.marks.put(ROCK);
  await settled([one, two], () => expect(two.marks.marks).toEqual([ROCK]));
  two.marks.remove(["rock"]);
  await settled([two, one], () => expect(one.names()).toEqual([]));
  two.marks.put(ROCK);
  await settled([two, one], () => expect(one.names()).toEqual(["Rock"]));

  // Both in the same millisecond.
  one.marks.put({ ...ROCK, name: "Awash" });
  two.marks.put({ ...ROCK, name: "Dries 0.5" });
  await settled([one, two], () => {
    // One of the two names carries the suffix. Without it the set shows that both texts survived,
    // whichever kept the plain name.
    const texts = new Set(one.names().map((name) => name.replace(" (other version)", "")));
    expect([...texts]).toEqual(["Awash", "Dries 0.5"]);
    expect(one.names()).toEqual(two.names());
  });
  one.marks.leavePlans(["p"]);
  // Checked without a sync: the device's own list must change at once.
  expect(one.marks.marksOf("p")).toEqual([]);
}, 120_000);

test("an account follows one plan on all its devices, and another one on the same device its own", async () => {
  const { ann, ben } = await madeBackend();
  const [one, two] = [madeDevice(ann, "three"), madeDevice(ann, "four")];
  one.follow.start("a");
  await settled([one, two], () => expect(two.follow.planId).toBe("a"));

  const bens = madeDevice(ben, "five");
  bens.follow.start("b");
  // Ben opens the database in which Ann's second device keeps her plan "a", and must see his own
  // "b" there.
  const lent = new PlanFollow({ client: bens.client, store: openFollowDb("follow four"), ...later });
  lent.setAccount(ben.id);
  await settled([bens, { ...bens, follow: lent }], () => expect(lent.planId).toBe("b"));

  // Ann's store on that shared database must still work for her after Ben's passes.
  two.follow.stop();
  await settled([two, one], () => expect(one.follow.planId).toBeNull());
}, 120_000);

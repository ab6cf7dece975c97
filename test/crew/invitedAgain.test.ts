// Who is invited by a phone that slept over what happened in the crew, where nobody has internet.
import { expect, it } from "vitest";
import { type MadePhone, MadePhones } from "../made/madePhones.ts";

const ANCHOR = { lat: 43.5, lon: 16.25, radius: 30 };
/**
 * The tuple names four phones, but a test gets as many as it asked for, so it may take out no more
 * than it named.
 */
type Crew = [ann: MadePhone, ben: MadePhone, cara: MadePhone, dan: MadePhone];

/** At the same time. */
async function change(phones: MadePhones, asleep: readonly MadePhone[], awake: readonly MadePhone[]): Promise<void> {
  // Sleep comes before wake, with no time passing in between, so nobody in one group can pass on
  // news to the other as they change over.
  for (const phone of asleep) phone.sleep();
  for (const phone of awake) phone.wake();
  await phones.pass(5);
}

/**
 * All come aboard first and are cut off afterwards. A phone added later is not covered, which is
 * why the tests call `reach(false)` on it themselves.
 */
async function withoutInternet(...names: readonly string[]): Promise<[MadePhones, ...Crew]> {
  const phones = await MadePhones.aboard(...names);
  for (const phone of phones.all) phone.reach(false);
  return [phones, ...(phones.all as Crew)];
}

/** Whom each of them has in its crew, itself included. */
const crews = (phones: readonly MadePhone[]) =>
  phones.map(({ id, view }) => (view.crew ? [id, ...view.members.map((member) => member.id)].sort() : null));
/**
 * Sorted like the lists of `crews`, so that the two compare whatever the order of the phones.
 */
const idsOf = (phones: readonly MadePhone[]) => phones.map(({ id }) => id).sort();

function restart(phone: MadePhone): void {
  phone.sleep();
  phone.wake();
}

/** By so many minutes each clock is ahead. */
type Ahead = readonly [ann: number, ben: number, cara: number];
// The last entry of a row runs after Ben has left and before Cara wakes to invite him.
it.each<[string, Ahead, (phones: MadePhones, ben: MadePhone) => unknown]>([
  ["though a clock that he followed is ahead", [5, 0, 0], () => {}],
  ["though it is, and his phone starts anew", [5, 0, 0], (_, ben) => restart(ben)],
  [
    "though it is, and he begins a crew of his own in between",
    [5, 0, 0],
    async (phones, ben) => {
      ben.core.command("crew.start", { vesselId: "v2", name: "Goose" });
      await phones.pass(20);
    },
  ],
  ["though his own clock is ahead, and his phone starts anew", [0, 5, 0], (_, ben) => restart(ben)],
  ["though that one's clock is behind, and his phone starts anew", [0, 0, -5], (_, ben) => restart(ben)],
])("who left stays aboard, %s", async (_, ahead, meanwhile) => {
  const [phones, ann, ben, cara] = await withoutInternet("Ann", "Ben", "Cara");
  // Minutes go to the phones in the order of their names: [5, 0, 0] puts Ann 300,000 ms ahead and
  // leaves the others alone. It is done before the anchor and the leaving, so both happen under
  // the shifted clocks.
  for (const [i, minutes] of ahead.entries()) Object.assign(phones.all[i] ?? {}, { aheadMs: minutes * 60_000 });
  await phones.pass(60);
  // Cara sleeps through the anchor and Ben's leaving, so to her he is still aboard.
  cara.sleep();
  await phones.pass(20);
  ann.core.command("anchor.drop", ANCHOR);
  await phones.pass(20);
  ben.leave();
  await phones.pass(30);
  await meanwhile(phones, ben);
  // Ann heard Ben leave. She sleeps before Cara wakes, so Cara invites him without word from her.
  await change(phones, [ann], [cara]);
  await phones.join(cara, ben);
  await phones.pass(20);
  // Now the leaving that Ann knows meets the later invitation. The invitation has to win, even
  // where a shifted clock makes it look the older one.
  ann.wake();
  await phones.pass(480);
  const all = idsOf(phones.all);
  expect(crews(phones.all)).toEqual([all, all, all]);
});

it.each([
  ["who left", "", false],
  ["who left", ", at anchor", true],
  ["who is new", "", false],
  ["who is new", ", at anchor", true],
])("%s is listed by nobody once he was turned away%s", async (who, _, lies) => {
  const [phones, ann, cara, gus] = await withoutInternet("Ann", "Cara", "Gus");
  const ben = await phones.add("Ben");
  ben.reach(false);
  if (lies) ann.core.command("anchor.drop", ANCHOR);
  await phones.pass(30);
  // One kind of Ben was aboard and left, the other never was. From here on both go the same way.
  if (who === "who left") {
    await phones.join(ann, ben);
    await phones.pass(30);
    ben.leave();
    await phones.pass(30);
  }
  // Cara must sleep before Gus is removed, or she would not be inviting from an outdated crew.
  cara.sleep();
  ann.core.command("crew.remove", { id: gus.id });
  await phones.pass(20);
  await change(phones, [ann, gus], [cara]);
  await phones.join(cara, ben);
  await phones.pass(10);
  // Ann meets Ben without Cara, who could vouch for him, and has time to turn him away.
  await change(phones, [cara], [ann]);
  await phones.pass(480);
  // Cara still remembers inviting Ben. She must take over Ann's account and not bring him back.
  cara.wake();
  await phones.pass(300);
  const aboard = idsOf([ann, cara]);
  expect(crews([ann, ben, cara])).toEqual([aboard, null, aboard]);
});

it.each([
  ["", false],
  [", at anchor", true],
])("somebody removed lets nobody in beside a phone that slept over it%s", async (_, lies) => {
  const [phones, ann, cara, gus] = await withoutInternet("Ann", "Cara", "Gus");
  const ben = await phones.add("Ben");
  ben.reach(false);
  if (lies) ann.core.command("anchor.drop", ANCHOR);
  await phones.pass(30);
  // Neither the one removed nor the witness hears of the removal, so Gus invites in good faith.
  for (const phone of [cara, gus]) phone.sleep();
  ann.core.command("crew.remove", { id: gus.id });
  await phones.pass(20);
  await change(phones, [ann], [cara, gus]);
  await phones.join(gus, ben);
  await phones.pass(10);
  // Cara has to believe in all four first, otherwise the end would not show that she gave up both
  // Gus and Ben.
  expect(crews([cara])).toEqual([idsOf(phones.all)]);
  ann.wake();
  await phones.pass(30);
  const aboard = idsOf([ann, cara]);
  expect(crews([ann, cara, gus, ben])).toEqual([aboard, aboard, null, null]);
});

it("who came aboard by somebody stays when that one is removed, though his clock is ahead", async () => {
  const [phones, ann, ben] = await withoutInternet("Ann", "Ben");
  const cara = await phones.add("Cara");
  cara.reach(false);
  // Set before the invitation, so that Cara's coming aboard can carry a later time than Ben's
  // removal. Unlike Gus above, Ben was still aboard when he invited, so his guest stays.
  ben.aheadMs = 5 * 60_000;
  await phones.join(ben, cara);
  await phones.pass(30);
  ann.core.command("crew.remove", { id: ben.id });
  await phones.pass(30);
  const aboard = idsOf([ann, cara]);
  expect(crews([ann, cara, ben])).toEqual([aboard, aboard, null]);
});

it.each([
  ["", false],
  [", at anchor", true],
])("who was removed, and turned away after a late invitation, stays aboard by the next one%s", async (_, lies) => {
  const [phones, ann, ben, cara, dan] = await withoutInternet("Ann", "Ben", "Cara", "Dan");
  if (lies) ann.core.command("anchor.drop", ANCHOR);
  await phones.pass(30);
  cara.sleep();
  ann.core.command("crew.remove", { id: ben.id });
  await phones.pass(30);
  // Cara is awake with Ben alone, and nobody tells her that he was removed.
  await change(phones, [ann, dan], [cara]);
  await phones.join(cara, ben);
  await phones.pass(10);
  await change(phones, [cara], [ann, dan]);
  await phones.pass(400);
  expect(ben.view.crew).toBeNull();
  // This time Cara is awake together with Ann and Dan before she invites, so the second invitation
  // follows their news and the first did not.
  cara.wake();
  await phones.pass(130);
  await change(phones, [ann, dan], []);
  await phones.join(cara, ben);
  await phones.pass(20);
  // Ann judges the new invitation while Cara and Dan sleep. The two join afterwards and must come
  // to the same list.
  await change(phones, [cara], [ann]);
  await phones.pass(480);
  for (const phone of [cara, dan]) phone.wake();
  await phones.pass(600);
  const all = idsOf(phones.all);
  expect(crews(phones.all)).toEqual([all, all, all, all]);
});

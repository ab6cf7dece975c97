/*
 * Plays out what happens to a boat after a voyage of hers ended, and checks who may then read of
 * that voyage. Every test starts from madeVoyage, which leaves voyage t1 ended at the berth and
 * the clock a day later, when only Ann reads of it. The tests then move the boat, add voyages or
 * change her crew, and ask the pages again. Positions take their time from the shared clock, so
 * one that has to be newer than a voyage's end must be told after the clock has moved on.
 */
import { expect, it } from "vitest";
import { type MadePerson, madeBackend, madePerson } from "../../../test/made/madeBackend.ts";

const DAY_MS = 86_400_000;
const T0 = Date.parse("2026-05-01T12:00:00Z");
type Place = readonly [lon: number, lat: number];
/**
 * As longitude and latitude. At this latitude BERTH lies some 30 km from START and 15 km from
 * AWAY, so no two of them come within the 500 m that count as the same berth.
 */
const [START, BERTH, AWAY]: readonly [Place, Place, Place] = [
  [-30.4, 46.8],
  [-30, 46.8],
  [-29.8, 46.8],
];

/** Ann's boat, which everybody sees, ended a voyage at her berth yesterday. */
async function madeVoyage() {
  // The backend reads this object at each call, so a test moves time on by changing now. The
  // tokens last a hundred days, while no test goes further than two days past T0.
  const clock = { now: T0 };
  const made = await madeBackend({ now: () => clock.now, tokenLifeS: 100 * 86_400 });
  const { ann, ben, nobody } = made;
  const cara = await madePerson(made.backend, "Cara");
  // The device is cut from the person's id, so that one person speaks as the same device in every
  // call.
  const seat = (who: MadePerson) => ({ p_vessel: "duck", p_device: who.id.replaceAll("-", "").slice(0, 12) });
  // The proof is one character, repeated. Two people who claim with the same character come with
  // the same crew key, and another character stands for a new key.
  const claim = (who: MadePerson, proof: string) =>
    who.rpc("claim_boat", { ...seat(who), p_name: "Duck", p_proof: proof.repeat(64), p_captain: true });
  const lie = async (who: MadePerson, [lon, lat]: Place) => {
    const fix = { tier: 2, lon, lat, heading: null, speed: 0, fixed_at: new Date(clock.now).toISOString() };
    const { body } = await who.rpc("boat_live_save", { ...seat(who), p_publish: fix, p_meta: null });
    // A position that was not taken fails here, at the step that told it, and not later as a
    // puzzling list of readers.
    expect(body).toMatchObject({ held: true });
  };
  // What a trip brings overrides the defaults, so without an id of its own it is t1, and without a
  // boat of its own it is of the duck.
  const store = (who: MadePerson, trip: object) =>
    who.insert("trips", { id: "t1", vessel_id: "duck", updated_at: new Date(clock.now).toISOString(), ...trip });
  // Whoever is not signed in finds Ann's page by this handle alone.
  await ann.rpc("set_handle", { p_handle: "ann" });
  await claim(ann, "1");
  await ann.rpc("set_boat_sharing", { p_vessel: "duck", p_share: "everyone" });
  await lie(ann, BERTH);
  await store(ann, { start_ms: T0 - DAY_MS, end_ms: T0, sketch: [START, BERTH] });
  // Her position and the end of t1 both carry T0. As nothing newer is known of her, t1 stays
  // hidden from others until a test adds something.
  clock.now += DAY_MS;
  /** Who reads of it on Ann's page. */
  const readers = async () => {
    const people = { ann, ben, cara };
    const pages = await Promise.all(Object.values(people).map((who) => who.rpc("person_trips", { p_user: ann.id })));
    const open = await nobody.rpc("public_profile", { p_handle: "ann" });
    // Answers keep the order of people, with the open page last, so that the index in told also
    // fits the names below. Only t1 counts; other voyages on the page change nothing.
    const told = [...pages, open].map(({ body }) => body.trips.some(({ id }: { id: string }) => id === "t1"));
    return [...Object.keys(people), "nobody"].filter((_, i) => told[i]).join(" ");
  };
  return { ...made, cara, clock, claim, lie, store, readers };
}
type Made = Awaited<ReturnType<typeof madeVoyage>>;

/**
 * Starts a second after t1 ended and ends twelve hours later, halfway to the present clock. It has
 * no sketch, so a case that wants its end known has to add one.
 */
const LATER = { id: "t2", start_ms: T0 + 1000, end_ms: T0 + DAY_MS / 2 };
const ALL = "ann ben cara nobody";

/**
 * Some 15 km within one second, which is too fast to be believed.
 */
async function jump({ ann, clock, lie }: Made): Promise<void> {
  await lie(ann, BERTH);
  clock.now += 1000;
  await lie(ann, AWAY);
}

// Each row names what happens, who reads of t1 afterwards, and how it is brought about. Ann is in
// each list because her own voyages skip the question where the boat is now.
it.each<[string, string, (made: Made) => Promise<unknown>]>([
  ["she has sailed on", ALL, ({ ann, lie }) => lie(ann, AWAY)],
  ["her next voyage ended elsewhere", ALL, ({ ann, store }) => store(ann, { ...LATER, sketch: [BERTH, AWAY] })],
  ["nobody knows yet where her next one ended", "ann", ({ ann, store }) => store(ann, LATER)],
  ["it is not believed where she tells to be", "ann", jump],
  [
    "her crew is heard again, but no position since one on her way there",
    "ann",
    async ({ backend, clock }) => {
      const [lon, lat] = AWAY;
      // Heard of just now, but the position is a second older than the end of t1. The age of the
      // position decides, so the boat still counts as lying at the berth.
      const told = { lon, lat, fixed_at: T0 - 1000, seen_at: clock.now };
      backend.db.run("UPDATE boat_live SET lon = :lon, lat = :lat, fixed_at = :fixed_at, seen_at = :seen_at", told);
    },
  ],
  [
    "a voyage ends where it is not believed that she is",
    "ann",
    async (made) => {
      // The doubt has to be there first: as long as it lasts, not even the end of a newer voyage
      // is taken for her place.
      await jump(made);
      await made.store(made.ann, { ...LATER, end_ms: made.clock.now, sketch: [BERTH, AWAY] });
    },
  ],
  ["her next one has only begun", "ann", ({ ann, store }) => store(ann, { ...LATER, end_ms: null })],
  ["a stranger tells of a voyage", "ann", ({ ben, store }) => store(ben, { ...LATER, sketch: [BERTH, AWAY] })],
  [
    "whoever was taken off her crew tells of one",
    "ann",
    async ({ ann, ben, claim, store }) => {
      // Ben joins with Ann's key, and Ann then goes on under another. His voyage ends a day after
      // the present clock, so it lies beyond his time aboard and says nothing about the boat.
      await claim(ben, "1");
      await claim(ann, "2");
      await store(ben, { ...LATER, end_ms: T0 + 2 * DAY_MS, sketch: [BERTH, AWAY] });
    },
  ],
])("shows where a voyage ended when %s: to %s", async (_, readers, happen) => {
  const made = await madeVoyage();
  await happen(made);
  expect(await made.readers()).toBe(readers);
});

it("shows a guest's first voyage, which had begun before they came aboard", async () => {
  const { ann, ben, clock, claim, lie, store } = await madeVoyage();
  await claim(ben, "1");
  // It began a day before Ben came aboard and ends as he does. The end is what has to fall into
  // his stay, not the beginning.
  await store(ben, { id: "t2", start_ms: T0, end_ms: clock.now, sketch: [START, BERTH] });
  clock.now += DAY_MS;
  // Ann asks for another person's page here, so the boat has to be known elsewhere, and later than
  // t2 ended.
  await lie(ann, AWAY);
  const { trips, boats } = (await ann.rpc("person_trips", { p_user: ben.id })).body;
  expect([trips, boats]).toMatchObject([[{ id: "t2", vessel: "duck" }], { duck: "Duck" }]);
});

it("shows a guest's voyage that had ended before the backend heard of anybody aboard", async () => {
  const { ben, store } = await madeVoyage();
  const seat = { p_vessel: "raven", p_device: ben.id.replaceAll("-", "").slice(0, 12) };
  await ben.rpc("claim_boat", { ...seat, p_name: "Raven", p_proof: "3".repeat(64), p_captain: false });
  // Ended almost a day before Ben's claim. It counts because his is the first stay known of this
  // boat, and whoever was heard aboard first may have sailed her earlier.
  await store(ben, { id: "t3", vessel_id: "raven", start_ms: T0, end_ms: T0 + 1000, sketch: [START, BERTH] });
  const { boats } = (await ben.rpc("person_trips", { p_user: ben.id })).body;
  expect(boats).toEqual({ raven: "Raven" });
});

it("leaves the voyages from before a sale with the seller, whatever the buyer chooses", async () => {
  const { ann, ben, clock, claim, lie, readers } = await madeVoyage();
  await lie(ann, AWAY);
  // Everybody reads of it before the sale, so what is missing afterwards is missing because of the
  // sale.
  expect(await readers()).toBe(ALL);
  await ann.rpc("vessel_hand_over", { p_vessel: "duck", p_to: ben.email });
  // A sale ends the crew's keys, so the buyer comes with a new one.
  await claim(ben, "2");
  clock.now += DAY_MS;
  // The sale had set her back to her crew alone. With everybody allowed again, t1 is held back
  // because it began before she was sold.
  await ben.rpc("set_boat_sharing", { p_vessel: "duck", p_share: "everyone" });
  await lie(ben, START);
  await lie(ben, AWAY);
  expect(await readers()).toBe("ann");
});

it("tells who names a boat or a voyage of others nothing of them, and puts nobody aboard", async () => {
  const { ann, ben, cara, lie, nobody, store } = await madeVoyage();
  await lie(ann, AWAY);
  await ann.rpc("set_boat_sharing", { p_vessel: "duck", p_share: "crew" });
  // Ben was never aboard. He uses both the id of Ann's voyage and the name of her boat, and then
  // asks in each way that could give away more than he sent.
  await store(ben, { start_ms: 1, end_ms: 2, sketch: [START, AWAY] });
  const link = (await ben.rpc("track_link_create", { p_trip: "t1" })).body;
  const told = await Promise.all([
    ben.rpc("person_trips", { p_user: ben.id }),
    ben.rpc("person_boats", { p_user: ben.id }),
    ben.rpc("trip", { p_trip: "t1" }),
    nobody.rpc("track_view", { p_token: link.token }),
  ]);
  expect(JSON.stringify(told)).not.toContain("Duck");
  await ann.rpc("set_boat_sharing", { p_vessel: "duck", p_share: "everyone" });
  // The list has to match in length too, so Ben would fail this if his row had put him in the
  // crew.
  expect((await cara.rpc("trip", { p_trip: "t1" })).body).toMatchObject({ name: "Duck", crew: [{ name: "Ann" }] });
});

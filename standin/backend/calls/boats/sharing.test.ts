/*
 * Plays sales of one boat, "v1", between made people, and checks who may sell her, who hears of it
 * and what seller, mates and buyer can still see or do. Each test builds its crew with `madeCrew`,
 * seats people by `claim` with a key, and mostly ends in `sell`, which hands her to Dan. The calls
 * share one backend per crew, so later expectations depend on who claimed or sold before. Arrays
 * of awaited calls run from left to right, and several tests rely on that order.
 */
import { randomUUID } from "node:crypto";
import { expect, it } from "vitest";
import { type MadePerson, madeBackend, madePerson } from "../../../../test/made/madeBackend.ts";

/**
 * Two keys of 64 characters: a claim with the second one, by somebody who may, leaves those who
 * only have the first without their place.
 */
const [OLD, NEW] = ["1".repeat(64), "2".repeat(64)];

/**
 * The buyer is Dan in each sale made by `sell`, and the boat is "v1" throughout, so a test that
 * needs another boat or buyer has to make the call itself.
 */
async function madeCrew() {
  const { backend, ann, ben, nobody } = await madeBackend();
  const [cara, dan] = [await madePerson(backend, "Cara"), await madePerson(backend, "Dan")];
  // Without `p_device` a person gets the first 12 characters of the own id without its dashes. The
  // same person thus claims again as the same device, and a second device has to be named.
  const claim = (
    who: MadePerson,
    p_proof: string,
    p_captain = false,
    p_device = who.id.replaceAll("-", "").slice(0, 12),
  ) => {
    return who.rpc("claim_boat", { p_vessel: "v1", p_device, p_name: "Wild Duck", p_proof, p_captain });
  };
  // Turns a refusal into its hint, so that one list can hold sales and refusals side by side.
  const sell = async (who: MadePerson) => {
    const { status, body } = await who.rpc("vessel_hand_over", { p_vessel: "v1", p_to: dan.email });
    return status === 200 ? "sold" : body.hint;
  };
  const settle = (who: MadePerson) =>
    who.rpc("set_boat_settings", { p_vessel: "v1", p_base: null, p_values: { draftM: 2 } });
  return { backend, ann, ben, cara, dan, nobody, claim, sell, settle };
}

it("lets her owner alone sell a boat, and whoever is aboard one that has none", async () => {
  const { ann, ben, cara, claim, sell, settle } = await madeCrew();
  // Ben wrote her settings before anybody was aboard.
  await settle(ben);
  // Ann comes first and as captain, which makes her the owner; the two mates with the same key
  // cannot sell.
  await claim(ann, OLD, true);
  await claim(ben, OLD);
  await claim(cara, OLD);
  expect([await sell(ben), await sell(cara)]).toEqual(["not_owner", "not_owner"]);
  // With the owner's account gone the boat has no owner, and selling falls to whoever is aboard.
  await ann.rpc("delete_my_account");
  // Cara goes on without him.
  await claim(cara, NEW);
  expect(await sell(ben)).toBe("not_owner");
  // The settings row was written by Ben, so taking the boat off his list must not take it from
  // Cara, who goes on with her.
  await ben.rpc("delete_account_vessel", { p_vessel: "v1" });
  expect((await cara.rpc("my_boat_settings", { p_vessels: ["v1"] })).body).toMatchObject([{ settings: { draftM: 2 } }]);
  // The first sale gives the boat to Dan, so the same call by Cara fails the second time.
  expect([await sell(cara), await sell(cara)]).toEqual(["sold", "not_owner"]);
});

it("lets who has a boat in the account sell her for good before anybody was aboard, and nobody one that is gone", async () => {
  const { ann, ben, dan, claim, sell, settle } = await madeCrew();
  await settle(ben);
  // Nobody has claimed the boat, so only the settings row says whose she is: Ben may sell, Ann may
  // not.
  expect([await sell(ann), await sell(ben)]).toEqual(["not_owner", "sold"]);
  const sharing = await dan.rpc("boat_sharing", { p_vessel: "v1" });
  expect(sharing.body).toMatchObject({ share: "crew", owner: { id: dan.id } });
  // Ben tries first, while no key has been brought since the sale. Even as captain he gets false,
  // so the empty boat is kept for Dan.
  expect([(await claim(ben, OLD, true)).body, (await claim(dan, NEW, true)).body]).toEqual([false, true]);
  expect((await dan.rpc("my_boat_settings", { p_vessels: ["v1"] })).body).toMatchObject([{ settings: { draftM: 2 } }]);
  // A fresh backend for the opposite case: somebody else was aboard and left, and Ben's older
  // settings give him no right to sell.
  const other = await madeCrew();
  await other.settle(other.ben);
  await other.claim(other.ann, OLD, true);
  await other.ann.rpc("delete_my_account");
  expect(await other.sell(other.ben)).toBe("not_owner");
});

it.each(["seller", "buyer"])(
  "gives no boat across a block by the %s, and says no more than of an address without an account",
  async (by) => {
    const { ann, dan, claim } = await madeCrew();
    await claim(ann, OLD, true);
    const handOver = (p_to: string) => ann.rpc("vessel_hand_over", { p_vessel: "v1", p_to });
    await (by === "seller" ? ann.rpc("block_person", { p_user: dan.id }) : dan.rpc("block_person", { p_user: ann.id }));
    // The whole reply is kept, status and body, since a difference in either would give the block
    // away.
    const unknown = await handOver("nobody@boats.example");
    expect(unknown.body).toMatchObject({ hint: "no_account" });
    // Both ways to name the buyer are tried, as email and id are looked up separately.
    expect([await handOver(dan.email), await handOver(dan.id)]).toEqual([unknown, unknown]);
  },
);

it("lets nobody try out which addresses have an account", async () => {
  const { ann, dan, claim } = await madeCrew();
  await claim(ann, OLD, true);
  const handOver = async (p_to: string) => (await ann.rpc("vessel_hand_over", { p_vessel: "v1", p_to })).body.hint;
  const hints = new Set<string>();
  // Ten failed tries use up the ten hand-overs of a day. The set keeps one hint if all were the
  // same, and the eleventh try is refused even though Dan's address exists.
  for (let n = 0; n < 10; n += 1) hints.add(await handOver(`nobody${n}@boats.example`));
  expect([[...hints], await handOver(dan.email)]).toEqual([["no_account"], "day_limit"]);
});

it("tells somebody of a boat that they were given, who uses her only after choosing so", async () => {
  const { ann, dan, claim, sell } = await madeCrew();
  await claim(ann, OLD, true);
  expect(await sell(ann)).toBe("sold");
  const listed = async (who: MadePerson) =>
    (await who.select("vessels", { columns: ["id", "archived", "removed"] })).body;
  // Dan had no seat, so she arrives archived. Ann's entry stays as a removed one, from which her
  // devices learn of the loss.
  expect([await listed(dan), await listed(ann)]).toEqual([
    [{ id: "v1", archived: true, removed: false }],
    [{ id: "v1", archived: false, removed: true }],
  ]);
  expect((await dan.rpc("my_seats")).body).toEqual([]);
  expect((await dan.rpc("boat_sharing", { p_vessel: "v1" })).body).toMatchObject({ share: "crew", by: [] });
  const told = async () => (await dan.rpc("notices")).body;
  const notice = { kind: "boat_transferred", read: false, subject: { boat: { id: "v1", name: "Wild Duck" } } };
  expect(await told()).toMatchObject([{ ...notice, actor: { id: ann.id, name: "Ann" } }]);
  // The notice outlives the seller's account: only the actor becomes null, while the boat's name
  // stays.
  await ann.rpc("delete_my_account");
  expect(await told()).toMatchObject([{ ...notice, actor: null }]);
});

it("tells everybody who had a seat that the boat is sold, as they lose it", async () => {
  const { backend, ann, ben, cara, dan, claim, sell } = await madeCrew();
  await claim(ann, OLD, true);
  await claim(ben, OLD);
  const told = new Set<string>();
  // Put in after the claims, so that the set holds only what is told from the sale on.
  backend.realtime.tell = (topic, _, { family, stream }) => void told.add(`${topic} ${family} ${stream}`);
  // The sale comes first in the list. Ben's question after it gets null, as he is no longer
  // aboard.
  expect([await sell(ann), (await ben.rpc("boat_sharing", { p_vessel: "v1" })).body]).toEqual(["sold", null]);
  const hears = ({ id }: MadePerson) => told.has(`inbox-${id} records vessels`);
  // Cara never claimed a seat and must hear nothing; Dan hears as the buyer, though he had none
  // either.
  expect([ann, ben, cara, dan].map(hears)).toEqual([true, true, false, true]);
});

it("leaves a boat in use for a mate aboard who buys her", async () => {
  const { ann, dan, claim, sell } = await madeCrew();
  await claim(ann, OLD, true);
  // Dan's seat survives the sale, which is why the entry below is not archived as it is for a
  // buyer from ashore.
  await claim(dan, OLD);
  expect(await sell(ann)).toBe("sold");
  expect((await dan.select("vessels", { columns: ["id", "archived", "removed"] })).body).toEqual([
    { id: "v1", archived: false, removed: false },
  ]);
});

it("shows nobody where a boat was before she was sold, though her buyer was aboard then", async () => {
  const { ann, dan, nobody, claim, sell } = await madeCrew();
  await claim(ann, OLD, true);
  await claim(dan, OLD);
  // The device is worked out just as in `claim`, since the place has to come from the one that has
  // the seat.
  const sail = (who: MadePerson, lon: number) => {
    const p_device = who.id.replaceAll("-", "").slice(0, 12);
    const fix = {
      tier: 2,
      lon,
      lat: 46.8,
      heading: null,
      speed: 0,
      fixed_at: new Date().toISOString(),
      takeover: true,
    };
    return who.rpc("boat_live_save", { p_vessel: "v1", p_device, p_publish: fix, p_meta: null });
  };
  // The two longitudes differ only in the last decimal, enough to tell in the reply which side of
  // the sale a place is from.
  await sail(ann, -30.001);
  expect(await sell(ann)).toBe("sold");
  // The link asks for everything from time 0, so nothing but the sale itself can hold back the
  // older place.
  const { token } = (await dan.rpc("live_share_create", { p_vessel: "v1", p_start: 0, p_from: "all", p_since: null }))
    .body;
  await sail(dan, -30.002);
  const { body } = await nobody.rpc("live_view", { p_token: token, p_request: { mode: "overview" } });
  // The old longitude is searched for in the whole reply as text. The new fix has to be there as
  // well, or an empty view would pass.
  expect([JSON.stringify(body).includes("-30.001"), body.fix]).toMatchObject([false, { lon: -30.002 }]);
});

it("lets nobody but the buyer aboard by keys from before a sale, until his crew says with a new one who is there", async () => {
  const { ann, ben, cara, dan, claim, sell } = await madeCrew();
  const came = async (who: MadePerson, proof: string) => (await claim(who, proof)).body;
  await claim(ann, OLD, true);
  for (const mate of [cara, dan]) await claim(mate, OLD);
  // Sends, from Dan's device and under the given key, a word for each person on whether they are
  // aboard.
  const tell = (p_proof: string, words: readonly (readonly [MadePerson, string])[]) => {
    const p_people = words.map(([{ id }, word]) => ({ account: id, word }));
    const p_device = dan.id.replaceAll("-", "").slice(0, 12);
    return dan.rpc("crew_people", { p_vessel: "v1", p_device, p_crew: "c1", p_proof, p_people });
  };
  // Its document has the seller still.
  const all = [ann, cara, dan].map((who) => [who, "aboard"] as const);
  await tell(OLD, all);
  await sell(ann);
  // The second round repeats the checks after Dan's device has told its list again with the old
  // key: that must change nothing for the others.
  for (const _ of [1, 2]) {
    expect(await came(dan, OLD)).toBe(true);
    for (const who of [ann, ben, cara]) expect(await came(who, OLD)).toBe(false);
    await tell(OLD, all);
  }
  // The same list with a new key counts. Cara, who is named in it, gets in even by the old key;
  // Ben is not named, and Ann as the seller stays out.
  await tell(NEW, all);
  // Cara is ashore, and hears of the new key once she is aboard.
  expect([await came(cara, OLD), await came(ben, OLD), await came(ann, NEW)]).toEqual([true, false, false]);
  // For the seller one "aboard" is not enough. She is first said to be off and then aboard again,
  // and only then does the claim succeed.
  for (const word of ["off", "aboard"])
    await tell("3".repeat(64), [
      [ann, word],
      [cara, "aboard"],
    ]);
  expect(await came(ann, "3".repeat(64))).toBe(true);
});

it("lets nobody aboard by a key that had ended before a sale, though a device of the buyer still has it", async () => {
  const { ann, ben, dan, claim, sell } = await madeCrew();
  // A second device of Dan that takes the old key and then misses the change to the new one.
  const asleep = "0d0d0d0d0d0d";
  const came = async (who: MadePerson, proof: string, device?: string) => (await claim(who, proof, false, device)).body;
  await claim(ann, OLD, true);
  expect([await came(ben, OLD), await came(dan, OLD, asleep), await came(dan, OLD)]).toEqual([true, true, true]);
  await claim(ann, NEW, true);
  expect([await came(ben, OLD), await came(dan, NEW)]).toEqual([false, true]);
  await sell(ann);
  expect(await came(dan, NEW)).toBe(true);
  // The buyer's late device brings the ended key after the sale. Its own result is left open; what
  // counts is that the key does not work again for Ben or Ann.
  await came(dan, OLD, asleep);
  expect([await came(ben, OLD), await came(ann, OLD)]).toEqual([false, false]);
});

it("leaves photos of a boat theirs who added them, and lets who looks after her take them away", async () => {
  const { ann, ben, cara, dan, claim, sell } = await madeCrew();
  await claim(ann, OLD, true);
  await claim(ben, OLD, true);
  await claim(cara, OLD);
  const photos = [randomUUID(), randomUUID(), randomUUID()];
  for (const p_id of photos) await ben.rpc("photo_begin", { p_id, p_kind: "boat", p_vessel: "v1" });
  const removes = async (who: MadePerson, at: number) =>
    (await who.rpc("photo_delete", { p_id: photos[at] })).status === 200;
  // One photo for each removal that is expected to succeed: 0 goes to Ann here, 1 to Dan and 2 to
  // Ben below. Cara is aboard but looks after nothing, so she is refused.
  expect([await removes(cara, 0), await removes(ann, 0)]).toEqual([false, true]);
  await sell(ann);
  // Who is no longer aboard puts no other one up, nor first.
  const puts = async (name: string, args: object) => (await ben.rpc(name, args)).status;
  expect([await puts("photo_done", { p_id: photos[2] }), await puts("photo_order", { p_ids: [photos[2]] })]).toEqual([
    403, 403,
  ]);
  // Ann has lost her say with the sale, Dan has taken it over, and Ben may still remove his own.
  expect([await removes(ann, 1), await removes(dan, 1), await removes(ben, 2)]).toEqual([false, true, true]);
});

// Two ways for Ben to lose his place, by a new key or by a sale. Each row's function runs between
// what he made aboard and the renaming.
it.each<[string, (made: Awaited<ReturnType<typeof madeCrew>>) => Promise<unknown>]>([
  ["was taken off her crew", ({ ann, claim }) => claim(ann, NEW, true)],
  ["left before she was sold", ({ ann, sell }) => sell(ann)],
])("tells nobody who %s what she is called now, nor who reads of them", async (_, end) => {
  const made = await madeCrew();
  const { ann, ben, cara, dan, claim } = made;
  await claim(ann, OLD, true);
  await claim(ben, OLD, true);
  // This link is made while Ben is aboard, so it already exists when he loses his place.
  const link = (await ben.rpc("live_share_create", { p_vessel: "v1", p_start: null, p_from: "all", p_since: null }))
    .body;
  const [entry, photo] = [randomUUID(), randomUUID()];
  await ben.rpc("photo_begin", { p_id: photo, p_kind: "log" });
  await ben.rpc("log_entry_add", { p_id: entry, p_aboard: "v1", p_title: "Out", p_photos: [photo] });
  await ben.rpc("photo_tag_add", { p_photo: photo, p_boat: "v1" });
  const now = Date.now();
  const trip = {
    id: "t1",
    vessel_id: "v1",
    start_ms: now - 2,
    end_ms: now - 1,
    updated_at: new Date(now).toISOString(),
  };
  await ben.insert("trips", trip);
  await end(made);
  // Both try to rename her, since it depends on the case who may: Ann after the new key, Dan after
  // the sale. The other one's calls change nothing.
  for (const who of [ann, dan]) {
    await who.rpc("set_boat_settings", { p_vessel: "v1", p_base: null, p_values: { name: "Grey Curlew" } });
    await who.rpc("set_boat_sharing", { p_vessel: "v1", p_share: "crew" });
  }
  // Made after the renaming, so that a new link is checked as well as the older one.
  const { token } = (await ben.rpc("track_link_create", { p_trip: "t1" })).body;
  for (const who of [ben, cara]) {
    const told = await Promise.all([
      who.rpc("log_entry", { p_id: entry }),
      who.rpc("person_trips", { p_user: ben.id }),
      who.rpc("person_boats", { p_user: ben.id }),
      who.rpc("track_view", { p_token: token }),
      who.rpc("photo_tags", { p_photo: photo }),
      who.rpc("live_view", { p_token: link.token }),
    ]);
    expect(told[0].body).toMatchObject({ boat: "Wild Duck" });
    // The replies are searched as a whole, so the new name may not turn up in any field of them,
    // whether Ben or a reader asks.
    expect(JSON.stringify(told)).not.toContain("Curlew");
  }
});

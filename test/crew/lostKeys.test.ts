/*
 * Plays made crews through sales, removals, leavings, sleep and lost internet, and checks who ends
 * up with a seat and who holds the crew's present key. A case takes its phones from `MadePhones`,
 * changes the crew by commands or by requests to the server, and lets time pass before it
 * compares. Seat and key are checked apart, because a phone can have one without the other for a
 * while. `together` measures against the first phone of its list, so that one has to be a phone
 * that belongs aboard. The order of sleeping, waking and commands decides who knows what, and must
 * be kept.
 */
import { expect, it } from "vitest";
import { type MadePhone, MadePhones } from "../made/madePhones.ts";

const ANCHOR = { lat: 43.5, lon: 16.25, radius: 30 };
/**
 * Used as a cast for other groups of three as well, so the names in it are not binding.
 */
type Three = [ann: MadePhone, ben: MadePhone, cara: MadePhone];
const seated = (phones: readonly MadePhone[]) => phones.map(({ hasSeat }) => hasSeat);
/** Of her present crew. */
const together = (phones: readonly MadePhone[]) =>
  phones.map(({ proof }) => proof !== undefined && proof === phones[0]?.proof);
/**
 * For three phones; longer lists spread it and add to it.
 */
const ALL = [true, true, true];

it.each([
  ["a stranger", false, false],
  ["a stranger, at anchor", false, true],
  ["a mate", true, false],
])("gives a crew its seats again when the boat was sold to %s by mistake, and given back", async (_, isMate, lies) => {
  const phones = await MadePhones.aboard("Ann", "Ben", "Cara");
  const [ann, ben] = phones.all as Three;
  // Copied before a buyer may be added, so that Fay is not counted among the crew.
  const aboard = [...phones.all];
  if (lies) ann.core.command("anchor.drop", ANCHOR);
  const buyer = isMate ? ben : await phones.add("Fay");
  // On a laptop ashore.
  phones.sell(ann, buyer);
  await phones.pass(30);
  phones.sell(buyer, ann);
  // Her page asks for her seat again.
  await phones.pass(900);
  if (isMate) {
    // Who sold her is no mate until he is invited.
    expect([seated(aboard), ben.proof]).toEqual([[true, false, true], undefined]);
    await phones.join(ann, ben);
  }
  // Taken once the boat is back and a mate is invited again. The crew must then keep this key, not
  // merely agree on some key.
  const { proof } = ann;
  await phones.pass(300);
  expect([seated(aboard), together(aboard), ann.proof === proof]).toEqual([ALL, ALL, true]);
});

it("gives the mates of a boat that is sold at anchor their seats, and the seller none, whose watch goes on until the Raise", async () => {
  const phones = await MadePhones.aboard("Ann", "Ben", "Cara");
  const [ann, ben] = phones.all as Three;
  ann.core.command("anchor.drop", ANCHOR);
  // No Raise came before the sale, so the seller loses her seat but keeps the key as long as the
  // anchor is down. The first check has her without a seat and yet together with the others.
  phones.sell(ann, ben);
  await phones.pass(1800);
  expect([seated(phones.all), together(phones.all)]).toEqual([[false, true, true], ALL]);
  // The buyer raises, not the seller: it must end her watch although she gave no command herself.
  ben.core.command("anchor.raise");
  await phones.pass(130);
  expect([seated(phones.all), ann.proof]).toEqual([[false, true, true], undefined]);
});

it.each([0, 1])("a seller goes after the Raise, also when the buyer's phone %i sleeps", async (i) => {
  const phones = await MadePhones.aboard("Ann", "Ben", "Ben");
  const [ann, ...bens] = phones.all as Three;
  ann.core.command("anchor.drop", ANCHOR);
  phones.sell(ann, bens[0] as MadePhone);
  await phones.pass(600);
  // One of the buyer's two phones sleeps and the other raises: with i = 0 it is phone 1 that
  // raises, with i = 1 phone 0. The boat is sold to phone 0 in both cases.
  bens[i]?.sleep();
  bens[1 - i]?.core.command("anchor.raise");
  await phones.pass(3600);
  expect([ann.hasSeat, ann.proof]).toEqual([false, undefined]);
});

it.each([
  ["who was blocked", false],
  ["who had left, came aboard again and was blocked", true],
])("%s goes, also beside a tablet of the owner's, who is aboard with a new phone", async (_, isBack) => {
  const phones = await MadePhones.aboard("Ann", "Ben");
  const [tablet, ben] = phones.all as [MadePhone, MadePhone];
  if (isBack) {
    ben.leave();
    await phones.pass(600);
    await phones.join(tablet, ben);
    await phones.pass(600);
  }
  const ann = await phones.add("Ann");
  // The new phone is not invited by the tablet but starts a crew for the same vessel, so the
  // tablet is aboard with keys from before.
  ann.core.command("crew.start", { vesselId: tablet.seat.p_vessel, name: "Duck" });
  await phones.pass(120);
  ann.comesBy(ann.proof);
  // Blocking names the person by `who.id`, whereas `crew.remove` names a phone by its `id`.
  ann.ask("block_person", { p_user: ben.who.id });
  await phones.pass(3600);
  expect([ben.hasSeat, ben.proof]).toEqual([false, undefined]);
});

it("lets a seller stay whom the buyer invites again at once", async () => {
  const phones = await MadePhones.aboard("Ann", "Ben");
  const [ann, ben] = phones.all as [MadePhone, MadePhone];
  ann.core.command("crew.leave");
  await phones.pass(30);
  phones.sell(ann, ben);
  // No time passes between sale and invitation, so the seller's going and her coming back meet
  // before anything has settled.
  await phones.join(ben, ann);
  await phones.pass(600);
  expect([seated(phones.all), together(phones.all)]).toEqual([
    [true, true],
    [true, true],
  ]);
});

it("after a sale nobody gives back the seat of somebody else's phone, which sleeps", async () => {
  const phones = await MadePhones.aboard("Ann", "Ben", "Cara", "Dan");
  const [ann, ben, cara, dan] = phones.all as [MadePhone, ...Three];
  // Dan cannot object while he sleeps. Cara, who is neither buyer nor seller, then asks to release
  // his seat, and he must still have it once he is awake.
  dan.sleep();
  phones.sell(ann, ben);
  cara.ask("release_boat", dan.seat);
  await phones.pass(600);
  dan.wake();
  await phones.pass(300);
  expect([seated([ben, cara, dan]), together([ben, cara, dan])]).toEqual([ALL, ALL]);
});

it("a guest with internet stays aboard beside the owner without it, who let them in under a key of which the server never heard", async () => {
  const phones = await MadePhones.aboard("Ann", "Ben");
  const [ann, ben] = phones.all as [MadePhone, MadePhone];
  const eve = await phones.add("Eve");
  ann.reach(false);
  // Ben leaves while Ann is cut off, so the key that follows is one the server has not heard of.
  // Eve comes aboard under that one.
  ben.leave();
  await phones.pass(60);
  await phones.join(ann, eve);
  await phones.pass(3600);
  // Eve has the key but no seat yet. That must not put her out, and the seat has to follow once
  // Ann reaches the server.
  expect([eve.hasSeat, together([ann, eve])]).toEqual([false, [true, true]]);
  ann.reach(true);
  await phones.pass(600);
  expect([eve.hasSeat, together([ann, eve])]).toEqual([true, [true, true]]);
});

it.each<[string, (ben: MadePhone) => unknown]>([
  ["left", (ben) => ben.core.command("crew.remove", { id: ben.id })],
  ["signed out", (ben) => ben.signOut()],
])("a phone that %s while all others slept comes aboard by its key no more, until it is invited", async (_, go) => {
  const phones = await MadePhones.aboard("Ann", "Ben", "Cara", "Cara");
  const [ann, ben, ...caras] = phones.all as Three;
  const others = [ann, ...caras];
  // Kept from before he goes, to try later whether the old key still opens anything.
  const { proof } = ben;
  // All others must sleep first, so that nobody is awake to change the key at the moment he goes.
  for (const phone of others) phone.sleep();
  await go(ben);
  await phones.pass(60);
  for (const phone of others) phone.wake();
  await phones.pass(300);
  // The others have moved on to a new key together, both of Cara's phones included, and Ben's seat
  // is gone.
  expect([ann.proof === proof, together(others), seated(phones.all)]).toEqual([false, ALL, [true, false, true, true]]);
  expect([ben.comesBy(proof), ben.hasSeat]).toEqual([false, false]);
  // Done in both rows, though only one of them signed out; the invitation afterwards is the same
  // for both.
  ben.signIn();
  await phones.join(ann, ben);
  await phones.pass(600);
  expect([together(phones.all), seated(phones.all)]).toEqual([
    [...ALL, true],
    [...ALL, true],
  ]);
});

it.each<[string, (phones: MadePhones, ben: MadePhone, cara: MadePhone) => Promise<unknown>]>([
  [
    "was invited again without internet",
    async (phones, ben, cara) => {
      cara.sleep();
      ben.core.command("crew.leave");
      await phones.pass(60);
      // Offline before he is invited, so the server's last word on Ben remains that he left, while
      // Cara knows better.
      ben.isOnline = false;
      cara.wake();
      await phones.join(cara, ben);
    },
  ],
  [
    "lies at anchor out of reach",
    async (phones, ben, cara) => {
      cara.core.command("anchor.drop", ANCHOR);
      await phones.pass(60);
      ben.isOnline = false;
      // His seat is given up at the server while he still lies at anchor with the crew's key.
      ben.ask("release_boat", ben.seat);
    },
  ],
])("takes nobody for gone by the server's word who %s", async (_, happen) => {
  const phones = await MadePhones.aboard("Cara", "Ben");
  const [cara, ben] = phones.all as [MadePhone, MadePhone];
  await happen(phones, ben, cara);
  // With Ben asleep, Cara has nothing from him to set against the server's word for all that time.
  ben.sleep();
  await phones.pass(600);
  ben.wake();
  await phones.pass(300);
  // `members` leaves out the phone itself, so 1 means that Cara still has Ben.
  expect([together(phones.all), cara.view.members.length]).toEqual([[true, true], 1]);
});

it.each([
  ["", false],
  [", at anchor", true],
])("a phone that slept while one left and another joined throws nobody out as it wakes alone%s", async (_, lies) => {
  const phones = await MadePhones.aboard("Ann", "Ben", "Cara");
  const [ann, ben, cara] = phones.all as Three;
  // Cara misses both changes: she still counts Ben as aboard and does not know Fay.
  cara.sleep();
  ben.core.command("crew.leave");
  await phones.pass(60);
  const fay = await phones.add("Fay");
  await phones.join(ann, fay);
  if (lies) ann.core.command("anchor.drop", ANCHOR);
  await phones.pass(60);
  // Ann and Fay must be asleep before Cara wakes, so that she acts on her old knowledge with
  // nobody to correct her.
  for (const phone of [ann, fay]) phone.sleep();
  cara.wake();
  await phones.pass(120);
  cara.sleep();
  for (const phone of [ann, fay]) phone.wake();
  await phones.pass(2400);
  // Checked while Cara sleeps again, so that her waking cannot mend what she may have done. The
  // seats are in the order Ann, Ben, Cara, Fay.
  expect([together([ann, fay]), seated(phones.all)]).toEqual([
    [true, true],
    [true, false, true, true],
  ]);
  cara.wake();
  await phones.pass(300);
  expect(together([ann, cara, fay])).toEqual(ALL);
});

it.each<[string, boolean, (ben: MadePhone, cara: MadePhone, phones: MadePhones) => unknown]>([
  ["with a phone and a tablet", false, (ben) => ben.leave()],
  ["with a phone and a tablet, at anchor", true, (ben) => ben.leave()],
  [
    "at the same moment as somebody else, at anchor",
    true,
    (ben, cara) => {
      ben.leave();
      cara.leave();
    },
  ],
  [
    "as the phone wakes with a key of before, at anchor",
    true,
    async (ben, cara, phones) => {
      cara.sleep();
      ben.leave();
      await phones.pass(60);
      // Cara slept over Ben's leaving and goes at once on waking, with no time given to take the
      // key that came after it.
      cara.wake();
      cara.leave();
    },
  ],
  [
    "with both as the phone wakes, and slept over a removal, at anchor",
    true,
    async (ben, cara, phones) => {
      // Ben misses Cara's removal and leaves as he wakes, so his leaving starts from a crew that
      // still has her.
      ben.sleep();
      phones.all[0]?.core.command("crew.remove", { id: cara.id });
      await phones.pass(60);
      ben.wake();
      ben.leave();
    },
  ],
])("who leaves %s is of the crew no more, for all that stay", async (_, lies, go) => {
  const phones = await MadePhones.aboard("Ann", "Ben", "Ben", "Cara", "Dan");
  const [ann, ben, tablet, cara, dan] = phones.all as [MadePhone, MadePhone, MadePhone, MadePhone, MadePhone];
  if (lies) ann.core.command("anchor.drop", ANCHOR);
  await go(ben, cara, phones);
  await phones.pass(5);
  // After this short time the leaving must already have reached the tablet too, though it was
  // given on the phone. The seats are checked later, when more time has passed.
  expect([ben.proof, tablet.proof]).toEqual([undefined, undefined]);
  // Cara stays in the first two rows and goes in the other three; her key tells which.
  const aboard = [ann, ...(cara.proof ? [cara] : []), dan];
  // For each phone aboard, the ids of the others in the same order. With Ann, Cara and Dan aboard,
  // Ann expects Cara and Dan, and Cara expects Ann and Dan. The lists are not sorted, so the order
  // counts.
  const mates = aboard.map((phone) => aboard.flatMap(({ id }) => (phone.id === id ? [] : id)));
  expect(aboard.map(({ view }) => view.members.map(({ id }) => id))).toEqual(mates);
  await phones.pass(300);
  expect(together(aboard)).not.toContain(false);
  expect(seated(phones.all)).toEqual(phones.all.map((phone) => aboard.includes(phone)));
});

it.each([
  ["first", true],
  ["last", false],
])("who leaves while all others sleep leaves with a tablet that wakes %s", async (_, isFirst) => {
  const phones = await MadePhones.aboard("Ann", "Ben", "Ben", "Cara");
  const [ann, ben, tablet, cara] = phones.all as [MadePhone, MadePhone, MadePhone, MadePhone];
  // The tablet sleeps too, so it wakes still believing itself aboard.
  for (const phone of [ann, tablet, cara]) phone.sleep();
  ben.leave();
  // Its page asks for its seat again.
  await phones.pass(900);
  // Woken first, the tablet has no word from Ann or Cara yet; woken last, it meets a crew that has
  // already moved on. Both must end alike.
  for (const woken of isFirst ? [[tablet], [ann, cara]] : [[ann, cara], [tablet]]) {
    for (const phone of woken) phone.wake();
    await phones.pass(300);
  }
  expect([seated(phones.all), tablet.view.crew, together([ann, cara])]).toEqual([
    [true, false, false, true],
    null,
    [true, true],
  ]);
});

it.each([
  ["an evening", 10],
  ["a weekend", 60],
])("a phone that sleeps over a new key for %s has it as it wakes alone, and invites under it", async (_, hours) => {
  const phones = await MadePhones.aboard("Ann", "Ben", "Cara");
  const [ann, ben, cara] = phones.all as Three;
  ann.sleep();
  cara.core.command("crew.remove", { id: ben.id });
  await phones.pass(60);
  // Read after the removal has settled, so this is the new key that Ann slept over.
  const { proof } = cara;
  for (const phone of [ben, cara]) phone.sleep();
  // The shared clock takes milliseconds: 10 hours are 36,000,000. All three phones sleep while it
  // jumps.
  phones.clock.pass(hours * 3_600_000);
  ann.wake();
  await phones.pass(30);
  // Cara, who has the new key, still sleeps, so Ann must get it without her. Dan is then invited
  // under it, and it must not change again.
  expect(ann.proof).toBe(proof);
  const dan = await phones.add("Dan");
  await phones.join(ann, dan);
  await phones.pass(2400);
  cara.wake();
  await phones.pass(300);
  const aboard = [ann, cara, dan];
  expect([seated(aboard), together(aboard), ann.proof === proof]).toEqual([ALL, ALL, true]);
});

it("a tablet that alone has a key of which the server never heard ends no later one by it", async () => {
  const phones = await MadePhones.aboard("Ann", "Ann", "Ben", "Cara");
  const [ann, tablet, ben, cara] = phones.all as [MadePhone, ...Three];
  for (const phone of phones.all) phone.reach(false);
  ann.core.command("crew.remove", { id: ben.id });
  await phones.pass(30);
  // The key between the two removals. Cara still has it rightfully here, and the tablet falls
  // asleep with it.
  const between = cara.proof;
  tablet.sleep();
  ann.core.command("crew.remove", { id: cara.id });
  const fay = await phones.add("Fay");
  fay.reach(false);
  await phones.join(ann, fay);
  // Ann and Fay reach the server after the second removal, so what they bring it is the later key,
  // not the one between.
  for (const phone of [ann, fay]) phone.reach(true);
  await phones.pass(60);
  const { proof } = ann;
  for (const phone of [ann, fay]) phone.sleep();
  // Online before it wakes, and awake alone: the tablet meets the server with its outdated key. It
  // must take the later one, leave Fay her seat, and not open a way back for Cara.
  tablet.isOnline = true;
  tablet.wake();
  await phones.pass(120);
  expect([tablet.proof === proof, fay.hasSeat, cara.comesBy(between)]).toEqual([true, true, false]);
});

it("a later key of which the server never heard counts, and is not for whom others took off meanwhile", async () => {
  const phones = await MadePhones.aboard("Ann", "Ann", "Ben", "Cara");
  const [ann, tablet, ben, cara] = phones.all as [MadePhone, ...Three];
  for (const phone of [tablet, ben, cara]) phone.sleep();
  ann.core.command("crew.remove", { id: ben.id });
  await phones.pass(60);
  ann.sleep();
  // Offline before waking, so the tablet does not learn that Ben was removed, and makes its own
  // key for a crew that still has him.
  tablet.isOnline = false;
  tablet.wake();
  tablet.core.command("crew.remove", { id: cara.id });
  await phones.pass(5);
  // Ann sleeps while the tablet's key reaches the server. Both removals must hold in the end, so
  // neither Ben nor Cara has a seat.
  tablet.reach(true);
  await phones.pass(120);
  for (const phone of [ann, ben, cara]) phone.wake();
  await phones.pass(300);
  expect([together([ann, tablet]), seated(phones.all)]).toEqual([
    [true, true],
    [true, true, false, false],
  ]);
});

it("who is alone aboard tells whom a removed phone let in that they are not of her crew", async () => {
  const phones = await MadePhones.aboard("Ann", "Ben");
  const [ann, ben] = phones.all as [MadePhone, MadePhone];
  const fay = await phones.add("Fay");
  ann.core.command("anchor.drop", ANCHOR);
  // The server tells nobody.
  for (const phone of phones.all) phone.reach(false);
  ben.sleep();
  // Ben sleeps over his own removal, and Ann sleeps before he wakes, so he lets Fay in without
  // knowing better.
  ann.core.command("crew.remove", { id: ben.id });
  await phones.pass(5);
  ann.sleep();
  ben.wake();
  await phones.join(ben, fay);
  ben.sleep();
  // Fay must really have come aboard, or her having no crew at the end would prove nothing.
  expect(fay.view.crew).not.toBeNull();
  // Ben sleeps again, so Fay can learn it from Ann alone, whose own list of members is empty by
  // then.
  ann.wake();
  await phones.pass(180);
  ben.wake();
  await phones.pass(60);
  expect([fay.view.crew, ben.view.crew, ann.view.members]).toEqual([null, null, []]);
});

it("who comes aboard again stays beside the owner's tablet without internet, whose clock is an hour behind", async () => {
  const phones = await MadePhones.aboard("Ann", "Ben", "Cara", "Dan");
  const [ann, ben, cara, dan] = phones.all as [MadePhone, MadePhone, MadePhone, MadePhone];
  ann.aheadMs = -3_600_000;
  await phones.pass(600);
  ann.reach(false);
  // Ben goes in the middle: Cara's leaving comes after his, and her going must not count against
  // his return. Ann, whose clock is behind, is the one left to keep account.
  for (const gone of [dan, ben, cara]) {
    gone.leave();
    await phones.pass(120);
  }
  await phones.join(ann, ben);
  await phones.pass(5400);
  expect(together([ann, ben])).toEqual([true, true]);
});

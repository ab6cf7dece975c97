// The core's chat with the stand-in backend: people who share no crew write to each other, and devices agree.
import { expect, it } from "vitest";
import { crewThread, directThread } from "../../src/watch/chat/chatThreads.ts";
import { type MadePerson, madeBackend } from "../made/madeBackend.ts";
import { MadeChatCrew, type MadeChatDevice } from "../made/madeChat.ts";
import { type MadePhone, MadePhones } from "../made/madePhones.ts";

/**
 * Drives lone devices and whole phones against a made backend and compares what the server hands
 * out through chat_since with what the phone itself shows. The first test moves each question and
 * answer by hand with serve; the later ones build a crew with MadePhones, change who is aboard,
 * who has internet or whose boat it is, and write a telling line in each period, so that the text
 * alone shows which period leaked. The waits between the steps matter, because the order of
 * writing, leaving and joining decides who may read what.
 */
let devices = 0;

/** A device on its own, signed in and online. */
function deviceOf({ id }: MadePerson): MadeChatDevice {
  // Each device gets a made crew of its own, so two of them never hear each other directly and
  // whatever one knows of the other came through serve.
  const device = new MadeChatCrew().device("device", "a");
  // Else two devices that write in the same millisecond make the same ids.
  devices += 1;
  // The first device draws 1, the second 2 and so on, which leaves each at another place in its
  // random sequence.
  device.c.rand(devices);
  // The person's id replaces the made account "a", so that the device and the calls made for it on
  // the server speak for the same person.
  Object.assign(device, { account: id, vessel: null, online: true, joined: true });
  device.c.t = Date.now();
  return device;
}

/** Asks the server whatever the device asks, until it has no more questions. */
async function serve(device: MadeChatDevice, person: MadePerson): Promise<void> {
  device.command("pushed");
  // An answer may lead to a new question, so the device is asked again after each round, and only
  // an empty round ends the loop.
  for (let asked = device.asked(); asked.length > 0; asked = device.asked()) {
    for (const { id, rpc, args } of asked) {
      // The calls are awaited one by one, so the server gets them in the order in which the device
      // asked.
      const { status, body } = await person.rpc(rpc, args);
      // A failure passes on the status alone. A refusal with a code, such as wait_reply, therefore
      // has to reach the device in the body of a 200.
      if (status === 200) device.answer(id, body);
      else device.fail(id, status);
    }
  }
}

it("a stranger may write little before a reply, and what is read on one device is read on the others", async () => {
  const { ann, ben } = await madeBackend();
  const [anns, bens, tablet] = [deviceOf(ann), deviceOf(ben), deviceOf(ben)];
  const thread = directThread(ann.id, ben.id);
  for (const body of ["One", "Two", "Three", "Four"]) {
    anns.command("send", { thread, body });
    anns.c.pass(1000);
  }
  await serve(anns, ann);
  // Of those that arrived there is nothing more to tell.
  expect(anns.view.out).toMatchObject([{ state: "refused", code: "wait_reply" }]);
  // Three of the four lines were taken, so 0 are left to write until Ben replies. After his
  // "Hello" the same entry is null, which means no limit.
  expect(anns.view.left).toEqual({ [thread]: 0 });

  await serve(bens, ben);
  // The tablet must count its 3 unread lines before Ben reads them elsewhere. Otherwise the empty
  // count further down would not show that the read mark travelled.
  await serve(tablet, ben);
  expect([bens.lines(thread), tablet.view.unread]).toEqual([["One", "Two", "Three"], { [thread]: 3 }]);
  bens.command("read", { thread, ids: bens.page.map(({ id }) => id) });
  bens.command("send", { thread, body: "Hello" });
  await serve(bens, ben);
  await serve(tablet, ben);
  expect([tablet.view.unread, tablet.lines(thread).length]).toEqual([{}, 4]);
  await serve(anns, ann);
  expect([anns.view.left, anns.view.unread]).toEqual([{ [thread]: null }, { [thread]: 1 }]);
});

/**
 * The thread comes from the vessel that the writer's own view shows at this moment, so a phone
 * writes to the crew it believes it is in. The wait lets the line spread before the next step.
 */
const write = async (phones: MadePhones, { core, view }: MadePhone, body: string) => {
  core.command("chat.send", { thread: crewThread(view.crew?.vessel?.id ?? ""), body });
  await phones.pass(30);
};

/** What the server gives somebody, and what the phone shows. */
function readBy(phone: MadePhone) {
  // Starting at time zero without an id asks for the whole history, and 50 is far more than any
  // test here writes, so one page holds all that this person may read.
  const { data } = phone.ask("chat_since", { p_after: new Date(0).toISOString(), p_after_id: null, p_n: 50 });
  const given = (data as { readonly messages: readonly { readonly body: string }[] }).messages.map(({ body }) => body);
  return { given, shown: phone.core.state?.chat?.batch.map(({ body }) => body) };
}

it.each([
  ["", 0],
  [", also where the clock of who did it is three minutes behind", -3],
])(
  "whoever was taken off a crew and invited again reads on the phone what the server gives them, and nothing of the time between%s",
  async (_, aheadMin) => {
    const phones = await MadePhones.aboard("Ann", "Ben", "Cara");
    const [ann, ben, cara] = phones.all as [MadePhone, MadePhone, MadePhone];
    // Ann does both the removing and the inviting, so with -3 all she does is stamped 180,000 ms
    // early.
    ann.aheadMs = aheadMin * 60_000;
    const now = phones.clock.now();
    // Cara's fix carries the made clock's time, so one device aboard knows a time that does not
    // depend on Ann's clock.
    cara.core.receive({ kind: "fix", source: "gps", lat: 43.5, lon: 16.25, acc: 4, fixTime: now, gpsTime: now });
    await phones.pass(30);
    await write(phones, ann, "Bread is in the locker");
    ann.core.command("crew.remove", { id: ben.id });
    await phones.pass(60);
    await write(phones, ann, "Only for us");
    // Cara goes too while Ben is away, so his absence spans two changes of the crew, with a line
    // written after each.
    ann.core.command("crew.remove", { id: cara.id });
    await phones.pass(60);
    await write(phones, ann, "Only for me");
    await phones.join(ann, ben);
    await phones.pass(60);
    await write(phones, ann, "Welcome back");
    const { given, shown } = readBy(ben);
    // What is shown is held against what is given, and that against the expected lines, order
    // included.
    expect([shown, given]).toEqual([given, ["Bread is in the locker", "Welcome back"]]);
  },
);

it.each([
  ["", false],
  [", at anchor", true],
])("who left with a phone and a tablet reads on both, once back, nothing of the time between%s", async (_, lies) => {
  const phones = await MadePhones.aboard("Ann", "Ben", "Ben", "Cara");
  // The fourth phone is Cara's. She needs no name here, but she stays aboard while both of Ben's
  // devices are away.
  const [ann, ben, tablet] = phones.all as [MadePhone, MadePhone, MadePhone];
  if (lies) ann.core.command("anchor.drop", { lat: 43.5, lon: 16.25, radius: 30 });
  await write(phones, ann, "Bread is in the locker");
  // Only one of his two devices leaves, yet neither may read "Only for us".
  ben.leave();
  await phones.pass(60);
  await write(phones, ann, "Only for us");
  for (const phone of [ben, tablet]) await phones.join(ann, phone);
  await phones.pass(60);
  await write(phones, ann, "Welcome back");
  const read = ["Bread is in the locker", "Welcome back"];
  expect([ben, tablet].map(readBy)).toEqual([ben, tablet].map(() => ({ given: read, shown: read })));
});

it.each([
  ["left", "their own"],
  ["left", "a mate's"],
  ["was taken off", "their own"],
  ["was taken off", "a mate's"],
  ["was taken off with a lost phone", "their own"],
  ["left twice", "their own"],
  ["left twice", "a mate's"],
  ["was taken off by a crew that follows a clock two hours ahead", "a mate's"],
])(
  "who %s and came back while nobody had internet reads nothing of the time between once all have it, and first %s phone",
  async (how, first) => {
    const phones = await MadePhones.aboard("Ann", "Ben", "Cara");
    const [ann, ben, cara] = phones.all as [MadePhone, MadePhone, MadePhone];
    // With a lost phone Ben returns on a new one, and in all other cases back and ben are the same
    // phone.
    const back = how.endsWith("lost phone") ? await phones.add("Ben") : ben;
    if (how.endsWith("ahead")) {
      cara.aheadMs = 2 * 3_600_000;
      // The new name is written under Cara's fast clock, so the crew holds a change stamped two
      // hours ahead before anybody is removed.
      cara.core.command("crew.device-name", { name: "Mast" });
      await phones.pass(5);
    }
    // From here the phones have only each other. The server learns of the leaving, the return and
    // the lines later, in the order in which the phones come online.
    for (const phone of phones.all) phone.reach(false);
    await write(phones, ann, "Bread is in the locker");
    for (let times = how.endsWith("twice") ? 2 : 1; times > 0; times -= 1) {
      if (how.startsWith("left")) ben.leave();
      else ann.core.command("crew.remove", { id: ben.id });
      await phones.pass(60);
      await write(phones, ann, "Only for us");
      // The lost phone falls silent before the new one joins, and it is not among those that get
      // internet again below.
      if (back !== ben) ben.sleep();
      await phones.join(ann, back);
      await phones.pass(60);
    }
    await write(phones, ann, "Welcome back");
    // When his own phone comes first, the server hears from him before any mate has told it of his
    // absence; otherwise Ann and Cara tell their side first.
    for (const phone of first === "their own" ? [back, cara, ann] : [ann, cara, back]) {
      phone.reach(true);
      await phones.pass(60);
    }
    // His phone may have asked before the others delivered their lines, so it is told to look once
    // more.
    back.core.command("chat.pushed");
    await phones.pass(5);
    const read = ["Bread is in the locker", "Welcome back"];
    const { given, shown } = readBy(back);
    // The order of delivery differs from case to case, hence the sorting. Cara's count shows that
    // the lines of the time between did arrive: 1 + 1 + 1 = 3, or 1 + 2 + 1 = 4 when he left
    // twice.
    expect([given.sort(), shown?.sort(), readBy(cara).given.length]).toEqual([
      read,
      read,
      how.endsWith("twice") ? 4 : 3,
    ]);
  },
);

it("who is back aboard with a clock a quarter of an hour behind is read by the whole crew from their first word on", async () => {
  const phones = await MadePhones.aboard("Ann", "Ben");
  const [ann, ben] = phones.all as [MadePhone, MadePhone];
  ben.leave();
  await phones.pass(3600);
  // Ben's first line is stamped 900,000 ms early, so it looks older than his return by Ann's clock
  // and must still be read.
  ben.aheadMs = -900_000;
  await phones.join(ann, ben);
  await write(phones, ben, "Where is the bread?");
  await phones.pass(600);
  const read = ["Where is the bread?"];
  expect([ann, ben].map(readBy)).toEqual([ann, ben].map(() => ({ given: read, shown: read })));
});

it("a new guest reads on the phone what the server gives them: what was written since they joined, also days before a phone had internet", async () => {
  const phones = await MadePhones.aboard("Ann");
  const [ann] = phones.all as [MadePhone];
  const ben = await phones.add("Ben");
  await write(phones, ann, "The spare key lies under the mat");
  for (const phone of phones.all) phone.reach(false);
  await write(phones, ann, "I am alone until Sunday");
  await phones.join(ann, ben);
  await write(phones, ann, "Welcome aboard");
  // They scan the code once more.
  await phones.join(ann, ben);
  await write(phones, ben, "Where is the bread?");
  await phones.pass(600);
  for (const phone of [ben, ann]) {
    phone.reach(true);
    await phones.pass(60);
  }
  const [his, hers] = [readBy(ben), readBy(ann)];
  // "Welcome aboard" was written between the two scans, so the second scan must not move the start
  // of what Ben may read. Both lines from before the first scan stay hidden, and Ann has all 4.
  const since = ["Welcome aboard", "Where is the bread?"];
  expect([his.shown, his.given.sort()]).toEqual([since, since]);
  expect(hers.given).toHaveLength(4);
});

it("a mate without internet while the boat is sold reads, once online, what her crew went on writing", async () => {
  const phones = await MadePhones.aboard("Ann", "Ben", "Cara");
  const [ann, ben, cara] = phones.all as [MadePhone, MadePhone, MadePhone];
  cara.reach(false);
  phones.sell(ann, ben);
  await phones.pass(120);
  await write(phones, ben, "She is ours");
  cara.reach(true);
  await phones.pass(120);
  await write(phones, ben, "Welcome back");
  const { given, shown } = readBy(cara);
  expect([given, shown?.sort()]).toEqual([["She is ours", "Welcome back"], given]);
});

type Crews = Readonly<Record<"ann" | "ben" | "dan", MadePhone>>;

// Each row holds the end of the title, what the buyer may read in the end, and what happens after
// the first line was written.
it.each<[string, readonly string[], (phones: MadePhones, crews: Crews) => unknown]>([
  [
    "one of them is aboard with the buyer",
    ["Where is the bread?"],
    (phones, { ben, dan }) => {
      ben.leave();
      return phones.join(dan, ben);
    },
  ],
  ["she was given back", [], (phones, { ann, dan }) => phones.sell(dan, ann)],
])("who buys a boat never reads what her seller's crew went on writing, also once %s", async (_, read, happen) => {
  const phones = await MadePhones.aboard("Ann", "Ben");
  const [ann, ben] = phones.all as [MadePhone, MadePhone];
  const dan = await phones.add("Dan");
  phones.sell(ann, dan);
  // The crew thread is named after the vessel alone, so Dan's new crew and the one Ann sold from
  // share a thread name. The name cannot keep their lines apart.
  dan.core.command("crew.start", { vesselId: ann.seat.p_vessel, name: "Duck" });
  await phones.pass(60);
  await write(phones, ben, "He paid too much");
  await happen(phones, { ann, ben, dan });
  await phones.pass(1200);
  // In the first row Ben has joined Dan by now, so Dan reads this line. In the second he is still
  // with the old crew, and Dan reads nothing.
  await write(phones, ben, "Where is the bread?");
  expect(readBy(dan)).toEqual({ given: read, shown: read });
});

it("who left a boat just after she was sold, heard by no phone, reads nothing of the time until they are back", async () => {
  const phones = await MadePhones.aboard("Ann", "Ben", "Cara");
  const [ann, ben, cara] = phones.all as [MadePhone, MadePhone, MadePhone];
  // All are at home.
  phones.lan.isDown = true;
  phones.sell(ann, ben);
  // The local network is down but internet is not, so no phone hears her leave directly.
  cara.leave();
  await phones.pass(300);
  await write(phones, ben, "Only for us");
  phones.lan.isDown = false;
  await phones.join(ben, cara);
  await phones.pass(60);
  await write(phones, ben, "Welcome back");
  expect(readBy(cara)).toEqual({ given: ["Welcome back"], shown: ["Welcome back"] });
});

/*
 * Runs several made devices against each other and checks what each of them shows, keeps and
 * notifies. A test writes through a device's page commands, lets the crew's time pass so that
 * items travel, and then compares lines, states and unread counts. Faults are set by hand: a
 * device that is not heard, a store that refuses writes, a shifted clock, a restart. Items pushed
 * straight into `heard` stand for deliveries in an order that the crew would not produce by
 * itself.
 */
import { beforeEach, expect, test } from "vitest";
import { account, MadeChatCrew, type MadeChatDevice, VESSEL } from "../../../test/made/madeChat.ts";
import { chatItem } from "./chatItem.ts";
import { crewThread, directThread } from "./chatThreads.ts";

const CREW = crewThread(VESSEL);
const DIRECT = directThread(account("a"), account("b"));
const DAY_MS = 86_400_000;

let crew: MadeChatCrew;
let ada: MadeChatDevice;
let ben: MadeChatDevice;

// Each test starts with a fresh crew of two accounts, with 200 ms passed before anything is said.
beforeEach(() => {
  crew = new MadeChatCrew();
  ada = crew.device("ada", "a");
  ben = crew.device("ben", "b");
  crew.pass(200);
});

const say = (who: MadeChatDevice, body: string, thread = CREW) => who.command("send", { thread, body });
const stateOf = ({ view }: MadeChatDevice) => view.out.map(({ state }) => state);

test("a line reaches every device once, in the order in which it was written, and its author knows", () => {
  say(ada, "Fish is ready");
  say(ada, "Come up");
  // No time has passed since the two commands, so nobody can have confirmed them yet.
  expect(stateOf(ada)).toEqual(["waiting", "waiting"]);
  crew.pass(200);
  say(ben, "Coming");
  crew.pass(10_000);
  for (const device of [ada, ben]) expect(device.lines(CREW)).toEqual(["Fish is ready", "Come up", "Coming"]);
  // Ben's own line is not counted: his two unread ones are both from ada.
  expect([stateOf(ada), ben.view.unread]).toEqual([["sent", "sent"], { [CREW]: 2 }]);
  expect(ben.notified()).toEqual(["Wild Duck crew | 2 new messages"]);
});

test("who was away gets what it missed, also what others wrote and from who was killed meanwhile", () => {
  const cy = crew.device("cy", "c");
  crew.pass(200);
  ben.isHeard = false;
  for (let i = 0; i < 230; i += 1) say(ada, `Line ${i}`);
  crew.pass(3000);
  // Cy has to hand on the lines from what was stored, not from memory.
  cy.restart();
  // With ada gone before ben returns, the 230 lines can reach him through cy alone.
  ada.isHeard = false;
  ben.isHeard = true;
  crew.pass(20_000);
  expect(ben.lines(CREW)).toEqual(Array.from({ length: 230 }, (_, i) => `Line ${i}`));
  // The restart gave cy's page no line a second time.
  expect(cy.page).toHaveLength(230);
});

test("a direct message stands on the devices of its two people alone", () => {
  const cy = crew.device("cy", "c");
  const tablet = crew.device("tablet", "a");
  crew.pass(200);
  ben.isHeard = false;
  say(ada, "Happy birthday", DIRECT);
  crew.pass(1000);
  // That the own tablet has it does not mean that it arrived.
  expect([tablet.lines(DIRECT), cy.page, stateOf(ada)]).toEqual([["Happy birthday"], [], ["waiting"]]);
  // Only now does the other person's device get the line, and that turns its state to sent.
  ben.isHeard = true;
  crew.pass(1000);
  expect([ben.lines(DIRECT), cy.page, stateOf(ada)]).toEqual([["Happy birthday"], [], ["sent"]]);
});

test("what is read on one device is read on the account's others, also before it came there", () => {
  const tablet = crew.device("tablet", "b");
  crew.pass(200);
  say(ada, "Hello");
  crew.pass(200);
  expect(tablet.notified()).toEqual(["Wild Duck crew | ada: Hello"]);
  ben.command("read", { thread: CREW, ids: ben.page.map(({ id }) => id) });
  crew.pass(200);
  expect([tablet.view.unread, tablet.notified()]).toEqual([{}, ["cleared"]]);
  // The id of a message that the tablet does not have yet. The read mark comes first and the
  // message after it, and the message must still not count as unread.
  const id = "0b0a0000-0000-7000-8000-00000000000f";
  tablet.heard.push({ from: "ben", item: chatItem("chat-read", { id: "r", ids: [id] }) });
  tablet.step();
  tablet.heard.push({ from: "ada", item: chatItem("chat", { id, v: VESSEL, t: ada.c.t, b: "Early" }) });
  tablet.step();
  expect([tablet.lines(CREW), tablet.view.unread]).toEqual([["Hello", "Early"], {}]);
});

test("a message that the page gives again after a kill is one message", () => {
  const id = "0b0a0000-0000-7000-8000-00000000000a";
  // The id is fixed here, so both calls name the same message; without one they could not be told
  // from two equal lines.
  const give = () => ada.command("send", { thread: CREW, body: "Hello", id });
  give();
  ada.restart();
  give();
  crew.pass(1000);
  expect([ada.lines(CREW), ben.lines(CREW)]).toEqual([["Hello"], ["Hello"]]);
});

test("a full disk says so, and nothing was sent", () => {
  ada.c.storing = false;
  say(ada, "Lost");
  // The refusal names the thread and the reason, so that the page can tell which line was not
  // taken.
  expect(ada.view.refusedSend).toEqual({ n: 1, thread: CREW, code: "full" });
  ada.c.storing = true;
  say(ada, "Kept");
  crew.pass(1000);
  expect(ben.lines(CREW)).toEqual(["Kept"]);
});

test("no device acknowledges what it could not keep", () => {
  ben.c.storing = false;
  say(ada, "Hello");
  crew.pass(3000);
  // Ben heard the line but could not store it; had he confirmed it, ada would stop offering a line
  // that nobody else has.
  expect(stateOf(ada)).toEqual(["waiting"]);
  ben.c.storing = true;
  ben.restart();
  crew.pass(20_000);
  expect([stateOf(ada), ben.lines(CREW)]).toEqual([["sent"], ["Hello"]]);
});

test("the thread of another boat's crew is closed to this one", () => {
  const other = "0b0a0000-0000-7000-8000-000000000002";
  say(ada, "Among us");
  crew.pass(200);
  // Both devices change boats, while ada still holds a line from the old crew's thread.
  for (const device of [ada, ben]) device.vessel = { id: other, name: "Heron" };
  crew.pass(200);
  // Leftover items are removed, so that the step below answers to the pushed one alone.
  ada.heard.length = 0;
  const heard: string[] = [];
  const { carry } = crew;
  // Notes the kind of everything carried, then passes it on. `carry` was taken off its object, so
  // `call` gives it back its `this`.
  crew.carry = (from, items, to) => {
    heard.push(...items.map(({ kind }) => kind));
    carry.call(crew, from, items, to);
  };
  // Asks for the old boat's thread from its very beginning, which would bring out "Among us" if
  // ada still answered for it.
  ada.heard.push({ from: "ben", item: chatItem("chat-have", { v: VESSEL, t: 0, id: "" }) });
  ada.step();
  expect(heard).toEqual([]);
});

test("a line dated a month ahead holds no other one back, and dates none after it", () => {
  // Only the first line is written under the wrong date; the clock is back before anything else
  // happens.
  ada.c.t += 30 * DAY_MS;
  say(ada, "Before GPS time");
  ada.c.t -= 30 * DAY_MS;
  ben.isHeard = false;
  crew.pass(1000);
  say(ada, "After it");
  // The second line gets the present time, not one just after the line that is dated 30 days
  // ahead. The newest line may still be in the view's batch, so both places are joined.
  expect(ada.view.batch.concat(ada.page).at(-1)?.sentAt).toBe(ada.c.t);
  ben.isHeard = true;
  crew.pass(1000);
  // Ben gets both, and the misdated line stands last although it was written first.
  expect(ben.lines(CREW)).toEqual(["After it", "Before GPS time"]);
});

test.each([
  ["minutes behind", -10 * 60_000],
  ["hours behind", -12 * 3_600_000],
  ["minutes ahead", 10 * 60_000],
  ["hours ahead", 12 * 3_600_000],
])("an answer stands below what it answers with one clock %s, also after a restart", (_, byMs) => {
  // Only ben's clock is shifted, so each question and its answer are dated by clocks that
  // disagree.
  ben.c.t += byMs;
  const said: string[] = [];
  for (const thread of [CREW, DIRECT]) {
    for (const [who, body] of [
      [ada, "Where are you?"],
      [ben, "Ashore"],
      [ada, "Bring bread"],
      [ben, "Yes"],
    ] as const) {
      // Ben restarts just before his last answer, so its place below ada's question must follow
      // from what he has stored.
      if (body === "Yes") ben.restart();
      say(who, body, thread);
      said.push(body);
      crew.pass(1000);
    }
  }
  for (const device of [ada, ben]) expect([CREW, DIRECT].flatMap((thread) => device.lines(thread))).toEqual(said);
});

test("a line whose date the server corrected dates none after it", () => {
  ada.c.t += 600_000;
  say(ada, "Ahead");
  crew.pass(1000);
  const [ahead] = ben.page;
  const t = ben.c.t;
  // `t` and `c` run parallel to `ids`. The line that ada dated ten minutes ahead is given ben's
  // present time, so his next line can carry his own clock's time and still stand last.
  ben.heard.push({ from: "ada", item: chatItem("chat-stored", { ids: [ahead?.id ?? ""], t: [t], c: [t] }) });
  crew.pass(1000);
  say(ben, "Now");
  expect(ben.page.at(-1)).toMatchObject({ body: "Now", sentAt: ben.c.t });
});

test("another account's sign-in finds nothing of the one before", () => {
  say(ben, "Secret");
  crew.pass(200);
  ada.account = account("c");
  ada.page.length = 0;
  // Leaves ada's device alone in the crew, so that ben's cannot bring the line back to her.
  crew.devices.splice(1);
  crew.pass(200);
  // The stored values are searched too: an empty page alone would not show that the text is gone
  // from the store.
  expect([ada.page, ada.view.unread, [...ada.c.store.values()].some((text) => text.includes("Secret"))]).toEqual([
    [],
    {},
    false,
  ]);
  // Signing out removes every key under `chat.`, not just the messages.
  ada.engine.signOut(ada.c);
  expect([...ada.c.store.keys()].filter((key) => key.startsWith("chat."))).toEqual([]);
});

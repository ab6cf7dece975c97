/*
 * Plays the server by hand: a made device steps through its passes, and the tests answer, fail or
 * ignore the requests it makes, then check its view, its notifications and what it asks next. Each
 * test starts with the request for the thread list still open, left by the step in `beforeEach`;
 * `fetchAll` answers that one and the feed after it. Time moves when a test passes it, so pauses
 * can be checked without waiting.
 */
import { beforeEach, expect, test } from "vitest";
import { account, MadeChatCrew, type MadeChatDevice, VESSEL } from "../../../../test/made/madeChat.ts";
import { chatItem } from "../chatItem.ts";
import { crewThread, directThread, flotillaThread } from "../chatThreads.ts";
import { serverMs } from "./serverTimes.ts";

const CREW = crewThread(VESSEL);
const DIRECT = directThread(account("a"), account("b"));
const FLOTILLA = flotillaThread(VESSEL);

let crew: MadeChatCrew;
let ada: MadeChatDevice;

/** Signed in and online, with all news read. */
beforeEach(() => {
  crew = new MadeChatCrew();
  ada = crew.device("ada", "a");
  ada.online = true;
  ada.joined = true;
  ada.step();
});

/**
 * Insists on exactly one request, so a second one that was not expected fails the test at once.
 */
const one = () => {
  const [asked, ...others] = ada.asked();
  expect(others).toEqual([]);
  if (!asked) throw new Error("nothing was asked");
  return asked;
};
/**
 * Padded to twelve digits so that the text stays a well-formed UUID: 49 ends in `000000000049`.
 */
const id = (n: number) => `0b0a0000-0000-7000-8000-${String(n).padStart(12, "0")}`;
const row = (n: number, fields: object = {}) => {
  const at = new Date(ada.c.t + n).toISOString();
  // Finer than a millisecond, as the server counts.
  const created_at = at.replace("Z", "789Z");
  return { id: id(n), thread: CREW, sender: account("b"), body: `Row ${n}`, sent_at: at, created_at, ...fields };
};
/**
 * The order is fixed: the thread list is asked for first, and its empty answer ends that walk
 * before the feed is asked for.
 */
const fetchAll = (messages: readonly object[] = []) => {
  ada.answer(one().id, []);
  ada.answer(one().id, { reads: [], messages });
};
const say = (thread: string, body: string) => ada.command("send", { thread, body });

test("a new device reads its threads, then the feed page by page, and is told of nothing old", () => {
  const threads = one();
  expect(threads).toMatchObject({ rpc: "chat_threads", args: { p_before: null, p_before_id: null, p_n: 100 } });
  ada.answer(threads.id, []);
  const first = one();
  expect(first).toMatchObject({ rpc: "chat_since", args: { p_after_id: null, p_n: 100 } });
  // Halves the page from 100 to 50 with no pause, so the next request is there at once.
  ada.fail(first.id, 0, "response too large");
  const half = one();
  expect(half.args.p_n).toBe(50);
  const rows = Array.from({ length: 50 }, (_, n) => row(n));
  ada.answer(half.id, { reads: [], messages: rows });
  const next = one();
  expect(next.args).toMatchObject({ p_after: rows.at(-1)?.created_at, p_after_id: id(49) });
  // Rows 0 to 9 are read up to this mark, which leaves 40 of 50 unread. The short page ends the
  // quiet, so row 60 below does notify.
  ada.answer(next.id, { reads: [{ thread: CREW, seen_to: rows[9]?.created_at }], messages: [] });
  expect([ada.view.unread, ada.notified()]).toEqual([{ [CREW]: 40 }, []]);
  ada.command("pushed");
  ada.answer(one().id, { reads: [], messages: [row(60)] });
  expect(ada.notified()).toEqual(["Wild Duck crew | Crew member: Row 60"]);
});

test("a line is put once it is written, and takes the server's time", () => {
  fetchAll();
  say(CREW, "Hello");
  const put = one();
  const [line] = put.args.p_msgs as { readonly id: string; readonly sent_at: string }[];
  expect(put).toMatchObject({
    rpc: "chat_put",
    args: { p_msgs: [{ thread: CREW, sender: account("a"), body: "Hello" }] },
  });
  const sent_at = new Date(ada.c.t - 500).toISOString();
  ada.answer(put.id, { stored: [{ id: line?.id, sent_at, created_at: sent_at }] });
  expect([ada.view.out[0]?.state, ada.view.stamps]).toEqual(["sent", { [line?.id ?? ""]: ada.c.t - 500 }]);
  expect(ada.asked()).toEqual([]);
});

test("one request that is refused each time holds no message back", () => {
  fetchAll([row(1, { thread: FLOTILLA })]);
  ada.command("read", { thread: FLOTILLA, ids: [id(1)] });
  // 403 makes this one read wait and not the lane, so the direct message goes out without a pause.
  // After 30 seconds the read is tried again.
  ada.fail(one().id, 403);
  say(DIRECT, "Hello");
  const send = one();
  expect(send).toMatchObject({ rpc: "chat_send", args: { p_to: account("b"), p_body: "Hello" } });
  ada.answer(send.id, { refused: { code: "wait_reply" }, left: 0 });
  expect(ada.view).toMatchObject({ out: [{ state: "refused", code: "wait_reply" }], left: { [DIRECT]: 0 } });
  expect(ada.asked()).toEqual([]);
  crew.pass(30_000, 1000);
  expect(ada.asked().map(({ rpc }) => rpc)).toEqual(["chat_read"]);
});

test("a line that a broken device dates beyond all calendars holds nothing back", () => {
  crew.device("ben", "b");
  fetchAll();
  // JavaScript dates end at 8.64e15 milliseconds, so 1e16 cannot be written as a date. The line
  // must be left out while the device's own still goes.
  const item = chatItem("chat", { id: id(1), v: VESSEL, t: 1e16, b: "Lost in time" });
  ada.heard.push({ from: "ben", item });
  say(CREW, "Hello");
  expect(one().args).toMatchObject({ p_msgs: [{ body: "Hello" }] });
});

test("a line of another boat's crew is put on the server by its own author alone", () => {
  crew.device("ben", "b");
  fetchAll();
  const line = { v: id(9), t: ada.c.t, b: "Elsewhere" };
  ada.heard.push(
    { from: "ben", item: chatItem("chat", { ...line, id: id(1) }) },
    { from: "ben", item: chatItem("chat-old", { ...line, id: id(2), s: account("a") }) },
  );
  ada.step();
  expect([ada.lines(crewThread(id(9))).length, ada.asked()]).toEqual([2, []]);
});

test("a message that the server refuses counts as sent once it came over the crew's link", () => {
  const ben = crew.device("ben", "b");
  crew.pass(200);
  fetchAll();
  const refused = () => {
    ada.answer(one().id, { refused: { code: "rate_minute" } });
    return ada.view.out.map(({ state }) => state);
  };
  say(DIRECT, "Read before the answer");
  // Both step before the refusal is given, so the message has come over the link by then. The
  // second message is refused first and crosses afterwards: its mark must go again.
  for (const device of [ben, ada]) device.step();
  expect(refused()).not.toContain("refused");
  say(DIRECT, "Read after it");
  expect(refused()).toContain("refused");
  crew.pass(1000);
  expect(ada.view.out.map(({ state }) => state)).not.toContain("refused");
  expect(ben.lines(DIRECT)).toEqual(["Read before the answer", "Read after it"]);
});

test.each([
  ["names no line", { stored: [] }],
  ["is nothing", null],
  ["cannot take it yet", { retry: true }],
])("an answer to a line that %s is followed by a pause", (_, answer) => {
  fetchAll();
  say(CREW, "Hello");
  ada.answer(one().id, answer);
  // 29 seconds lie within the first pause of 30; two more pass its end.
  crew.pass(29_000, 1000);
  expect(ada.asked()).toEqual([]);
  crew.pass(2000, 1000);
  expect(ada.asked().map(({ rpc }) => rpc)).toEqual(["chat_put"]);
});

test("who writes for the first time is named, and what they write is not shown", () => {
  fetchAll();
  ada.command("pushed");
  // This account has not written in the thread, so the notification names the writer and hides the
  // text.
  ada.answer(one().id, { reads: [], messages: [row(1, { thread: DIRECT })] });
  crew.pass(1000);
  const card = one();
  expect(card).toMatchObject({ rpc: "profile_card", args: { p_user: account("b") } });
  ada.answer(card.id, { name: " Ben " });
  expect(ada.notified()).toEqual(["Ben | New message"]);
});

test("after a full disk a notification waits for a name as before, and the engine still wakes by itself", () => {
  const hear = (n: number) => {
    ada.command("pushed");
    ada.answer(one().id, { reads: [], messages: [row(n, { thread: DIRECT })] });
    crew.pass(1000);
    return one();
  };
  fetchAll();
  const card = hear(1);
  ada.c.storing = false;
  ada.command("read", { thread: CREW, ids: [id(9)] });
  ada.c.storing = true;
  // Drops the wish for the name and pauses the lane; the second message from the same writer asks
  // for it again.
  ada.fail(card.id, 500);
  crew.pass(40_000, 1000);
  expect(ada.engine.due()).toBeGreaterThan(ada.c.m);
  ada.answer(hear(2).id, { name: "Ben" });
  expect(ada.notified()).toEqual(["Ben | New message"]);
});

test.each([
  ["on a full disk", "full"],
  ["after an answer that is none", "nonsense"],
])("a message of the server that could not be taken %s comes again", (_, fault) => {
  fetchAll();
  ada.command("pushed");
  const feed = { reads: [], messages: [row(1)] };
  ada.c.storing = fault !== "full";
  // This is an object and so passes for an answer, but it has no `messages`: the feed must be
  // asked for again.
  ada.answer(one().id, fault === "full" ? feed : { message: "Welcome to the marina" });
  ada.c.storing = true;
  crew.pass(31_000, 1000);
  ada.answer(one().id, feed);
  expect(ada.lines(CREW)).toEqual(["Row 1"]);
});

test("a server that never answers is asked again", () => {
  ada.asked();
  // The first 31 seconds run past the 30 of waiting, the next 31 past the pause. The feed then
  // comes before the thread list, as what failed goes last.
  crew.pass(31_000, 1000);
  expect(ada.asked()).toEqual([]);
  crew.pass(31_000, 1000);
  expect(ada.asked().map(({ rpc }) => rpc)).toEqual(["chat_since"]);
});

// Offsets are reckoned in, digits past the millisecond are cut, and a time without a zone is taken
// as UTC.
test.each([
  ["2026-07-01T10:00:00.123456+02:00", "2026-07-01T08:00:00.123Z"],
  ["2026-07-01 10:00:00-0130", "2026-07-01T11:30:00.000Z"],
  ["2026-07-01T10:00:00.5", "2026-07-01T10:00:00.500Z"],
])("reads the time %s", (text, time) => {
  expect(serverMs(text)).toBe(Date.parse(time));
});

/*
 * Drives the message and call signal calls through a made backend, as the persons Ann, Ben, Cara
 * and Dan, and checks what each of them gets back. The helpers put, send and since wrap the calls
 * used most and return the body of the answer. Each test makes its own backend, so no lines, seats
 * or blocks pass from one to the next. Within a test the order matters, since later expectations
 * count the lines that earlier steps stored.
 */
import { randomUUID } from "node:crypto";
import { expect, it } from "vitest";
import { type MadePerson, madeBackend, madePerson } from "../../../../test/made/madeBackend.ts";

/**
 * The claim that tests spread and change: a second person needs another device, and the same proof
 * puts both in one crew.
 */
const seat = {
  p_vessel: "v1",
  p_device: "0a0a0a0a0a0a",
  p_name: "Wild Duck",
  p_proof: "1".repeat(64),
  p_captain: true,
};
const DAY_MS = 86_400_000;
/**
 * Taken once when the module loads, so it lies in the past when a line is stored. The store
 * therefore keeps it as it is, and it can be compared exactly.
 */
const sent_at = new Date().toISOString();

/**
 * Sender and caller are separate, because a crew member may bring lines that another one wrote.
 * Passing an id repeats an earlier line.
 */
const put = async (who: MadePerson, thread: string, sender: MadePerson, body = "Hello", id = randomUUID()) =>
  (await who.rpc("chat_put", { p_msgs: [{ id, thread, sender: sender.id, body, sent_at }] })).body;
const send = async (who: MadePerson, to: MadePerson, p_body = "Hello", p_id = randomUUID()) =>
  (await who.rpc("chat_send", { p_id, p_to: to.id, p_body, p_sent_at: sent_at })).body;
const since = async (who: MadePerson, p_after = "2026-01-01T00:00:00.000Z", p_after_id: string | null = null) =>
  (await who.rpc("chat_since", { p_after, p_after_id, p_n: 100 })).body;

it("takes a crew's lines from anybody aboard, and its own lines once", async () => {
  const { ann, ben } = await madeBackend();
  // Nobody has claimed the boat yet. The line is put off and not refused, so it may be brought
  // again later.
  expect(await put(ann, "c:v1", ann)).toMatchObject({ stored: [], retry: [{}] });
  await ann.rpc("claim_boat", seat);
  // Ann is aboard now but Ben is not, so a line said to be his has to wait as well.
  expect(await put(ann, "c:v1", ben)).toMatchObject({ stored: [], retry: [{}], refused: [] });
  await ben.rpc("claim_boat", { ...seat, p_device: "0b0b0b0b0b0b", p_captain: false });
  const id = randomUUID();
  const first = await put(ann, "c:v1", ben, "Ready about", id);
  expect(first.stored).toMatchObject([{ id, sent_at }]);
  // Ben brings the line that Ann brought before. The same id gives the same times and no second
  // copy, as the single message further down confirms.
  expect(await put(ben, "c:v1", ben, "Ready about", id)).toEqual(first);
  // One character over the limit of 1000. It is short enough to be read, so the answer names the
  // reason.
  expect((await put(ann, "c:v1", ann, "x".repeat(1001))).refused).toMatchObject([{ code: "length" }]);
  const { messages } = await since(ben);
  expect(messages).toMatchObject([{ id, thread: "c:v1", sender: ben.id, body: "Ready about", ...first.stored[0] }]);
  // The cursor comes back as it was given.
  expect((await since(ben, messages[0].created_at, id)).messages).toEqual([]);
  // Without an id the cursor cannot tell which line of that moment was seen, so the line comes
  // once more.
  expect((await since(ben, messages[0].created_at)).messages).toHaveLength(1);
});

// The foreign key would only empty the sender of Ann's line. That Ben no longer gets its text
// takes more than that.
it("deletes what somebody wrote to one other with the account", async () => {
  const { ann, ben } = await madeBackend();
  await send(ann, ben, "The key lies under the mat");
  await send(ben, ann, "Thanks");
  await ann.rpc("delete_my_account");
  expect((await since(ben)).messages.map(({ body }: { readonly body: string }) => body)).toEqual(["Thanks"]);
});

it("takes a crew's lines from nobody who is ashore, whoever they are said to be from, and those of who left until then", async () => {
  // The test owns the clock and moves it by whole days. The long token life keeps everybody signed
  // in meanwhile.
  let now = Date.parse("2026-05-01T12:00:00Z");
  const { backend, ann, ben } = await madeBackend({ now: () => now, tokenLifeS: 10 * DAY_MS });
  const [cara, dan] = [await madePerson(backend, "Cara"), await madePerson(backend, "Dan")];
  const claim = (who: MadePerson, p_device: string, p_proof: string) =>
    who.rpc("claim_boat", { ...seat, p_device, p_proof, p_captain: who === ann });
  // Gives the numbers of stored, put off and refused lines as one string, so "1 0 0" is a line
  // taken. Each call makes a new id, so no result comes from a repeated line.
  const says = async (who: MadePerson, sender: string, at: number) => {
    const line = { id: randomUUID(), thread: "c:v1", sender, body: "Hello", sent_at: new Date(at).toISOString() };
    const { stored, retry, refused } = (await who.rpc("chat_put", { p_msgs: [line] })).body;
    return [stored.length, retry.length, refused.length].join(" ");
  };
  const [taken, notYet] = ["1 0 0", "0 1 0"];
  await claim(ann, "0a0a0a0a0a0a", "1".repeat(64));
  await claim(ben, "0b0b0b0b0b0b", "1".repeat(64));
  // A moment when Ann and Ben were both aboard. Lines are dated with it to ask about the past
  // after the clock has moved.
  const together = now;
  now += DAY_MS;
  // Ann claims again with another proof and Ben does not follow, which puts him ashore. His
  // earlier lines can still be brought by Ann, but no new ones, and he can bring none himself.
  await claim(ann, "0a0a0a0a0a0a", "2".repeat(64));
  now += DAY_MS;
  await claim(cara, "0c0c0c0c0c0c", "2".repeat(64));
  // Cara came after Ben had left, and learns nothing of him.
  expect([
    await says(ann, ben.id, together),
    await says(ann, ben.id, now),
    await says(cara, ben.id, together),
    await says(cara, ann.id, together),
    await says(ben, ben.id, together),
  ]).toEqual([taken, notYet, notYet, taken, notYet]);

  now += DAY_MS;
  // From here the boat is Dan's. Ann gets the same answer whichever sender she names, so it does
  // not tell her who is aboard.
  await ann.rpc("vessel_hand_over", { p_vessel: "v1", p_to: dan.email });
  now += DAY_MS;
  // One answer for the buyer, for herself, and for a person who is none.
  for (const sender of [dan.id, ann.id, cara.id, randomUUID()]) expect(await says(ann, sender, now)).toBe(notYet);
  expect([await says(dan, ann.id, together), await says(dan, dan.id, now)]).toEqual([notYet, taken]);
  const history = { p_thread: "c:v1", p_before: "2040-01-01T00:00:00Z", p_n: 10 };
  const read = await Promise.all([ann, dan].map(async (who) => (await who.rpc("chat_history", history)).body.length));
  // Three lines were taken in all: Ben's and Ann's from their time together, and Dan's own. Ann
  // reads the first two and Dan only the last.
  expect(read).toEqual([2, 1]);
});

it("shows direct messages to the two alone, and strangers write little before a reply", async () => {
  const { backend, ann, ben } = await madeBackend();
  const cara = await madePerson(backend, "Cara");
  expect((await send(ann, ann)).refused.code).toBe("not_sent");
  const left = [];
  for (let i = 0; i < 4; i += 1) left.push(await send(ann, ben));
  // Three lines are free before a reply, so the numbers left are 2, 1 and 0, and the fourth try is
  // refused.
  expect(left.map((answer) => answer.refused?.code ?? answer.left)).toEqual([2, 1, 0, "wait_reply"]);
  await send(ben, ann, "Hello yourself");
  expect((await ann.rpc("chat_left", { p_to: ben.id })).body).toEqual({ left: null });
  // Ann's three stored lines and Ben's reply make four; the refused one left nothing behind.
  expect([(await since(ben)).messages.length, (await since(cara)).messages]).toEqual([4, []]);

  const [thread] = (await ann.rpc("chat_threads", { p_before: null, p_before_id: null, p_n: 10 })).body;
  expect(thread.body).toBeTypeOf("string");
  // The end lies a minute ahead because the history takes lines strictly before it, and the newest
  // must be among them.
  const history = {
    p_thread: thread.thread,
    p_before: new Date(Date.now() + 60_000).toISOString(),
    p_n: 10,
    p_before_id: null,
  };
  expect([
    (await ann.rpc("chat_history", history)).body.length,
    (await cara.rpc("chat_history", history)).status,
  ]).toEqual([4, 403]);

  const read = { p_thread: thread.thread, p_ids: (await since(ben)).messages.map(({ id }: { id: string }) => id) };
  const { seen_to } = (await ben.rpc("chat_read", read)).body;
  // Reading only the first line again must not move the mark back, so the same time is returned.
  expect((await ben.rpc("chat_read", { ...read, p_ids: read.p_ids.slice(0, 1) })).body).toEqual({ seen_to });
  expect((await since(ben)).reads).toEqual([{ thread: thread.thread, seen_to }]);
  await ben.rpc("block_person", { p_user: ann.id });
  // After the block Ann can send nothing more, and one of the four lines is gone from what she
  // gets.
  expect([(await send(ann, ben)).refused.code, (await since(ann)).messages.length]).toEqual(["not_taking", 3]);
});

// The block works both ways: Ann no longer gets Ben's comment, and Ben gets neither Cara's nor his
// own.
it("shows who is blocked nothing more of a post that they wrote under", async () => {
  const { backend, ann, ben } = await madeBackend();
  const cara = await madePerson(backend, "Cara");
  const p_id = randomUUID();
  await ann.rpc("map_post_add", { p_id, p_kind: "question", p_title: "Anybody here?", p_lon: -30, p_lat: 46.8 });
  await put(ben, `p:${p_id}`, ben, "Here I am");
  await ann.rpc("block_person", { p_user: ben.id });
  await put(cara, `p:${p_id}`, cara, "Shall we meet ashore?");
  const bodies = async (who: MadePerson) => (await since(who)).messages.map(({ body }: { body: string }) => body);
  expect([await bodies(ann), await bodies(ben)]).toEqual([["Shall we meet ashore?"], []]);
});

it("opens a message's file to whoever reads the message", async () => {
  const { backend, ann, ben } = await madeBackend();
  const cara = await madePerson(backend, "Cara");
  const file = randomUUID();
  const path = `${ann.id}/${file}.jpg`;
  const bytes = new Uint8Array([1, 2, 3]);
  // The folder in the path is the uploader's id, so Ben may not write into Ann's. The next try has
  // the right folder but a type that is not taken.
  expect((await ben.send("POST", `storage/v1/object/chat/${path}`, bytes)).status).toBe(403);
  expect((await ann.send("POST", `storage/v1/object/chat/${ann.id}/${file}.html`, bytes)).status).toBe(400);
  expect((await ann.send("POST", `storage/v1/object/chat/${path}`, bytes)).status).toBe(200);
  const sees = async (who: MadePerson) =>
    (await who.send("POST", "storage/v1/sign/chat", { paths: [path], seconds: 60 })).body[0].signedUrl !== null;
  // No message names the file yet, so only its uploader gets an address for it.
  expect([await sees(ann), await sees(ben)]).toEqual([true, false]);
  // The body names the file as uploader, hyphen, file id and extension, the form that
  // rememberFiles looks for. Storing this line is what opens the file to Ben.
  await send(ann, ben, `Look\n\u2063${ann.id}-${file}.jpg:3`);
  expect([await sees(ben), await sees(cara)]).toEqual([true, false]);
  await ben.rpc("block_person", { p_user: ann.id });
  expect(await sees(ben)).toBe(false);
});

it("carries a call's signals between friends, and remembers what rings", async () => {
  const { backend, ann, ben } = await madeBackend();
  const told: (readonly [string, string, unknown])[] = [];
  // Bound to its object because it is called on its own below. The replacement notes each signal
  // and still passes it on.
  const tell = backend.realtime.tell.bind(backend.realtime);
  backend.realtime.tell = (topic, event, payload) => {
    told.push([topic, event, payload]);
    tell(topic, event, payload);
  };
  const p_call_id = `0a0a0a0a0a0a-${Date.now().toString(36)}-abcdefghijkl`;
  const signal = async (who: MadePerson, to: MadePerson, p_event: string, p_payload: object | null = null) =>
    (await who.rpc("call_signal", { p_to: to.id, p_call_id, p_event, p_payload })).body;
  expect(await signal(ann, ben, "ring")).toMatchObject({ refused: { why: expect.any(String) } });
  // Written straight into the table, since the steps of making friends are not the matter here.
  backend.perform(({ db }) =>
    db.run("INSERT INTO friendships (requester_id, addressee_id, status) VALUES (:ann, :ben, 'accepted')", {
      ann: ann.id,
      ben: ben.id,
    }),
  );
  // The second ring is accepted too but not passed on: the list below has a single ring for Ben.
  for (const _ of [1, 2]) expect(await signal(ann, ben, "ring")).toBeNull();
  expect((await ben.rpc("call_rings_open")).body).toEqual([{ call_id: p_call_id, from: ann.id, name: "Ann" }]);
  await signal(ben, ann, "accept", { device: "0b0b0b0b0b0b" });
  await signal(ann, ben, "offer", { sdp: "…" });
  await signal(ben, ann, "hangup");
  expect((await ben.rpc("call_rings_open")).body).toEqual([]);
  // Accepting also sends "taken" to Ben's own topic, and hanging up reaches both sides. The offer
  // goes to the other one alone.
  expect(told.map(([topic, event]) => `${topic.endsWith(ann.id) ? "ann" : "ben"} ${event}`)).toEqual([
    "ben ring",
    "ann accept",
    "ben taken",
    "ben offer",
    "ann hangup",
    "ben hangup",
  ]);
  // A call that was hung up cannot ring again under its old id.
  expect(await signal(ann, ben, "ring")).toMatchObject({ refused: {} });
});

it("carries nothing of a call after a block but that it is over", async () => {
  const { backend, ann, ben } = await madeBackend();
  await ann.rpc("claim_boat", seat);
  await ben.rpc("claim_boat", { ...seat, p_device: "0b0b0b0b0b0b", p_captain: false });
  const told: string[] = [];
  // Replaces the sending altogether and notes only what goes to Ben, so signals to Ann do not
  // disturb the count.
  backend.realtime.tell = (topic, event) => void (topic === `calls-${ben.id}` && told.push(event));
  const p_call_id = `0a0a0a0a0a0a-${Date.now().toString(36)}-abcdefghijkl`;
  const signal = (p_event: string) => ann.rpc("call_signal", { p_to: ben.id, p_call_id, p_event, p_payload: null });
  await signal("ring");
  await ben.rpc("block_person", { p_user: ann.id });
  expect((await ben.rpc("call_rings_open")).body).toEqual([]);
  await signal("offer");
  await signal("cancel");
  // The offer after the block is dropped, but the cancel arrives, so that a phone already ringing
  // can stop.
  expect(told).toEqual(["ring", "cancel"]);
});

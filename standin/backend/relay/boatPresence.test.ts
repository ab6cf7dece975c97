/*
 * Checks who hears whom on a boat's topic and on her live links, over real WebSockets to the
 * backend's relay. Procedure calls change the rights while the connections stay open, and the
 * tests then look at which frames still arrive. Since silence cannot be waited for, a later
 * message or a pong marks the point by which an unwanted one would have come.
 */
import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { WebSocket } from "ws";
import { fromB64url, fromUtf8 } from "../../../src/bytes.ts";
import {
  data,
  fromBody,
  hello,
  join,
  KIND,
  PING,
  presence,
  type ServerFrame,
  serverFrame,
} from "../../../src/watch/crew/transport/relayMessages.ts";
import { type MadeBackend, type MadePerson, madeBackend, madePerson } from "../../../test/made/madeBackend.ts";

/**
 * The captain's claim of the boat; other devices spread it and change what differs.
 */
const seat = {
  p_vessel: "v1",
  p_device: "0a0a0a0a0a0a",
  p_name: "Wild Duck",
  p_proof: "1".repeat(64),
  p_captain: true,
};

/**
 * Greets the relay with the person's token and gathers the frames in order. `payloads` and `shown`
 * read the data and the presence out of them.
 */
async function connect({ backend }: MadeBackend, { token }: MadePerson) {
  const socket = new WebSocket(`${backend.origin.replace("http", "ws")}/v1`);
  const heard: (ServerFrame | null)[] = [];
  socket.on("message", (bytes: Buffer) => heard.push(serverFrame(bytes)));
  await new Promise((resolve) => socket.on("open", resolve));
  socket.send(hello(token));
  const hears = (type: string) => expect.poll(() => heard.map((frame) => frame?.type)).toContain(type);
  const payloads = () => heard.flatMap((frame) => (frame?.type === "data" ? [fromBody(frame.payload)] : []));
  const shown = () => heard.flatMap((frame) => (frame?.type === "pres" ? [fromUtf8(frame.blob)] : []));
  return { socket, heard, hears, payloads, shown };
}

/**
 * Gets a fresh ticket from the backend and makes the message that joins with it. With `watches`
 * the device is also told who is there.
 */
const onBoat = async ({ rpc }: MadePerson, watches = false) =>
  join(1, KIND.TICKET, fromB64url((await rpc("relay_ticket", { p_topic: "boat-v1" })).body), watches);
/**
 * A live link's topic is joined with the hash of its token, not with the token itself.
 */
const hashOf = (token: string) => createHash("sha256").update(token).digest();

test("a device on the boat's topic keeps her live and hears who wants to join; a live link's holder cannot feign her", async () => {
  // The test moves this clock on by 15 minutes in all, so the sign-in is given a whole day.
  let now = Date.now();
  const made = await madeBackend({ now: () => now, tokenLifeS: 86_400 });
  const { backend, ann, ben } = made;
  await ann.rpc("claim_boat", seat);
  const { p_vessel, p_device } = seat;
  const fix = { tier: 2, lon: -30, lat: 46.8, heading: null, speed: 0, fixed_at: new Date(now).toISOString() };
  await ann.rpc("boat_live_save", { p_vessel, p_device, p_publish: fix, p_meta: null });

  const hers = await connect(made, ann);
  hers.socket.send(await onBoat(ann));
  await hers.hears("joined");
  const ask = async (who = ann) =>
    (await who.rpc("request_crew_join", { p_vessel, p_device: "0b0b0b0b0b0b", p_key: "k".repeat(87) })).body;
  // Being on the topic is not enough: until the device says that it listens, a wish to join finds
  // nobody.
  expect(await ask()).toBe("offline");
  hers.socket.send(presence(1, '{"listening":true}'));
  // Presence gets no answer to its sender, so the backend's own view is polled.
  await expect.poll(() => backend.relay.aboard("v1").isListening).toBe(true);
  // Ben has no seat on this boat and learns no more than before, although she is listening now.
  expect([await ask(), await ask(ben)]).toEqual(["sent", "offline"]);

  // At rest she saves nothing for hours.
  now += 540_000;
  // Nine minutes after her last saved place she still counts as live, with her device on the
  // topic.
  expect((await ann.rpc("boat_sharing", { p_vessel })).body.live).toBe(true);

  const { token } = (await ann.rpc("live_share_create", { p_vessel, p_start: null, p_from: "all", p_since: null }))
    .body;
  const his = await connect(made, ben);
  // Topics are numbered for each connection: the link is 1 on his and 2 on hers, where the boat's
  // topic came first.
  for (const { socket } of [his, hers]) socket.send(join(2, KIND.PUBLIC, hashOf(token)));
  await his.hears("joined");
  his.socket.send(data(1, "feigned"));
  // Her join need not be awaited, as one connection's messages are taken in order; his was, or he
  // could miss this.
  hers.socket.send(data(2, "here"));
  await his.hears("data");
  // Covers both his feigned message and her own, which does not come back to her.
  expect(hers.heard.map((frame) => frame?.type)).not.toContain("data");
  hers.socket.close();
  await expect.poll(() => backend.relay.aboard("v1").devices).toBe(0);
  // Now 900 s have gone by since the saved place and no device is aboard, so she is live no
  // longer.
  now += 360_000;
  expect((await ann.rpc("boat_sharing", { p_vessel })).body.live).toBe(false);
  his.socket.close();
});

const NEW = "2".repeat(64);

// Each row ends Ben's place aboard in another way, by the captain's doing or his own; the test
// below is the same for all four.
test.each<[string, (ann: MadePerson, ben: MadePerson) => Promise<unknown>]>([
  ["is taken off the crew", (ann) => ann.rpc("claim_boat", { ...seat, p_proof: NEW })],
  [
    "was aboard when she was sold",
    (ann) => ann.rpc("vessel_hand_over", { p_vessel: "v1", p_to: "cara@boats.example" }),
  ],
  ["leaves her", (_, ben) => ben.rpc("release_boat", { p_vessel: "v1", p_device: "0b0b0b0b0b0b" })],
  ["deletes the account", (_, ben) => ben.rpc("delete_my_account")],
])("on the boat's topic nobody hears or sees who %s, nor the other way round", async (_, end) => {
  const made = await madeBackend();
  const { backend, ann, ben } = made;
  const cara = await madePerson(backend, "Cara");
  const hersAboard = { ...seat, p_device: "0c0c0c0c0c0c", p_captain: false };
  await ann.rpc("claim_boat", seat);
  await ben.rpc("claim_boat", { ...seat, p_device: "0b0b0b0b0b0b", p_captain: false });
  await cara.rpc("claim_boat", hersAboard);
  const [hers, his] = [await connect(made, cara), await connect(made, ben)];
  hers.socket.send(await onBoat(cara, true));
  his.socket.send(await onBoat(ben, true));
  for (const { hears } of [hers, his]) await hears("joined");
  hers.socket.send(data(1, "here"));
  his.socket.send(data(1, "and here"));
  his.socket.send(presence(1, '{"ben":1}'));
  // Both must have heard each other before the change, or their silence after it would prove
  // nothing.
  await expect
    .poll(() => [his.payloads(), hers.payloads(), hers.shown()])
    .toEqual([["here"], ["and here"], ['{"ben":1}']]);

  await end(ann, ben);
  // She goes on aboard, with the new key where there is one.
  await cara.rpc("claim_boat", { ...hersAboard, p_proof: NEW });
  his.socket.send(data(1, "still here"));
  his.socket.send(presence(1, '{"ben":2}'));
  hers.socket.send(data(1, "now there"));
  hers.socket.send(presence(1, '{"cara":1}'));
  // Each connection takes its messages in turn.
  for (const { socket, hears } of [his, hers]) {
    // The pong comes after whatever was sent before the ping has been dealt with.
    socket.send(PING);
    await hears("pong");
  }
  // Nothing is added after the change but the empty presence, by which Cara is told that Ben is
  // gone.
  expect([his.payloads(), his.shown(), hers.payloads(), hers.shown()]).toEqual([
    ...[["here"], [], ["and here"], ['{"ben":1}', ""]],
  ]);
  for (const { socket } of [hers, his]) socket.close();
});

test("once a live link is cancelled the relay passes nothing on to who follows her by it", async () => {
  const made = await madeBackend();
  const { ann, ben } = made;
  await ann.rpc("claim_boat", seat);
  const create = async () =>
    (await ann.rpc("live_share_create", { p_vessel: "v1", p_start: null, p_from: "all", p_since: null })).body;
  const [cancelled, kept] = [await create(), await create()];
  const [hers, his] = [await connect(made, ann), await connect(made, ben)];
  for (const { token } of [cancelled, kept]) {
    for (const { socket } of [his, hers]) socket.send(join(1, KIND.PUBLIC, hashOf(token)));
  }
  // Waits for two joins on each side, so that 1 is the cancelled link and 2 the kept one for both.
  const joined = () => [his, hers].map(({ heard }) => heard.filter((frame) => frame?.type === "joined").length);
  await expect.poll(joined).toEqual([2, 2]);
  hers.socket.send(data(1, "here"));
  await expect.poll(his.payloads).toEqual(["here"]);
  await ann.rpc("live_share_revoke", { p_id: cancelled.id });
  hers.socket.send(data(1, "now there"));
  // Sent after the one that must be dropped and on the same connection: once this has arrived, the
  // other would have too.
  hers.socket.send(data(2, "by the other link"));
  await expect.poll(his.payloads).toEqual(["here", "by the other link"]);
  for (const { socket } of [hers, his]) socket.close();
});

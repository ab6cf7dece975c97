/*
 * Checks the live topics from both ends. The first test opens real WebSockets for two accounts and
 * follows a message from one to the other; the second puts the application's own inbox in the
 * place of the sockets, to see that it accepts what the backend tells. Both need boats claimed and
 * a flotilla made by procedure calls first, since the right to a topic comes from there.
 */
import { expect, it } from "vitest";
import { WebSocket } from "ws";
import { recordOf } from "../../src/json.ts";
import { AccountInbox } from "../../src/watch/crew/account/accountInbox.ts";
import { type MadePerson, madeBackend } from "../../test/made/madeBackend.ts";

it("passes what one boat of a flotilla says to the others, and to nobody else", async () => {
  const { backend, ann, ben } = await madeBackend();
  const boat = { p_device: "0a0a0a0a0a0a", p_proof: "1".repeat(64), p_captain: true };
  await ann.rpc("claim_boat", { ...boat, p_vessel: "v1", p_name: "Wild Duck" });
  await ben.rpc("claim_boat", { ...boat, p_vessel: "v2", p_name: "Gannet" });
  const id = (await ann.rpc("flotilla_create", { p_id: crypto.randomUUID(), p_name: "Summer" })).body;
  const topic = `realtime:flotilla-${id}`;
  // Opens a socket for one person and gathers all that it hears, in order.
  const connect = async ({ token }: MadePerson) => {
    const address = `${backend.origin.replace("http", "ws")}/realtime/v1/websocket?apikey=${backend.accounts.key}`;
    const socket = new WebSocket(address);
    const heard: unknown[][] = [];
    socket.on("message", (data) => heard.push(JSON.parse(String(data))));
    await new Promise((resolve) => socket.on("open", resolve));
    // Counts the frames before asking, so that an earlier answer is not taken for this one. The
    // status stands in the payload, the fifth item of the last frame.
    const join = async () => {
      const before = heard.length;
      socket.send(JSON.stringify(["1", "1", topic, "phx_join", { config: {}, access_token: token }]));
      await expect.poll(() => heard.length).toBeGreaterThan(before);
      return recordOf(heard.at(-1)?.[4]).status;
    };
    const say = (payload: unknown) =>
      socket.send(JSON.stringify(["1", "2", topic, "broadcast", { type: "broadcast", event: "call", payload }]));
    return { socket, heard, join, say };
  };
  const [hers, his] = [await connect(ann), await connect(ben)];
  expect([await hers.join(), await his.join()]).toEqual(["ok", "error"]);
  // He has not joined the topic, so this must reach nobody; the count of her frames at the end
  // shows it.
  his.say("let me in");
  await ben.rpc("flotilla_join", { p_code: id });
  // The right is asked at each join, so the same socket gets in once he belongs to the flotilla.
  expect(await his.join()).toBe("ok");
  hers.say({ v: 1, x: "sealed" });
  await expect
    .poll(() => his.heard.at(-1))
    .toEqual([null, null, topic, "broadcast", { event: "call", payload: { v: 1, x: "sealed" } }]);
  // Her one frame is the answer to her join: neither his early words nor her own came to her.
  expect(hers.heard).toHaveLength(1);
  for (const { socket } of [hers, his]) socket.close();
});

it("tells a flotilla's new owner of it, in a way that devices take", async () => {
  const { backend, ann, ben } = await madeBackend();
  const boat = { p_device: "0a0a0a0a0a0a", p_proof: "1".repeat(64), p_captain: true };
  await ann.rpc("claim_boat", { ...boat, p_vessel: "v1", p_name: "Wild Duck" });
  await ben.rpc("claim_boat", { ...boat, p_vessel: "v2", p_name: "Gannet" });
  const id = (await ann.rpc("flotilla_create", { p_id: crypto.randomUUID(), p_name: "Summer" })).body;
  await ben.rpc("flotilla_join", { p_code: id });
  const inbox = new AccountInbox();
  // Takes the place of the real `tell`, so that no socket is needed; what goes to other topics is
  // dropped.
  backend.realtime.tell = (topic, event, payload) => {
    if (topic === `inbox-${ben.id}` && event === "delta") inbox.receive(payload, 100);
  };
  await ann.rpc("flotilla_transfer", { p_id: id, p_captain: ben.id });
  // Exactly one frame must have come through, of which just these two fields are compared.
  expect(inbox.take()?.frames).toMatchObject([{ family: "records", stream: "flotillas" }]);
});

import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { WebSocket } from "ws";
import { fromB64url } from "../../../src/bytes.ts";
import {
  data,
  hello,
  join,
  KIND,
  presence,
  type ServerFrame,
  serverFrame,
} from "../../../src/watch/crew/transport/relayMessages.ts";
import { type MadePerson, madeBackend } from "../../../test/made/madeBackend.ts";

const seat = {
  p_vessel: "v1",
  p_device: "0a0a0a0a0a0a",
  p_name: "Wild Duck",
  p_proof: "1".repeat(64),
  p_captain: true,
};

test("a device on the boat's topic keeps her live and hears who wants to join; a live link's holder cannot feign her", async () => {
  let now = Date.now();
  const { backend, ann, ben } = await madeBackend({ now: () => now, tokenLifeS: 86_400 });
  const connect = async ({ token }: MadePerson) => {
    const socket = new WebSocket(`${backend.origin.replace("http", "ws")}/v1`);
    const heard: (ServerFrame | null)[] = [];
    socket.on("message", (bytes: Buffer) => heard.push(serverFrame(bytes)));
    await new Promise((resolve) => socket.on("open", resolve));
    socket.send(hello(token));
    const hears = (type: string) => expect.poll(() => heard.map((frame) => frame?.type)).toContain(type);
    return { socket, heard, hears };
  };
  await ann.rpc("claim_boat", seat);
  const { p_vessel, p_device } = seat;
  const fix = { tier: 2, lon: -30, lat: 46.8, heading: null, speed: 0, fixed_at: new Date(now).toISOString() };
  await ann.rpc("boat_live_save", { p_vessel, p_device, p_publish: fix, p_meta: null });

  const hers = await connect(ann);
  const ticket = (await ann.rpc("relay_ticket", { p_topic: "boat-v1" })).body;
  hers.socket.send(join(1, KIND.TICKET, fromB64url(ticket)));
  await hers.hears("joined");
  const ask = async (who = ann) =>
    (await who.rpc("request_crew_join", { p_vessel, p_device: "0b0b0b0b0b0b", p_key: "k".repeat(87) })).body;
  expect(await ask()).toBe("offline");
  hers.socket.send(presence(1, '{"listening":true}'));
  await expect.poll(() => backend.relay.aboard("v1").isListening).toBe(true);
  expect([await ask(), await ask(ben)]).toEqual(["sent", "offline"]);

  // At rest she saves nothing for hours.
  now += 540_000;
  expect((await ann.rpc("boat_sharing", { p_vessel })).body.live).toBe(true);

  const { token } = (await ann.rpc("live_share_create", { p_vessel, p_start: null, p_from: "all", p_since: null }))
    .body;
  const hash = createHash("sha256").update(token).digest();
  const his = await connect(ben);
  for (const { socket } of [his, hers]) socket.send(join(2, KIND.PUBLIC, hash));
  await his.hears("joined");
  his.socket.send(data(1, "feigned"));
  hers.socket.send(data(2, "here"));
  await his.hears("data");
  expect(hers.heard.map((frame) => frame?.type)).not.toContain("data");
  hers.socket.close();
  await expect.poll(() => backend.relay.aboard("v1").devices).toBe(0);
  now += 360_000;
  expect((await ann.rpc("boat_sharing", { p_vessel })).body.live).toBe(false);
  his.socket.close();
});

/*
 * Tries the network search on real sockets of this computer: TCP servers that speak first, a
 * sender of UDP beacons and the system's name look-up. The search gets one made link, so what it
 * names does not hang on the computer's own network cards. Servers are gathered as they are made
 * and closed after each test.
 */
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { createServer, type Server } from "node:net";
import { afterEach, expect, it } from "vitest";
import { HERE, listen } from "../standin/localServer.ts";
import { BEACON_GROUP, BEACON_PORT, plotterSearchIo, READ_MAX } from "./plotterNetwork.ts";

const LINK = { iface: "eth0", ip: HERE, prefix: 24, mac: "aa" };
const search = plotterSearchIo(() => [LINK]);

const servers: Server[] = [];
afterEach(() => {
  for (const server of servers.splice(0)) server.close();
});

/** Answers its port. */
function server(says: string): Promise<number> {
  // The probe may cut the connection while much is still being written; without a handler that
  // error would end the process.
  const made = createServer((socket) => socket.on("error", () => {}).write(says, "latin1"));
  servers.push(made);
  return listen(made);
}

it("sweeps hosts and ports, and reads what answers by itself", async () => {
  // The last character is the single byte B0, which is not valid UTF-8 by itself, so it survives
  // only a latin1 reading.
  const talker = await server("$GPRMC\xb0");
  const silent = await server("");
  const endless = await server("x".repeat(200_000));
  const options = { hosts: [HERE], connectTimeoutMs: 500, readMs: 300, concurrency: 3 };
  const began = performance.now();
  // Port 1 refuses and 70,000 is out of range, so neither is listed. The endless one comes first
  // because it is cut off past READ_MAX, while the others wait out their 300 ms.
  const answers = await search.sweep({ ...options, ports: [endless, 1, talker, 70_000, silent] });
  expect(answers).toEqual({
    answered: [
      { host: HERE, port: endless, text: expect.stringMatching(/^x+$/) },
      { host: HERE, port: talker, text: "$GPRMC\xb0" },
      { host: HERE, port: silent, text: "" },
    ],
  });
  const [first] = (answers as { answered: { text: string }[] }).answered;
  expect(first?.text.length).toBeGreaterThan(READ_MAX);
  expect(performance.now() - began).toBeLessThan(1000);
  // With a concurrency of 0 no worker starts, so nothing is probed.
  expect(await search.sweep({ ...options, ports: [talker], concurrency: 0 })).toEqual({ answered: [] });
});

it("hears the beacons of plotters", async () => {
  const heard = search.listenBeacons(500);
  const sender = createSocket("udp4").bind(0, HERE);
  await once(sender, "listening");
  sender.setMulticastInterface(HERE);
  // Sent again and again, as a datagram sent before the group is joined is lost.
  const sending = setInterval(() => sender.send("plotter é", BEACON_PORT, BEACON_GROUP), 50);
  const { datagrams } = (await heard) as { datagrams: string[] };
  clearInterval(sending);
  sender.close();
  expect(new Set(datagrams)).toEqual(new Set(["plotter é"]));
});

it("names its network, and lets a failed look-up tell its own reason", async () => {
  expect(search.lanLink()).toEqual({ ip: HERE, prefix: 24, network: "eth0|127.0.0.1/24|aa" });
  expect(plotterSearchIo(() => []).lanLink()).toEqual({});
  expect(await search.resolveHost("localhost")).toEqual({ address: HERE });
  await expect(search.resolveHost("plotter.invalid")).rejects.toMatchObject({ code: expect.any(String) });
});

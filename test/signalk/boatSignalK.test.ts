// The built background service on a real Signal K server: the watch reads it, and finds it again after a crash.
import { createSocket } from "node:dgram";
import { afterAll, beforeAll, expect, test } from "vitest";
import { distanceM } from "../../src/geo.ts";
import { freePort } from "../../standin/localServer.ts";
import { builtScript } from "../made/builtScript.ts";
import { busSentences, gpsSentences } from "../made/madeBoat.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { RunningService, until } from "../service/runningService.ts";
import { installServer, RealSignalKServer } from "./realSignalKServer.ts";

/** Where the server's recorded data was taken. */
const HELSINKI = { lat: 59.7, lon: 24.7 };

let service: RunningService;
let server: RealSignalKServer | undefined;
beforeAll(async () => {
  await installServer();
  service = new RunningService(await builtScript("service"), madeFolder());
}, 300_000);
afterAll(async () => {
  await server?.kill();
  await service.quit();
});

const linkStates = () => service.events.filter(({ name }) => name === "state").map(({ data }) => data.state);

/** The watch knows where the boat is, by a position that it heard since then. */
async function positionSince(start: number): Promise<void> {
  const isThere = () => {
    const { position } = service.state?.instruments ?? {};
    return position?.talker === "SK" && position.time > start && distanceM(position, HELSINKI) < 50_000;
  };
  await until(isThere, "the boat's position", 50_000);
}

test("the position comes, and after a crash of the server it comes back by itself", { timeout: 120_000 }, async () => {
  const port = await freePort();
  server = new RealSignalKServer(port);
  const streamUrl = `ws://127.0.0.1:${port}/signalk/v1/stream`;
  await service.call("nmea.configure", { enabled: true, mode: "signalk", host: "127.0.0.1", port, streamUrl });
  await positionSince(Date.now());
  // The recording's stamps are years old, yet its values count as read now.
  expect(Math.abs((service.state?.instruments?.position?.time ?? 0) - Date.now())).toBeLessThan(5000);
  expect(linkStates().at(-1)).toBe("connected");
  service.command("ais.picture", { on: true });
  const vessels = () => service.state?.localAis?.targets ?? [];
  await until(() => vessels().some(({ name, lat }) => name && lat), "a vessel", 20_000);

  await server.kill();
  await until(() => linkStates().at(-1) === "disconnected", "the loss of the server");
  server = new RealSignalKServer(port);
  await positionSince(Date.now());
  expect(linkStates().at(-1)).toBe("connected");
});

test("a server whose clock is 5 s fast costs neither position, speed nor depth", { timeout: 120_000 }, async () => {
  await server?.kill();
  const lacking = () => {
    const { position, motion, depth } = service.state?.instruments ?? {};
    return [position, motion, depth].filter((reading) => reading === undefined).length;
  };
  await until(() => lacking() === 3, "the end of the earlier server's readings", 60_000);
  const [port, udpPort] = [await freePort(), await freePort()];
  server = new RealSignalKServer(port, { clockAheadMs: 5000, udpPort });
  const boat = createSocket("udp4");
  const here = { ...HELSINKI, speedMps: 3, courseDeg: 90, headingDeg: 90 };
  const speaking = setInterval(() => {
    const now = Date.now();
    const sentences = [gpsSentences.rmc(here, now), gpsSentences.vtg(here), busSentences.dpt(9)];
    for (const text of sentences) boat.send(`${text}\r\n`, udpPort, "127.0.0.1");
  }, 500);
  const streamUrl = `ws://127.0.0.1:${port}/signalk/v1/stream`;
  await service.call("nmea.configure", { enabled: true, mode: "signalk", host: "127.0.0.1", port, streamUrl });
  await until(() => lacking() === 0, "position, speed and depth", 50_000);
  // A busy machine may hold the sentences up for a moment; a clock taken for the truth costs a reading most of the time.
  let lackingLooks = 0;
  for (let i = 0; i < 50; i += 1) {
    await new Promise((resolve) => setTimeout(resolve, 200));
    if (lacking() > 0) lackingLooks += 1;
  }
  expect(lackingLooks).toBeLessThan(15);
  clearInterval(speaking);
  boat.close();
});

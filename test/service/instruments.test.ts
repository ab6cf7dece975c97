// The built background service hears the sample boat, over each way that it can, and finds her on the network.
import { once } from "node:events";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type WebSocket, WebSocketServer } from "ws";
import { distanceM } from "../../src/geo.ts";
import { SampleBoat } from "../../standin/boat/sampleBoat.ts";
import { OBJECTS } from "../../standin/data/area.ts";
import { freePort } from "../../standin/localServer.ts";
import { builtScript } from "../made/builtScript.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { RunningService, until } from "./runningService.ts";

let script: string;
let service: RunningService;
/**
 * The Signal K test replaces the boat, and the closing step must close whichever one is there
 * last.
 */
let boat: SampleBoat;

beforeAll(async () => {
  script = await builtScript("service");
  service = new RunningService(script, madeFolder());
  boat = await SampleBoat.start();
}, 60_000);
afterAll(async () => {
  await service.quit();
  await boat.close();
});

/**
 * This is the whole history since the service started, across tests. Only the first test can
 * compare the full list; later ones look at the last entry.
 */
const states = () => service.events.filter(({ name }) => name === "state").map(({ data }) => data.state);
const position = () => service.state?.localInstruments?.position;
const isHeard = () => {
  const here = position();
  // The boat counts as heard within 60 m of the west bay; no position at all counts as not heard.
  return here !== undefined && distanceM(here, OBJECTS.westBay) < 60;
};

test("sentences over TCP reach the watch", async () => {
  const { port } = boat.sentences;
  await service.call("nmea.configure", { enabled: true, mode: "tcp", host: "127.0.0.1", port });
  await until(isHeard, "her position");
  expect(states()).toEqual(["connecting", "connected"]);
  const options = { hosts: ["127.0.0.1"], ports: [port], connectTimeoutMs: 500, readMs: 1500, concurrency: 1 };
  const found = { host: "127.0.0.1", port, text: expect.stringMatching(/^\$GPRMC/) };
  // The sweep tries the boat's port while the watch is still connected to it, so the boat must
  // serve both.
  expect(await service.call("nmea.sweep", options)).toEqual({ answered: [found] });
  await service.call("nmea.configure", { enabled: false });
  expect(states().at(-1)).toBe("off");
  // The state is off before the boat has noticed the hang-up. The next test counts her connections
  // and needs to begin at zero.
  await until(() => boat.sentences.clientCount === 0, "the end of the connection");
});

test("a service that was killed connects again before any page tells it where", async () => {
  // Both services of this test get this same folder, and nothing but the folder can tell the
  // second one where to connect.
  const dir = join(madeFolder(), "watch-core");
  const first = new RunningService(script, dir);
  await first.call("nmea.configure", { enabled: true, mode: "tcp", host: "127.0.0.1", port: boat.sentences.port });
  await until(() => boat.sentences.clientCount === 1, "the connection");
  await first.crash();
  // Without this wait the connection of the killed service could still be counted, and would pass
  // for the new one.
  await until(() => boat.sentences.clientCount === 0, "its end");
  const next = new RunningService(script, dir);
  await until(() => boat.sentences.clientCount === 1, "the connection again");
  await next.quit();
});

test("her Signal K server reaches the watch, and is found again after it was gone", async () => {
  const port = boat.signalK.port;
  const streamUrl = `ws://127.0.0.1:${port}/signalk/v1/stream`;
  await service.call("nmea.configure", { enabled: true, mode: "signalk", host: "127.0.0.1", port, streamUrl });
  await until(() => states().at(-1) === "connected", "the server");
  // The talker is checked too, because a position kept from the TCP sentences would lie in the
  // same bay.
  await until(() => position()?.talker === "SK" && isHeard(), "her position");
  await boat.close();
  await until(() => states().at(-1) === "disconnected", "the loss of the server");
  // The new boat takes the old port, since the service isn't configured again and must find her by
  // itself where she was.
  boat = await SampleBoat.start({ signalK: { port } });
  await until(() => states().at(-1) === "connected", "the server again", 15_000);
});

test("in a flood of readings the window is answered at once", async () => {
  const port = await freePort();
  const server = new WebSocketServer({ host: "127.0.0.1", port });
  // The listener stands before the service is told to connect, as the connection may come before
  // the call is answered.
  const opened = once(server, "connection");
  await service.call("nmea.configure", {
    ...{ enabled: true, mode: "signalk", host: "127.0.0.1", port },
    streamUrl: `ws://127.0.0.1:${port}/`,
  });
  const [socket] = (await opened) as [WebSocket];
  const told = (value: number) => {
    const updates = [{ values: [{ path: "environment.wind.speedApparent", value }] }];
    return JSON.stringify({ context: "vessels.self", updates });
  };
  // The values climb from 0 to 14.999 m/s, which is about 29.2 knots. Only the last 80 or so
  // exceed 29, so the wait below ends only when the flood is nearly worked off.
  for (let i = 0; i < 15_000; i += 1) socket.send(told(i / 1000));
  // The command is sent behind the whole flood, and its draft must show in the state within the
  // same five seconds.
  service.command("speech.configure", { draftM: 1.25 });
  const windKt = () => service.state?.localInstruments?.apparentWind?.speedKt ?? 0;
  // Each in a step of its own took ten seconds.
  await until(() => service.state?.observationBoat?.draft === 1.25 && windKt() > 29, "the answer and the last", 5000);
  server.close();
});

test("a message of the server that is longer than any that the watch reads costs nothing", async () => {
  const port = await freePort();
  const server = new WebSocketServer({ host: "127.0.0.1", port });
  let connections = 0;
  let sender: NodeJS.Timeout | undefined;
  server.on("connection", (socket) => {
    connections += 1;
    const say = (values: object[]) => {
      const updates = [{ $source: "gps.1", timestamp: new Date().toISOString(), values }];
      socket.send(JSON.stringify({ context: "vessels.self", updates }));
    };
    // The long message goes first on each connection and the positions follow on the same socket.
    // A service that hung up over it would have to connect again, and the count would rise above
    // one.
    say([{ path: "notifications.long", value: "x".repeat(80_000) }]);
    // A second connection would otherwise leave the first timer running beside its own. On the
    // first connection there is no timer yet, and clearing undefined does nothing.
    clearInterval(sender);
    sender = setInterval(() => say([{ path: "navigation.position", value: { latitude: 12, longitude: 34 } }]), 200);
  });
  const streamUrl = `ws://127.0.0.1:${port}/signalk/v1/stream`;
  await service.call("nmea.configure", { enabled: true, mode: "signalk", host: "127.0.0.1", port, streamUrl });
  await until(() => position()?.lat === 12, "the position");
  // The position alone would not prove enough, since it could also arrive after a reconnection.
  expect(connections).toBe(1);
  clearInterval(sender);
  for (const client of server.clients) client.terminate();
  server.close();
});

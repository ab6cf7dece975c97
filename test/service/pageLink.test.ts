// The page's connection to the instruments, through the built background service and over real sockets.
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, test, vi } from "vitest";
import type { ServiceBridge } from "../../page/core/serviceBridge.ts";
import { serviceInstruments } from "../../page/core/serviceInstruments.ts";
import { InstrumentHost } from "../../page/model/instruments/instrumentHost.ts";
import { InstrumentLink } from "../../page/model/instruments/instrumentLink.ts";
import { PageSettings } from "../../page/model/pageSettings.ts";
import { SampleBoat } from "../../standin/boat/sampleBoat.ts";
import { freePort } from "../../standin/localServer.ts";
import { builtScript } from "../made/builtScript.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { installServer, RealSignalKServer } from "../signalk/realSignalKServer.ts";
import { RunningService, until } from "./runningService.ts";

// Vitest lifts this mock above the imports, so the page's modules load with an alarm log that
// writes nothing.
vi.mock("../../storage/alarmLog/alarmLog.ts", () => ({ logAlarmRow: () => {} }));
vi.stubGlobal("window", {});
vi.stubGlobal("navigator", { userAgent: "" });
vi.stubGlobal("document", { visibilityState: "visible" });

const HOST = "127.0.0.1";
const dir = join(madeFolder(), "watch-core");
let script = "";
/**
 * Replaced by a new process in the crash test. The bridge is therefore given a function that looks
 * it up, not the object itself.
 */
let service: RunningService;
let boat: SampleBoat;

/** What the page's own port does, over this test's. */
function bridgeTo(running: () => RunningService): Pick<ServiceBridge, "call" | "onEvent"> {
  return {
    call: (method, args = null) => running().call(method, args as object),
    onEvent: (name, hear) => {
      // Each subscription keeps the process it reads from and how many of that process's events it
      // has handed on. It starts at 0, so events from before the subscription are heard too.
      let [from, at] = [running(), 0];
      const timer = setInterval(() => {
        // A new process has an event list of its own, so the count goes back to 0. Listeners for
        // "restarted" hear of the change from here, not from the service.
        if (running() !== from) {
          [from, at] = [running(), 0];
          if (name === "restarted") hear({});
        }
        for (const event of from.events.slice(at)) if (event.name === name) hear({ ...event.data });
        at = from.events.length;
      }, 10);
      return () => clearInterval(timer);
    },
  };
}

const texts = new Map<string, string>();
const settings = new PageSettings({
  texts: { getItem: (key) => texts.get(key) ?? null, setItem: (key, text) => void texts.set(key, text) },
});
let link: InstrumentLink;

function connect(changes: object): void {
  // The changes come last, so they replace even the host, as the empty address in the first test
  // does. Without stored settings nothing is connected.
  if (settings.nmea) link.connect({ ...settings.nmea, enabled: true, host: HOST, ...changes });
}

beforeAll(async () => {
  script = await builtScript("service");
  service = new RunningService(script, dir);
  boat = await SampleBoat.start({ sentences: { udpPort: await freePort() } });
  const bridge = serviceInstruments(bridgeTo(() => service) as ServiceBridge);
  const host = new InstrumentHost({ bridge, canScanSubnet: true, accessPollMs: 50, lookAgainMs: 500 });
  link = new InstrumentLink({ host, settings, core: { where: "service", command: () => {}, watchState: undefined } });
}, 60_000);
afterEach(() => link.search.schedule.clear());
afterAll(async () => {
  await service.quit();
  await boat.close();
});

const position = () => service.state?.localInstruments?.position;
/**
 * The line is polled, so other texts may pass in between. One that already stands there is
 * accepted at once, so two expectations in a row must differ to prove anything.
 */
const says = (line: string, withinMs = 20_000) =>
  until(() => link.line === line, `"${line}", not "${link.line}"`, withinMs);

test("a plotter: no address, a wrong one, the right one, and its cable out", { timeout: 60_000 }, async () => {
  connect({ mode: "tcp", host: "" });
  await says("Off: no plotter address");
  connect({ mode: "tcp", port: await freePort() });
  await says("The plotter refused the connection; check the port");
  // The top-level name "invalid" is reserved and never resolves, so this fails at the name lookup
  // and not at the connection.
  connect({ mode: "tcp", host: "no-such-boat.invalid" });
  await says("That address is not on this network");
  connect({ mode: "signalk", port: await freePort() });
  await says("Disconnected: the Signal K server can’t be reached");
  const { port } = boat.sentences;
  connect({ mode: "tcp", port });
  await says(`Connected · NMEA TCP ${HOST}:${port}`);
  await until(() => position() !== undefined, "her position");
  // Silence shows only by waiting, hence 40 seconds instead of the usual 20. Afterwards the link
  // has to recover without another call of connect.
  boat.isSilent = true;
  await says("Disconnected: nothing is coming from the plotter", 40_000);
  boat.isSilent = false;
  await says(`Connected · NMEA TCP ${HOST}:${port}`);
});

test("a gateway that sends to everybody: another port, and the right one", { timeout: 60_000 }, async () => {
  const port = boat.sentences.udpPort as number;
  // Nobody can refuse a UDP listener: on a port to which nothing is sent, the only sign is that no
  // data comes.
  connect({ mode: "udp", port: await freePort() });
  await says("No data", 40_000);
  connect({ mode: "udp", port });
  await says(`Connected · NMEA UDP :${port}`);
  // This connection is left standing on purpose: the next test crashes the service and expects her
  // position back without connecting first.
  connect({ mode: "tcp", port: boat.sentences.port });
  await says(`Connected · NMEA TCP ${HOST}:${boat.sentences.port}`);
});

test("a killed service is connected again", { timeout: 60_000 }, async () => {
  await service.crash();
  service = new RunningService(script, dir);
  // The new object starts without any state, so a position can only have come from the new
  // process.
  await until(() => position() !== undefined, "her position again", 20_000);
  settings.setNmea({ ...(settings.nmea as NonNullable<typeof settings.nmea>), enabled: false });
  await says("Off");
  // Counted at the boat's end, which shows that the socket is closed and not only that the page
  // says so.
  await until(() => boat.sentences.clientCount === 0, "the end of the connection");
});

test("a real Signal K server, and its restart", { timeout: 300_000 }, async () => {
  await installServer();
  const port = await freePort();
  let server = new RealSignalKServer(port);
  try {
    connect({ mode: "signalk", port });
    await says(`Connected · Signal K ${HOST}:${port}`, 60_000);
    // Positions from the plotter's sentences may still be there from earlier tests. The talker
    // tells the server's own from those.
    await until(() => position()?.talker === "SK", "the server's position", 30_000);
    await server.kill();
    await says("Disconnected: the Signal K server closed the connection");
    // The same port again, so that the link can find the server by itself. The variable is
    // reassigned so that the last step ends the newest one.
    server = new RealSignalKServer(port);
    await says(`Connected · Signal K ${HOST}:${port}`, 90_000);
  } finally {
    await server.kill();
  }
});

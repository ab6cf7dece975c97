/*
 * Runs the instrument service against real sockets on the loopback address and against a list of
 * links that the tests replace. Each test gets a new service whose outlets only write down what
 * they are given: sentences and commands go into inputs, page events into events as joined
 * strings, and the notices before listening into asked. A test then configures the service and
 * compares these records. Sockets answer in later turns, so most comparisons poll until the
 * expected record is there.
 */
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { type AddressInfo, createServer, type Server, type Socket } from "node:net";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { LanLink } from "../../node/lanLinks.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import { InstrumentService } from "./instrumentService.ts";

const HERE = "127.0.0.1";
const WIFI: LanLink = { iface: "wlan0", ip: "192.168.1.37", prefix: 24, mac: "aa" };

/** A plotter that sends a sentence to whoever connects. */
class Plotter {
  server: Server | undefined;
  /**
   * Zero lets the system choose a free port at the first start. The chosen one is written back, so
   * a second start listens where the service still looks for the plotter.
   */
  port = 0;
  readonly clients: Socket[] = [];

  async start(): Promise<void> {
    this.server = createServer((socket) => {
      this.clients.push(socket);
      // Without a listener, an error on the socket would be thrown and end the test run.
      socket.on("error", () => {}).write("$SDDPT,7.4,0.5*63\r\n");
    });
    this.server.listen(this.port, HERE);
    await once(this.server, "listening");
    this.port = (this.server.address() as AddressInfo).port;
  }

  stop(): void {
    this.server?.close();
    // Closing the server only refuses new connections; the open ones last until they are
    // destroyed. The list is emptied too, so after a restart its first entry is a new client.
    for (const client of this.clients.splice(0)) client.destroy();
  }
}

let inputs: CoreInput[];
let events: string[];
let asked: string[];
let links: LanLink[];
let networkChanges: number;
let service: InstrumentService;
let plotter: Plotter;

beforeEach(() => {
  inputs = [];
  events = [];
  asked = [];
  links = [];
  networkChanges = 0;
  plotter = new Plotter();
  service = new InstrumentService(
    {
      // The time differs from run to run and is dropped. The other values are joined in the order
      // of their keys, so the order in which the service builds an event counts here: { state:
      // "off" } becomes "state|off".
      emit: ({ name, data: { time: _, ...data } }) => events.push([name, ...Object.values(data)].join("|")),
      onInput: (input) => inputs.push(input),
      onNetworkChanged: () => {
        networkChanges += 1;
      },
      beforeListen: (why) => asked.push(why),
      isBehind: () => false,
      keep: () => {},
    },
    () => links,
  );
});

afterEach(() => {
  service.close();
  plotter.stop();
});

const sentences = () =>
  inputs.filter(({ kind }) => kind === "nmea").map(({ sentence, source }) => `${source} ${sentence}`);
/**
 * Sentences have no cmd and fall out. A command becomes its type followed by its value, as in
 * ["instruments.state", "off"].
 */
const commands = () => inputs.flatMap(({ cmd }) => (cmd ? [Object.values(cmd)] : []));

describe("a plotter over TCP", () => {
  it("is read, lost when it is switched off, and found again when it is back", async () => {
    await plotter.start();
    const { port } = plotter;
    // What each event of this stream ends with: source, mode, source type, source name, host and
    // port.
    const named = `tcp:${HERE}:${port}|tcp|NMEA TCP|NMEA TCP ${HERE}:${port}|${HERE}|${port}`;
    // The spaces must be trimmed away, and with no mode given the service takes "auto", which goes
    // over TCP.
    service.configure({ enabled: true, host: ` ${HERE} `, port });
    await vi.waitFor(() => expect(sentences()).toEqual([`tcp:${HERE}:${port} $SDDPT,7.4,0.5*63`]));
    expect(events).toEqual([`state|connecting|${HERE}:${port}|${named}`, `state|connected|${HERE}:${port}|${named}`]);
    expect(commands()).toEqual([
      ["instruments.link", null],
      ["instruments.state", "connecting"],
      ["instruments.state", "connected"],
    ]);
    plotter.stop();
    // The service tries again by itself after the loss, and that attempt finds nobody listening.
    await vi.waitFor(() => expect(events.at(-1)).toBe(`state|error|Connection refused|${named}`), 5000);
    expect(events).toContain(`state|disconnected|plotter closed the connection|${named}`);
    await plotter.start();
    await vi.waitFor(() => expect(sentences()).toHaveLength(2), 10_000);
  });

  it("stays while another way is refused, and ends when it is switched off", async () => {
    await plotter.start();
    service.configure({ enabled: true, mode: "tcp", host: HERE, port: plotter.port });
    await vi.waitFor(() => expect(sentences()).toHaveLength(1));
    // New lists, so that the next comparison shows only what the two refusals do. The outlets read
    // these variables at each call and therefore write into the new lists.
    inputs = [];
    events = [];
    expect(() => service.configure({ enabled: true, mode: "usb" })).toThrow(
      expect.objectContaining({
        code: "UNAVAILABLE",
        message: "USB and Bluetooth instruments are not available on this computer.",
      }),
    );
    expect(() => service.configure({ enabled: true, mode: "n2k-raw", host: " " })).toThrow(
      expect.objectContaining({ code: "NO_HOST", message: "Plotter address is empty." }),
    );
    // Each refusal has already sent its empty link command, but no event reaches the page and the
    // plotter's socket stays open.
    expect([commands(), events, plotter.clients[0]?.closed]).toEqual([
      [
        ["instruments.link", null],
        ["instruments.link", null],
      ],
      [],
      false,
    ]);
    // The first two commands came from the refusals, so the switching off is compared from the
    // third on.
    service.configure({ enabled: false });
    expect(commands().slice(2)).toEqual([
      ["instruments.link", null],
      ["instruments.state", "off"],
    ]);
    expect(events).toEqual(["state|off"]);
    await vi.waitFor(() => expect(plotter.clients[0]?.closed).toBe(true));
  });

  it.each([
    [{ host: "plotter.invalid" }, /Unable to resolve host|Connection timed out/],
    [{ host: HERE, port: 70_000 }, /70000/],
  ])("tells why %o cannot be reached", async (settings, words) => {
    service.configure({ enabled: true, ...settings });
    // The first event is "connecting", so the reason stands in the second.
    await vi.waitFor(() => expect(events[1]).toMatch(/^state\|error/), 5000);
    expect(events[1]).toMatch(words);
  });

  it("gives up a connection that is not made in time", () => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    // Nothing is awaited from here until the clock has moved on, so no answer from the network can
    // come before the time limit. With no port given, the event shows the default of this mode,
    // 1456.
    service.configure({ enabled: true, mode: "n2k-raw", host: HERE });
    vi.advanceTimersByTime(1200);
    vi.useRealTimers();
    expect(events[1]).toMatch(/^state\|error\|Connection timed out\|n2k:127\.0\.0\.1:1456\|n2k-raw\|NMEA 2000\|/);
  });
});

it("hears what is sent to its UDP port, and says so before it listens", async () => {
  // Bound to port 0 and closed again, only to learn of a port that is free for the service.
  const probe = createSocket("udp4").bind(0);
  await once(probe, "listening");
  const { port } = probe.address();
  probe.close();
  service.configure({ enabled: true, mode: "udp", port });
  // A datagram sent before the service listens would be lost, so the test waits for this state
  // before it sends.
  await vi.waitFor(() => expect(events[1]).toMatch("state|connected"));
  expect(asked).toEqual(["the plotter’s UDP broadcasts"]);
  const sender = createSocket("udp4");
  sender.send("$SDDPT,7.4,0.5*63", port, HERE);
  await vi.waitFor(() => expect(sentences()[0]).toMatch(/^nmea-udp:\/\/127\.0\.0\.1:\d+ \$SDDPT/));
  sender.close();
});

it("leaves a Signal K server to the watch core, and tells how that goes once", () => {
  const settings = { enabled: true, mode: "signalk", host: HERE, port: 3000, streamUrl: "ws://x/y", token: "t" };
  service.configure(settings);
  expect(commands()).toEqual([["instruments.link", { url: "ws://x/y", token: "t", selfContext: null }]]);
  // Four outputs give two events: null is no state to tell, and the second "connected" equals the
  // last one told.
  for (const instrumentConnection of [null, "connecting", "connected", "connected"]) {
    service.coreState({ stepCount: 1, lastInputKind: "", lastMonotonicMs: 0, instrumentConnection } as never);
  }
  const named = `signalk|Signal K|Signal K ${HERE}:3000|${HERE}|3000`;
  expect(events).toEqual([`state|connecting|${named}`, `state|connected|${named}`]);
});

it("tells of the network when it changes, and then looks for the instruments at once", async () => {
  service.watchNetwork(10);
  // A second start while the first runs does nothing, hence the single event. Without links it
  // carries no subnet and no network.
  service.watchNetwork(10);
  expect(events).toEqual(["network"]);
  links = [WIFI];
  await vi.waitFor(() => expect(networkChanges).toBe(1));
  // An equal link in a new object has the same key. The 40 ms leave room for several looks at a
  // period of 10 ms, and none of them may tell anything.
  links = [{ ...WIFI }];
  await new Promise((done) => setTimeout(done, 40));
  expect(events).toEqual(["network", expect.stringMatching(/^network\|192\.168\.1\.0\/24\|[0-9a-f]{12}$/)]);
  expect([networkChanges, service.replayNetwork()?.name]).toEqual([1, "network"]);
});

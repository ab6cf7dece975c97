/*
 * Drives one hub through `receive`, playing the host that opens streams, and reads the answers
 * back from its sinks. Requests, lines and states land as short texts in `news` in the order they
 * were sent, while raw bytes land in `binary`. Each `open` request leaves its id in `sid`, so
 * `event` and `bytes` speak for the newest stream unless a test passes an older id itself. Time
 * moves only when a test passes it on the made clock, and the hub is built anew before each test.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { sentence } from "../../test/made/madeBoat.ts";
import { MadeClock } from "../../test/made/madeClock.ts";
import { b64url, utf8 } from "../bytes.ts";
import { StreamHub } from "./streamHub.ts";

/**
 * Needs a checksum that holds, for the serial tests count on it to prove a baud rate.
 */
const DEPTH = sentence("SDDPT,7.4,0.5");
/**
 * The blanks around the host are meant: the expected texts show it trimmed.
 */
const PLOTTER = { op: "start", transport: "tcp", host: " 10.0.0.5 ", port: 2000 };
const USB = { op: "start", transport: "usb" };

let clock: MadeClock;
let hub: StreamHub;
/** What the hub asked for and told since the last look. */
let news: string[];
let binary: number[];

/**
 * Empties the list as it reads it, so each expectation covers only what came since the look
 * before.
 */
const look = () => news.splice(0);
/** An event of the stream that was opened last. */
let sid: string;
const event = (op: string, fields: object = {}) => hub.receive({ op, sid, ...fields });
const bytes = (text: string, fields: object = {}) => event("bytes", { b64: b64url(utf8(text)), ...fields });

beforeEach(() => {
  clock = new MadeClock();
  news = [];
  binary = [];
  hub = new StreamHub({
    clock,
    timers: clock,
    sinks: {
      request: (request) => {
        const { kind: _, sid: id, op, ...fields } = request;
        if (op === "open") sid = id;
        news.push([op, ...Object.values(fields)].join(" "));
      },
      line: (_, line, source) => news.push(`${source} > ${line}`),
      binary: (_, data) => binary.push(...data),
      state: (state, message) => news.push(`${state}: ${message}`),
    },
  });
});

describe("a plotter over TCP", () => {
  it("is connected to, read, and connected to again when it falls silent", () => {
    hub.receive(PLOTTER);
    event("opened");
    // The second sentence is cut in the middle, and the next bytes must complete it.
    bytes(`${DEPTH}\r\n$HEHDT,`);
    bytes("11.0,T*2D\r\n");
    expect(look()).toEqual([
      "connecting: 10.0.0.5:2000",
      "open tcp 10.0.0.5 2000 1200",
      "connected: 10.0.0.5:2000",
      `tcp:10.0.0.5:2000 > ${DEPTH}`,
      "tcp:10.0.0.5:2000 > $HEHDT,11.0,T*2D",
    ]);
    // The line at 15 s starts the 20 s of silence again: 19,999 ms later nothing has happened, and
    // one more millisecond ends the stream.
    clock.pass(15_000);
    bytes("x\n");
    clock.pass(19_999);
    expect(look()).toEqual(["tcp:10.0.0.5:2000 > x"]);
    clock.pass(1);
    expect(look()).toEqual(["close", "disconnected: no data for 20s"]);
    clock.pass(1000);
    expect(look()).toEqual(["connecting: 10.0.0.5:2000", "open tcp 10.0.0.5 2000 1200"]);
  });

  it("is tried ever more seldom, also when it takes connections and says nothing", () => {
    hub.receive(PLOTTER);
    const waitsS: number[] = [];
    for (let i = 0; i < 7; i += 1) {
      // Odd rounds open before they close. Opening alone must not reset the count of failures, or
      // the waits would fall back to 1 s.
      if (i % 2 === 1) event("opened");
      event("closed", i % 2 === 0 ? { message: "Connection refused" } : {});
      const failedM = clock.m;
      look();
      // Steps of half a second are fine enough, as the expected waits are whole seconds.
      while (look().length === 0) clock.pass(500);
      waitsS.push((clock.m - failedM) / 1000);
    }
    // Doubles from 1 s; the sixth would be 32 s but is capped at 30.
    expect(waitsS).toEqual([1, 2, 4, 8, 16, 30, 30]);
  });

  it("is left alone while it is connected, tried at once while it waits, and again after an attempt under way", () => {
    hub.receive(PLOTTER);
    look();
    // Asking again during an attempt only repeats the state, but the failure that follows is
    // answered with a new attempt at once. The next failure has no such claim and waits.
    hub.receive(PLOTTER);
    expect(look()).toEqual(["connecting: 10.0.0.5:2000"]);
    event("closed", { message: "No route to host" });
    expect(look()).toEqual(["error: No route to host", "connecting: 10.0.0.5:2000", "open tcp 10.0.0.5 2000 1200"]);
    event("closed");
    expect(look()).toEqual(["error: plotter closed the connection"]);
    hub.receive({ op: "network", network: { network: "wifi", ip: "10.0.0.7", prefix: 24 } });
    expect(look()).toEqual(["connecting: 10.0.0.5:2000", "open tcp 10.0.0.5 2000 1200"]);
    event("opened");
    look();
    // The same network again is no change, so not even the state is repeated.
    hub.receive({ op: "network", network: { network: "wifi", ip: "10.0.0.7", prefix: 24 } });
    expect(look()).toEqual([]);
    hub.receive({ op: "network", network: null });
    expect(look()).toEqual(["connected: 10.0.0.5:2000"]);
  });

  it("takes lines of 1024 bytes and none longer", () => {
    hub.receive(PLOTTER);
    event("opened");
    look();
    bytes(`${"x".repeat(1024)}\n`);
    expect(look()).toEqual([`tcp:10.0.0.5:2000 > ${"x".repeat(1024)}`]);
    // The 1025th byte finds no room, so the stream is given up before the line feed is read.
    bytes(`${"x".repeat(1025)}\n`);
    expect(look()).toEqual(["close", "disconnected: NMEA sentence too long"]);
  });

  it("closes streams that are not its own any more, and takes nothing from them", () => {
    hub.receive(PLOTTER);
    const old = sid;
    // Port 0 stands for the default, 10110, and so makes this another source.
    hub.receive({ ...PLOTTER, port: 0 });
    expect(look().slice(2)).toEqual(["close", "connecting: 10.0.0.5:10110", "open tcp 10.0.0.5 10110 1200"]);
    // A late `opened` is answered with a close; a late `closed` needs no answer, hence just one
    // "close".
    hub.receive({ op: "opened", sid: old });
    hub.receive({ op: "closed", sid: old });
    expect(look()).toEqual(["close"]);
  });

  it.each([[{ ...PLOTTER, host: "  " }], [{ op: "start", transport: "signalk" }], [{ op: "stop" }]])(
    "ends with %o",
    (input) => {
      hub.receive(PLOTTER);
      look();
      hub.receive(input);
      expect(look()).toEqual(["close"]);
      // No retry or silence timer may outlive the source.
      expect(clock.waiting).toBe(0);
    },
  );
});

it("keeps listening for datagrams after telling of their silence, and takes each as whole lines", () => {
  hub.receive({ op: "start", transport: "udp", port: 0 });
  event("opened");
  clock.pass(60_000);
  expect(look()).toEqual(["connecting: UDP :10110", "open udp 10110", "connected: UDP :10110", "no-data: UDP :10110"]);
  // Too long to give a line, yet it proves that someone is sending, so the state returns to
  // connected. Its bytes must not run into the next datagram, which has no line feed either.
  bytes("x".repeat(1025), { from: "10.0.0.9:4000" });
  bytes(DEPTH, { from: "10.0.0.9:4000" });
  expect(look()).toEqual(["connected: UDP :10110", `nmea-udp://10.0.0.9:4000 > ${DEPTH}`]);
  event("closed");
  expect(look()).toEqual(["error: Socket closed"]);
});

describe("an adapter on USB", () => {
  it("is read at the first rate at which checksums hold", () => {
    hub.receive(USB);
    // A single device is chosen without any settings, and the stream is opened again with its id
    // at the same rate.
    event("devices", { devices: [{ deviceId: "a", vendorId: 0x67b, productId: 0x2303 }] });
    expect(look()).toEqual([
      "connecting: USB serial",
      "open usb 4800",
      "close",
      "connecting: USB serial",
      "open usb a 4800",
    ]);
    event("opened", { manufacturer: "Prolific", product: "Serial" });
    // Looks like a sentence, but its checksum is wrong, so the rate stays unproven.
    bytes("$SDDPT,7.4,0.5*00\r\n");
    clock.pass(4800);
    event("opened");
    // The control character clears what was gathered; the sentence after it is still read whole.
    bytes(`\u0001${DEPTH}\r\n`);
    expect(look()).toEqual([
      "close",
      "connecting: USB serial",
      "open usb a 38400",
      "connected: USB serial @ 38400",
      `usb:first > ${DEPTH}`,
    ]);
  });

  it("fails when no rate brings a checksum, and tries them all again when it is asked for meanwhile", () => {
    hub.receive({ ...USB, deviceId: "a" });
    // Six openings are two rounds of the three rates. The request in the third one makes the
    // second round follow without a wait.
    for (let i = 0; i < 6; i += 1) {
      event("opened");
      if (i === 2) hub.receive({ ...USB, deviceId: "a" });
      clock.pass(4800);
    }
    const news = look().filter((line) => /open|error/.test(line));
    const rates = ["open usb a 4800", "open usb a 38400", "open usb a 115200"];
    const failure = "error: no checksummed NMEA at 4800, 38400, or 115200 baud";
    expect(news).toEqual([...rates, failure, ...rates, failure]);
  });

  it("hands on the bytes of one that speaks NMEA 2000", () => {
    hub.receive(USB);
    // The first opening, at 4800, reveals the adapter; the second, at 115200, is accepted without
    // a probe.
    event("opened", { manufacturer: "", product: "NGT-1" });
    event("opened", { manufacturer: "", product: "NGT-1" });
    event("data", { b64: b64url(Uint8Array.of(16, 2, 200)) });
    expect(look().slice(2)).toEqual([
      "close",
      "connecting: USB serial",
      "open usb 115200",
      "connected: USB serial raw N2K",
    ]);
    expect(binary).toEqual([16, 2, 200]);
  });

  it.each([
    ["by its id", { deviceId: "b" }, "b"],
    ["by its model", { deviceId: "gone", usbModel: "067b:2303" }, "a"],
    ["by its number", { deviceId: "7" }, "7"],
    ["not at all among several", {}, undefined],
  ])("is chosen %s", (_, source, chosen) => {
    hub.receive({ ...USB, ...source });
    look();
    // The last device gives its id as a number, which must match the text "7". With no id or model
    // to go by, three candidates are too many to choose from.
    const devices = [
      { deviceId: "a", vendorId: 0x67b, productId: 0x2303 },
      { deviceId: "b", vendorId: 0x403, productId: 0x6001 },
      { deviceId: 7, vendorId: 0x403, productId: 0x6015 },
    ];
    event("devices", { devices });
    expect(look().at(-1)).toBe(chosen ? `open usb ${chosen} 4800` : "error: USB serial device not found");
  });
});

it("chooses a paired device by its name, and a channel by its use", () => {
  hub.receive({ op: "start", transport: "bluetooth-spp" });
  event("devices", {
    devices: [
      { name: "Earphones", address: "1" },
      { name: "Yacht Devices", address: "2" },
    ],
  });
  expect(look().at(-1)).toBe("open bluetooth-spp 2 4800");
  // No `opened` came, so the limit for serial connections ends the attempt.
  clock.pass(10_000);
  expect(look()).toEqual(["close", "error: serial connection timed out"]);

  hub.receive({ op: "start", transport: "ble-uart", name: "Masthead" });
  const fff1 = {
    service: "0000FFF0-0000-1000-8000-00805F9B34FB",
    characteristic: "0000fff1-0000-1000-8000-00805f9b34fb",
  };
  // The known pair wins although another that notifies is listed first, and letter case does not
  // matter. In the next two, 18 contains the bit 16 and 2 does not.
  event("services", { characteristics: [{ service: "s", characteristic: "c", properties: 16 }, fff1] });
  event("services", { characteristics: [{ service: "s", characteristic: "c", properties: 18 }] });
  event("services", { characteristics: [{ service: "s", characteristic: "c", properties: 2 }] });
  expect(look()).toEqual([
    "connecting: Masthead",
    "open ble-uart 4800",
    `subscribe ${fff1.service} ${fff1.characteristic}`,
    "subscribe s c",
    "close",
    "error: no BLE UART service found",
  ]);
});

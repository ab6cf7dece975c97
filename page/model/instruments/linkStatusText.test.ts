/*
 * Checks the words that are shown for a connection's state and for the way to the internet, as
 * plain tables of input and expected English text. The first table goes through
 * `instrumentStatusText`, which picks the reason, and a later one through `instrumentLine`, which
 * joins that reason to the state. The expected texts come from the real translations, so a changed
 * wording fails here as well as a changed rule. Several rows repeat a message with another mode or
 * state, to pin down which of them decides.
 */
import { expect, test, vi } from "vitest";
import { nmeaLinkSettings } from "../../../src/nmea/connectionSettings.ts";
import type { InstrumentLinkState } from "./connectionState.ts";
import { ACCESS_DENIED, ACCESS_WAITS, SECURE_PAGE, START_FAILED } from "./linkMarkers.ts";
import { instrumentLine, instrumentStatusText, internetStatusText } from "./linkStatusText.ts";

// Both stubs are set once the imports have been loaded, so they serve what is read while a test
// calls the functions, not what a module reads as it loads.
vi.stubGlobal("window", {});
vi.stubGlobal("navigator", { userAgent: "Mozilla/5.0 (X11; Linux x86_64)" });

/**
 * "Connection refused" gives the port advice over `auto` but "can’t be reached" over `usb`, where
 * network rows are skipped. "EUNKNOWN" fits no row, so it has words as an error and none while
 * connecting.
 */
const CASES: readonly (readonly [message: string, state: InstrumentLinkState, mode: string, text: string])[] = [
  ["", "error", "tcp", ""],
  ["192.168.1.10:10110", "disconnected", "tcp", ""],
  ["UDP :10110", "connecting", "udp", ""],
  [ACCESS_DENIED, "error", "signalk", "the Signal K server denied Quillomarn; ask again, or allow it in Signal K"],
  [
    ACCESS_WAITS,
    "connecting",
    "signalk",
    "approve Quillomarn in your Signal K admin: Security > Access Requests (“Quillomarn on web browser”)",
  ],
  [
    SECURE_PAGE,
    "error",
    "signalk",
    "a secure web page can’t always reach a Signal K server on the boat’s network; the desktop application can",
  ],
  [START_FAILED, "error", "usb", "the instrument connection could not start"],
  ["no data for 15s", "disconnected", "n2k-raw", "nothing is coming from the NMEA 2000 gateway"],
  ["plotter closed the connection", "disconnected", "tcp", "the plotter closed the connection"],
  ["unexpected EOF", "disconnected", "usb", "the USB adapter closed the connection"],
  ["Connection refused", "error", "auto", "the plotter refused the connection; check the port"],
  ["Connection refused", "error", "usb", "the USB adapter can’t be reached"],
  ["Connection timed out", "error", "tcp", "nothing answers at that address"],
  ["timeout", "error", "signalk", "nothing answers at that address"],
  ["serial connection timed out", "error", "ble-uart", "the Bluetooth adapter can’t be reached"],
  ["No route to host", "error", "tcp", "nothing answers at that address"],
  ["Signal K host is empty.", "error", "signalk", "no server address"],
  ["Plotter address is empty.", "error", "tcp", "no plotter address"],
  ["Unable to resolve host", "error", "tcp", "that address is not on this network"],
  ["Permission denied", "error", "usb", "Quillomarn is not allowed to use the USB adapter"],
  ["Bluetooth is off", "error", "bluetooth-spp", "Bluetooth is off on this device"],
  ["no paired SPP device found", "error", "bluetooth-spp", "the Bluetooth adapter isn’t paired with this device"],
  ["USB serial device not found", "error", "usb", "the USB adapter isn’t plugged in"],
  ["EUNKNOWN", "error", "signalk", "the Signal K server can’t be reached"],
  ["EUNKNOWN", "connecting", "signalk", ""],
];

test.each(CASES)("%s, %s over %s: %s", (message, state, mode, text) => {
  expect(instrumentStatusText(message, state, mode)).toBe(text);
});

// "no data" has a row of its own, yet the clock wins while connected. 180,000 ms is 180 s, told as
// 3 min fast; the negative offset of 7,200,000 ms is told as 2 h slow.
test("a source whose clock is off is told before anything else", () => {
  const fast = "the plotter’s clock is 3 min fast; check its date and time";
  expect(instrumentStatusText("no data", "connected", "tcp", 180_000)).toBe(fast);
  expect(instrumentStatusText("", "connected", "signalk", -7_200_000)).toMatch(/clock is 2 h slow/);
});

// "a:1" is a bare host and port and so gives no reason. An empty settings object leaves the rest
// to `nmeaLinkSettings`.
test.each([
  [{ state: "connected", sourceName: "Signal K 10.0.0.5:3000" }, {}, "Connected · Signal K 10.0.0.5:3000"],
  [{ state: "connecting", message: "a:1" }, {}, "Connecting"],
  [
    { state: "disconnected", message: "Connection refused" },
    {},
    "Disconnected: the plotter refused the connection; check the port",
  ],
  [{ state: "error", message: "Connection timed out" }, {}, "Nothing answers at that address"],
  [{ state: "off" }, { enabled: true }, "Off: no plotter address"],
  [{ state: "off" }, { enabled: false }, "Off"],
  [{ state: "no-data", message: "UDP :10110" }, { mode: "udp" }, "No data"],
] as const)("%j reads as one line", (state, settings, line) => {
  expect(instrumentLine(state, nmeaLinkSettings(settings))).toBe(line);
});

// The path "none" outweighs `relaying`, as the third row shows.
test.each([
  [null, ""],
  [{ internetPath: null }, ""],
  [{ internetPath: "none", relaying: true }, "No internet: not relaying"],
  [{ internetPath: "wifi", relaying: true }, "Relaying over Wi-Fi"],
  [{ internetPath: "cellular", relayNeeded: true }, "Connecting to relay over cellular"],
  [{ internetPath: "cellular", localWifiOffline: true }, "Internet over cellular (boat Wi-Fi has no internet)"],
] as const)("the way to the internet: %j", (facts, text) => expect(internetStatusText(facts)).toBe(text));

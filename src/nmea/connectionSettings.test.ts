/*
 * Checks what becomes of loosely typed connection settings on three ways out: the settings a link
 * is made by, the spec for a phone's host, and the settings as kept. Each has its own rule for an
 * unusable port.
 */
import { expect, test } from "vitest";
import { nativeSourceSpec, nmeaLinkSettings, normaliseNmeaSettings } from "./connectionSettings.ts";

test.each([
  [null, { enabled: false, mode: "auto", host: "", port: 10110, baud: "auto" }],
  [
    { mode: "signalk", host: " b ", port: Number.NaN },
    { mode: "signalk", host: "b", port: 3000 },
  ],
  [{ mode: "n2k-raw", port: 0 }, { port: 1456 }],
  [
    { port: 99.6, baud: 4800, plotterSerial: " ", deviceId: " 7 " },
    { port: 100, baud: 4800, deviceId: "7" },
  ],
] as const)("%j connects by %j", (settings, expected) => {
  const link = nmeaLinkSettings(settings);
  // Only the fields a row names are compared, so a row may leave out the defaults.
  expect(link).toMatchObject(expected);
  expect(link).not.toHaveProperty("plotterSerial");
});

// The port 2 ** 31 is one above the largest accepted, so the default replaces it.
test.each([
  [{}, { transport: "tcp", port: 10110, baud: 0 }],
  [
    { mode: "auto", port: 2 ** 31, baud: "auto" },
    { transport: "tcp", port: 10110, baud: 0 },
  ],
  [
    { mode: "telex", port: -1 },
    { transport: "tcp", port: 10110, baud: 0 },
  ],
  [
    { mode: " ble-uart ", port: 7, baud: 9600, address: " a ", deviceName: "N", host: "", token: null },
    { transport: "ble-uart", port: 7, baud: 9600, address: "a", name: "N" },
  ],
])("a phone's host takes %j as %j", (settings, spec) => expect(nativeSourceSpec(settings)).toEqual(spec));

test("a port kept as a text is that port; what is no number is the least", () => {
  const ports = ["2000", " 3000 ", "a", "", null, 70_000, undefined].map(
    (port) => normaliseNmeaSettings({ port }).port,
  );
  // "a" becomes 0 and is then raised to 1, while null and undefined take the default before any
  // conversion. 70,000 is cut to the highest port.
  expect(ports).toEqual([2000, 3000, 1, 1, 10110, 65_535, 10110]);
});

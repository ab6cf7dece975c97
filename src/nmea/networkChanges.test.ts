/*
 * Checks which facts count as another network, and which modes need none.
 */
import { expect, it } from "vitest";
import { isLocalNmeaMode, NetworkChanges } from "./networkChanges.ts";

it("tells when the network is another one", () => {
  const changes = new NetworkChanges();
  const boat = { network: "wifi", ip: "10.0.0.7", prefix: 24 };
  // The last two give the same key: without a network name the address is left out.
  const facts = [boat, { ...boat }, { ...boat, tunnels: "tun0" }, { ...boat, ip: "10.0.0.8" }, {}, { ip: "10.0.0.8" }];
  expect(facts.map((one) => changes.changed(one))).toEqual([true, false, true, true, true, false]);
});

it("knows the connections that need no network", () => {
  expect(["usb", "bluetooth-spp", "ble-uart", "tcp", null].map(isLocalNmeaMode)).toEqual([
    true,
    true,
    true,
    false,
    false,
  ]);
});

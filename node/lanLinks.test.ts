/*
 * Checks the order and the key of the links found in a made-up set of interfaces, and the label of
 * the network that a search covers.
 */
import { expect, it } from "vitest";
import { scanLabel } from "../src/streams/subnet.ts";
import { type Interfaces, lanLinks, networkKey } from "./lanLinks.ts";

const address = (ip: string, netmask: string, internal = false) =>
  ({ address: ip, netmask, family: "IPv4", mac: "aa", internal, cidr: null }) as const;

const INTERFACES: Interfaces = {
  lo: [address("127.0.0.1", "255.0.0.0", true)],
  eth0: [address("169.254.3.4", "255.255.0.0"), address("10.0.0.2", "255.255.255.255")],
  vpn0: [address("10.9.0.2", "none")],
  wlan0: [address("192.168.1.37", "255.255.255.0")],
};

it("lists the IPv4 links, those without a network last", () => {
  const links = lanLinks(INTERFACES);
  expect(links.map(({ ip, prefix }) => `${ip}/${prefix}`)).toEqual([
    "10.0.0.2/32",
    "192.168.1.37/24",
    "169.254.3.4/16",
  ]);
  // The key sorts its parts as text, so the self-given address stands before wlan0 here, though
  // lanLinks puts it last.
  expect(networkKey(links)).toBe("eth0|10.0.0.2/32|aa;eth0|169.254.3.4/16|aa;wlan0|192.168.1.37/24|aa");
});

// A 16-bit prefix is narrowed to 24 bits. With 23 bits the third number loses its lowest bit, so 5
// becomes 4.
it.each([
  ["192.168.1.37", 24, "192.168.1.0/24"],
  ["10.1.2.3", 16, "10.1.2.0/24"],
  ["172.16.5.9", 23, "172.16.4.0/23"],
  ["fe80::1", 24, "0.0.0.0/24"],
])("names the network that a search of %s/%i covers", (ip, prefix, label) => {
  expect(scanLabel(ip, prefix)).toBe(label);
});

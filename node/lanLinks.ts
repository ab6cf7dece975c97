// The computer's links to IPv4 networks.
import { type NetworkInterfaceInfo, networkInterfaces } from "node:os";
import { ipv4Bits } from "../src/streams/subnet.ts";

export interface LanLink {
  readonly iface: string;
  readonly ip: string;
  /** The bits of the address that name the network. */
  readonly prefix: number;
  readonly mac: string;
}

export type Interfaces = ReturnType<typeof networkInterfaces>;

/** Addresses that a computer gives itself where no network gave it one. */
const SELF_GIVEN = "169.254.";

/** In the system's order, but links with a self-given address last. */
export function lanLinks(interfaces: Interfaces = systemInterfaces()): LanLink[] {
  const links = Object.entries(interfaces).flatMap(([iface, addresses = []]) =>
    addresses.flatMap((address) => linkOf(iface, address) ?? []),
  );
  const isSelfGiven = ({ ip }: LanLink) => ip.startsWith(SELF_GIVEN);
  return [...links.filter((link) => !isSelfGiven(link)), ...links.filter(isSelfGiven)];
}

/** The same for the same links, whatever their order. */
export function networkKey(links: readonly LanLink[]): string {
  return links
    .map(({ iface, ip, prefix, mac }) => `${iface}|${ip}/${prefix}|${mac}`)
    .sort()
    .join(";");
}

function linkOf(
  iface: string,
  { family, internal, address: ip, netmask, mac }: NetworkInterfaceInfo,
): LanLink | undefined {
  const mask = ipv4Bits(netmask);
  if (family !== "IPv4" || internal || mask === undefined) return undefined;
  return { iface, ip, prefix: 32 - Math.log2(2 ** 32 - mask), mac };
}

/** Some systems refuse to list them; the watch then goes on without a network. */
function systemInterfaces(): Interfaces {
  try {
    return networkInterfaces();
  } catch {
    return {};
  }
}

// The addresses of an IPv4 network, as a search of it takes them.

/** Wider networks are searched as if they were as small as the usual one. */
const WIDEST_PREFIX = 22;
const USUAL_PREFIX = 24;

/** An address as 32 bits, or nothing when it is no dotted IPv4 address. */
export function ipv4Bits(address: string): number | undefined {
  if (!/^\d{1,3}(\.\d{1,3}){3}$/.test(address)) return undefined;
  const fields = address.split(".").map(Number);
  return fields.every((field) => field <= 255) ? fields.reduce((bits, field) => bits * 256 + field, 0) : undefined;
}

const ipv4Text = (bits: number): string => [24, 16, 8, 0].map((shift) => (bits >>> shift) & 255).join(".");

function searched(
  ip: string,
  prefix: number,
): { readonly first: number; readonly size: number; readonly bits: number } {
  const bits = prefix < WIDEST_PREFIX ? USUAL_PREFIX : prefix;
  const size = 2 ** (32 - bits);
  return { first: Math.floor((ipv4Bits(ip) ?? 0) / size) * size, size, bits };
}

/** The network that a search of it covers, as "192.168.1.0/24". */
export function scanLabel(ip: string, prefix: number): string {
  const { first, bits } = searched(ip, prefix);
  return `${ipv4Text(first)}/${bits}`;
}

/** Without the network's own address and that of its broadcasts, where it has them. */
export function subnetHosts(ip: string, prefix: number): string[] {
  const { first, size } = searched(ip, prefix);
  const edge = size > 2 ? 1 : 0;
  return Array.from({ length: size - 2 * edge }, (_, i) => ipv4Text(first + edge + i));
}

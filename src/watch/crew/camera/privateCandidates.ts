// Keeps a camera's stream on the boat's own network: no public address is offered for it.

const CANDIDATE = /^a=candidate:[^ ]+ \d+ [^ ]+ \d+ ([^ ]+) /;

/** An offer or an answer without the lines that name a public address. */
export const privateCandidatesOnly = (sdp: string): string =>
  sdp
    .split(/\r?\n/)
    .filter((line) => {
      const address = CANDIDATE.exec(line)?.[1];
      return address === undefined || privateAddress(address.toLowerCase());
    })
    .join("\r\n");

const IPV4 = /^(\d{1,3})\.(\d{1,3})\.(\d{1,3})\.(\d{1,3})$/;
/** Of one link, or of one site. */
const PRIVATE_IPV6 = /^f(?:e[89ab][0-9a-f]|[cd][0-9a-f]{2}):[0-9a-f:]+$/;
/** A browser's stand-in for an address that it does not tell. */
const LOCAL_NAME = /^[a-z0-9-]{1,63}\.local$/;

export function privateAddress(address: string): boolean {
  const groups = IPV4.exec(address)?.slice(1).map(Number);
  if (!groups) return PRIVATE_IPV6.test(address) || LOCAL_NAME.test(address);
  const [a = 0, b = 0] = groups;
  if (groups.some((group) => group > 255)) return false;
  return a === 10 || (a === 192 && b === 168) || (a === 172 && b >= 16 && b <= 31) || (a === 169 && b === 254);
}

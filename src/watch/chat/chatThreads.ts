// The four kinds of threads, by their ids: a crew's, two people's, a flotilla's, and the comments to a post.

const UUID = "[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}";
const WHOLE_UUID = new RegExp(`^${UUID}$`);
const THREAD = new RegExp(`^(?:([cfp]):(${UUID})|d:(${UUID}):(${UUID}))$`);

/** In lower case, as every message, account and boat has one. */
export const isUuid = (value: unknown): value is string => typeof value === "string" && WHOLE_UUID.test(value);

export type ChatThread =
  | { readonly kind: "crew" | "flotilla" | "post"; readonly id: string }
  | { readonly kind: "direct"; readonly peers: Peers };

/** Two accounts in the order of their ids. */
export type Peers = readonly [string, string];

const KINDS = { c: "crew", f: "flotilla", p: "post" } as const;

export function chatThread(thread: string): ChatThread | null {
  const [, letter, id, first, second] = THREAD.exec(thread) ?? [];
  if (first !== undefined && second !== undefined) {
    return first < second ? { kind: "direct", peers: [first, second] } : null;
  }
  return letter !== undefined && id !== undefined ? { kind: KINDS[letter as keyof typeof KINDS], id } : null;
}

export const isCrewThread = (thread: string): boolean => thread.startsWith("c:");
export const crewThread = (vesselId: string): string => `c:${vesselId}`;
export const flotillaThread = (id: string): string => `f:${id}`;
export const postThread = (id: string): string => `p:${id}`;
export const directThread = (a: string, b: string): string => `d:${a < b ? `${a}:${b}` : `${b}:${a}`}`;

/** The two accounts of a direct thread. */
export function peersOf(thread: string): Peers | null {
  const read = chatThread(thread);
  return read?.kind === "direct" ? read.peers : null;
}

/** The other one of a direct thread that `account` is in. */
export function peerOf(thread: string, account: string): string | null {
  const [a, b] = peersOf(thread) ?? [];
  return a === account ? (b ?? null) : b === account ? (a ?? null) : null;
}

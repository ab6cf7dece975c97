// Which host inputs are the crew transport's, and how the host's queue treats them.

export interface TransportInput {
  readonly kind: string;
  readonly event?: unknown;
}

const TRANSPORT_KINDS: ReadonlySet<string> = new Set(["lan", "socket", "fetched", "net"]);

export function isTransportInput(input: TransportInput): boolean {
  return TRANSPORT_KINDS.has(input.kind);
}

/** The name that a network event queues under. A low one gives way to a newer one of its name. */
export function transportInputQueue({ kind, event }: TransportInput): { kind: string; low: boolean } | undefined {
  if (kind !== "lan" && kind !== "socket") return undefined;
  const name = typeof event === "string" && event !== "" ? event : "event";
  return { kind: `${kind}.${name}`, low: kind === "lan" && (name === "peers" || name === "state") };
}

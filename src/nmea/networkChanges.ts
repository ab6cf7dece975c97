// How this device is connected to the boat's instruments.

/** A connection that needs no network. */
export function isLocalNmeaMode(mode: string | null | undefined): boolean {
  return mode === "usb" || mode === "bluetooth-spp" || mode === "ble-uart";
}

/** What a host says of the network it is on. */
export interface NetworkFacts {
  readonly network?: string | null;
  readonly ip?: string | null;
  readonly prefix?: number | null;
  readonly tunnels?: string | null;
}

/** Tells when an instrument stream over the network must be made anew. */
export class NetworkChanges {
  private last: string | null = null;

  /** Whether these facts differ from the last ones; the first ones always do. */
  changed({ network, ip, prefix, tunnels }: NetworkFacts): boolean {
    const key = `${network ? `${network}|${ip ?? ""}/${prefix ?? ""}` : ""}|${tunnels ?? ""}`;
    if (key === this.last) return false;
    this.last = key;
    return true;
  }
}

// When the boat's network is searched for her plotter, and which answer is taken without asking.
import { backoffMs } from "../../../src/backoff.ts";
import { asText, type JsonRecord } from "../../../src/json.ts";
import { NetworkChanges } from "../../../src/nmea/networkChanges.ts";
import type { FoundSource } from "./networkSearch.ts";

/** How the connection stands when the schedule asks. */
export interface ScanFacts {
  readonly live: boolean;
  /** The user wants a connection, over the network. */
  readonly enabled: boolean;
  readonly host: string;
  readonly serial: string | null;
  /** The Wi-Fi that the connection was made on. */
  readonly network: string | null;
}

export interface ScanScheduleOptions {
  readonly facts: () => ScanFacts;
  /** The time for a search has come. */
  readonly due: () => void;
}

/** A plotter that only starts again is back by then. */
const FIRST_MS = 30_000;
const LONGEST_MS = 900_000;
/** Opening the settings twice does not search twice. */
const SETTINGS_MS = 60_000;

export class ScanSchedule {
  /** Grows with each change of the network. */
  epoch = 0;
  private readonly options: ScanScheduleOptions;
  private readonly changes = new NetworkChanges();
  private wifi: string | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private scans = 0;
  private lastMs = Number.NEGATIVE_INFINITY;

  constructor(options: ScanScheduleOptions) {
    this.options = options;
  }

  /** The network that this device is on. */
  get network(): string | null {
    return this.wifi;
  }

  /** Answers whether it is another one than before; the first one is not. */
  takeNetwork({ subnet, network }: JsonRecord): boolean {
    const next = asText(network) ?? asText(subnet);
    const isFirst = this.epoch === 0;
    if (!this.changes.changed({ network: next })) return false;
    this.wifi = next;
    this.epoch += 1;
    this.scans = 0;
    this.lastMs = Number.NEGATIVE_INFINITY;
    return !isFirst;
  }

  /** Searches by themselves are for a connection that is wanted and not there; the settings also search for a first one. */
  wants(forSettings: boolean): boolean {
    const { live, enabled, host } = this.options.facts();
    if (live) return false;
    return forSettings ? (enabled || host === "") && Date.now() - this.lastMs >= SETTINGS_MS : enabled;
  }

  started(): void {
    this.scans += 1;
    this.lastMs = Date.now();
    this.clear();
  }

  /** Sets the clock for the next search by itself, if one is wanted. */
  arm(): void {
    if (!this.wants(false)) {
      this.clear();
      this.scans = 0;
      return;
    }
    this.timer ??= setTimeout(
      () => {
        this.timer = undefined;
        this.options.due();
      },
      backoffMs(this.scans + 1, FIRST_MS, LONGEST_MS),
    );
  }

  clear(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  /**
   * On a marina's Wi-Fi other boats' plotters answer too, and the anchor watch would judge a neighbour's position. So
   * only the remembered plotter is taken without asking, or the only one that tells of a boat: by itself only on the
   * Wi-Fi where the boat's instruments are known to be, or while none were chosen yet.
   */
  pick(sources: readonly FoundSource[], isManual: boolean): FoundSource | undefined {
    const { serial, host, network, enabled } = this.options.facts();
    if (serial !== null) return sources.find((source) => source.serial === serial);
    const isHome = host === "" || (network !== null && network === this.wifi);
    if (!isManual && !(enabled && isHome)) return undefined;
    const boats = sources.filter(({ boatData }) => boatData);
    return boats.length === 1 ? boats[0] : undefined;
  }
}

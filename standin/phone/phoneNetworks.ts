// The phone's networks: a Wi-Fi that may lack internet, and a cellular one that comes when it is asked for.
import { asText, type JsonRecord, recordOf, recordsOf } from "../../src/json.ts";
import { isFiniteNumber } from "../../src/numbers.ts";
import type { NetworkRecord } from "../../src/watch/host/internet.ts";
import type { HostClock, HostTimers } from "../../src/watch/host/shell/hostClock.ts";

const CELL_COMES_MS = 300;
/** The next request of a page comes soon: a network that is given back each time would come and go. */
const NEED_LASTS_MS = 20_000;

export interface PhoneNetworksOptions {
  readonly policy: (fact: JsonRecord) => JsonRecord;
  readonly clock: HostClock;
  readonly timers: HostTimers;
  readonly receive: (raw: object) => void;
  readonly row: (row: JsonRecord) => void;
  /** What becomes of the internet. */
  readonly say: (words: string) => void;
}

const WIFI: NetworkRecord = {
  id: "wifi",
  internet: true,
  validated: true,
  cellular: false,
  wifi: true,
  ethernet: false,
  description: "INTERNET NOT_METERED",
};
const CELL: NetworkRecord = { ...WIFI, id: "cell", cellular: true, wifi: false, description: "INTERNET" };

export class PhoneNetworks {
  private readonly options: PhoneNetworksOptions;
  /** Who waits for the internet, by id: each hears why there is none, or nothing. */
  private readonly waiting = new Map<string, (error: string | null) => void>();
  private wake: number | undefined;
  private isClosed = false;

  constructor(options: PhoneNetworksOptions) {
    this.options = options;
    this.tell({ op: "transports", cellular: true });
  }

  /** With internet, without it, or out of reach. */
  wifi(state: "on" | "offline" | "off"): void {
    this.tell({ op: "default", network: state === "off" ? null : { ...WIFI, validated: state === "on" } });
  }

  demand(isNeeded: boolean): void {
    this.tell({ op: "demand", id: "core", reason: isNeeded ? "crew link" : null });
  }

  /** Resolves once there is internet, over whichever network, and fails when none comes. `done` ends the need for it soon. */
  internet(id: string): Promise<void> {
    this.tell({ op: "demand", id, reason: "page" });
    return new Promise((resolve, reject) => {
      this.waiting.set(id, (error) => (error === null ? resolve() : reject(new Error(error))));
      this.tell({ op: "await", id });
    });
  }

  done(id: string): void {
    if (this.waiting.delete(id)) this.tell({ op: "cancel", id });
    this.options.timers.set(() => this.tell({ op: "demand", id, reason: null }), NEED_LASTS_MS);
  }

  /** The phone's program ends: what was asked for is nobody's any more. */
  close(): void {
    this.isClosed = true;
    if (this.wake !== undefined) this.options.timers.clear(this.wake);
  }

  private tell(fact: JsonRecord): void {
    if (this.isClosed) return;
    const { policy, clock, timers } = this.options;
    const { actions, wakeAt } = policy({ ...fact, m: clock.mono() });
    if (this.wake !== undefined) timers.clear(this.wake);
    this.wake = isFiniteNumber(wakeAt) ? timers.set(() => this.tell({ op: "wake" }), wakeAt - clock.mono()) : undefined;
    for (const action of recordsOf(actions)) this.perform(action);
  }

  private perform(action: JsonRecord): void {
    const { timers, receive, row, say } = this.options;
    const { op, token, online, path, metered, wifiOffline } = action;
    if (op === "state") {
      receive({ kind: "net", online, internetPath: path, metered, localWifiOffline: wifiOffline });
      if (action.switched === true) say(`internet: ${String(path)}`);
    } else if (op === "answer") {
      const id = String(action.id);
      const hear = this.waiting.get(id);
      this.waiting.delete(id);
      hear?.(asText(action.error));
    } else if (op === "log") {
      row({ kind: action.kind, ...recordOf(action.data) });
    } else if (op === "cell") {
      timers.set(() => this.tell({ op: "path", network: CELL, token }), CELL_COMES_MS);
    } else if (op === "release") {
      timers.set(() => this.tell({ op: "lost", id: CELL.id }), 0);
    }
  }
}

// Decides over which network a phone's internet traffic goes, and when a cellular one is asked for.
import type { JsonRecord } from "../../json.ts";
import { earliest } from "../../numbers.ts";

/**
 * Limits both a cellular request and a caller's wait for a network.
 */
const WAIT_MS = 20_000;
/**
 * The wait after a first failure. It doubles with each further one, 30, 60, 120, 240, 480 seconds,
 * and then stays at 600.
 */
const RETRY_MS = 30_000;
const RETRY_MAX_MS = 600_000;
/** The token of the phone's constant look at its networks. */
const OBSERVER = 0;
const NO_PATH = "No validated internet path";

/** A network as the phone reports it. */
export interface NetworkRecord {
  readonly id: string;
  readonly internet: boolean;
  readonly validated: boolean;
  readonly cellular: boolean;
  readonly wifi: boolean;
  readonly ethernet: boolean;
  /** What it can do, in the phone's words. "null" when the phone has none. */
  readonly description: string;
  readonly ssidHash?: string | null;
}

/** `m`: monotonic. A token names the request that the fact answers. */
export type InternetFact = { readonly m: number } & (
  | { readonly op: "default"; readonly network: NetworkRecord | null }
  | { readonly op: "available"; readonly token: number }
  | { readonly op: "path"; readonly network: NetworkRecord; readonly token?: number | null }
  | { readonly op: "lost"; readonly id: string; readonly default?: boolean; readonly token?: number | null }
  | { readonly op: "unavailable"; readonly token: number; readonly error?: string | null }
  | { readonly op: "demand"; readonly id: string; readonly reason: string | null }
  | { readonly op: "await"; readonly id: string }
  | { readonly op: "cancel"; readonly id: string }
  | { readonly op: "transports"; readonly cellular: boolean }
  /** The time that the policy asked to be called at. */
  | { readonly op: "wake" }
);

type PathKind = "cellular" | "wifi" | "none";

/**
 * What the host is to carry out, in the order given. Answers to a cell action come back as facts
 * with the same token.
 */
export type InternetAction =
  | { readonly op: "observe"; readonly token: 0; readonly caps: readonly string[] }
  | {
      readonly op: "cell";
      readonly token: number;
      readonly transport: "cellular";
      readonly caps: readonly string[];
    }
  | { readonly op: "release"; readonly token: number }
  | {
      readonly op: "state";
      readonly network: string | null;
      readonly path: PathKind;
      readonly online: boolean;
      readonly metered: boolean;
      readonly wifiOffline: boolean;
      readonly cellHeld: boolean;
      /**
       * True when another network was chosen, false when only something else in the state changed,
       * such as cellHeld.
       */
      readonly switched: boolean;
    }
  | { readonly op: "answer"; readonly id: string; readonly network: string | null; readonly error?: string }
  | { readonly op: "log"; readonly kind: string; readonly data: JsonRecord };

export interface InternetDecision {
  readonly actions: readonly InternetAction[];
  /** When the policy wants to be called again, monotonic. */
  readonly wakeAt: number | null;
  /** The networks that it knows. */
  readonly networks: readonly string[];
}

const isUsable = (network: NetworkRecord | null): network is NetworkRecord =>
  Boolean(network?.internet && network.validated);

/**
 * Whatever is not cellular counts as wifi here, an Ethernet network too.
 */
function pathOf(network: NetworkRecord | null): PathKind {
  if (network === null) return "none";
  return network.cellular ? "cellular" : "wifi";
}

/**
 * Having no network is not metered. The word must stand alone: "INTERNET&NOT_METERED" matches,
 * because & ends a word.
 */
const isMetered = (network: NetworkRecord | null): boolean =>
  network !== null && !/\bNOT_METERED\b/.test(network.description);

/** Each holds what it learned until the phone's program ends. */
export function createInternetPolicy(): (fact: InternetFact) => InternetDecision {
  const policy = new InternetPolicy();
  return (fact) => policy.take(fact);
}

/**
 * Each fact runs through the same sequence in take(): it is applied, a network is chosen, the
 * cellular request is started or released, and changes are logged and told. No timers are set
 * here; the caller must send a fact at wakeAt, or deadlines pass unnoticed.
 */
class InternetPolicy {
  private actions: InternetAction[] = [];
  private isStarted = false;
  private defaultNetwork: NetworkRecord | null = null;
  /**
   * What the last state was built from. Until select() runs, rows logged during a call still name
   * the previous network.
   */
  private selected: NetworkRecord | null = null;
  /**
   * Kept in the order in which ids first came. A further report of a known id replaces the record
   * but not its place.
   */
  private readonly paths = new Map<string, NetworkRecord>();
  /** Why each user of the internet needs it. */
  private readonly demands = new Map<string, string>();
  /** Until when each caller waits. */
  private readonly waiting = new Map<string, number>();
  private hasCellular = false;
  /** The cellular request that is held. */
  private token: number | null = null;
  /**
   * Counts up and is not reused, so a late fact about a released request can be told from one
   * about the present one. The first is 1, as 0 is the observer's.
   */
  private lastToken = 0;
  /** When its network must be validated, and when it must be there at all. */
  private checkAt: number | null = null;
  private arrivalBy: number | null = null;
  private retryAt = 0;
  private backoffMs = RETRY_MS;
  private hasLoggedFailure = false;
  private networksKey = "";
  private internetRow = "";
  private networkRow = "";
  private stateText = "";

  take(fact: InternetFact): InternetDecision {
    const { m } = fact;
    this.actions = [];
    if (!this.isStarted) this.actions.push({ op: "observe", token: OBSERVER, caps: ["internet", "validated"] });
    this.isStarted = true;
    const token = "token" in fact ? fact.token : null;
    const isCurrent = token === this.token && token !== null;
    // Facts without a token and those of the observer count, and so do those of the request now
    // held. Others belong to a released request and are dropped, but the steps below still run,
    // since their time may have passed a deadline.
    if (token === null || token === undefined || token === OBSERVER || isCurrent) this.apply(fact, isCurrent);

    const choice = this.choose();
    // Without a demand only the phone's own usable network is selected. Another one that is merely
    // known is logged as the choice but not used.
    const selected = isUsable(this.defaultNetwork) || this.demands.size > 0 ? choice : null;
    if (selected?.cellular) this.arrivalBy = null;
    // Comes before noteNetworks(), so that a change of networks seen in the same call clears the
    // backoff set here.
    if (this.arrivalBy !== null && m >= this.arrivalBy) this.fail(m, null);
    this.noteNetworks();
    // The last condition keeps the request while its own cellular network is in use; without it,
    // selecting that network would release the request that brought it.
    const isNeeded =
      this.hasCellular &&
      this.demands.size > 0 &&
      !isUsable(this.defaultNetwork) &&
      (selected === null || selected.cellular);
    this.request(m, isNeeded);
    this.logNetworks(choice);
    // Must come before check() and answerWaiting(), which both read the selected network.
    this.select(selected);
    this.check(m);
    this.answerWaiting(m);
    // Without a token here the retry lies ahead, as request() would have asked by now otherwise.
    // When no cellular network is needed, there is nothing to wake for.
    const retryAt = isNeeded && this.token === null ? this.retryAt : null;
    return {
      actions: this.actions,
      wakeAt: earliest(this.checkAt, this.arrivalBy, retryAt, ...this.waiting.values()) ?? null,
      networks: [...new Set([...this.paths.keys(), ...(this.defaultNetwork ? [this.defaultNetwork.id] : [])])],
    };
  }

  private apply(fact: InternetFact, isCurrent: boolean): void {
    switch (fact.op) {
      case "default":
        this.defaultNetwork = fact.network;
        break;
      case "available":
        if (isCurrent) this.arrivalBy = null;
        break;
      case "path":
        this.paths.set(fact.network.id, fact.network);
        if (isCurrent) this.arrivalBy = null;
        break;
      case "lost":
        if (fact.default && this.defaultNetwork?.id === fact.id) this.defaultNetwork = null;
        else this.paths.delete(fact.id);
        // Only logged: the request stays held, and its network may be reported again under the
        // same token.
        if (isCurrent) this.logFailure(`requested network lost: ${fact.id}`);
        break;
      case "unavailable":
        if (isCurrent) this.fail(fact.m, fact.error ?? null);
        break;
      case "demand":
        if (fact.reason === null) this.demands.delete(fact.id);
        else this.demands.set(fact.id, fact.reason);
        break;
      case "await":
        // A second await under the same id starts its time anew. Waiting is no demand, so it does
        // not ask for a cellular network by itself.
        this.waiting.set(fact.id, fact.m + WAIT_MS);
        break;
      case "cancel":
        this.waiting.delete(fact.id);
        break;
      case "transports":
        this.hasCellular = fact.cellular;
    }
  }

  /** The default network before the others, and the newest of those before a cellular one. */
  private choose(): NetworkRecord | null {
    if (isUsable(this.defaultNetwork)) return this.defaultNetwork;
    const usable = [...this.paths.values()].filter(isUsable);
    // The last of the non-cellular ones is the newest; of cellular ones the earliest known is
    // taken.
    return usable.filter(({ cellular }) => !cellular).at(-1) ?? usable[0] ?? null;
  }

  /** When a network came, went or changed its use, whatever failed before may be tried anew. */
  private noteNetworks(): void {
    const known = [...(this.defaultNetwork ? [this.defaultNetwork] : []), ...this.paths.values()];
    // Holds only ids and whether each is usable, so a changed description alone does not clear the
    // backoff.
    const key = known.map((network) => `${network.id}:${isUsable(network)}`).join(",");
    if (key === this.networksKey) return;
    this.networksKey = key;
    this.retryAt = 0;
    this.backoffMs = RETRY_MS;
    this.hasLoggedFailure = false;
  }

  private request(m: number, isNeeded: boolean): void {
    if (!isNeeded && this.token !== null) {
      // Released before the row is built, so that its cell field already says false.
      this.release();
      this.log("internet-path-request", this.common("release"));
    } else if (isNeeded && this.token === null && m >= this.retryAt) {
      this.lastToken += 1;
      this.token = this.lastToken;
      // Both end after 20 seconds, but a network that arrives clears only arrivalBy. If it came
      // after 5 seconds and never validated, the request is kept and check() logs the failure at
      // 20.
      this.checkAt = m + WAIT_MS;
      this.arrivalBy = m + WAIT_MS;
      this.actions.push({ op: "cell", token: this.token, transport: "cellular", caps: ["internet"] });
      this.log("internet-path-request", this.common("start"));
    }
  }

  private release(): void {
    if (this.token !== null) this.actions.push({ op: "release", token: this.token });
    this.token = null;
    this.checkAt = null;
    this.arrivalBy = null;
  }

  /**
   * Gives the request up and sets the next try. A first failure at 20 000 allows one from 50 000
   * and doubles the wait to 60 000.
   */
  private fail(m: number, error: string | null): void {
    this.release();
    this.retryAt = m + this.backoffMs;
    this.backoffMs = Math.min(2 * this.backoffMs, RETRY_MAX_MS);
    this.logFailure(error === null ? "cellular request unavailable" : `request: ${error}`);
  }

  private logNetworks(choice: NetworkRecord | null): void {
    const net = choice?.cellular ? "cellular" : choice?.wifi ? "wifi" : "other";
    const ssid = choice?.wifi && !choice.cellular ? { ssidHash: choice.ssidHash ?? null } : {};
    const internet = { via: "network", up: choice !== null, ...(choice !== null && { net, ...ssid }) };
    const internetRow = JSON.stringify(internet);
    // Logged only on a change. The row is empty just before the first one, which is therefore
    // marked as the start.
    if (internetRow !== this.internetRow) {
      this.log("internet", { ...internet, ...(this.internetRow === "" && { start: true }) });
      this.internetRow = internetRow;
    }
    const { defaultNetwork } = this;
    const network = {
      wifi: defaultNetwork?.wifi ?? false,
      cellular: defaultNetwork?.cellular ?? false,
      ethernet: defaultNetwork?.ethernet ?? false,
      ssidHash: (defaultNetwork?.wifi && defaultNetwork.ssidHash) || null,
    };
    const networkRow = JSON.stringify(network);
    // With no capabilities told yet the row is not remembered either, so it is still logged once
    // they are known.
    if (networkRow === this.networkRow || defaultNetwork?.description === "null") return;
    this.networkRow = networkRow;
    this.log("network", network);
  }

  private select(selected: NetworkRecord | null): void {
    // Compared before the selected network is replaced, since afterwards both ids would be the
    // same.
    const isSwitched = (selected?.id ?? null) !== (this.selected?.id ?? null);
    this.selected = selected;
    const state = {
      network: selected?.id ?? null,
      path: pathOf(selected),
      online: selected !== null,
      metered: isMetered(selected),
      wifiOffline: this.isWifiOffline,
      cellHeld: this.token !== null,
    };
    const text = JSON.stringify(state);
    // A fact that changes nothing in the state tells the host nothing.
    if (text === this.stateText) return;
    this.stateText = text;
    this.log("internet-path", this.common(isSwitched ? "switch" : "state"));
    this.actions.push({ op: "state", ...state, switched: isSwitched });
  }

  private get isWifiOffline(): boolean {
    return this.defaultNetwork?.wifi === true && !isUsable(this.defaultNetwork);
  }

  /**
   * Looks once at each request, 20 seconds after it began. Having no selected network is only
   * logged; the request is not released for it.
   */
  private check(m: number): void {
    if (this.checkAt === null || m < this.checkAt) return;
    this.checkAt = null;
    if (this.selected === null) this.logFailure("requested network has not validated after 20s");
  }

  private answerWaiting(m: number): void {
    const network = this.selected?.id ?? null;
    for (const [id, until] of [...this.waiting]) {
      // A caller goes on waiting only while there is no network and time is left. One that began
      // at 1000 is answered as soon as a network is selected, or with the error from 21 000 on.
      if (network === null && m < until) continue;
      this.waiting.delete(id);
      if (network === null) this.logFailure("validation timeout");
      this.actions.push({ op: "answer", id, network, ...(network === null && { error: NO_PATH }) });
    }
  }

  /** The first alone, until the networks change. */
  private logFailure(reason: string): void {
    // The flag is cleared by noteNetworks(), so repeated retries under unchanged networks leave
    // one row.
    if (this.hasLoggedFailure) return;
    this.hasLoggedFailure = true;
    this.log("internet-path-failed", this.common(reason));
  }

  /**
   * The fields shared by the path's rows. They are read at the time of the call, so a caller must
   * change the token or the selection first if the row is to show it.
   */
  private common(reason: string): JsonRecord {
    const { selected, defaultNetwork } = this;
    return {
      reason,
      path: pathOf(selected),
      network: selected?.id ?? null,
      default: defaultNetwork?.id ?? null,
      defaultCaps: defaultNetwork?.description ?? "null",
      cell: this.token !== null,
      demand: [...this.demands.values()],
      wifiOffline: this.isWifiOffline,
    };
  }

  private log(kind: string, data: JsonRecord): void {
    this.actions.push({ op: "log", kind, data });
  }
}

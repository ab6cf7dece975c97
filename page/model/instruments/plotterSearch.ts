// Searches for the boat's plotter, connects to it where there is no doubt, and otherwise offers what was found.
import { errorMessage } from "../../../src/errorMessage.ts";
import { t } from "../../../src/i18n/index.ts";
import type { ConnectionMode, LinkSettings } from "../../../src/nmea/connectionSettings.ts";
import { isLocalNmeaMode } from "../../../src/nmea/networkChanges.ts";
import { DEFAULT_PORT } from "../../../src/streams/streamSource.ts";
import { logAlarmRow } from "../../../storage/alarmLog/alarmLog.ts";
import type { InstrumentHost } from "./instrumentHost.ts";
import { deviceOf } from "./linkStatusText.ts";
import type { FoundSource, NetworkFindings } from "./networkSearch.ts";
import { ScanSchedule } from "./scanSchedule.ts";

/**
 * `manual` does not ask the schedule; `settings` may also look for a first plotter while no host
 * is chosen; `network` and `timer` search only for a connection that is wanted and not there.
 */
export type SearchReason = "manual" | "settings" | "network" | "timer";

export interface SearchStatus {
  readonly text: string;
  readonly tone: "ok" | "busy" | "error" | "";
}

/** A source that the user or the search chose. */
export interface ChosenSource {
  readonly host: string;
  readonly port: number;
  readonly mode: ConnectionMode;
  readonly serial: string | null;
  /**
   * The Wi-Fi at the time of the choice. On it, a later search may connect again without being
   * asked.
   */
  readonly network: string | null;
}

/** What the search reads and changes of the connection. */
export interface SearchedLink {
  readonly settings: () => LinkSettings;
  /** The name of the connection that brings readings, or nothing while none does. */
  readonly liveName: () => string | null;
  readonly choose: (source: ChosenSource) => void;
  readonly saveSerial: (serial: string) => void;
  readonly listDevices: () => void;
  readonly changed: () => void;
}

interface Scan {
  /**
   * Can turn true while the scan runs, when the user asks for a search that is already under way.
   */
  manual: boolean;
  /**
   * The schedule's epoch at the start; if it differs at the end, the answer belongs to another
   * network.
   */
  readonly epoch: number;
  readonly reason: SearchReason;
  readonly startedAt: number;
}

type SearchHost = Pick<InstrumentHost, "canScanSubnet" | "scan" | "plotterSerial">;

const ASK_SERIAL_MS = 300_000;

const placeOf = ({ mode, host }: FoundSource) => t("chart.plotter.nameAt", { name: refOf(mode), host });
/** As within a sentence. */
export const refOf = (mode: string): string => t(`instruments.ref.${deviceOf(mode)}`);

/** What a search found besides the configured host. */
function plotterFoundText({ subnet, sources }: NetworkFindings, configured: string): string {
  if (subnet === undefined) return t("chart.plotter.noWifi");
  const others = sources.filter(({ host }) => host !== configured);
  if (others.length === 0) return t(configured === "" ? "chart.plotter.noneFound" : "chart.plotter.noOtherFound");
  const items = others.map(({ type: name, host, port }) =>
    t("chart.plotter.nameAtPort", { name, host, port: String(port) }),
  );
  return t("chart.plotter.foundList", { list: items.join(", ") });
}

function logScan(scan: Scan, found: NetworkFindings | string, result: string, more: object = {}): void {
  const { reason, manual, startedAt } = scan;
  // A failure comes as text and has no findings, so the row gets a null subnet, no hosts and a
  // count of 0.
  const { subnet = null, hosts = [], sources = [] } = typeof found === "string" ? {} : found;
  const row = { reason, manual, subnet, hosts, sources: sources.length, ms: Date.now() - startedAt, result };
  logAlarmRow("plotter-scan", "web-ui", { ...row, ...more });
}

export class PlotterSearch {
  readonly schedule: ScanSchedule;
  status: SearchStatus | null = null;
  /** What the last search found and did not connect to. */
  offers: readonly FoundSource[] = [];
  private readonly host: SearchHost;
  private readonly link: SearchedLink;
  /**
   * The scan that was started last, until it ends. It may be of an earlier network, so run also
   * compares its epoch.
   */
  private scan: Scan | null = null;
  private asked: { readonly host: string; readonly ms: number } | null = null;

  constructor(host: SearchHost, link: SearchedLink) {
    this.host = host;
    this.link = link;
    this.schedule = new ScanSchedule({
      due: () => void this.run("timer"),
      // Read anew at each question, so a change of the settings counts at once. Where this device
      // cannot scan, or the mode is a local one, `enabled` is false and no timer is armed.
      facts: () => {
        const { enabled, mode, host: name, plotterSerial, plotterNetwork } = link.settings();
        const [serial, network] = [plotterSerial ?? null, plotterNetwork ?? null];
        const isSearched = host.canScanSubnet && !isLocalNmeaMode(mode);
        return { live: link.liveName() !== null, enabled: enabled && isSearched, host: name, serial, network };
      },
    });
  }

  get busy(): boolean {
    return this.scan?.manual === true;
  }

  async run(reason: SearchReason): Promise<void> {
    const { host, link, schedule } = this;
    const isManual = reason === "manual";
    const settings = link.settings();
    if (isLocalNmeaMode(settings.mode)) {
      if (isManual) link.listDevices();
      return;
    }
    if (!host.canScanSubnet) {
      if (isManual) this.say(t("chart.plotter.needsAndroid"), "");
      return;
    }
    // A scan from before a network change does not count as running: a new one may start beside
    // it, and ended drops the old answer.
    const running = this.scan?.epoch === schedule.epoch ? this.scan : null;
    if (isManual) {
      const name = link.liveName();
      if (name !== null) {
        this.say(t("chart.plotter.connectedTo", { name }), "ok");
        return;
      }
      if (running) {
        // Joins the running scan instead of starting a second. take reads this flag at the end, so
        // the answer is judged by the rules of a manual search.
        running.manual = true;
        this.say(t("chart.plotter.searching"), "busy");
        return;
      }
    } else {
      if (running) return;
      // Also without a search the clock is brought up to date: arm sets it if a connection is
      // wanted and clears it if not.
      if (!schedule.wants(reason === "settings")) {
        schedule.arm();
        return;
      }
    }
    const scan: Scan = { manual: isManual, epoch: schedule.epoch, reason, startedAt: Date.now() };
    // This and started come before the first await, so a second call finds this scan, and a
    // waiting timer cannot fire during it.
    this.scan = scan;
    schedule.started();
    logAlarmRow("plotter-scan-start", "web-ui", { reason, manual: isManual });
    if (isManual || reason === "settings") this.say(t("chart.plotter.searching"), "busy");
    try {
      this.ended(scan, await host.scan(settings.port || DEFAULT_PORT, settings.host));
    } catch (error) {
      this.ended(scan, errorMessage(error));
    }
  }

  /** Another network: what was said of the last one no longer holds. */
  networkChanged(): void {
    // The schedule must already have taken the new network. With the old epoch, run would take a
    // scan under way for a current one and return.
    this.forget();
    this.link.changed();
    void this.run("network");
  }

  /** What was said of a search no longer holds. */
  forget(): void {
    this.status = null;
    this.offers = [];
  }

  choose({ host, port, mode, serial }: FoundSource): void {
    // What is stored here is cleared before the link hears of the choice, so nothing it does then
    // meets old offers or a waiting timer.
    this.forget();
    this.schedule.clear();
    this.link.choose({ host, port, mode, serial: serial ?? null, network: this.schedule.network });
  }

  /** Learns which plotter the boat's is, so that it is found again at another address. */
  async rememberSerial(): Promise<void> {
    const { host: name, mode, plotterSerial } = this.link.settings();
    if (plotterSerial || name === "" || isLocalNmeaMode(mode) || !this.host.canScanSubnet) return;
    const ms = Date.now();
    if (this.asked?.host === name && ms - this.asked.ms < ASK_SERIAL_MS) return;
    // Noted before the await, so calls at the same time ask once, and a failed question also waits
    // five minutes.
    this.asked = { host: name, ms };
    const serial = await this.host.plotterSerial(name).catch(() => undefined);
    // The host may have been changed during the question; the serial would then be stored with the
    // wrong plotter.
    if (serial === undefined || this.link.settings().host !== name) return;
    this.link.saveSerial(serial);
    const summary = `The plotter at ${name} announced serial ${serial}; saved it to find the unit again if its address changes.`;
    logAlarmRow("plotter-scan", "web-ui", { result: "remembered", summary });
  }

  /** `found`: the words of its failure where it failed. */
  private ended(scan: Scan, found: NetworkFindings | string): void {
    const { schedule } = this;
    // With scan A of epoch 1 still out, a change of network may start B of epoch 2. When A ends, B
    // stays held, A is logged as stale and B sets the clock. If no B was started, A is still held
    // and sets it.
    const wasHeld = this.scan === scan;
    if (wasHeld) this.scan = null;
    const isStale = scan.epoch !== schedule.epoch;
    if (isStale) logScan(scan, found, "stale");
    else if (typeof found === "string") {
      logScan(scan, found, "error", { message: found });
      this.say(t("chart.plotter.searchFailed"), "error");
    } else this.take(scan, found);
    if (wasHeld || !isStale) schedule.arm();
  }

  /** Connects to the boat's plotter where it is known which one that is, and else offers what was found. */
  private take(scan: Scan, found: NetworkFindings): void {
    const { reason, manual } = scan;
    const { subnet = null, sources } = found;
    const result = subnet === null ? "no-wifi" : sources.length > 0 ? "found" : "none";
    // Asked again after the scan, because a connection may have come up meanwhile; then nothing is
    // picked or offered.
    const liveName = this.link.liveName();
    const picked = liveName === null ? this.schedule.pick(sources, manual) : undefined;
    const list = sources.map(({ name }) => name).join(", ") || "nothing";
    const summary = `Searched for a plotter (${reason}): found ${list}.`;
    if (picked) {
      const { mode, host, port, name, serial } = picked;
      const what = `${name} at ${host}${serial === undefined ? "" : ` (serial ${serial})`}`;
      const connecting = `${summary} Connecting to ${what} and saving that address.`;
      logScan(scan, found, result, { connect: [mode, host, port].join(":"), summary: connecting });
      this.choose(picked);
      // Has to follow choose, which wipes the status.
      this.say(t("chart.plotter.foundConnecting", { name: placeOf(picked) }), "busy");
      return;
    }
    this.offers = liveName === null ? sources : [];
    const doubt = sources.length > 1 ? " Could not tell which is the boat’s; offered one." : "";
    logScan(scan, found, result, {
      prompt: this.offers[0]?.host ?? null,
      summary: summary + (liveName === null ? doubt : " Instruments are live; kept that connection."),
    });
    // The empty text wipes the status after a search by itself.
    if (liveName !== null) this.say(manual ? t("chart.plotter.alreadyConnected", { name: liveName }) : "", "ok");
    else this.say(plotterFoundText(found, this.link.settings().host), sources.length > 0 ? "ok" : "");
  }

  private say(text: string, tone: SearchStatus["tone"]): void {
    this.status = text === "" ? null : { text, tone };
    this.link.changed();
  }
}

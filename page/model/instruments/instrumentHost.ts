// Connects to the boat's instruments over whatever this device has, and searches her network for them.
import { isRecord, type JsonRecord } from "../../../src/json.ts";
import type { LinkSettings } from "../../../src/nmea/connectionSettings.ts";
import { DEFAULT_PORT } from "../../../src/streams/streamSource.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { signalKClientName } from "./clientName.ts";
import { type ConnectionState, parseConnectionState } from "./connectionState.ts";
import { ACCESS_WAITS, SECURE_PAGE } from "./linkMarkers.ts";
import type { DeviceSource, InstrumentBridge } from "./nativeNmeaBridge.ts";
import { addressesOf, discoverNmeaNetwork, type NetworkFindings, plotterSerials } from "./networkSearch.ts";
import { SignalKClient, type SignalKStream } from "./signalKClient.ts";

export interface InstrumentHostOptions {
  readonly bridge: InstrumentBridge;
  /** This device can look for servers on its network. */
  readonly canScanSubnet: boolean;
  /** The browser keeps this page from all plain servers but those on this computer. */
  readonly isSecurePage?: boolean;
  readonly accessPollMs?: number;
  readonly lookAgainMs?: number;
}

/** Where plotters and Wi-Fi gateways usually listen. */
const USUAL_PORTS = [DEFAULT_PORT, 2000, 39_150];
const SEARCH = { dnsSdMs: 4000, connectMs: 400, nmeaMs: 1500 } as const;
/** A server that was lost may come back elsewhere, or ask for access anew. */
const LOOK_AGAIN_MS = 10_000;

const isLoopback = (host: string) => /^(localhost|127(\.\d+){3})$/i.test(host);

export class InstrumentHost {
  readonly canScanSubnet: boolean;
  private readonly options: InstrumentHostOptions;
  private readonly bridge: InstrumentBridge;
  private readonly states = new Listeners<ConnectionState>();
  private readonly signalK: SignalKClient;
  /** What was configured last. */
  private settings: LinkSettings | null = null;
  private again: ReturnType<typeof setTimeout> | undefined;
  /** The server is looked for once more, while the watch goes on trying it where it was. */
  private isLookingAgain = false;
  private wasOnServer = false;

  constructor(options: InstrumentHostOptions) {
    const { bridge, canScanSubnet, accessPollMs } = options;
    this.options = options;
    this.bridge = bridge;
    this.canScanSubnet = canScanSubnet;
    this.signalK = new SignalKClient({
      client: signalKClientName,
      ...(accessPollMs !== undefined && { accessPollMs }),
      onState: (state) => this.searched(state),
      onStream: (stream) => this.found(stream),
    });
    bridge.addListener("state", (data) => this.told(data));
  }

  onState(hear: (state: ConnectionState) => void): Release {
    return this.states.add(hear);
  }

  onNetwork(hear: (event: JsonRecord) => void): Release {
    return this.bridge.addListener("network", hear);
  }

  /** Hears that what connects was started anew and has forgotten all settings. */
  onRestart(hear: () => void): Release {
    return this.bridge.addListener("restarted", hear);
  }

  /** Fails with the host's own words. A Signal K server is looked for first, for as long as it takes. */
  async configure(settings: LinkSettings): Promise<void> {
    const { enabled, mode, host, port } = settings;
    const before = this.settings;
    this.settings = settings;
    this.forgetSearch();
    if (!enabled || mode !== "signalk") {
      await this.bridge.configure({ ...settings });
      return;
    }
    // The old instruments must not pass for the new ones while these are looked for.
    if (before?.enabled && (before.mode !== mode || before.host !== host || before.port !== port)) {
      await this.bridge.configure({ ...before, enabled: false });
      if (this.settings !== settings) return;
    }
    if (this.options.isSecurePage && !isLoopback(host)) throw new Error(SECURE_PAGE);
    this.signalK.start(host, port);
  }

  scan(port: number, host: string): Promise<NetworkFindings> {
    return discoverNmeaNetwork(this.bridge, { ...SEARCH, port, ports: [port, ...USUAL_PORTS], exclude: host });
  }

  /** The serial that the plotter at that address announces. */
  async plotterSerial(host: string): Promise<string | undefined> {
    const [addresses, serials] = await Promise.all([addressesOf(this.bridge, host), plotterSerials(this.bridge)]);
    return [...addresses].flatMap((address) => serials.get(address) ?? [])[0];
  }

  async listSources(): Promise<readonly DeviceSource[]> {
    const answer = await this.bridge.listSources({ ble: true });
    return isRecord(answer) && Array.isArray(answer.sources) ? (answer.sources as DeviceSource[]) : [];
  }

  private forgetSearch(): void {
    clearTimeout(this.again);
    this.again = undefined;
    this.isLookingAgain = false;
    this.signalK.stop(false);
  }

  private searched(state: ConnectionState): void {
    if (this.isLookingAgain && state.message !== ACCESS_WAITS && state.state === "connecting") return;
    this.states.tell(state);
  }

  private async found({ url, isNamed, token, selfContext }: SignalKStream): Promise<void> {
    const wasLookingAgain = this.isLookingAgain;
    this.isLookingAgain = false;
    if (wasLookingAgain && !isNamed) {
      this.lookAgain();
      return;
    }
    const access = { ...(token !== undefined && { token }), ...(selfContext !== undefined && { selfContext }) };
    await this.bridge.configure({ ...this.settings, streamUrl: url, ...access });
  }

  private told(data: JsonRecord): void {
    const state = parseConnectionState(data);
    if (!state) return;
    this.states.tell(state.mode === "signalk" ? this.toldOfServer(state) : state);
  }

  /** The watch itself tells of a server only while it is on it, and never why it lost it. */
  private toldOfServer(state: ConnectionState): ConnectionState {
    const { wasOnServer } = this;
    this.wasOnServer = state.state === "connected";
    if (this.wasOnServer) clearTimeout(this.again);
    if (state.state !== "disconnected") return state;
    this.lookAgain();
    return { message: wasOnServer ? "closed the connection" : "no connection", ...state };
  }

  private lookAgain(): void {
    clearTimeout(this.again);
    this.again = setTimeout(() => {
      const { settings } = this;
      if (!settings?.enabled || settings.mode !== "signalk") return;
      this.isLookingAgain = true;
      this.signalK.start(settings.host, settings.port);
    }, this.options.lookAgainMs ?? LOOK_AGAIN_MS);
  }
}

// Keeps the connection to the boat's instruments as the vessel's settings want it, and follows how it stands.
import { errorMessage } from "../../../src/errorMessage.ts";
import { t } from "../../../src/i18n/index.ts";
import { asText, type JsonRecord } from "../../../src/json.ts";
import {
  DEFAULT_NMEA,
  type LinkSettings,
  lacksAddress,
  type NmeaSettings,
  nmeaLinkSettings,
} from "../../../src/nmea/connectionSettings.ts";
import { isLocalNmeaMode } from "../../../src/nmea/networkChanges.ts";
import { logAlarmRow } from "../../../storage/alarmLog/alarmLog.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import type { PageSettings } from "../pageSettings.ts";
import type { ConnectionState } from "./connectionState.ts";
import type { InstrumentHost } from "./instrumentHost.ts";
import { START_FAILED } from "./linkMarkers.ts";
import { hasWords, type InternetFacts, instrumentLine, internetStatusText } from "./linkStatusText.ts";
import type { DeviceSource } from "./nativeNmeaBridge.ts";
import { PlotterSearch, refOf, type SearchStatus } from "./plotterSearch.ts";

/**
 * Of the settings and the core the link takes just the members named here, so a caller or a test
 * can hand in a small object.
 */
export interface InstrumentLinkOptions {
  readonly host: InstrumentHost;
  readonly settings: Pick<PageSettings, "nmea" | "setNmea" | "onChange">;
  readonly core: Pick<CoreHandle, "where" | "command" | "watchState">;
}

/** What makes it another connection; the rest only helps to find it again. */
function identityOf({ plotterSerial: _serial, plotterNetwork: _network, ...link }: LinkSettings): string {
  // The serial and network are left out of the text, so storing them later gives the same identity
  // and the handler in the constructor does not configure the host again.
  return JSON.stringify(link);
}

/**
 * A cable needs a `deviceId` and the other local modes need an `address`; a mode that is not local
 * gives false here and is judged by `lacksAddress`.
 */
const lacksDevice = ({ mode, deviceId, address }: LinkSettings): boolean =>
  isLocalNmeaMode(mode) && !(mode === "usb" ? deviceId : address);

export class InstrumentLink {
  readonly search: PlotterSearch;
  /** How it stands, as last heard. */
  state: ConnectionState = { state: "off", time: 0 };
  /**
   * The last list that was fetched; a search that fails leaves it as it was and changes only
   * `deviceStatus`.
   */
  devices: readonly DeviceSource[] = [];
  deviceStatus: SearchStatus | null = null;
  /** This device's own instruments are switched on or off: their wind is missed only while they are on. */
  readonly onSwitched = new Listeners<boolean>();
  private readonly options: InstrumentLinkOptions;
  private readonly changes = new Listeners<void>();
  private internet: InternetFacts | null = null;
  /**
   * Identity of the settings last handed to `host.configure`, null before the first time. The
   * change handler and `connect` compare with it to decide whether there is anything to apply.
   */
  private applied: string | null = null;
  /**
   * Null until the first apply, so starting up does not count as switching on or off.
   */
  private wasEnabled: boolean | null = null;

  /**
   * The search is made before the host's listeners are added, because `takeState` and
   * `takeNetworkChange` both use it. The stored settings are applied last, when everything that
   * hears the outcome is in place.
   */
  constructor(options: InstrumentLinkOptions) {
    this.options = options;
    const { host, settings } = options;
    this.search = new PlotterSearch(host, {
      settings: () => this.settings,
      liveName: () => (this.state.state === "connected" ? refOf(this.state.mode ?? this.settings.mode) : null),
      choose: ({ host: name, port, mode, serial, network }) => {
        // The old serial and network belong to the plotter that was configured before, so they are
        // dropped and only what was found with the new one is put in their place.
        const { plotterSerial: _serial, plotterNetwork: _network, ...kept } = settings.nmea ?? DEFAULT_NMEA;
        const found = {
          ...(serial !== null && { plotterSerial: serial }),
          ...(network && { plotterNetwork: network }),
        };
        this.connect({ ...kept, ...found, enabled: true, host: name, port, mode });
      },
      saveSerial: (plotterSerial) => {
        if (settings.nmea) settings.setNmea({ ...settings.nmea, plotterSerial });
      },
      listDevices: () => void this.listInstrumentSources(),
      changed: () => this.changes.tell(),
    });
    host.onState((state) => this.takeState(state));
    host.onNetwork((event) => this.takeNetworkChange(event));
    host.onRestart(() => void this.applyNmeaSettings());
    settings.onChange(() => {
      // `saveSerial` and `rememberNetwork` write settings too; the comparison keeps those writes
      // from starting a working connection anew.
      if (identityOf(this.settings) !== this.applied) void this.applyNmeaSettings();
    });
    void this.applyNmeaSettings();
  }

  get settings(): LinkSettings {
    return nmeaLinkSettings(this.options.settings.nmea);
  }

  /** The one line that says how it stands. */
  get line(): string {
    const { options, state, settings } = this;
    if (options.settings.nmea === null) {
      return t("menu.nmea.stateWithReason", { state: t("menu.nmea.off"), reason: t("native.nmea.needsVessel") });
    }
    const offMs = options.core.watchState?.instrumentClockOffMs;
    // The clock offset counts only for Signal K; in other modes, or while the core has no number
    // for it, 0 is passed and the line says nothing of a clock.
    const line = instrumentLine(state, settings, typeof offMs === "number" && settings.mode === "signalk" ? offMs : 0);
    const internet = internetStatusText(this.internet);
    return internet === "" ? line : `${line} · ${internet}`;
  }

  /** How the crew's readings leave the boat; null without a crew. */
  setInternetStatus(facts: InternetFacts | null): void {
    // The words are compared, not the facts, so listeners are not told of a change that nobody
    // could read.
    const before = internetStatusText(this.internet);
    this.internet = facts;
    if (internetStatusText(facts) !== before) this.changes.tell();
  }

  onChange(hear: () => void): Release {
    return this.changes.add(hear);
  }

  /** The user's wish: an unchanged connection is tried again at once. */
  connect(nmea: NmeaSettings): void {
    const { settings } = this.options;
    // If the change handler has applied the new settings by the time `setNmea` returns, `applied`
    // differs from `before` and nothing more is done. With the same identity the handler stays
    // still, so the retry is started here.
    const before = this.applied;
    settings.setNmea(nmea);
    if (this.applied === before) void this.applyNmeaSettings();
  }

  async applyNmeaSettings(): Promise<void> {
    const { host } = this.options;
    const { settings } = this;
    const identity = identityOf(settings);
    // Set before the wait for the host, so that a settings change during that wait is compared
    // with what is being applied now.
    this.applied = identity;
    const { enabled } = settings;
    if (this.wasEnabled !== null && enabled !== this.wasEnabled) this.onSwitched.tell(enabled);
    this.wasEnabled = enabled;
    const isLacking = lacksAddress(settings) || lacksDevice(settings);
    try {
      // Settings that lack an address or device still reach the host, but as disabled: usb without
      // a `deviceId` is sent with `enabled: false`, while `wasEnabled` keeps the user's own
      // switch.
      await host.configure({ ...settings, enabled: enabled && !isLacking });
    } catch (error) {
      // The settings have moved on during the wait, so this failure belongs to a connection that
      // is no longer wanted.
      if (identityOf(this.settings) !== identity) return;
      const detail = errorMessage(error);
      const { mode, host: name, port } = settings;
      // A reason that has words of its own stays the message; any other becomes the marker, and
      // its raw text survives in `detail` for the log.
      const message = hasWords(detail, mode) ? detail : START_FAILED;
      this.takeState({ state: "error", message, detail, mode, host: name, port, time: Date.now() });
    }
  }

  async listInstrumentSources(): Promise<void> {
    this.sayDevices(t("chart.devices.searching"), "busy");
    try {
      this.devices = await this.options.host.listSources();
      if (this.devices.length > 0) this.sayDevices("", "ok");
      else this.sayDevices(t("chart.devices.none"), "");
    } catch (error) {
      const message = errorMessage(error);
      logAlarmRow("instrument-device-search", "web-ui", { result: "error", message });
      const isRefused = /permission|not allowed/i.test(message);
      this.sayDevices(t(isRefused ? "instruments.searchNotAllowed" : "instruments.searchFailed"), "error");
    }
  }

  /**
   * Takes states from the host and failed starts from `applyNmeaSettings` alike, so both are
   * logged, stored and told in the same way.
   */
  private takeState(told: ConnectionState): void {
    const { core } = this.options;
    const isTrouble = told.state === "error" || told.state === "disconnected";
    const detail = told.detail ?? (isTrouble ? told.message : undefined);
    const state = detail === undefined ? told : { ...told, detail };
    const mode = state.mode ?? this.settings.mode;
    // The same trouble repeated gives one row: two errors with "timeout" log once, but after a
    // state without detail a third is logged again.
    if (isTrouble && detail && detail !== this.state.detail) {
      logAlarmRow(
        "instrument-state",
        "web-ui",
        { state: state.state, message: state.message ?? null, detail, mode },
        state.time,
      );
    }
    // Stored only after the comparison with the previous detail, and before the search is called,
    // because its `liveName` reads this field.
    this.state = state;
    if (core.where !== "service" && mode !== "signalk") core.command({ type: "instruments.state", state: state.state });
    this.search.schedule.arm();
    if (state.state === "connected") {
      this.search.forget();
      this.rememberNetwork();
      void this.search.rememberSerial();
    }
    this.changes.tell();
  }

  /** Where an address that was typed holds. */
  private rememberNetwork(): void {
    const { nmea } = this.options.settings;
    const { network: plotterNetwork } = this.search.schedule;
    // A network already stored is not overwritten here; it goes when `choose` picks another
    // plotter.
    if (!nmea || nmea.plotterNetwork || nmea.host === "" || plotterNetwork === null) return;
    this.options.settings.setNmea({ ...nmea, plotterNetwork });
  }

  private takeNetworkChange(event: JsonRecord): void {
    const { enabled, mode } = this.settings;
    const row = {
      ...{ subnet: asText(event.subnet), network: asText(event.network), state: this.state.state, enabled, mode },
      visible: document.visibilityState === "visible",
    };
    // Logged before the schedule judges the event, so changes that start no search are on record
    // too.
    logAlarmRow("plotter-network", "native-service", row, typeof event.time === "number" ? event.time : Date.now());
    if (this.search.schedule.takeNetwork(event)) this.search.networkChanged();
  }

  private sayDevices(text: string, tone: SearchStatus["tone"]): void {
    this.deviceStatus = text === "" ? null : { text, tone };
    this.changes.tell();
  }
}

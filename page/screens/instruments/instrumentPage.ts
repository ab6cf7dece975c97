// The menu page of the boat's instruments: how the connection stands, what it connects to, and the search for it.
import { html, nothing, type TemplateResult } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { type ConnectionMode, DEFAULT_NMEA, type NmeaSettings } from "../../../src/nmea/connectionSettings.ts";
import { isLocalNmeaMode } from "../../../src/nmea/networkChanges.ts";
import { defaultPortOf } from "../../../src/streams/streamSource.ts";
import type { InstrumentLinkState } from "../../model/instruments/connectionState.ts";
import type { InstrumentLink } from "../../model/instruments/instrumentLink.ts";
import { ACCESS_DENIED } from "../../model/instruments/linkMarkers.ts";
import type { DeviceSource } from "../../model/instruments/nativeNmeaBridge.ts";
import type { SearchStatus } from "../../model/instruments/plotterSearch.ts";
import type { PageSettings } from "../../model/pageSettings.ts";
import { choiceRow } from "../settings/settingRows.ts";

/**
 * The modes a user can pick here. "auto" may be stored in the settings but is not offered.
 */
export type ConnectedMode = Exclude<ConnectionMode, "auto">;

const BAUDS = ["auto", 4800, 38_400, 115_200] as const;

/**
 * The state of the link as the style sheet sees it, through `data-tone`. A new state without a
 * tone does not compile.
 */
const TONES: Readonly<Record<InstrumentLinkState, "good" | "wait" | "bad" | "off">> = {
  off: "off",
  starting: "wait",
  connecting: "wait",
  connected: "good",
  disconnected: "bad",
  "no-data": "bad",
  error: "bad",
};

/** An address as people copy it: with a scheme, a port or a path. */
function parseTypedAddress(text: string): { readonly host: string; readonly port: number | null } {
  const [, host = "", port] = /^\s*(?:\w+:\/\/)?([^/\s:?#]*)(?::(\d+))?/.exec(text) ?? [];
  return { host, port: port === undefined ? null : Number(port) };
}

/** Each part of a copied address moves to its own field. */
function showTyped(form: HTMLFormElement, texts: Readonly<Record<string, string>>): void {
  for (const [name, text] of Object.entries(texts)) {
    // A name without a matching input is passed over.
    const field = form.elements.namedItem(name);
    if (field instanceof HTMLInputElement) field.value = text;
  }
}

/**
 * The link gives the state, the devices and the search, and the settings keep what was entered.
 * The page's own state is just the mode picked in the form, and whoever owns the page draws it
 * again on `changed`.
 */
export class InstrumentPage {
  private readonly link: InstrumentLink;
  private readonly settings: PageSettings;
  /** What this device can connect to. */
  private readonly modes: readonly ConnectedMode[];
  private readonly changed: () => void;
  /** Chosen, and not connected to yet. */
  private chosen: ConnectedMode | null = null;

  constructor(link: InstrumentLink, settings: PageSettings, modes: readonly ConnectedMode[], changed: () => void) {
    this.link = link;
    this.settings = settings;
    this.modes = modes;
    this.changed = changed;
  }

  opened(): void {
    // A mode that was picked on an earlier visit but never connected to is forgotten, so the form
    // opens on the stored one.
    this.chosen = null;
    void this.link.search.run("settings");
  }

  /**
   * A property holding an arrow function, so it can be handed over as a plain function and still
   * find its page.
   */
  readonly template = (): TemplateResult => {
    const { link, mode } = this;
    return html`
      ${this.state()}
      <form class="qm-link-form" @submit=${(event: SubmitEvent) => this.submit(event)}>
        ${this.modeField()} ${isLocalNmeaMode(mode) ? this.deviceFields() : this.addressFields()}
        <div class="qm-actions">
          <button type="button" class="qm-button" ?hidden=${!link.settings.enabled} @click=${() => this.disconnect()}>
            ${t("settings.nmea.disconnect")}
          </button>
          <button class="qm-button primary" ?hidden=${isLocalNmeaMode(mode)}>${t("settings.nmea.connect")}</button>
        </div>
      </form>
      ${this.search()} ${this.wind()}
    `;
  };

  private get mode(): ConnectedMode {
    const { mode } = this.link.settings;
    const [first = "tcp"] = this.modes;
    // The pick in the form comes first, then the stored mode if this device offers it, then the
    // first one offered. Stored "auto" is never among the modes, so with "tcp" and "udp" on offer
    // it shows as "tcp".
    return this.chosen ?? this.modes.find((known) => known === mode) ?? first;
  }

  private get nmea(): NmeaSettings {
    return this.settings.nmea ?? DEFAULT_NMEA;
  }

  private state(): unknown {
    const { link } = this;
    // Asking again helps just where access was refused, so the button is hidden for other
    // troubles. It applies the same settings once more.
    const isDenied = link.state.detail === ACCESS_DENIED;
    return html`<p class="qm-link-state" role="status" data-tone=${TONES[link.state.state]}>
      <i></i><span>${link.line}</span>
      <button type="button" class="qm-button" ?hidden=${!isDenied} @click=${() => void link.applyNmeaSettings()}>
        ${t("settings.nmea.askAgain")}
      </button>
    </p>`;
  }

  private modeField(): unknown {
    const choose = ({ target }: Event) => {
      if (!(target instanceof HTMLSelectElement)) return;
      // Looking the text up in the list turns it into a known mode without a cast. A value that is
      // not there gives null, which falls back to the stored mode.
      this.chosen = this.modes.find((known) => known === target.value) ?? null;
      this.changed();
    };
    const options = this.modes.map(
      (known) => html`<option value=${known} ?selected=${known === this.mode}>${t(`settings.nmea.${known}`)}</option>`,
    );
    // With a single mode there is nothing to choose, so its name stands as plain text.
    if (this.modes.length < 2) return html`<p class="qm-hint">${t(`settings.nmea.${this.mode}`)}</p>`;
    return html`<label class="qm-field">
      ${t("settings.nmea.mode")}
      <select class="qm-input" @change=${choose}>${options}</select>
    </label>`;
  }

  private addressFields(): unknown {
    const { mode, link } = this;
    const { host, port, mode: set } = link.settings;
    // A stored port belongs to its mode, and "auto" counts as "tcp" here. With port 2000 stored
    // for "tcp", picking "udp" leaves the field empty and shows the default of "udp" as its
    // placeholder.
    const isSet = host !== "" && (set === mode || (set === "auto" && mode === "tcp"));
    // The stored values are set as `defaultValue`, which does not touch a field the user has typed
    // in, so a redraw during typing loses nothing. For "udp" the host is hidden but remains in the
    // form, and `submit` still reads it.
    return html`<div class="qm-link-address">
      <label class="qm-field" ?hidden=${mode === "udp"}>
        ${t("settings.nmea.host")}
        <input class="qm-input" name="host" autocomplete="off" autocapitalize="off" spellcheck="false" placeholder="192.168.1.10" .defaultValue=${host} />
      </label>
      <label class="qm-field">
        ${t("settings.nmea.port")}
        <input class="qm-input" name="port" inputmode="numeric" placeholder=${defaultPortOf(mode)} .defaultValue=${isSet ? String(port) : ""} />
      </label>
    </div>`;
  }

  private submit(event: SubmitEvent): void {
    // Otherwise the browser would send the form itself and load the page anew.
    event.preventDefault();
    if (!(event.target instanceof HTMLFormElement)) return;
    const { mode, nmea } = this;
    const fields = new FormData(event.target);
    const typed = parseTypedAddress(String(fields.get("host") ?? ""));
    // A port inside the address wins over the port field. An empty field gives 0 and letters give
    // NaN, and both fall through to the default of the mode.
    const port = typed.port ?? (Number(fields.get("port")) || defaultPortOf(mode));
    showTyped(event.target, { host: typed.host, port: String(port) });
    // The port is not compared: the same host and mode on another port still count as the same
    // source and keep what was remembered.
    const isSame = typed.host === nmea.host && mode === nmea.mode;
    // What was remembered to find the old one again is not true of another.
    const { plotterSerial: _serial, plotterNetwork: _network, ...others } = nmea;
    this.connect({ ...(isSame ? nmea : others), enabled: true, mode, host: typed.host, port });
  }

  private connect(nmea: NmeaSettings): void {
    // From here the form follows the settings again and no longer the pick.
    this.chosen = null;
    this.link.connect(nmea);
  }

  private disconnect(): void {
    // Just the switch changes. Address, mode and device stay stored, so the form still offers them
    // for the next connection.
    this.settings.setNmea({ ...this.nmea, enabled: false });
  }

  private deviceFields(): unknown {
    const { link, mode, nmea } = this;
    const rates = BAUDS.map((value) => ({ value, words: value === "auto" ? t("settings.nmea.auto") : String(value) }));
    // Stored at once, without a button, and `connectDevice` carries it over to the device picked
    // next.
    const setRate = (baud: (typeof BAUDS)[number]) => this.settings.setNmea({ ...nmea, baud });
    // The link may list devices of several kinds, and those of another mode would not fit the form
    // as it stands.
    const devices = link.devices.filter((device) => device.mode === mode);
    return html`
      ${mode === "usb" ? choiceRow(t("settings.nmea.baud"), rates, nmea.baud, setRate) : nothing}
      ${this.found(devices, (device) => this.connectDevice(device))} ${this.said(link.deviceStatus)}
    `;
  }

  private connectDevice({ mode, name: deviceName, deviceId, usbModel, address }: DeviceSource): void {
    const { baud } = this.nmea;
    // A missing detail leaves its key out altogether, as spreading undefined adds nothing.
    const device = { ...(deviceId && { deviceId }), ...(usbModel && { usbModel }), ...(address && { address }) };
    // Starts from the defaults and not from the current settings, so no host or identifier of the
    // former source clings to the new one. The baud rate is the one thing carried over.
    this.connect({ ...DEFAULT_NMEA, ...device, baud, enabled: true, mode, deviceName });
  }

  private search(): unknown {
    const { link, mode } = this;
    const { search } = link;
    const isLocal = isLocalNmeaMode(mode);
    // Local modes list the devices at hand, the others search the network. "manual" tells the
    // search that the user asked, unlike the "settings" run when the page opens.
    const find = () => (isLocal ? void link.listInstrumentSources() : void search.run("manual"));
    return html`<div class="qm-link-search">
      <button type="button" class="qm-button" ?disabled=${search.busy} @click=${find}>
        ${t(isLocal ? "settings.nmea.findDevices" : "settings.nmea.find")}
      </button>
      ${this.said(search.status)}
      ${this.found(search.offers, (source) => search.choose(source))}
      <p class="qm-hint" ?hidden=${search.offers.length === 0}>${t("settings.nmea.unsure")}</p>
    </div>`;
  }

  private said(status: SearchStatus | null): unknown {
    // The paragraph is drawn even without a status: screen readers announce text that arrives in a
    // status region already on the page, and may miss a region that comes together with its text.
    return html`<p class="qm-status" role="status" ?data-error=${status?.tone === "error"}>
      ${status?.tone === "busy" ? html`<span class="qm-spinner">${status.text}</span>` : (status?.text ?? nothing)}
    </p>`;
  }

  /**
   * Serves both the devices and the offers of the search. The type parameter hands `choose` the
   * same kind of source that was listed, with all its details.
   */
  private found<Source extends { readonly name: string }>(
    sources: readonly Source[],
    choose: (source: Source) => void,
  ): unknown {
    if (sources.length === 0) return nothing;
    const rows = sources.map((source) => {
      const { name } = source;
      // Each button shows the same word, so its label tells which source it connects to.
      const words = t("settings.nmea.connectTo", { name });
      return html`<li class="qm-row">
        <span>${name}</span>
        <button type="button" class="qm-button" aria-label=${words} @click=${() => choose(source)}>
          ${t("settings.nmea.connect")}
        </button>
      </li>`;
    });
    return html`<ul class="qm-rows qm-found">${rows}</ul>`;
  }

  private wind(): unknown {
    const { settings } = this;
    const choices = (["instruments", "gps"] as const).map((value) => ({
      value,
      words: t(`settings.trueWindFrom.${value}`),
    }));
    // Takes effect on the tap, apart from the form above, and passes on just this one parameter.
    return choiceRow(t("settings.trueWindFrom"), choices, settings.params.trueWindFrom, (trueWindFrom) =>
      settings.setParams({ trueWindFrom }),
    );
  }
}

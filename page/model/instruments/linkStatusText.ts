// The words for the connection to the boat's instruments, and for this device's way to the internet.
import { durationText } from "../../../src/i18n/dateWords.ts";
import { lang, t } from "../../../src/i18n/index.ts";
import { type LinkSettings, lacksAddress } from "../../../src/nmea/connectionSettings.ts";
import { isLocalNmeaMode } from "../../../src/nmea/networkChanges.ts";
import { sourceName } from "../../../src/streams/streamSource.ts";
import { signalKClientName } from "./clientName.ts";
import type { ConnectionState, InstrumentLinkState } from "./connectionState.ts";
import { ACCESS_DENIED, ACCESS_WAITS, NEEDS_APP, SECURE_PAGE, START_FAILED } from "./linkMarkers.ts";

/**
 * Each name is also the last part of translation keys such as `instruments.closed.usb`, so a new
 * one needs a text in every group that is keyed by device.
 */
type Device = "plotter" | "signalk" | "n2k" | "usb" | "bluetooth";

const DEVICES: ReadonlyMap<string, Device> = new Map([
  ["signalk", "signalk"],
  ["n2k-raw", "n2k"],
  ["usb", "usb"],
  ["bluetooth-spp", "bluetooth"],
  ["ble-uart", "bluetooth"],
]);

/**
 * Modes outside the map, such as `tcp`, `udp` and `auto`, are spoken of as a plotter.
 */
export const deviceOf = (mode: string): Device => DEVICES.get(mode) ?? "plotter";

/** As the server's own pages name it. */
const ACCESS_MENU = "Security > Access Requests";

interface Row {
  /** A host's words for it, or one of the page's markers. */
  readonly says: RegExp | string;
  /** Only of a connection over the network. */
  readonly network?: true;
  /**
   * A function, so the text is looked up when it is shown and not once when the table is built.
   */
  readonly words: (device: Device) => string;
}

/** The first one that fits. */
const ROWS: readonly Row[] = [
  { says: SECURE_PAGE, words: () => t("instruments.securePage") },
  { says: ACCESS_WAITS, words: () => t("instruments.approve", { menu: ACCESS_MENU, client: signalKClientName() }) },
  { says: ACCESS_DENIED, words: () => t("instruments.denied") },
  { says: NEEDS_APP, words: () => t("native.nmea.plotterViaApp") },
  { says: START_FAILED, words: () => t("instruments.startFailed") },
  { says: /no data/i, words: (device) => t(`instruments.noData.${device}`) },
  { says: /closed the connection|EOF/i, words: (device) => t(`instruments.closed.${device}`) },
  {
    says: /refused/i,
    network: true,
    words: (device) =>
      device === "usb" || device === "bluetooth"
        ? t(`instruments.cantReach.${device}`)
        : t(`instruments.refused.${device}`),
  },
  { says: /timed? ?out|unreachable|no route/i, network: true, words: () => t("instruments.nothingAnswers") },
  {
    says: /(host|address) is empty|no plotter address/i,
    words: (device) => t(device === "signalk" ? "instruments.noServerAddress" : "instruments.noPlotterAddress"),
  },
  {
    says: /unknown host|unable to resolve|not known/i,
    network: true,
    words: () => t("instruments.notOnNetwork"),
  },
  { says: /permission/i, words: (device) => t(`instruments.notAllowed.${device}`) },
  { says: /bluetooth is off/i, words: () => t("instruments.bluetoothOff") },
  { says: /paired (bluetooth|spp) device/i, words: (device) => t(`instruments.notPaired.${device}`) },
  { says: /usb serial device (not )?found/i, words: (device) => t(`instruments.notPlugged.${device}`) },
];

/**
 * Markers must equal the message, while patterns may match anywhere in it. "serial connection
 * timed out" over `ble-uart` passes by the timeout row, which is for networks, and finds no other,
 * so the caller falls back to "can’t be reached".
 */
function rowOf(message: string, mode: string): Row | undefined {
  const isNetwork = !isLocalNmeaMode(mode);
  return ROWS.find(
    ({ says, network }) =>
      (isNetwork || !network) && (typeof says === "string" ? says === message : says.test(message)),
  );
}

/** Whether there are words for this failure in particular. */
export const hasWords = (message: string, mode: string): boolean => rowOf(message.trim(), mode) !== undefined;

/** `clockOffsetMs`: how far the source's clock is ahead. Empty when there is nothing to say. */
export function instrumentStatusText(
  message: string | undefined,
  state: InstrumentLinkState,
  mode: string,
  clockOffsetMs = 0,
): string {
  const device = deviceOf(mode);
  // Comes before the message is looked at, since a connected source with a wrong clock is worth
  // telling whatever else was said.
  if (state === "connected" && clockOffsetMs !== 0) {
    const dur = durationText(Math.abs(clockOffsetMs) / 1000);
    return t(`instruments.${clockOffsetMs > 0 ? "clockFast" : "clockSlow"}.${device}`, { dur });
  }
  const said = message?.trim() ?? "";
  if (said === "" || /^[\w.-]+:\d+$/.test(said)) return "";
  const row = rowOf(said, mode);
  if (row) return row.words(device);
  // An unknown reason is worth a general sentence only when the connection has failed; while
  // connecting it stays unsaid.
  return state === "error" || state === "disconnected" ? t(`instruments.cantReach.${device}`) : "";
}

/**
 * The `satisfies` clause makes the type check fail when a state is added without its words.
 */
const STATE_WORDS = {
  off: "menu.nmea.off",
  starting: "menu.nmea.starting",
  connecting: "menu.nmea.connecting",
  connected: "menu.nmea.connected",
  disconnected: "menu.nmea.disconnected",
  "no-data": "menu.nmea.noData",
  error: "menu.nmea.error",
} as const satisfies Record<InstrumentLinkState, string>;

/**
 * Upper case follows the user's language, because some have their own rule: in Turkish "i" becomes
 * "İ".
 */
const capital = (text: string) => text.charAt(0).toLocaleUpperCase(lang()) + text.slice(1);

/** The settings' one line on the instruments. */
export function instrumentLine(
  { state, message, mode, sourceName: label }: Pick<ConnectionState, "state" | "message" | "mode" | "sourceName">,
  settings: LinkSettings,
  clockOffsetMs = 0,
): string {
  const words = t(STATE_WORDS[state]);
  // Switched on but without an address the link stays off, and the plain word "Off" would not tell
  // the user what to fill in.
  const isLacking = state === "off" && settings.enabled && lacksAddress(settings);
  const why = isLacking
    ? t(settings.mode === "signalk" ? "instruments.noServerAddress" : "instruments.noPlotterAddress")
    : instrumentStatusText(message, state, mode ?? settings.mode, clockOffsetMs);
  // For an error the reason stands alone, as "Nothing answers at that address"; a disconnected
  // link keeps its state word in front.
  if (state === "error" && why !== "") return capital(why);
  // The name reported with the state goes before the one built from the settings.
  const named = state === "connected" ? `${words} · ${label ?? sourceName(settings)}` : words;
  return why === "" ? named : t("menu.nmea.stateWithReason", { state: named, reason: why });
}

/** What the crew's link says of this device's way to the internet. */
export interface InternetFacts {
  /** "none", "cellular" or "wifi". */
  readonly internetPath?: string | null;
  readonly localWifiOffline?: boolean;
  readonly relaying?: boolean;
  readonly relayNeeded?: boolean;
}

/** Empty when there is nothing to say. */
export function internetStatusText(facts: InternetFacts | null | undefined): string {
  // A missing, null or empty path means that nothing is known yet, which differs from "none",
  // known to have no internet.
  if (!facts?.internetPath) return "";
  const { internetPath, localWifiOffline, relaying, relayNeeded } = facts;
  // Any path but "cellular" takes the Wi-Fi words; "none" is sorted out two lines on, before this
  // value is used.
  const over = internetPath === "cellular" ? "Cellular" : "Wifi";
  // Relaying outweighs the need for it. Cellular with only `relayNeeded` gives "Connecting to
  // relay over cellular"; with neither flag it is "Internet over cellular".
  const doing = relaying ? "relaying" : relayNeeded ? "connecting" : "internet";
  const line = internetPath === "none" ? t("instruments.noInternet") : t(`instruments.${doing}${over}`);
  return localWifiOffline ? t("instruments.boatWifiOffline", { line }) : line;
}

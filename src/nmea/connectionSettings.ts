// How a vessel's instruments are connected, as it is kept with her.
import { asText, type JsonRecord, recordOf } from "../json.ts";
import { clamp, isFiniteNumber, isPositiveNumber } from "../numbers.ts";
import { DEFAULT_PORT, defaultPortOf } from "../streams/streamSource.ts";
import { isLocalNmeaMode } from "./networkChanges.ts";

/** "auto" is taken for TCP until something is found; "n2k-raw" is a gateway that sends NMEA 2000 as text lines. */
export const CONNECTION_MODES = [
  "auto",
  "tcp",
  "udp",
  "n2k-raw",
  "signalk",
  "usb",
  "bluetooth-spp",
  "ble-uart",
] as const;
export type ConnectionMode = (typeof CONNECTION_MODES)[number];

const BAUDS = [4800, 38400, 115200] as const;

const TEXTS = [
  "deviceId",
  "usbModel",
  "address",
  "deviceName",
  "plotterSerial",
  "plotterNetwork",
  "streamUrl",
  "selfContext",
] as const;

export interface NmeaSettings extends Readonly<Partial<Record<(typeof TEXTS)[number], string>>> {
  readonly enabled: boolean;
  readonly mode: ConnectionMode;
  readonly host: string;
  readonly port: number;
  readonly baud: (typeof BAUDS)[number] | "auto";
}

export const DEFAULT_NMEA: NmeaSettings = { enabled: false, mode: "auto", host: "", port: DEFAULT_PORT, baud: "auto" };

/** Settings out of anything: what is missing or no value of its kind takes the default. */
export function normaliseNmeaSettings(value: unknown): NmeaSettings {
  const given = recordOf(value);
  const port = portNumber(given.port ?? DEFAULT_NMEA.port);
  const texts = TEXTS.flatMap((field) => {
    const text = asText(given[field]);
    return text === null ? [] : [[field, text] as const];
  });
  return {
    enabled: Boolean(given.enabled),
    mode: CONNECTION_MODES.find((mode) => mode === given.mode) ?? DEFAULT_NMEA.mode,
    host: asText(given.host) ?? DEFAULT_NMEA.host,
    port: clamp(port, 1, 65_535),
    baud: BAUDS.find((baud) => baud === given.baud) ?? "auto",
    ...Object.fromEntries(texts),
  };
}

/** Older settings hold it as a text. What is no number is none. */
function portNumber(port: unknown): number {
  const value = typeof port === "string" ? Number(port) : port;
  return isFiniteNumber(value) ? value : 0;
}

const LINK_TEXTS = ["deviceId", "usbModel", "address", "deviceName", "plotterSerial", "plotterNetwork"] as const;

/** The settings as a connection is made by them. */
export interface LinkSettings extends Readonly<Partial<Record<(typeof LINK_TEXTS)[number], string>>> {
  readonly enabled: boolean;
  readonly mode: string;
  readonly host: string;
  readonly port: number;
  readonly baud: number | "auto";
}

const trimmed = (value: unknown): string => asText(value)?.trim() ?? "";

/** The given fields that hold words. */
function wordsIn<Field extends string>(given: JsonRecord, fields: readonly Field[]): Partial<Record<Field, string>> {
  const filled = fields.flatMap((field) => {
    const text = trimmed(given[field]);
    return text === "" ? [] : [[field, text] as const];
  });
  return Object.fromEntries(filled) as Partial<Record<Field, string>>;
}

export function nmeaLinkSettings(settings: Partial<NmeaSettings> | null): LinkSettings {
  const given: JsonRecord = { ...settings };
  const { port, baud } = given;
  const mode = trimmed(given.mode) || DEFAULT_NMEA.mode;
  return {
    enabled: given.enabled === true,
    mode,
    host: trimmed(given.host),
    port: isPositiveNumber(port) ? Math.round(port) : defaultPortOf(mode),
    baud: isPositiveNumber(baud) ? Math.round(baud) : "auto",
    ...wordsIn(given, LINK_TEXTS),
  };
}

/** Whether it lacks the address that it would connect to. */
export const lacksAddress = ({ mode, host }: Pick<LinkSettings, "mode" | "host">): boolean =>
  host === "" && mode !== "udp" && !isLocalNmeaMode(mode);

const MAX_INT = 2 ** 31 - 1;

function wholeOr(value: unknown, otherwise: number): number {
  return isFiniteNumber(value) && Number.isInteger(value) && value >= 1 && value <= MAX_INT ? value : otherwise;
}

/** The connection as a phone's host takes it. */
export function nativeSourceSpec(settings: JsonRecord): JsonRecord {
  const mode = trimmed(settings.mode);
  const isTransport = mode !== "auto" && CONNECTION_MODES.some((known) => known === mode);
  const name = trimmed(settings.deviceName);
  return {
    transport: isTransport ? mode : "tcp",
    port: wholeOr(settings.port, DEFAULT_PORT),
    baud: wholeOr(settings.baud, 0),
    ...wordsIn(settings, ["host", "deviceId", "usbModel", "address", "streamUrl", "token", "selfContext"]),
    ...(name !== "" && { name }),
  };
}

// How a vessel's instruments are connected, as it is kept with her.
import { asText, isRecord } from "../json.ts";
import { clamp, isFiniteNumber } from "../numbers.ts";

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

export const DEFAULT_NMEA: NmeaSettings = { enabled: false, mode: "auto", host: "", port: 10110, baud: "auto" };

/** Settings out of anything: what is missing or no value of its kind takes the default. */
export function normaliseNmeaSettings(value: unknown): NmeaSettings {
  const given = isRecord(value) ? value : {};
  const port = given.port ?? DEFAULT_NMEA.port;
  const texts = TEXTS.flatMap((field) => {
    const text = asText(given[field]);
    return text === null ? [] : [[field, text] as const];
  });
  return {
    enabled: Boolean(given.enabled),
    mode: CONNECTION_MODES.find((mode) => mode === given.mode) ?? DEFAULT_NMEA.mode,
    host: asText(given.host) ?? DEFAULT_NMEA.host,
    port: isFiniteNumber(port) ? clamp(port, 1, 65_535) : 1,
    baud: BAUDS.find((baud) => baud === given.baud) ?? "auto",
    ...Object.fromEntries(texts),
  };
}

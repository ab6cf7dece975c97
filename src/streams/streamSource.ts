// What an instrument stream connects to, and how that is called.
import { asText, type JsonRecord } from "../json.ts";
import { isPositiveNumber } from "../numbers.ts";

export const DEFAULT_PORT = 10110;

/** Of the transports whose servers listen elsewhere. */
const PORTS: ReadonlyMap<string, number> = new Map([
  ["n2k-raw", 1456],
  ["signalk", 3000],
]);

export const defaultPortOf = (mode: string): number => PORTS.get(mode) ?? DEFAULT_PORT;

export interface NetworkSource {
  /** "n2k-raw" is an NMEA 2000 gateway that sends text lines over TCP. */
  readonly transport: "tcp" | "n2k-raw" | "udp";
  /** Empty for UDP. */
  readonly host: string;
  readonly port: number;
}

export type SerialTransport = "usb" | "bluetooth-spp" | "ble-uart";

export interface SerialSource {
  readonly transport: SerialTransport;
  /** Of a USB device. */
  readonly deviceId?: string;
  /** The vendor and product of a USB device as hexadecimal numbers, "067b:2303". */
  readonly usbModel?: string;
  /** Of a Bluetooth device. */
  readonly address?: string;
  readonly name?: string;
  /** Without it the usual rates are tried. */
  readonly baud?: number;
}

export type StreamSource = NetworkSource | SerialSource;

export function isSerial(source: StreamSource): source is SerialSource {
  return source.transport !== "tcp" && source.transport !== "n2k-raw" && source.transport !== "udp";
}

/** The source that a host names, or nothing when it is none for a stream. */
export function parseStreamSource(input: JsonRecord): StreamSource | undefined {
  const { transport, port, baud } = input;
  switch (transport) {
    case "tcp":
    case "n2k-raw":
    case "udp": {
      const host = transport === "udp" ? "" : (asText(input.host)?.trim() ?? "");
      return { transport, host, port: isPositiveNumber(port) ? port : DEFAULT_PORT };
    }
    case "usb":
    case "bluetooth-spp":
    case "ble-uart": {
      const texts = (["deviceId", "usbModel", "address", "name"] as const).flatMap((field) => {
        const text = asText(input[field]);
        return text ? [[field, text] as const] : [];
      });
      return { transport, ...Object.fromEntries(texts), ...(isPositiveNumber(baud) && { baud }) };
    }
    default:
      return undefined;
  }
}

interface Labels {
  readonly type: string;
  readonly name: (source: SourceNaming) => string;
  readonly id: (source: SourceAddress) => string;
}

/** Of any way to the instruments, also of those that no stream of the hub carries. */
export interface SourceAddress {
  readonly transport: string;
  readonly host?: string;
  readonly port?: number;
  readonly deviceId?: string;
  readonly address?: string;
}

export interface SourceNaming {
  readonly mode: string;
  readonly host?: string;
  readonly port?: number;
  readonly deviceName?: string;
  readonly address?: string;
}

const place = ({ host, port }: Pick<SourceAddress, "host" | "port">) => `${host ?? ""}:${port ?? ""}`;

const TCP: Labels = {
  type: "NMEA TCP",
  name: (source) => `NMEA TCP ${place(source)}`,
  id: (source) => `tcp:${place(source)}`,
};

/** The names of protocols, which no language translates. */
const LABELS = new Map<string, Labels>([
  ["signalk", { type: "Signal K", name: (source) => `Signal K ${place(source)}`, id: TCP.id }],
  ["udp", { type: "NMEA UDP", name: ({ port = "" }) => `NMEA UDP :${port}`, id: ({ port = "" }) => `udp::${port}` }],
  [
    "n2k-raw",
    { type: "NMEA 2000", name: (source) => `NMEA 2000 ${place(source)}`, id: (source) => `n2k:${place(source)}` },
  ],
  ["usb", { type: "USB serial", name: () => "USB serial", id: ({ deviceId }) => `usb:${deviceId || "first"}` }],
  [
    "bluetooth-spp",
    {
      type: "Bluetooth SPP",
      name: ({ address }) => address || "Bluetooth SPP",
      id: ({ address }) => `bt:${address || "paired"}`,
    },
  ],
  [
    "ble-uart",
    { type: "BLE UART", name: ({ address }) => address || "BLE UART", id: ({ address }) => `ble:${address || "uart"}` },
  ],
]);

const labelsOf = (mode: string): Labels => LABELS.get(mode) ?? TCP;

export const sourceType = (mode: string): string => labelsOf(mode).type;

/** The device's own name when it has one. */
export const sourceName = (source: SourceNaming): string => source.deviceName || labelsOf(source.mode).name(source);

/** The same for the same instruments, whatever the device is called. */
export const sourceId = (source: SourceAddress): string => labelsOf(source.transport).id(source);

/** The short form that the hub's messages use. */
export function describeSource(source: StreamSource): string {
  if (!isSerial(source)) return source.transport === "udp" ? `UDP :${source.port}` : place(source);
  const { transport: mode, name, address } = source;
  return sourceName({
    mode,
    ...(name !== undefined && { deviceName: name }),
    ...(address !== undefined && { address }),
  });
}

// Which of the devices or channels that a host lists is the boat's instruments.
import { asText, type JsonRecord, recordsOf } from "../json.ts";
import { isFiniteNumber } from "../numbers.ts";
import type { SerialSource } from "./streamSource.ts";

const modelPart = (id: unknown) => (isFiniteNumber(id) ? id : 0).toString(16).padStart(4, "0");
/** The vendor and product as hexadecimal numbers. */
export const modelOf = ({ vendorId, productId }: JsonRecord) => `${modelPart(vendorId)}:${modelPart(productId)}`;

/** Systems number their devices; settings hold the number as a text. */
const idOf = ({ deviceId }: JsonRecord) =>
  isFiniteNumber(deviceId) ? String(deviceId) : (asText(deviceId) ?? undefined);

/** The id of the configured device; else of the only one of its model, for a device may come back under another id. */
export function chooseUsb(devices: unknown, { deviceId, usbModel }: SerialSource): string | undefined {
  const attached = recordsOf(devices);
  if (deviceId !== undefined && attached.some((device) => idOf(device) === deviceId)) return deviceId;
  const fitting = usbModel === undefined ? attached : attached.filter((device) => modelOf(device) === usbModel);
  const [only, ...others] = fitting;
  return only && others.length === 0 ? idOf(only) : undefined;
}

const INSTRUMENT_NAME = /nmea|quark|yacht|serial/i;

/** The address of the paired device that is called like instruments, else of the first. */
export function chooseBluetooth(devices: unknown): string | undefined {
  const paired = recordsOf(devices).filter(({ address }) => asText(address));
  const chosen = paired.find(({ name }) => INSTRUMENT_NAME.test(asText(name) ?? "")) ?? paired[0];
  return asText(chosen?.address) ?? undefined;
}

export interface Uart {
  readonly service: string;
  readonly characteristic: string;
}

export const UARTS: readonly Uart[] = [
  { service: "6e400001-b5a3-f393-e0a9-e50e24dcca9e", characteristic: "6e400003-b5a3-f393-e0a9-e50e24dcca9e" },
  { service: "0000ffe0-0000-1000-8000-00805f9b34fb", characteristic: "0000ffe1-0000-1000-8000-00805f9b34fb" },
  { service: "0000fff0-0000-1000-8000-00805f9b34fb", characteristic: "0000fff1-0000-1000-8000-00805f9b34fb" },
];
const NOTIFY = 16;

/** The characteristic that carries the device's text: a known one, else the first that notifies. */
export function chooseUart(characteristics: unknown): Uart | undefined {
  const offered = recordsOf(characteristics).flatMap(({ service, characteristic, properties }) =>
    typeof service === "string" && typeof characteristic === "string"
      ? [{ uart: { service, characteristic }, notifies: isFiniteNumber(properties) && (properties & NOTIFY) !== 0 }]
      : [],
  );
  const known = UARTS.flatMap(
    (known) =>
      offered.find(
        ({ uart }) =>
          uart.service.toLowerCase() === known.service && uart.characteristic.toLowerCase() === known.characteristic,
      ) ?? [],
  );
  return (known[0] ?? offered.find(({ notifies }) => notifies))?.uart;
}

/** Whether a USB adapter is one that speaks NMEA 2000 in binary. */
export function isNgt({ manufacturer, product }: JsonRecord): boolean {
  return /actisense|ngt-?1/i.test(`${asText(manufacturer) ?? ""} ${asText(product) ?? ""}`);
}

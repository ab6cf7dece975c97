// Adapters on a phone's cable and its Bluetooth, which say what the boat's instruments say.
import { b64url, utf8 } from "../../src/bytes.ts";
import { UARTS } from "../../src/streams/deviceChoice.ts";
import type { StreamEvent, StreamRequest } from "../../src/streams/streamMessages.ts";
import type { HostTimers } from "../../src/watch/host/shell/hostClock.ts";

/** At any other rate its bytes are noise. */
const BAUD = 38_400;
const EVERY_MS = 1000;
const NOTIFIES = 16;

const USB = { deviceId: "1", manufacturer: "Sample", product: "Serial adapter", vendorId: 0x067b, productId: 0x2303 };
const PAIRED = { name: "NMEA masthead", address: "00:00:5E:00:53:01" };
const NEARBY = { name: "Wind vane", address: "00:00:5E:00:53:02" };

/** As the page asks for them. */
export const PHONE_DEVICES = { usb: [USB], bonded: [PAIRED], ble: [NEARBY] } as const;

export interface PhoneDevicesOptions {
  readonly timers: HostTimers;
  readonly emit: (event: StreamEvent) => void;
  /** Of this second. */
  readonly sentences: () => readonly string[];
}

export class PhoneDevices {
  private readonly options: PhoneDevicesOptions;
  /** The streams that are open. */
  private readonly open = new Set<string>();

  constructor(options: PhoneDevicesOptions) {
    this.options = options;
  }

  /** Answers whether the request is one for a device. */
  perform(request: StreamRequest): boolean {
    const { sid } = request;
    if (request.op === "close") return this.open.delete(sid);
    if (request.op === "subscribe") {
      this.connect(sid, BAUD, {});
      return true;
    }
    const { transport } = request;
    if (transport === "tcp" || transport === "udp") return false;
    this.open.add(sid);
    if (transport === "ble-uart") {
      const [uart] = UARTS;
      this.tell(sid, { op: "services", characteristics: [{ ...uart, properties: NOTIFIES }] });
    } else if (transport === "usb") {
      if (request.deviceId === USB.deviceId) this.connect(sid, request.baud, USB);
      else this.tell(sid, { op: "devices", devices: [USB] });
    } else if (request.address === PAIRED.address) this.connect(sid, BAUD, {});
    else this.tell(sid, { op: "devices", devices: [PAIRED] });
    return true;
  }

  closeAll(): void {
    this.open.clear();
  }

  private connect(sid: string, baud: number, device: object): void {
    this.tell(sid, { ...device, op: "opened" });
    const speak = () => {
      if (!this.open.has(sid)) return;
      const text = baud === BAUD ? `${this.options.sentences().join("\r\n")}\r\n` : "\u0000~\u0001x";
      this.tell(sid, { op: "bytes", b64: b64url(utf8(text)) });
      this.options.timers.set(speak, EVERY_MS);
    };
    this.options.timers.set(speak, EVERY_MS);
  }

  /** Never within the request: the phone's program answers later. */
  private tell(sid: string, event: { readonly op: string; readonly [field: string]: unknown }): void {
    this.options.timers.set(() => {
      if (this.open.has(sid)) this.options.emit({ ...event, sid });
    }, 0);
  }
}

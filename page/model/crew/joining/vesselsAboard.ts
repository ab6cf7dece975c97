// On which vessels other devices of the account are aboard: this one joins their crew there and begins none of its own.
import { recordsOf } from "../../../../src/json.ts";
import { Listeners, type Release } from "../../../../storage/listeners.ts";
import { type CallBackend, callBackend } from "../../../backend/backendCall.ts";

export class VesselsAboard {
  private readonly call: CallBackend;
  private readonly selfId: () => string;
  private readonly listeners = new Listeners<void>();
  private devices: ReadonlyMap<string, string> = new Map();
  private reads = 0;

  constructor(selfId: () => string, call: CallBackend = callBackend) {
    this.selfId = selfId;
    this.call = call;
  }

  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  /** The name of a device that is aboard her, which may be empty; null while nobody is, as far as is known. */
  deviceOn(vessel: string): string | null {
    return this.devices.get(vessel) ?? null;
  }

  /** What was known stays while there is no answer. */
  async read(): Promise<void> {
    this.reads += 1;
    const { reads } = this;
    const { data, problem } = await this.call("my_seats", {});
    if (problem || reads !== this.reads) return;
    const self = this.selfId();
    this.devices = new Map(
      recordsOf(data).flatMap(({ vessel, device, device_name: name }) =>
        typeof vessel === "string" && device !== self ? [[vessel, typeof name === "string" ? name : ""] as const] : [],
      ),
    );
    this.listeners.tell();
  }
}

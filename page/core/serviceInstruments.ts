// What the page asks of the boat's instruments and this computer's network through the desktop's service.
import type { JsonRecord } from "../../src/json.ts";
import type { Release } from "../../storage/listeners.ts";
import type { ServiceBridge } from "./serviceBridge.ts";

/**
 * The one list behind both the type and the functions: a name added here becomes a key of `Method`
 * and a call to the service.
 */
const METHODS = [
  "configure",
  "lanLink",
  "sweep",
  "resolveHost",
  "browseDnsSd",
  "listenBeacons",
  "listSources",
  "exportLog",
  "listUploadDays",
] as const;

type Method = (typeof METHODS)[number];

export type ServiceInstruments = Readonly<Record<Method, (args?: JsonRecord) => Promise<unknown>>> & {
  uploadLogDay(): Promise<never>;
  /** "state" and "network". */
  addListener(event: string, hear: (data: JsonRecord) => void): Release;
};

export function serviceInstruments(service: ServiceBridge): ServiceInstruments {
  // The name gets a prefix, so `sweep(args)` calls "nmea.sweep". Left-out arguments arrive as
  // undefined, which `call` turns into null.
  const calls = METHODS.map((method) => [method, (args?: JsonRecord) => service.call(`nmea.${method}`, args)] as const);
  return {
    ...(Object.fromEntries(calls) as Record<Method, (args?: JsonRecord) => Promise<unknown>>),
    // Fails at once without asking the service, and as a rejected promise, so callers handle it
    // like any failed call.
    uploadLogDay: () => Promise.reject(new Error("Log byte I/O is unavailable on this host.")),
    addListener: (event, hear) => service.onEvent(event, hear),
  };
}

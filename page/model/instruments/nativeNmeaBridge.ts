// What the page asks of whoever connects to the boat's instruments, and its form on a phone.

import { t } from "../../../src/i18n/index.ts";
import { asText, isRecord, type JsonRecord, recordOf, recordsOf } from "../../../src/json.ts";
import { lacksAddress, nativeSourceSpec } from "../../../src/nmea/connectionSettings.ts";
import { NetworkChanges } from "../../../src/nmea/networkChanges.ts";
import { finiteOrNull, isFiniteNumber } from "../../../src/numbers.ts";
import { modelOf } from "../../../src/streams/deviceChoice.ts";
import { sourceName, sourceType } from "../../../src/streams/streamSource.ts";
import type { ServiceInstruments } from "../../core/serviceInstruments.ts";
import type { NativeHost } from "../../platform/nativeHost.ts";

/** The desktop's service has the same operations under the same names. */
export type InstrumentBridge = Omit<ServiceInstruments, "uploadLogDay"> & {
  readonly uploadLogDay: (args?: JsonRecord) => Promise<unknown>;
};

/** A device that is plugged into this one or paired with it. */
export interface DeviceSource {
  /**
   * The mode and the device's id or address, joined by a colon, so one address listed both as
   * paired and as BLE gives two different ids.
   */
  readonly id: string;
  readonly mode: "usb" | "bluetooth-spp" | "ble-uart";
  readonly name: string;
  readonly deviceId?: string;
  /** The vendor and product as hexadecimal numbers. */
  readonly usbModel?: string;
  readonly address?: string;
}

/**
 * Used when a BLE scan is asked for without a finite length.
 */
const BLE_SCAN_MS = 6000;

/**
 * A finite number becomes its digits, so an id that the host sends as 1002 equals a stored "1002".
 * A value without text becomes "", which the callers treat as missing.
 */
const textOf = (value: unknown): string => (isFiniteNumber(value) ? String(value) : (asText(value)?.trim() ?? ""));

/**
 * Returns a list so that `flatMap` drops a row without an id, which could not be chosen later.
 */
function usbDevice(row: JsonRecord): DeviceSource[] {
  const deviceId = textOf(row.deviceId);
  if (deviceId === "") return [];
  const name = textOf(row.name) || textOf(row.product) || textOf(row.manufacturer) || sourceType("usb");
  return [{ id: `usb:${deviceId}`, mode: "usb", name, deviceId, usbModel: textOf(row.usbModel) || modelOf(row) }];
}

const bluetoothDevice =
  (mode: "bluetooth-spp" | "ble-uart") =>
  (row: JsonRecord): DeviceSource[] => {
    const address = textOf(row.address);
    return address === "" ? [] : [{ id: `${mode}:${address}`, mode, name: textOf(row.name) || address, address }];
  };

/** The devices that a phone's host lists, those on a cable first. */
function nativeSourceList(lists: unknown): DeviceSource[] {
  const { usb, bonded, ble } = recordOf(lists);
  return [
    ...recordsOf(usb).flatMap(usbDevice),
    ...recordsOf(bonded).flatMap(bluetoothDevice("bluetooth-spp")),
    ...recordsOf(ble).flatMap(bluetoothDevice("ble-uart")),
  ];
}

/** A device may come back under another id: then the one of the same model. */
function pickUsb(attached: readonly DeviceSource[], { deviceId, usbModel }: JsonRecord): JsonRecord {
  // With neither id nor model stored, the first attached device is taken. Otherwise the exact id
  // wins over the model: wanted "1002" with "1003" of the same model attached gives "1003".
  const wanted = textOf(deviceId);
  const model = textOf(usbModel);
  if (wanted === "" && model === "") return attached[0] ? { deviceId: attached[0].deviceId } : {};
  const same = attached.find((device) => device.deviceId === wanted);
  const chosen = same ?? attached.find((device) => device.usbModel === model);
  // With no match the wanted id goes on to the host unchanged, instead of another device being
  // taken.
  return { deviceId: chosen?.deviceId ?? wanted };
}

/** A state with the names of where it comes from. */
function named(state: JsonRecord): JsonRecord {
  const source = isRecord(state.source) ? state.source : undefined;
  const mode = textOf(source?.transport) || textOf(source?.mode);
  // A state that does not tell its source or transport passes through untouched, since no name can
  // be made from it.
  if (!source || mode === "") return state;
  const port = finiteOrNull(source.port);
  const [host, deviceName, address] = [source.host, source.name, source.address].map(textOf);
  const naming = { mode, ...(host && { host }), ...(deviceName && { deviceName }), ...(address && { address }) };
  const label = sourceName({ ...naming, ...(port !== null && { port }) });
  // `mode` stands before the spread, so a mode in the state itself wins; the source's type and
  // name stand after it and replace what the state had.
  return { mode, ...state, sourceType: sourceType(mode), sourceName: label };
}

/**
 * Most operations pass straight to the host's `nmea.` methods through `ask`; configuring, listing,
 * exporting and listening do some work here first.
 */
export function nativeNmeaBridge(host: NativeHost): InstrumentBridge {
  const ask = (method: string) => (args?: JsonRecord) => host.call(`nmea.${method}`, args);
  const logDays = ask("listUploadDays");
  const networks = new NetworkChanges();

  const configure = async (settings: JsonRecord = {}) => {
    const enabled = settings.enabled === true;
    const mode = textOf(settings.mode);
    // Rejects before the host is asked. This message fits the row for an empty address in
    // `linkStatusText.ts`, so the user gets words for it.
    if (enabled && lacksAddress({ mode, host: textOf(settings.host) })) throw new Error("no plotter address");
    let chosen: JsonRecord = {};
    if (enabled && mode === "usb") {
      const answer = await host.call("nmea.usbDevices");
      // The answer may be a bare list or a record that holds the list under `devices` or `usb`.
      const devices = isRecord(answer) ? (answer.devices ?? answer.usb) : answer;
      chosen = pickUsb(recordsOf(devices).flatMap(usbDevice), settings);
    }
    // `chosen` is spread last so that the device found just now replaces the stored `deviceId`.
    // Disabled settings are sent as well, which is how the host learns to stop.
    return host.call("nmea.configure", { enabled, ...nativeSourceSpec({ ...settings, ...chosen }) });
  };

  const exportLog = async () => {
    const answer = await logDays();
    const days = recordsOf(recordOf(answer).days).filter((day) => day.kind === "nmea" && day.name);
    const modified = (day: JsonRecord) => finiteOrNull(day.modified) ?? 0;
    // A day without a finite time counts as 0, and on a tie the earlier in the list stays: times
    // 5, 9, 9 give the first 9. An empty list gives undefined, and the share is then called
    // without a path.
    const newest = days.reduce<JsonRecord | undefined>(
      (best, day) => (best && modified(best) >= modified(day) ? best : day),
      undefined,
    );
    return host.call("file.share", {
      filename: "nmea-export.nmea",
      mime: "text/plain",
      title: t("native.nmea.exportLog"),
      ...(newest && { path: `instrument-logs/${textOf(newest.name)}` }),
    });
  };

  return {
    configure,
    lanLink: ask("lanLink"),
    sweep: ask("sweep"),
    resolveHost: ask("resolveHost"),
    browseDnsSd: ask("browseDnsSd"),
    listenBeacons: ask("listenBeacons"),
    listSources: async ({ ble, bleScanMs }: JsonRecord = {}) => {
      // 0 unless `ble` is exactly true, whatever `bleScanMs` says.
      const scanMs = ble === true ? (finiteOrNull(bleScanMs) ?? BLE_SCAN_MS) : 0;
      return { sources: nativeSourceList(await host.call("nmea.listSources", { bleScanMs: scanMs })) };
    },
    exportLog,
    listUploadDays: logDays,
    uploadLogDay: ask("uploadLogDay"),
    addListener: (event, hear) => {
      // It lives as long as the page.
      if (event === "restarted") return () => {};
      let isOn = true;
      const told = (data: JsonRecord) => {
        // Releasing only silences this function, which stays registered with the host. The `isOn`
        // test comes first, so a released listener no longer feeds `networks`.
        if (!isOn || (event === "network" && !networks.changed(data))) return;
        hear(event === "state" ? named(data) : data);
      };
      // A failed registration is only warned of; the caller still gets a release, but hears
      // nothing.
      host.on(`nmea.${event}`, told).catch((error: unknown) => console.warn(`nmea.${event}:`, error));
      return () => {
        isOn = false;
      };
    },
  };
}

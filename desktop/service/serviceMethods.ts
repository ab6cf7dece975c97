// The page's remote methods by name.

import { type PlotterNetwork, SEARCH_METHODS } from "../../node/plotterNetwork.ts";
import type { ServiceToMain } from "../../src/coreHost/hostMessages.ts";
import { type JsonRecord, recordOf } from "../../src/json.ts";
import { parseThemeRecord } from "../../src/settings/themeRecord.ts";

/** What the methods use of the instrument service. */
export interface InstrumentMethods {
  configure(settings: JsonRecord): unknown;
  search(): PlotterNetwork;
  listUploadDays(): unknown;
}

export interface MethodSurroundings {
  /** Nothing before the service has started. */
  readonly instruments: InstrumentMethods | undefined;
  readonly toMain: (message: ServiceToMain) => void;
}

type Method = (around: MethodSurroundings, args: JsonRecord) => unknown;

const searching =
  (method: keyof PlotterNetwork): Method =>
  ({ instruments }, args) =>
    instruments && SEARCH_METHODS[method](instruments.search(), args);

const METHODS: Readonly<Record<string, Method>> = {
  "nmea.configure": ({ instruments }, args) => instruments?.configure(args),
  "nmea.lanLink": searching("lanLink"),
  "nmea.sweep": searching("sweep"),
  "nmea.resolveHost": searching("resolveHost"),
  "nmea.browseDnsSd": searching("browseDnsSd"),
  "nmea.listenBeacons": searching("listenBeacons"),
  "nmea.listUploadDays": ({ instruments }) => instruments?.listUploadDays(),
  // A desktop has no serial or Bluetooth sources, and keeps no instrument log.
  "nmea.listSources": () => ({ sources: [] }),
  "nmea.exportLog": () => ({}),
  "alarm.sample": ({ toMain }, { level, ms }) => {
    if (typeof level !== "number" || typeof ms !== "number") throw new Error("alarm.sample: a level and a length");
    toMain({ type: "sample", level, ms });
  },
  "theme.set": ({ toMain }, args) => {
    toMain({ type: "theme", theme: parseThemeRecord(args) });
  },
};

/** Runs a method. Answers its value, null when it gives none; throws when there is no such method or when it fails. */
export async function callMethod(name: string, args: unknown, around: MethodSurroundings): Promise<unknown> {
  const method = Object.hasOwn(METHODS, name) ? METHODS[name] : undefined;
  if (method === undefined) throw new Error(`no such service method: ${name}`);
  return (await method(around, recordOf(args))) ?? null;
}
